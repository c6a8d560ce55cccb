// Marks the openings through which a room gets its light; objects with it do not show.
#include "materials/utils/ChannelBaker.h"
#include "plugin/MaterialParameters.h"
#include "plugin/MaterialPlugin.h"
#include "plugin/PluginIds.h"
#include "plugin/PluginRegister.h"

namespace Kestal::Nubrix {

namespace {

// Has no parameters that it reads: both the core data and the viewport look are constant.
class PortalMaterial final : public NubrixMaterialPlugin<PortalMaterial, MaterialType::Portal> {
 public:
  static Bool registerPlugin() { return registerMaterial("menviroportal", 0, 0x10000011); }

  // The empty colour as opacity makes the surface vanish, and render elements are told not to pass
  // through it. Everything is in the common part; NativeMtlData only carries it.
  RawMaterialData buildMaterial(BaseMaterial*, MaterialPool*, BaseThread*) const override {
    CommonMtlData common;
    common.opacity = Rgb();
    common.renderElementPropagation = RenderElementPropagation::None;
    NativeMtlData data;
    data.common = common;
    RawMaterialData result;
    result.data = std::move(data);
    return result;
  }

  // One flat colour needs no detail, so the smallest size does whatever is asked for.
  int getGlPreviewSize(BaseMaterial*, int, int) const override { return 1 << CommonMaterial::SmallestExponent; }
  bool getGlPreviewColorAndAlpha(BaseMaterial*, BaseDocument*, NubrixChannelProperties& color,
                                 NubrixChannelProperties& alpha) const override {
    // About a quarter opaque, so the opening can still be seen and picked in the viewport,
    // although it does not show in the rendering.
    constexpr float FAINT = 64 / 255.f;
    color.color = NubrixChannelProperties::WHITE;
    alpha.color = {FAINT, FAINT, FAINT};
    return true;
  }
};

}

template<> void registerNode<MaterialType::Portal>() { getPluginRegister().registerNubrixPlugin<PortalMaterial>(); }

}
