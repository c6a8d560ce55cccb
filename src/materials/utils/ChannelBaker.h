#pragma once

#include <memory>
#include <vector>

#include "cinema/ShaderSampling.h"
#include "kestal/Color.h"
#include "utils/ContainerWrapper.h"

class BaseBitmap;

// A colour or opacity as the host's viewport shows it.
struct NubrixChannelProperties {
  Kestal::Rgb color;               // without a texture
  Kestal::Rgb add, scale = WHITE;  // with one: what its colours are multiplied by, and what is added then
  BaseShader* shader = nullptr;    // the texture, not owned
  static constexpr Kestal::Rgb WHITE{1, 1, 1};

  void Load(Int32 baseId, ConstContainerWrapper, BaseDocument*);  // a colour with texture, level, amount and mode
  void MakeGlass();  // of an opacity: as much less as lets the viewport show what lies behind
};

// Mixes channels into the picture that the host's viewport shows of a material. Shaders are sampled once for a pixel,
// row by row into the bitmap: the largest pictures would need gigabytes beside it.
class ChannelBaker : public InitRenderStruct {
 public:
  enum Result : Int32 { Done = 0, Failed = 1, AssetMissing = 2, UserBreak = 6 };

  ChannelBaker(BaseDocument*, BaseThread*);
  ~ChannelBaker();
  // Adds both, times the weight, to what is there. Adds nothing when the colour's texture fails. What does not fail
  // stays ready until the baker goes.
  Int32 AddShader(NubrixChannelProperties const& color, NubrixChannelProperties const& alpha, double weight);
  Int32 Render(BaseBitmap&) const;
  static void MarkDirty(BaseBitmap*);  // the host takes the new content

  int depth = 0;  // of the material that is being added inside others

 private:
  class Layer;
  std::vector<std::unique_ptr<Layer>> mLayers;
};

namespace Kestal::Nubrix {
// What the viewport shows of another material. White: of none, of the host's, and where materials are nested too deep
// or in a circle.
Int32 addMaterialToBaker(BaseDocument*, ChannelBaker&, BaseMaterial*, double weight);
}
