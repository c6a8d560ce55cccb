#pragma once

#include "plugin/MaterialPlugin.h"
#include "plugin/PluginIds.h"

namespace Kestal::Nubrix {

struct AdditionalMaterialInfo {};

// Wraps another host material, which the core does not render: objects with it have the pool's default material. The
// viewport shows the other one.
class ExternalMaterial final : public NubrixMaterialPlugin<ExternalMaterial, MaterialType::External> {
 public:
  static Bool registerPlugin();
  Bool Init(GeListNode*) override;
  bool isEnabled(Int32 id, BaseContainer const&) const override;
  RawMaterialData buildMaterial(BaseMaterial*, MaterialPool*, BaseThread*) const override;
  bool isLinkAllowed(int id, BaseList2D& candidate) const override;
  void getSubmaterials(SubmaterialList&, bool) const override;
  bool getGlPreviewColorAndAlpha(BaseMaterial*, BaseDocument*, NubrixChannelProperties& color,
                                 NubrixChannelProperties& alpha) const override;
  int renderGlPreviewImage(BaseMaterial*, BaseDocument*, BaseThread*, BaseBitmap*, int colourSpace,
                           bool linear) override;

  BaseMaterial* getExternalMaterial() const;  // null: none is linked

  // There is nothing to create from it.
  static EntityHolder<IMaterialHandle> CreateMaterial(AdditionalMaterialInfo const&) { return {}; }
  static IMap* CreateDisplacementMap() { return nullptr; }
};

}
