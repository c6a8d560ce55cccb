#pragma once

#include "cinema/ShaderSampling.h"
#include "foundation/Array.h"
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
};

// Mixes channels into the picture that the host's viewport shows of a material. Shaders are sampled once for a pixel.
class ChannelBaker : public InitRenderStruct {
 public:
  enum Result : Int32 { Done = 0, Failed = 1, AssetMissing = 2, UserBreak = 6 };

  ChannelBaker(BaseDocument*, BaseThread*, int width, int height);
  // Adds both, times the weight, to what is there. Adds nothing when the colour's texture fails.
  Int32 AddShader(NubrixChannelProperties const& color, NubrixChannelProperties const& alpha, double weight);
  Bool Render(BaseBitmap*) const;      // false: no bitmap
  static void MarkDirty(BaseBitmap*);  // the host takes the new content

  int depth = 0;  // of the material that is being added inside others

 private:
  struct Texel {
    float alpha = 0, r = 0, g = 0, b = 0;
  };
  void add(Texel& texel, Kestal::Rgb const& color, float alpha) {
    texel.alpha += alpha, texel.r += color.r, texel.g += color.g, texel.b += color.b;
  }

  int mWidth, mHeight;
  Kestal::Array<Texel> mTexels;  // row by row from the top
};

namespace Kestal::Nubrix {
// What the viewport shows of another material. White: of none, of the host's, and where materials are nested too deep
// or in a circle.
Int32 addMaterialToBaker(BaseDocument*, ChannelBaker&, BaseMaterial*, double weight);
}
