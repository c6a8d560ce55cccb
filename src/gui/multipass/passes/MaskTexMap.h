#pragma once

#include "foundation/StaticArray.h"
#include "kestal/NodeHandles.h"
#include "tintora/IMap.h"

namespace Kestal::Nubrix::Multipass {

// White where a surface meets the pass's criteria, else black; or three such masks in red, green and blue. Never
// changed once it is made, so the core's workers share it.
class MaskTexMap final : public EntityClass<MaskTexMap, IMap> {
 public:
  struct MaskMonoData {
    int objectBufferId = -1, materialId = -1;  // -1: no criterion
    ExcludedNodes nodes;                       // the surface's object must be accepted
  };
  enum Channel : int { Mono = 0, Red = 1, Green = 2, Blue = 3, CHANNEL_COUNT = 4 };

  MaskTexMap() = default;
  // With matchAll a surface must meet all criteria that are used, else any of them.
  MaskTexMap(bool rgbMode, bool matchAll, StaticArray<MaskMonoData, CHANNEL_COUNT> const&);
  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override;
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override;
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override { return {}; }
  void prepareForRendering() const override {}

 private:
  bool mRgbMode = false, mMatchAll = false;
  StaticArray<MaskMonoData, 3> mChannels;  // without colours only the first
};

// The display colour of the objects.
class WireColorMap final : public EntityClass<WireColorMap, IMap> {
 public:
  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override;
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override;
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override { return {}; }
  void prepareForRendering() const override {}
};

}
