#include "conversion/scene/Environment.h"

#include "cinema/BaseDocument.h"
#include "cinema/NodeTypes.h"
#include "conversion/Converter.h"
#include "lights/LightParameters.h"
#include "lights/NubrixSun.h"
#include "lights/SunCandidates.h"
#include "lights/SunParameters.h"
#include "renderer/utils/ObjectVisibility.h"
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

// A host light shines along its z axis.
void fillHostSun(BaseObject& light, Nubrix::Sun& data) {
  namespace Host = Nubrix::HostLightParameter;
  BaseContainer const& container = *light.GetDataInstance();
  ::Vector const color = Nubrix::changeColorSpace(
      container.GetVector(Host::Colour), Nubrix::hasDisplayColors(InitRenderStruct(light.GetDocument())), false);
  data.dirUp = Dir(0, 1, 0);
  data.dirToSun = getNormalized(vectorCast<Dir>(-light.GetMg().zAxis));
  data.colorMode = Nubrix::Sun::ColorMode::constantWhite;
  data.colorMultiplier = Converter::toRgb(color * container.GetFloat(Host::Brightness));
}

}

bool Environment::isSun(BaseObject const& object) {
  return object.GetType() == NubrixSun::PLUGIN_ID || (object.GetType() == Olight && object.GetTag(NodeType::SunTag));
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

uint32_t Environment::countSunChanges(BaseObject const& sun) {
  uint32_t changes = sun.GetDirty(Dirty::Data);
  for (BaseObject const* object = &sun; object; object = object->GetUp()) changes += object->GetDirty(Dirty::Matrix);
  return changes;
}

void Environment::sunData(BaseObject& sun, Nubrix::Sun& data) {
  if (sun.GetType() == NubrixSun::PLUGIN_ID)
    NubrixSun::fillSunParams(sun, data);
  else if (isSun(sun))
    fillHostSun(sun, data);
}

}
