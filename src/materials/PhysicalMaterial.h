#pragma once

#include "plugin/MaterialPlugin.h"
#include "plugin/PluginIds.h"

namespace Kestal::Nubrix {

struct PhysicalMtlHandle;

// The main material: metal or not, with refraction, coating, sheen, volume, subsurface scattering, emission, opacity
// and displacement. A preset sets all that makes a substance; editing any of it afterwards makes the material a custom
// one.
class PhysicalMaterial : public NubrixMaterialPlugin<PhysicalMaterial, MaterialType::Physical> {
 public:
  static Bool registerPlugin();
  Bool Init(GeListNode*) override;
  Bool Read(GeListNode*, HyperFile*, Int32 level) override;
  Bool Message(GeListNode*, Int32 type, void* data) override;
  Bool GetDDescription(GeListNode*, Description*, DESCFLAGS_DESC&) override;
  Bool SetDParameter(GeListNode*, DescID const&, GeData const&, DESCFLAGS_SET&) override;
  bool isEnabled(Int32 id, BaseContainer const&) const override;
  bool isGlassMaterial() const override;
  bool emitsLight() const override;
  Kestal::Stack<ConversionOption> getConversionOptions() override;
  RawMaterialData buildMaterial(BaseMaterial*, MaterialPool*, BaseThread*) const override;
  DisplacementMaterialData buildDisplacement(BaseMaterial*, MaterialPool*, BaseThread*) const override;
  int getGlPreviewSize(BaseMaterial*, int maxSize, int depth) const override;
  bool getGlPreviewColorAndAlpha(BaseMaterial*, BaseDocument*, NubrixChannelProperties& color,
                                 NubrixChannelProperties& alpha) const override;
  int getPorts(ContainerWrapper) const override;
  static BaseMaterial* importMaterial(EntityHolder<PhysicalMtlHandle> const&, BaseDocument*, ImportSettings const&);

 protected:
  std::span<TexturedNumber const> getTexturedNumbers() const override;
};

}
