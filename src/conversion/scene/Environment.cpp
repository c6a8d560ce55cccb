#include "conversion/scene/Environment.h"

#include "cinema/BaseDocument.h"
#include "cinema/NodeTypes.h"
#include "conversion/Converter.h"
#include "conversion/scene/converters/Suns.h"
#include "lights/LightParameters.h"
#include "lights/NubrixSun.h"
#include "lights/SunCandidates.h"
#include "lights/SunParameters.h"
#include "renderer/utils/ObjectVisibility.h"
#include "tags/SkyTag.h"
#include "utils/ColorSpace.h"

namespace Conversion {

using namespace Kestal;
using Nubrix::NubrixSun;

namespace {

bool isShining(BaseObject& sun) {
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
  data.dirToSun = getNormalized(vectorCast<Dir>(-light.GetMg().zAxis));
  data.colorMode = Nubrix::Sun::ColorMode::constantWhite;
  data.colorMultiplier = Converter::toRgb(linear * intensity);
}

void fillTarvSun(BaseObject& light, BaseTag& tag, Nubrix::Sun& data) {
  Tags::Tarv::LightTag sun(tag);
  sun.load();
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
  Nubrix::SunCandidates onlyNow;
  BaseObject* first = nullptr;
  for (BaseObject* const object : (candidates ? *candidates : onlyNow).get(document)) {
    if (!isSun(*object) || !isShining(*object)) continue;
    if (!first) first = object;
    if (!suns) break;
    suns->push_back(object);
  }
  return first;
}

uint32_t Environment::countChanges(BaseObject const& light) {
  uint32_t changes = light.GetDirty(Dirty::Data);
  for (BaseObject const* object = &light; object; object = object->GetUp()) changes += object->GetDirty(Dirty::Matrix);
  for (BaseTag* tag = light.GetFirstTag(); tag; tag = tag->GetNext()) {
    if (tag->GetType() != Tags::Tarv::LightTag::TYPE) continue;
    constexpr uint32_t BY_CAMERA = 1u << 31;
    changes += tag->GetDirty(Dirty::Data) + (hasPhysicalCamera(*light.GetDocument()) ? BY_CAMERA : 0);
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
static EntityHolder<SkyMap> createSky(Tags::Tarv::LightTag const& light, Nubrix::Sun const& sun) {
  AutoAlloc<BaseTag> tag(Tags::Nubrix::SkyTag::TYPE);
  if (!tag) return {};
  Tags::Nubrix::SkyTag definition(*tag);
  fillSky(definition, light);
  definition.save();
  auto const map = makeEntity<SkyMap>();
  map->data = tag->GetNodeData<Nubrix::SkyTag>()->getSkyParams();
  NubrixSun::fillSunParamsForSky(sun, map->data);
  return map;
}

Environment::FakeSky Environment::fakeSky(Optional<Nubrix::Sun>& sun, BaseObject* mainSun, BaseDocument& document) {
  BaseTag* const tag = sun && mainSun && mainSun->GetDocument() == &document ? getSunTag(*mainSun) : nullptr;
  if (!tag || tag->GetType() != Tags::Tarv::LightTag::TYPE) return {};
  Tags::Tarv::LightTag light(*tag);
  light.sun.load(*tag);
  if (!light.sun.hasSky) return {};

  FakeSky sky;
  sky.found = true;
  sky.map = createSky(light, *sun);
  sky.source = mainSun;
  sky.visibility = {light.sun.skySeenByOthers, light.sun.skySeenInReflections, light.sun.skySeenThroughRefractions,
                    light.sun.skySeenDirectly};
  return sky;
}

}
