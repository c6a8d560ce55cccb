/*
 * Declares the general material, whose work is spread over several source files that share the
 * parameter ids of GeneralMaterial. Container values go to the renderer through buildMaterial and
 * buildDisplacement, and importMaterial makes the opposite trip. Values from older files pass
 * through upgrade, so the build code can read today's layout alone.
 */
#pragma once

#include "plugin/MaterialPlugin.h"
#include "plugin/PluginIds.h"

namespace Kestal::Nubrix {

struct ImportSettings;

// The general material: diffuse, translucency, reflection, refraction, emission, volume, displacement, bump, opacity.
class NubrixMaterial : public NubrixMaterialPlugin<NubrixMaterial, MaterialType::General> {
 public:
  static Bool registerPlugin();
  Bool Init(GeListNode*) override;
  Bool Read(GeListNode*, HyperFile*, Int32 level) override;
  Bool Message(GeListNode*, Int32 type, void* data) override;
  Bool GetDDescription(GeListNode*, Description*, DESCFLAGS_DESC&) override;
  bool isEnabled(Int32 id, BaseContainer const&) const override;
  bool isGlassMaterial() const override;
  bool emitsLight() const override;
  Kestal::Stack<ConversionOption> getConversionOptions() override;
  RawMaterialData buildMaterial(BaseMaterial*, MaterialPool*, BaseThread*) const override;
  DisplacementMaterialData buildDisplacement(BaseMaterial*, MaterialPool*, BaseThread*) const override;
  void upgradeInDocument(BaseMaterial&, Int32 storedLevel) override;
  bool getGlPreviewColorAndAlpha(BaseMaterial*, BaseDocument*, NubrixChannelProperties& color,
                                 NubrixChannelProperties& alpha) const override;
  int getGlPreviewSize(BaseMaterial*, int maxSize, int depth) const override;
  // Gives back null if no material could be allocated. Otherwise the caller owns the result, which
  // has not been inserted in the document.
  static BaseMaterial* importMaterial(EntityHolder<NativeMtlHandle> const&, BaseDocument*, ImportSettings const&);

 private:
  static void upgrade(BaseMaterial&, Int32 level);  // of the file it was read from
};

}
