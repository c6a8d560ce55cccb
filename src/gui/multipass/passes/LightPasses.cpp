// The passes of the light mix.
#include <algorithm>

#include "cinema/GeResource.h"
#include "cinema/HostDialogs.h"
#include "cinema/NodeTypes.h"
#include "conversion/ContainerConverter.h"
#include "conversion/scene/Environment.h"
#include "gui/multipass/passes/LightSelectParameters.h"
#include "gui/multipass/passes/PassFamilies.h"
#include "lights/NubrixSkyObject.h"
#include "renderer/utils/C4DSky.h"
#include "renderer/utils/RayObjectHelpers.h"
#include "utils/NodeUtils.h"

namespace Kestal::Nubrix::Multipass {

namespace {

constexpr Int32 TakesRest = 1;  // of LightSelectParameter::Rest
constexpr Int32 MixToneMapping = 10941, MixPostEffects = 10942;

bool takesRest(BaseList2D& node) {
  BaseContainer const& c = *node.GetDataInstance();
  // The type is tested before the mode, because the list also holds folders and passes of other
  // kinds.
  return node.GetType() == HiddenType::Pass && c.GetInt32(PassParameter::Type) == Int32(RenderPassType::LightSelect) &&
         c.GetInt32(LightSelectParameter::Rest) == TakesRest;
}

BaseList2D* findOtherWithRest(GeListNode const& pass) {
  GeListHead const* const passes = pass.GetListHead();
  // A pass that is in no list yet has no rivals and may take the rest.
  if (!passes) return nullptr;
  for (Detail::C4DNodeIterator<GeListNode> node(passes->GetFirst()); node; ++node)
    if (*node != &pass && takesRest(static_cast<BaseList2D&>(**node))) return static_cast<BaseList2D*>(*node);
  return nullptr;
}

// What shines on the whole scene stands apart from the objects: also what generators take in or make.
Stack<BaseObject*> findInfiniteLights(PassInitializationData const& data) {
  Stack<BaseObject*> lights;
  if (data.document) Conversion::Environment::collectAllSuns(*data.document, &lights);
  // Without a sky there are only the suns of the document.
  if (!data.sky) return lights;
  for (BaseObject* source : data.sky->getSources())
    if (source) lights.push_back(source);
  for (BaseObject* sky : data.sky->getSkyObjects()) lights.push_back(sky);
  return lights;
}

bool isMadeByListed(BaseObject& light, ExcludedNodes const& listed) {
  // Climbs from the top generator for as long as the object is controlled by a parent, and stops
  // at the first listed one. So a light counts when the user listed only the generator that made
  // it. If the climb ends at an object that is not listed, the answer is no.
  BaseObject* object = getTopGenerator(&light);
  while (!listed.contains(object) && object->HasBits(NodeBit::Control) && object->GetUp()) object = object->GetUp();
  return listed.contains(object);
}

}

void LightSelectPassInterface::loadDefaults(ContainerWrapper c) const {
  BasePassInterface::loadDefaults(c);
  LightSelectParameter::loadMixDefaults(*c);
}

void LightSelectPassInterface::ensureSinglePassInRestMode(GeListNode& node, bool showMessage) {
  constexpr Int32 OTHER_HAS_REST = 1578, EXCLAMATION = 48;
  // Within a list the pass that already takes the rest keeps it: if A has it and the user asks for
  // it on B, B is set to 0 and A stays as it is.
  BaseList2D* const other = findOtherWithRest(node);
  if (other && showMessage) GeOutString(GeLoadString(OTHER_HAS_REST, other->GetName()), EXCLAMATION);
  // Not as a parameter: that would ask this pass again.
  static_cast<BaseList2D&>(node).GetDataInstance()->SetInt32(LightSelectParameter::Rest, other ? 0 : TakesRest);
}

bool LightSelectPassInterface::setParameterHook(GeListNode& node, DescID const& id, WrappedGeData value,
                                                DESCFLAGS_SET flags) const {
  // Other values, such as switching the mode off, cannot cause a conflict and are stored in the
  // ordinary way.
  if (id[0].id != LightSelectParameter::Rest || !value || value->GetInt32() != TakesRest) return false;
  // Only a change by the user brings up the message. Returning true afterwards keeps the node from
  // storing the requested value over the one chosen here.
  ensureSinglePassInRestMode(node, Has(flags, DESCFLAGS_SET::UserInteraction));
  return true;
}

void LightSelectPassInterface::passInserted(GeListNode& node) const {
  // A pass that comes into a list with its mode already set, where another has the rest, gives it
  // up without a message.
  if (takesRest(static_cast<BaseList2D&>(node))) ensureSinglePassInRestMode(node, false);
}

Optional<RenderElementData> LightSelectPassInterface::buildPass(GeListNode const* node,
                                                                PassInitializationData const& data) const {
  RenderElementData element = buildShared(node);
  ConstContainerWrapper const c = getParameters(node);
  // Without a node there are no sources, and the element has only its shared values.
  if (!c) return element;
  RenderElementParams::LightSelect lights;
  lights.includeRest = c->GetInt32(LightSelectParameter::Rest) == TakesRest;

  ExcludedNodes sources;
  if (auto const* const list =
          static_cast<InExcludeData*>(c->FindCustomData(LightSelectParameter::Sources, InExcludeData::ID)))
    ContainerConverter::toExcludedNodes(sources, data.document, *list, c->GetBool(LightSelectParameter::WithChildren));

  // Has to come before the loop below, which sorts everything in sources, including the lights
  // added here.
  for (BaseObject* light : findInfiniteLights(data))
    if (isMadeByListed(*light, sources)) sources.insert(OpaqueHandle(light));

  // The core knows the scene's environment by an empty handle, the renderer's own skies by their nodes. A light may
  // bring a sky and shine besides.
  for (OpaqueHandle const& source : sources.nodes) {
    auto const* const object = source.isType<BaseObject>() ? static_cast<BaseObject const*>(source.pointer) : nullptr;
    // The test for null matters: a handle of another type has no object, and it must not match an
    // empty entry among the sky's sources.
    auto const isSource = [&](BaseObject const* behind) { return object && behind == object; };
    bool const isBehindSky = data.sky && std::ranges::any_of(data.sky->getSources(), isSource);
    if (isBehindSky) lights.includedEnvironments.appendItem({});
    // A source behind the sky has already been entered as the empty handle, and only an Olight is
    // also listed as a node. A NubrixSkyObject that is not behind the sky goes to the environments
    // by its own handle. Everything else, including handles without an object, goes to the nodes.
    if (!isBehindSky && object && object->GetType() == NubrixSkyObject::PLUGIN_ID)
      lights.includedEnvironments.appendItem(source);
    else if (!isBehindSky || object->GetType() == Olight)
      lights.includedNodes.appendItem(source);
  }
  element.lightSelect = lights;
  return element;
}

void LightMixPassInterface::loadDefaults(ContainerWrapper c) const {
  BasePassInterface::loadDefaults(c);
  c->SetBool(MixToneMapping, true);
  c->SetBool(MixPostEffects, true);
}

Optional<RenderElementData> LightMixPassInterface::buildPass(GeListNode const* node,
                                                             PassInitializationData const&) const {
  RenderElementData element = buildShared(node);
  ConstContainerWrapper const c = getParameters(node);
  // On when there is no node, and also when the node has no value stored, in line with
  // loadDefaults.
  element.switchB = !c || c->GetBool(MixToneMapping, true);
  element.switchC = !c || c->GetBool(MixPostEffects, true);
  return element;
}

}
