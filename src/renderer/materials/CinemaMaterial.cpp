/*
 * Translates the host's standard material into the core's data. buildCinemaMaterial fills one
 * native surface channel by channel: diffuse, glass, glow and opacity, then at most one
 * reflectance layer. Further layers become covers over this surface in a layered material. If the
 * render settings ask for a single component, it replaces the surface as emitted light and the
 * covers are left out. The order matters, since covers copy glow and opacity from the surface and
 * the shown component is picked from its filled channels.
 */
#include "renderer/materials/CinemaMaterial.h"

#include <algorithm>

#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/RenderData.h"
#include "materials/maps/CinemaMaterialMaps.h"
#include "materials/maps/NubrixBitmap.h"
#include "materials/utils/CinemaMaterialParameters.h"
#include "renderer/MaterialPool.h"
#include "renderer/RenderParameters.h"
#include "renderer/RenderVP.h"
#include "utils/Converter.h"

namespace Kestal::Nubrix {

using namespace CinemaMaterial;

namespace {

using Medium = SimpleMediumParams::MediumParamsData;

float readShare(BaseContainer const& c, Int32 id) { return std::clamp(float(c.GetFloat(id)), 0.f, 1.f); }

// What the transparency lets through, and the reflection that belongs to glass.
void addGlass(NativeMtlData& data, Medium& medium, ChannelReader const& channels) {
  BaseContainer const& c = channels.getParameters();
  C4DColorMixedMapSlot const transparency = channels.readColor(Transparency);
  ColorOrMap const passing = transparency.toColorOrMap(C4DColorMixedMapSlot::ConversionFlag::Simplify);
  // Indices outside 1 to 10 are pulled to the nearer end, so 0.8 becomes 1. Refraction and Fresnel
  // reflection share the result.
  float const ior = std::clamp(float(c.GetFloat(RefractionIor)), 1.f, 10.f);
  // One map, made from the transparency colour, serves all three channels that let light through,
  // so they stay in step.
  data.refract = MaterialMapSlot(Rgb(1, 1, 1), makeEntity<RefractionMap>(passing));
  data.translucency = data.refract.get();
  data.translucencyFraction = data.refract.get();
  data.glassMode = GlassMode::Straight;
  data.refractIor = ior;
  data.refractGlossiness = 1 - readShare(c, RefractionRoughness);
  data.reflect = transparency;
  data.fresnelIor = ior;
  data.reflectGlossiness = 1 - readShare(c, GlassRoughness);

  constexpr double CLEAR = 0.999999;
  ::Vector const absorption = c.GetVector(AbsorptionColor);
  // White absorption takes nothing away, so no medium is made. The darkest channel decides: (1, 1,
  // 0.9) has a minimum of 0.9 and does get one.
  if (std::min({absorption.x, absorption.y, absorption.z}) >= CLEAR) return;
  medium.attenuationColor = Converter::toRgb(absorption);
  medium.attenuationDist = float(c.GetFloat(AbsorptionDistance));
  auto params = makeEntity<SimpleMediumParams>();
  params->data = medium;
  data.medium = EntityHolder<IMediumParams>(params);
}

// --- reflectance layers ---

void addGgxGlossiness(NativeMtlData& data, Layer const& layer, ChannelReader const& channels) {
  // Glossiness is one minus roughness: 0.3 gives 0.7. With a map the sum is left to the slot,
  // which adds the map, scaled by the negated colour, to white: a texel of 0.3 at colour 1 again
  // gives 0.7.
  C4DColorMixedMapSlot const roughness = channels.readNumber(layer.roughness);
  if (roughness.mMap)
    data.reflectGlossiness = MaterialMapSlot(Rgb(1, 1, 1), roughness.mMap, true, roughness.mColor * -1, 1,
                                             MaterialMapSlot::Interpolation::Add);
  else
    data.reflectGlossiness = 1 - roughness.mColor.getMean();
}

// The host counts from another axis, in radians and the other way round.
void addOrientation(NativeMtlData& data, Layer const& layer, ChannelReader const& channels) {
  // The factor is -1 / (2 * pi), which makes turns of the opposite sense out of radians. An angle
  // of 0 gives 0.75, and a quarter turn of 1.5708 gives 0.75 - 0.25 = 0.5. Both branches do the
  // same sum, one inside the map slot and one at once.
  constexpr float START = 0.75f, TURNS_PER_RADIAN = -0.15915494f;
  C4DColorMixedMapSlot const angle = channels.readNumber(layer.orientation);
  if (angle.mMap)
    data.anisotropyRotation = MaterialMapSlot(Rgb(START, START, START), angle.mMap, true,
                                              Rgb(TURNS_PER_RADIAN, TURNS_PER_RADIAN, TURNS_PER_RADIAN), 1,
                                              MaterialMapSlot::Interpolation::Add);
  else
    data.anisotropyRotation = START + angle.mColor.getMean() * TURNS_PER_RADIAN;
}

void addReflection(NativeMtlData& data, Layer const& layer, ChannelReader const& channels) {
  enum Type { Ggx = 3, Anisotropic = 6, Lambertian = 7, OrenNayar = 8 };
  BaseContainer const& c = channels.getParameters();
  switch (c.GetInt32(layer.type)) {
    case Anisotropic:
      data.lobeType = BsdfLobeType::Anisotropic;
      data.anisotropy = ReflectionAnisotropyMap::makeColorOrMap(layer, channels);
      data.anisotropyMode = BsdfAnisotropyMode::Object;
      addOrientation(data, layer, channels);
      data.reflectGlossiness = ReflectionGlossinessMap::makeColorOrMap(layer, channels);
      break;
    case Ggx:
      data.lobeType = BsdfLobeType::Ggx;
      addGgxGlossiness(data, layer, channels);
      break;
    case Lambertian:
    case OrenNayar:  // matt, whatever their roughness
      data.lobeType = BsdfLobeType::Phong;
      data.reflectGlossiness = 0.f;
      break;
    // Type numbers without a case of their own become Phong with the layer's glossiness.
    default:
      data.lobeType = BsdfLobeType::Phong;
      data.reflectGlossiness = ReflectionGlossinessMap::makeColorOrMap(layer, channels);
  }
  data.reflect = ReflectionColorMap::makeColorOrMap(layer, channels);
  // A layer whose Fresnel setting is 0 gets MIRROR instead of an index of its own.
  data.fresnelIor = c.GetInt32(layer.fresnel) ? MaterialMapSlot(channels.readIor(layer.ior)) : MaterialMapSlot(MIRROR);
}

// A reflection over others takes its share of the light and leaves them the rest. Glow and opacity are the material's,
// so they are the same in all layers.
LayeredMtlData::MtlEntry makeCover(Layer const& layer, ChannelReader const& channels, NativeMtlData const& base) {
  NativeMtlData data;
  data.common = base.common.get();
  data.emission = base.emission.get();
  addReflection(data, layer, channels);
  // The cover map takes in both the reflection colour and the Fresnel index, so it must be made
  // before the two are overwritten. It then serves as the reflection and as the layer's blend
  // amount, and MIRROR keeps the Fresnel effect from being applied a second time.
  MaterialMapSlot const cover(Rgb(1, 1, 1), makeEntity<ReflectionCoverMap>(data.reflect.get(), data.fresnelIor.get()));
  data.reflect = cover;
  data.fresnelIor = MIRROR;
  return {RawMaterialData::createMaterial<NativeMtlHandle>(data), cover};
}

Stack<Layer> getActiveLayers(BaseMaterial& material) {
  Stack<Layer> layers;
  if (!material.GetDataInstance()->GetBool(ReflectanceOn)) return layers;
  // Null and inactive layers are dropped and the rest keep the host's order. With layer 0 switched
  // off and 1 and 2 on, the result holds 1 and 2, and 1 is the one that can go into the surface
  // itself.
  for (Int32 i = 0; i < material.GetReflectionLayerCount(); ++i) {
    ReflectionLayer const* const layer = material.GetReflectionLayer(i);
    if (layer && layer->GetFlags() & ReflectionLayer::Active) layers.push_back(Layer(layer->GetDataID()));
  }
  return layers;
}

// --- what the render settings show instead ---

MapDebugVisualizationMode getShownComponent(MaterialPool const& pool) {
  MapDebugVisualizationMode shown{};
  if (pool.getFlags().has(MaterialPool::Flag::NoHostShading)) return shown;
  // There is no early exit, so among several matching posts the last one decides.
  for (BaseVideoPost* post = RenderVP::find(pool.getDocument()); post; post = post->GetNext())
    if (post->IsInstanceOf(RenderVP::PLUGIN_ID))
      shown = MapDebugVisualizationMode(post->GetDataInstance()->GetInt32(RenderParameters::ShownComponent));
  return shown;
}

// Empty: nothing is to be shown instead.
Optional<MaterialMapSlot> getComponent(MapDebugVisualizationMode component, NativeMtlData const& data,
                                       Medium const& medium) {
  if (component == MapDebugVisualizationMode::None) return {};
  // The order must follow the enum from DiffuseComponent on, because a mode's distance from it is
  // the index: two past DiffuseComponent picks data.reflect. A slot inserted in the middle would
  // shift all later ones.
  MaterialMapSlot const slots[] = {data.diffuse.get(),
                                   data.translucency.get(),
                                   data.reflect.get(),
                                   data.refract.get(),
                                   data.translucencyFraction.get(),
                                   medium.attenuationColor.get(),
                                   medium.scatteringAlbedo.get(),
                                   data.refractGlossiness.get(),
                                   data.refractIor.get(),
                                   data.reflectGlossiness.get(),
                                   data.anisotropy.get(),
                                   data.anisotropyRotation.get(),
                                   data.fresnelIor.get(),
                                   data.emission.get().color.get()};
  int const index = int(component) - int(MapDebugVisualizationMode::DiffuseComponent);
  if (index < 0 || index >= int(std::size(slots))) return {};
  return slots[index];
}

}

RawMaterialData buildCinemaMaterial(MaterialPool& pool, BaseMaterial& material, BaseThread* thread) {
  BaseContainer const& c = *material.GetDataInstance();
  ChannelReader const channels(pool, c, thread);
  NativeMtlData data;
  RawMaterialData result;
  bool const isGlass = c.GetBool(TransparencyOn);
  if (c.GetBool(ColorOn)) data.diffuse = channels.readColor(Color);
  if (isGlass) addGlass(data, result.medium, channels);
  if (c.GetBool(LuminanceOn)) {
    EmissionData emission = data.emission.get();
    emission.color = channels.readColor(Luminance);
    data.emission = emission;
  }
  if (c.GetBool(AlphaOn)) {
    CommonMtlData common = data.common.get();
    C4DColorMixedMapSlot opacity = channels.readOpacity(Alpha);
    // If the image yields no alpha map, the opacity map stays as it was read.
    if (c.GetBool(AlphaOfImage, true))
      if (EntityHolder<IMap> const alpha = NubrixBitmap::getAlphaMap(opacity.mMap)) opacity.mMap = alpha;
    common.opacity = opacity;
    data.common = common;
  }

  // The surface itself has room for one reflection; the others lie over it.
  Stack<Layer> const layers = getActiveLayers(material);
  // Glass already uses the surface's reflection, so all its layers become covers. Two active
  // layers make two covers on glass, but one reflection and one cover without transparency.
  int const firstCover = isGlass ? 0 : 1;
  if (!isGlass && !layers.empty()) addReflection(data, layers[0], channels);

  Optional<MaterialMapSlot> const component = getComponent(getShownComponent(pool), data, result.medium);
  if (component) debugMapInMaterial(*component, data);
  // The surface alone is enough if there are no layers, or a single one without glass.
  if (component || layers.size() <= firstCover) {
    result.data = std::move(data);
    return result;
  }
  LayeredMtlData stack;
  stack.baseMaterial = RawMaterialData::createMaterial<NativeMtlHandle>(data);
  for (int i = firstCover; i < layers.size(); ++i) stack.layers.appendItem(makeCover(layers[i], channels, data));
  result.data = std::move(stack);
  // The medium goes with the base surface, which got it in addGlass, so the layered result is
  // reset to a default one.
  result.medium = Medium();
  return result;
}

// Emission fields that are not set here, such as generatesCaustics, keep the material's values.
void debugMapInMaterial(MaterialMapSlot slot, NativeMtlData& material) {
  for (auto* channel : {&material.diffuse, &material.translucency, &material.reflect, &material.refract,
                        &material.translucencyFraction})
    *channel = Rgb();
  EmissionData emission = material.emission.get();
  emission.color = slot;
  emission.directionality = 0.f;
  emission.twoSided = false;
  emission.shadowless = false;
  emission.emissive = false;
  emission.unsampled = false;
  material.emission = emission;
}

}
