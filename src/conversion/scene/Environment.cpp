/*
 * Finds the lights of a document that act as suns, turns them into the renderer's sun data and
 * works out the sky that goes with them. collectAllSuns gives the first shining sun, sunData
 * translates it, and fakeSky takes both: a sky of that sun's own comes first, otherwise the first
 * visible dome light supplies one. findShownSky runs these three in that order and keeps just the
 * light and its reach. countChanges stands apart: it sums change counters, so that a caller can
 * compare two results.
 */
#include "conversion/scene/Environment.h"

#include "cinema/BaseDocument.h"
#include "cinema/NodeTypes.h"
#include "conversion/scene/converters/Suns.h"
#include "conversion/scene/converters/TarvLightValues.h"
#include "conversion/scene/definitions/LooseNode.h"
#include "conversion/scene/definitions/materials/NubrixMaterial.h"
#include "lights/LightParameters.h"
#include "lights/NubrixSun.h"
#include "lights/SunCandidates.h"
#include "lights/SunParameters.h"
#include "renderer/utils/ObjectVisibility.h"
#include "tags/SkyTag.h"
#include "utils/ColorSpace.h"
#include "utils/Converter.h"
#include "utils/NodeLinks.h"

namespace Conversion {

using namespace Kestal;
using Nubrix::NubrixSun;
using Tags::Tarv::LightTag;

namespace {

bool isShining(BaseObject& sun) {
  // The Enabled parameter is read from the renderer's own sun objects alone; a host light has to
  // pass just the visibility test.
  bool const isOn =
      sun.GetType() != NubrixSun::PLUGIN_ID || sun.GetDataInstance()->GetBool(Nubrix::SunParameter::Enabled);
  return isOn && Nubrix::ObjectVisibility::isVisible(sun, nullptr);
}

// The first tag by which a host light is a sun; null: it is none.
BaseTag* getSunTag(BaseObject const& light) {
  if (light.GetType() != Olight) return nullptr;
  for (BaseTag* tag = light.GetFirstTag(); tag; tag = tag->GetNext())
    if (tag->GetType() == NodeType::SunTag || Conversion::isTarvSun(*tag)) return tag;
  return nullptr;
}

// A host light shines along its z axis.
void fillHostSun(BaseObject& light, ::Vector const& color, Float intensity, Nubrix::Sun& data) {
  ::Vector const linear =
      Nubrix::changeColorSpace(color, Nubrix::hasDisplayColors(InitRenderStruct(light.GetDocument())), false);
  data.dirUp = Dir(0, 1, 0);
  // The sun lies opposite to the way the light shines: a z axis of (0, -1, 0), straight down,
  // gives (0, 1, 0).
  data.dirToSun = getNormalized(vectorCast<Dir>(-light.GetMg().zAxis));
  data.colorMode = Nubrix::Sun::ColorMode::constantWhite;
  // The colour mode is constant white, so the whole tint and strength sit in this multiplier: a
  // linear colour of (1, 0.5, 0) at intensity 2 gives (2, 1, 0).
  data.colorMultiplier = Converter::toRgb(linear * intensity);
}

void fillTarvSun(BaseObject& light, BaseTag& tag, Nubrix::Sun& data) {
  LightTag sun(tag);
  sun.load();
  // Direction and colour are filled as for a host sun; the two visibility flags below are added
  // from the tag.
  fillHostSun(light, sun.sun.color, getIntensity(sun, *light.GetDocument()), data);
  data.visibleDirect = sun.common.visibleDirectly;
  data.visibleReflect = sun.common.visibleInReflections;
}

}

bool Environment::isSun(BaseObject const& object) {
  return object.GetType() == NubrixSun::PLUGIN_ID || getSunTag(object);
}

BaseObject* Environment::collectAllSuns(BaseDocument& document, Stack<BaseObject*>* suns,
                                        Nubrix::SunCandidates* candidates) {
  // Stands in for the caller's candidates when there are none, and lasts for this call.
  Nubrix::SunCandidates onlyNow;
  BaseObject* first = nullptr;
  for (BaseObject* const object : (candidates ? *candidates : onlyNow).get(document)) {
    // The candidates are narrowed here: one may be no sun at all, or a sun that is hidden or off.
    if (!isSun(*object) || !isShining(*object)) continue;
    if (!first) first = object;
    // Without a list to fill, the first sun is the whole answer and the search can end.
    if (!suns) break;
    suns->push_back(object);
  }
  return first;
}

uint32_t Environment::countChanges(BaseObject const& light) {
  uint32_t changes = light.GetDirty(Dirty::Data);
  // The direction comes from the global matrix, so moving or turning any parent changes the sun
  // too.
  for (BaseObject const* object = &light; object; object = object->GetUp()) changes += object->GetDirty(Dirty::Matrix);
  for (BaseTag* tag = light.GetFirstTag(); tag; tag = tag->GetNext()) {
    if (tag->GetType() != LightTag::TYPE) continue;
    // The camera's state enters as the top bit, far above the small steps of the counters.
    constexpr uint32_t BY_CAMERA = 1u << 31;
    changes += tag->GetDirty(Dirty::Data) + (hasPhysicalCamera(*light.GetDocument()) ? BY_CAMERA : 0);
    // The texture of a dome may lie in a material. An edit may put another one into its place.
    Nubrix::forEachLinkedNode(*tag, [&](BaseList2D const& linked, bool) {
      // The address, without its lowest four bits, tells one shader from another whose counters
      // happen to be equal.
      if (linked.IsInstanceOf(NodeType::Shader))
        changes += linked.GetDirty(Dirty::Data) + linked.GetHDirty(HDirty::Shaders) + uint32_t(uintptr_t(&linked) >> 4);
    });
  }
  return changes;
}

void Environment::sunData(BaseObject& sun, Nubrix::Sun& data) {
  namespace Host = Nubrix::HostLightParameter;
  if (sun.GetType() == NubrixSun::PLUGIN_ID) return NubrixSun::fillSunParams(sun, data);
  BaseTag* const tag = getSunTag(sun);
  if (!tag) return;
  BaseContainer const& light = *sun.GetDataInstance();
  if (tag->GetType() == NodeType::SunTag)
    fillHostSun(sun, light.GetVector(Host::Colour), light.GetFloat(Host::Brightness), data);
  else
    fillTarvSun(sun, *tag, data);
}

// The same sky as that of the tag into which a conversion turns it.
static EntityHolder<SkyMap> createSky(LightTag const& light, Nubrix::Sun const& sun) {
  // A temporary carrier: the light's values are saved into this tag, read back from it as sky
  // parameters, and the tag is freed on return.
  AutoAlloc<BaseTag> tag(Tags::Nubrix::SkyTag::TYPE);
  if (!tag) return {};
  Tags::Nubrix::SkyTag definition(*tag);
  fillSky(definition, light);
  // Has to come before getSkyParams, which reads the tag and not the definition.
  definition.save();
  auto const map = makeEntity<SkyMap>();
  map->data = tag->GetNodeData<Nubrix::SkyTag>()->getSkyParams();
  NubrixSun::fillSunParamsForSky(sun, map->data);
  return map;
}

// Of a sun of Tarv's that is to have one.
static Environment::FakeSky getSkyOf(BaseObject& light, Nubrix::Sun const& sun) {
  BaseTag* const tag = getSunTag(light);
  // A light that the host's own sun tag makes a sun brings no sky.
  if (!tag || tag->GetType() != LightTag::TYPE) return {};
  LightTag definition(*tag);
  definition.sun.load(*tag);
  if (!definition.sun.hasSky) return {};

  Environment::FakeSky sky;
  sky.found = true;
  sky.map = createSky(definition, sun);
  sky.source = &light;
  sky.visibility = {definition.sun.skySeenByOthers, definition.sun.skySeenInReflections,
                    definition.sun.skySeenThroughRefractions, definition.sun.skySeenDirectly};
  return sky;
}

// What the sky shows. Empty: the host could not make it.
static SharedPtr<BaseMaterial> makeDomeMaterial(LightTag const& dome, BaseDocument& document) {
  BaseMaterial* const node = BaseMaterial::Alloc(Materials::Nubrix::NubrixMaterial::TYPE);
  SharedPtr<BaseList2D> const kept = makeLooseNode(node, document);
  if (!kept) return {};
  Materials::Nubrix::NubrixMaterial material(*node);
  material.emission.enabled = true;
  setColor(material.emission.slot.color, dome);
  setRadiance(material.emission.slot.level, dome, document);
  material.emission.slot.texture = getDomeTexture(dome);
  material.save();
  // Shares ownership with kept, so the node outlives this function.
  return staticPointerCast<BaseMaterial>(kept);
}

// A dome light is around the whole scene.
static Environment::FakeSky getSkyOfDome(BaseObject& light, BaseTag& tag) {
  LightTag dome(tag);
  dome.load();
  if (dome.kind.kind != LightTag::LightKind::Area || dome.area.shape != LightTag::AreaShape::Dome) return {};

  Environment::FakeSky sky;
  // Set whether or not the material below can be made, so a dome always ends the search in
  // fakeSky.
  sky.found = true;
  sky.domeMaterial = makeDomeMaterial(dome, *light.GetDocument());
  sky.domeProjection = Int32(getProjection(dome));
  sky.source = &light;
  sky.visibility = getDomeVisibility(dome);
  return sky;
}

Environment::FakeSky Environment::fakeSky(Optional<Nubrix::Sun>& sun, BaseObject* mainSun, BaseDocument& document,
                                          Nubrix::SunCandidates* candidates) {
  FakeSky sky;
  // A main sun from another document is passed over, and the search goes on with the domes of this
  // one.
  if (sun && mainSun && mainSun->GetDocument() == &document) sky = getSkyOf(*mainSun, *sun);
  Nubrix::SunCandidates onlyNow;
  for (BaseObject* const light : (candidates ? *candidates : onlyNow).get(document)) {
    // Also ends the loop at once when the main sun has already brought a sky.
    if (sky.found) break;
    if (light->GetType() != Olight || !Nubrix::ObjectVisibility::isVisible(*light, nullptr)) continue;
    for (BaseTag* tag = light->GetFirstTag(); tag && !sky.found; tag = tag->GetNext())
      if (tag->GetType() == LightTag::TYPE) sky = getSkyOfDome(*light, *tag);
  }
  return sky;
}

Environment::ShownSky Environment::findShownSky(BaseDocument& document) {
  BaseObject* const mainSun = collectAllSuns(document, nullptr);
  Optional<Nubrix::Sun> sun;
  // Emplacing first gives sunData an object to fill; with no main sun the optional stays empty,
  // and fakeSky goes straight to the domes.
  if (mainSun) sunData(*mainSun, sun.emplace());
  FakeSky const sky = fakeSky(sun, mainSun, document);
  // Without a sky, source is null, and the test of found keeps the default visibility from
  // counting.
  return {sky.source, sky.found && sky.visibility.isFull()};
}

}
