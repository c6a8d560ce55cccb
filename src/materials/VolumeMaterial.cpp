// Fills objects with fog, smoke or glowing gas; their surface does not show.
#include <algorithm>

#include "conversion/ContainerConverter.h"
#include "legacy/Legacy.h"
#include "materials/utils/ChannelBaker.h"
#include "materials/utils/ChannelReader.h"
#include "materials/utils/ChannelWriter.h"
#include "plugin/MaterialPlugin.h"
#include "plugin/PluginIds.h"
#include "plugin/PluginRegister.h"
#include "utils/DocumentUtils.h"

namespace Kestal::Nubrix {

namespace {

constexpr ColorChannel Absorption(15110), Scattering(15210), Emission = ColorChannel(15310).withoutLevel();
constexpr Int32 AbsorptionDistance = 15120, Directionality = 15220, SingleScattering = 15230;
// Bundles the ids that absorption and scattering need, so that readMedium and writeMedium work on
// the same set.
constexpr MediumChannel Medium{Absorption, Scattering, AbsorptionDistance, Directionality, SingleScattering};
constexpr Int32 EmissionDistance = 15320, Mapping = 15410, StepSize = 15420;

// The visible result is a medium inside a surface that neither colours nor bends light.
// buildMaterial makes that pair, and importMaterial accepts core materials of the same shape.
class VolumeMaterial final : public NubrixMaterialPlugin<VolumeMaterial, MaterialType::Volume> {
 public:
  static constexpr ::Vector WHITE{1, 1, 1}, GREY{0.5, 0.5, 0.5};
  static constexpr Default DEFAULTS[] = {{Absorption.color, GREY}, {Absorption.level, 1.0},  {Absorption.amount, 1.0},
                                         {Scattering.level, 1.0},  {Scattering.amount, 1.0}, {Emission.color, WHITE},
                                         {Emission.amount, 1.0},   {StepSize, 10.0}};

  static Bool registerPlugin() {
    getPluginRegister().registerDescription(1057332, "mvolumematerial_tooltips");
    return registerMaterial("mvolumematerial", 2, 0x11);
  }

  // The stored data has to be read before it can be upgraded. Level 0 gets both conversions, level
  // 1 just the one for the mask, and level 2 or later is left alone.
  Bool Read(GeListNode* node, HyperFile* file, Int32 level) override {
    Bool const read = BaseNubrixMaterial::Read(node, file, level);
    if (level > 1 || !getParameters(node)) return read;
    BaseMaterial& material = *static_cast<BaseMaterial*>(node);
    if (level <= 0) Legacy::convertMaterialPreviewOverride(material);
    Legacy::maskPropagationUpgrade(material);
    return read;
  }

  int getGlPreviewSize(BaseMaterial* material, int maxSize, int depth) const override {
    return getTexturedPreviewSize(material, {Absorption.texture}, maxSize, depth);
  }
  bool getGlPreviewColorAndAlpha(BaseMaterial* material, BaseDocument* document, NubrixChannelProperties& color,
                                 NubrixChannelProperties& alpha) const override {
    BaseContainer const* const c = getParameters(material);
    if (!c) return false;
    color.Load(Absorption.color, *c, document);
    // A fixed half transparency, as a volume has no opacity setting to take it from.
    alpha.color = {0.5f, 0.5f, 0.5f};
    return true;
  }

  RawMaterialData buildMaterial(BaseMaterial* material, MaterialPool* pool, BaseThread* thread) const override {
    BaseContainer const& c = *getParameters(material);
    ChannelReader const channels(*pool, c, thread);

    SimpleMediumParams::MediumParamsData medium = channels.readMedium(Medium);
    medium.emissionColor = channels.readAmounts(Emission);
    medium.emissionDist = float(c.GetFloat(EmissionDistance));
    // The step size matters for 3D mapping alone; otherwise mode and step keep the defaults of the
    // medium.
    if (c.GetInt32(Mapping) == int(Mode::Mapping3D)) {
      constexpr float SMALLEST = 1e-6f;
      medium.mappingMode = Mode::Mapping3D;
      // Keeps the step above zero: a stored 0 becomes 0.000001. The 1 is used just when the
      // container has no entry.
      medium.stepSize = std::max(float(c.GetFloat(StepSize, 1)), SMALLEST);
    }
    auto const params = makeEntity<SimpleMediumParams>();
    params->data = medium;

    // A surface that lets all light pass as it comes.
    NativeMtlData data;
    CommonMtlData common = ContainerConverter::toMtlData(*material);
    common.opacity = Rgb();
    data.common = common;
    data.diffuse = Rgb();
    // Full refraction with an index of 1 lets rays go straight on without bending.
    data.refract = 1.f;
    data.refractIor = 1.f;
    data.medium = EntityHolder<IMediumParams>(params);
    RawMaterialData result;
    result.data = std::move(data);
    // The medium is handed over twice, inside the surface data through params and here on its own.
    result.medium = medium;
    return result;
  }

  // Only of core materials that have no surface.
  static BaseMaterial* importMaterial(EntityHolder<NativeMtlHandle> const& handle, BaseDocument* document,
                                      ImportSettings const& settings) {
    MaterialMapSlot const NOTHING;
    NativeMtlData const& data = handle->data;
    CommonMtlData const common = data.common.get();
    // Gives null if the material has no medium or one of another kind, and the import then
    // declines with null. The tests come before the allocation, so nothing has to be undone.
    auto const params = dynamicPointerCast<SimpleMediumParams>(data.medium.get());
    if (!params || data.diffuse.get() != NOTHING || common.opacity.get() != NOTHING) return nullptr;
    AutoAlloc<BaseMaterial> material(MaterialType::Volume);
    if (!material) return nullptr;

    BaseContainer& c = *material->GetDataInstance();
    ChannelWriter const channels(*material, document, settings);
    // With an import scale of 1 and a document unit of 10 mm this is 0.1, so an emission distance
    // of 20 is stored as 2.
    double const scale = settings.scale / getDocumentToMmUnitScale(document);
    SimpleMediumParams::MediumParamsData const& medium = params->data;
    ContainerConverter::toMaterial(common, *material, MaterialType::Volume);
    channels.writeMedium(Medium, medium, scale);
    channels.writeAmounts(Emission, medium.emissionColor.get());
    c.SetFloat(EmissionDistance, medium.emissionDist.get() * scale);
    c.SetInt32(Mapping, int(medium.mappingMode.get()));
    // In other mapping modes the step size that the new material started with stays in the
    // container.
    if (medium.mappingMode.get() == Mode::Mapping3D) c.SetFloat(StepSize, medium.stepSize.get() * scale);
    return material.Release();
  }

 private:
  using Mode = SimpleMediumParams::TextureMappingMode;
};

}

template<> void registerNode<MaterialType::Volume>() { getPluginRegister().registerNubrixPlugin<VolumeMaterial>(); }

}
