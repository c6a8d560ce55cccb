// Turns a surface into a lamp.
#include "conversion/ContainerConverter.h"
#include "materials/LightMaterialParameters.h"
#include "materials/utils/ChannelReader.h"
#include "plugin/MaterialPlugin.h"
#include "plugin/Plugin.h"
#include "plugin/PluginIds.h"
#include "tintora/SlotMultiplyMap.h"

namespace Kestal::Nubrix {

namespace {

using namespace LightMaterialParameter;

constexpr auto LEAVES_NO_ALPHA = AlphaInteraction(int(AlphaInteraction::Ignored) + 4);

class LightMaterial final : public NubrixMaterialPlugin<LightMaterial, MaterialType::Light> {
 public:
  static constexpr ::Vector WHITE{1, 1, 1};
  static constexpr Default DEFAULTS[] = {{Emission.color, WHITE}, {Emission.level, 1.0}, {Emission.amount, 1.0},
                                         {Opacity.color, WHITE},  {Opacity.level, 1.0},  {Opacity.amount, 1.0},
                                         {Intensity, 1.0},        {GivesLight, true},    {SurfaceVisible, true},
                                         {Unsampled, false},      {Caustics, true},      {ListMode, true}};

  static Bool registerPlugin() { return registerMaterial("mlightmaterial", 2, 0x11); }

  Bool GetDEnabling(GeListNode* node, DescID const& id, GeData const& value, DESCFLAGS_ENABLE flags,
                    BaseContainer const* entry) override {
    for (Int32 const ofLight : {Directionality, TwoSided, SurfaceVisible, Unsampled, ListMode, List, ListWithChildren})
      if (id[0].id == ofLight && getParameters(node)) return getParameters(node)->GetBool(GivesLight);
    return BaseNubrixMaterial::GetDEnabling(node, id, value, flags, entry);
  }

  bool emitsLight() const override { return true; }

  RawMaterialData buildMaterial(BaseMaterial* material, MaterialPool* pool, BaseThread* thread) const override {
    BaseContainer const& c = *getParameters(material);
    ChannelReader const channels(*pool, c, thread);
    bool const givesLight = c.GetBool(GivesLight, true);

    C4DColorMixedMapSlot glow = channels.readColor(Emission);
    glow.mMultiplier *= float(c.GetFloat(Intensity, 1));
    EmissionData emission;
    emission.color = glow;
    emission.directionality = float(c.GetFloat(Directionality));
    emission.twoSided = bool(c.GetBool(TwoSided));
    emission.emissive = !givesLight;
    emission.unsampled = bool(c.GetBool(Unsampled));
    emission.generatesCaustics = bool(c.GetBool(Caustics));

    CommonMtlData common = ContainerConverter::toMtlData(*material);
    if (c.GetBool(OpacityOn)) common.opacity = channels.readOpacity(Opacity);
    if (givesLight) {
      // A surface that is not shown shines all the same; where one lets light through, it gives less.
      if (c.GetBool(OpacityOn))
        emission.color = MaterialMapSlot(Rgb(1, 1, 1), makeEntity<SlotMultiplyMap>(common.opacity.get(), glow));
      if (!c.GetBool(SurfaceVisible, true)) common.opacity = Rgb();
      ExcludedNodes excluded;
      ContainerConverter::toExcludedNodes(excluded, material->GetDocument(), c, List, ListMode, ListWithChildren);
      emission.excludedNodes = excluded;
    }

    NativeMtlData data;
    data.common = common;
    data.diffuse = Rgb();
    data.emission = emission;
    if (!c.GetBool(VisibleInAlpha, true)) data.alphaInteraction = LEAVES_NO_ALPHA;
    RawMaterialData result;
    result.data = std::move(data);
    result.setVisibilityFromContainer(c);
    result.visibility.visible[int(RayType::normal)] = givesLight;
    result.emits = true;
    return result;
  }
};

}

template<> void registerNode<MaterialType::Light>() { getNubrixPlugin()->registerNubrixPlugin<LightMaterial>(); }

}
