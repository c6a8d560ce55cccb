// Turns a surface into a lamp.
#include "cinema/BaseDocument.h"
#include "cinema/CustomData.h"
#include "conversion/ContainerConverter.h"
#include "legacy/Legacy.h"
#include "materials/LightMaterialParameters.h"
#include "materials/utils/ChannelBaker.h"
#include "materials/utils/ChannelReader.h"
#include "materials/utils/ChannelWriter.h"
#include "plugin/MaterialParameters.h"
#include "plugin/MaterialPlugin.h"
#include "plugin/PluginIds.h"
#include "plugin/PluginRegister.h"
#include "tintora/SlotMultiplyMap.h"
#include "utils/NodeUtils.h"

namespace Kestal::Nubrix {

namespace {

using namespace LightMaterialParameter;

constexpr auto LEAVES_NO_ALPHA = AlphaInteraction(int(AlphaInteraction::Ignored) + 4);

// What only glows can as well be a material of another kind, unless it glows in a way that only this one has.
bool isLamp(EmissionData const& emission) {
  // Plain glow gives false: emissive set, one-sided, sampled and with caustics. One of these the
  // other way is enough to make it a lamp, which importMaterial() then takes.
  return !emission.emissive.get() || emission.twoSided.get() || emission.unsampled.get() ||
         !emission.generatesCaustics.get();
}

// The document's objects that the core's lamp lights, or leaves out.
void writeLitObjects(BaseContainer& c, ExcludedNodes const& nodes, BaseDocument* document) {
  // The switch has the opposite sense of inclusive: true leaves the listed objects out. It is
  // stored before the early return, so the mode is kept even when no list is written.
  c.SetBool(ListMode, !nodes.inclusive);
  if (nodes.nodes.empty() || !document) return;
  InExcludeData list;
  for (Detail::C4DNodeIterator<BaseObject> object(document->GetFirstObject()); object; ++object)
    if (nodes.contains(*object)) list.InsertObject(*object, 0);
  c.SetData(List, GeData(InExcludeData::ID, list));
  c.SetBool(ListWithChildren, false);  // they are in the list themselves
}

// buildMaterial() and importMaterial() mirror each other: what the first folds into the core's
// light and opacity, the second takes apart again. A change in one needs its match in the other.
class LightMaterial final : public NubrixMaterialPlugin<LightMaterial, MaterialType::Light> {
 public:
  static constexpr ::Vector WHITE{1, 1, 1};
  static constexpr Default DEFAULTS[] = {{Emission.color, WHITE}, {Emission.level, 1.0}, {Emission.amount, 1.0},
                                         {Opacity.color, WHITE},  {Opacity.level, 1.0},  {Opacity.amount, 1.0},
                                         {Intensity, 1.0},        {GivesLight, true},    {SurfaceVisible, true},
                                         {Unsampled, false},      {Caustics, true},      {ListMode, true}};

  static Bool registerPlugin() {
    getPluginRegister().registerDescription(1057333, "mlightmaterial_tooltips");
    return registerMaterial("mlightmaterial", 2, 0x11);
  }

  // Older versions kept visibility under ids of their own; one of them has another meaning now.
  Bool Read(GeListNode* node, HyperFile* file, Int32 level) override {
    Bool const read = BaseNubrixMaterial::Read(node, file, level);
    BaseContainer* const c = getParameters(node);
    if (!c) return read;
    if (level <= 0) Legacy::convertMaterialPreviewOverride(*static_cast<BaseMaterial*>(node));
    // From level 2 on, 14304 is VisibleInAlpha, so a move would take a current value away. Levels
    // 0 and 1 go on.
    if (level > 1) return read;
    constexpr std::pair<Int32, Int32> MOVED[] = {{14301, CommonMaterial::VisibleToCamera},
                                                 {14302, CommonMaterial::VisibleInReflections},
                                                 {14303, CommonMaterial::VisibleInRefractions},
                                                 {14304, CommonMaterial::VisibleInAlpha}};
    for (auto const& [old, current] : MOVED) {
      // Only what the file holds is copied; otherwise the current parameter keeps its value. The
      // old id is removed in either case, or 14304 would be read as VisibleInAlpha.
      if (c->GetType(old) != DataType::None) c->SetBool(current, c->GetBool(old));
      c->Remove(old);
    }
    return read;
  }

  bool isEnabled(Int32 id, BaseContainer const& c) const override {
    // These matter only to a lamp, so GivesLight alone decides and the base is not asked.
    for (Int32 const ofLight : {Directionality, TwoSided, SurfaceVisible, Unsampled, ListMode, List, ListWithChildren})
      if (id == ofLight) return c.GetBool(GivesLight);
    return BaseNubrixMaterial::isEnabled(id, c);
  }

  bool emitsLight() const override { return true; }

  int getGlPreviewSize(BaseMaterial* material, int maxSize, int depth) const override {
    return getTexturedPreviewSize(material, {Emission.texture, Opacity.texture}, maxSize, depth);
  }
  bool getGlPreviewColorAndAlpha(BaseMaterial* material, BaseDocument* document, NubrixChannelProperties& color,
                                 NubrixChannelProperties& alpha) const override {
    BaseContainer const* const c = getParameters(material);
    if (!c) return false;
    constexpr float LOOKS_LIT = 1.5f;
    float const intensity = LOOKS_LIT * float(c->GetFloat(Intensity, 1));
    color.Load(Emission.color, *c, document);
    // The three parts get the same factor: Intensity 2 gives 3, and a missing Intensity gives 1.5.
    for (Rgb* const part : {&color.color, &color.add, &color.scale}) *part = *part * intensity;
    if (c->GetBool(OpacityOn)) alpha.Load(Opacity.color, *c, document);
    return true;
  }

  RawMaterialData buildMaterial(BaseMaterial* material, MaterialPool* pool, BaseThread* thread) const override {
    BaseContainer const& c = *getParameters(material);
    ChannelReader const channels(*pool, c, thread);
    bool const givesLight = c.GetBool(GivesLight, true);

    C4DColorMixedMapSlot glow = channels.readColor(Emission);
    // Intensity goes into the multiplier here, so importMaterial() cannot tell it from the color
    // and leaves it inside the glow.
    glow.mMultiplier *= float(c.GetFloat(Intensity, 1));
    EmissionData emission;
    emission.color = glow;
    emission.directionality = float(c.GetFloat(Directionality));
    emission.twoSided = bool(c.GetBool(TwoSided));
    emission.emissive = !givesLight;
    emission.unsampled = bool(c.GetBool(Unsampled));
    emission.generatesCaustics = bool(c.GetBool(Caustics));

    CommonMtlData common = ContainerConverter::toMtlData(*material);
    // Read before the light is put together, which uses this opacity as its mask. With the switch
    // off, the opacity from toMtlData() stands.
    if (c.GetBool(OpacityOn)) common.opacity = channels.readOpacity(Opacity);
    if (givesLight) {
      // A surface that is not shown shines all the same; where one lets light through, it gives less.
      if (c.GetBool(OpacityOn))
        emission.color = MaterialMapSlot(Rgb(1, 1, 1), makeEntity<SlotMultiplyMap>(common.opacity.get(), glow));
      // Has to follow the masking above: the light keeps the real opacity, and only the surface
      // gets black. The other way round, the light would be multiplied by black and go out. With
      // opacity 0.5 and a glow of 4, the light is 2 whether the surface is shown or not.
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

  // Only of core materials that are nothing but a lamp.
  static BaseMaterial* importMaterial(EntityHolder<NativeMtlHandle> const& handle, BaseDocument* document,
                                      ImportSettings const& settings) {
    MaterialMapSlot const NOTHING;
    NativeMtlData const& data = handle->data;
    // Null turns the material down; a single part that is not empty is enough.
    for (auto const* const part : {&data.diffuse, &data.translucency, &data.reflect, &data.refract})
      if (part->get() != NOTHING) return nullptr;
    EmissionData const emission = data.emission.get();
    if (emission.color.get() == NOTHING || !isLamp(emission)) return nullptr;
    AutoAlloc<BaseMaterial> material(MaterialType::Light);
    if (!material) return nullptr;

    // The light may hold the opacity that masks it, also of a surface that is not shown.
    CommonMtlData const common = data.common.get();
    MaterialMapSlot glow = emission.color.get(), opacity = common.opacity.get();
    // A lamp whose surface has an empty opacity is what buildMaterial() makes with SurfaceVisible
    // off. What gives no light counts as shown whatever its opacity.
    bool const givesLight = !emission.emissive.get(), isShown = !givesLight || opacity != NOTHING;
    auto const masked = dynamicPointerCast<SlotMultiplyMap>(glow.map);
    // On a hidden surface the mask is the only place where the opacity is left, so it is taken as
    // it is. On a shown one the product is split only if its first factor equals the surface's
    // opacity; otherwise it belongs to the glow. A hidden surface of opacity 0.5 comes in as black
    // with a light of 0.5 times the glow, and ends as opacity 0.5, the bare glow and
    // SurfaceVisible off.
    if (masked && (!isShown || masked->data.first.get() == opacity)) {
      opacity = masked->data.first.get();
      glow = masked->data.second.get();
    } else if (!isShown) {
      // Hidden and without a mask: SurfaceVisible already does the hiding. Black kept as the
      // opacity would mask the light too when the material is built again.
      opacity = Rgb(1, 1, 1);
    }

    BaseContainer& c = *material->GetDataInstance();
    ChannelWriter const channels(*material, document, settings);
    ContainerConverter::toMaterial(common, *material, MaterialType::Light);
    channels.writeColor(Emission, glow);
    c.SetFloat(Directionality, emission.directionality.get());
    c.SetBool(TwoSided, emission.twoSided.get());
    c.SetBool(Unsampled, emission.unsampled.get());
    c.SetBool(Caustics, emission.generatesCaustics.get());
    c.SetBool(GivesLight, givesLight);
    // The list concerns lamps alone, as in buildMaterial(), which reads it only with GivesLight
    // on.
    if (givesLight) writeLitObjects(c, emission.excludedNodes.get(), document);
    channels.writeOpacity(Opacity, opacity, OpacityOn);
    c.SetBool(SurfaceVisible, isShown);
    c.SetBool(VisibleInAlpha, getAlphaChoice(data.alphaInteraction.get()) != AlphaInteraction::Ignored);
    return material.Release();
  }
};

}

template<> void registerNode<MaterialType::Light>() { getPluginRegister().registerNubrixPlugin<LightMaterial>(); }

}
