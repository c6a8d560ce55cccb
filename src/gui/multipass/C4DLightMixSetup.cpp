/*
 * Finds the lights of a document, groups them by the chosen mode and turns each group into a
 * light-select pass. Counting and creating both go through findGroups, so the number reported for
 * a mode is the number of passes that creation then attempts. Creation is one undo step in a fixed
 * order: the old light-select passes go, a light mix is added if there is none, the new passes are
 * appended, and the pass list is switched on. Groups are looked up anew on each call; the image
 * size alone is read once, in the constructor.
 */
#include "gui/multipass/C4DLightMixSetup.h"

#include <algorithm>

#include "cinema/CustomData.h"
#include "cinema/NodeTypes.h"
#include "cinema/Registration.h"
#include "cinema/RenderData.h"
#include "gui/multipass/passes/BasePassInterface.h"
#include "gui/multipass/passes/LightSelectParameters.h"
#include "plugin/PluginIds.h"
#include "renderer/Multipass.h"
#include "utils/NodeUtils.h"
#include "utils/RenderSettingsParameters.h"

namespace Kestal::Nubrix {

using namespace Multipass;

namespace {

using Mode = ILightMixSetup::GroupingMode;
using Options = ILightMixSetup::Options;

Flags<LightCheckFlags> getLightTest(Flags<Options> options, bool resolvesInstances) {
  Flags<LightCheckFlags> flags;
  if (options.has(Options::StrictLights)) flags = flags | LightCheckFlags::IgnoreVisibility;
  if (resolvesInstances) flags = flags | LightCheckFlags::ResolveInstances;
  return flags;
}

bool isGenerator(BaseObject const& object) { return object.GetInfo() & PluginInfo::Object::Generator; }

// Groups of lights as the user has put them together in the tree.
class HierarchyGroups {
 public:
  explicit HierarchyGroups(Flags<LightCheckFlags> test) : mTest(test) {}

  // A light at the top level is a group by itself, since it has no parent to stand for it. The
  // result is moved out of the member, so a finder serves one call.
  Stack<BaseObject*> find(BaseObject* first) {
    for (BaseObject* object = first; object; object = object->GetNext())
      if (isLightNode(object, {}, mTest))
        mFound.push_back(object);
      else if (BaseObject* const group = findBelow(*object, isGenerator(*object)))
        mFound.push_back(group);
    return std::move(mFound);
  }

 private:
  // Returns the parent when it is a group itself: it has lights of its own, or a generator makes something of them.
  BaseObject* findBelow(BaseObject& parent, bool isInGenerator) {
    // Whatever mFound gains beyond this mark was found below this parent, and can be withdrawn
    // should the parent become the group.
    int const foundBefore = mFound.size();
    Stack<BaseObject*> groups;
    bool hasLight = false;
    for (BaseObject* child = parent.GetDown(); child; child = child->GetNext()) {
      if (isLightNode(child, {}, mTest)) {
        hasLight = true;
      } else if (BaseObject* const group = findBelow(*child, isInGenerator || isGenerator(*child))) {
        groups.push_back(group);
        // A child group for which emitsLight holds counts as a light of this parent, which then
        // takes over the whole group.
        hasLight |= emitsLight(group);
      }
    }
    // Example: A holds B and C, neither of which emits light, and each has one light. B and C come
    // back as groups; A has no light of its own, so it returns null and both are kept. Inside a
    // generator A is returned instead and stands for both.
    if (hasLight || (isInGenerator && !groups.empty())) {
      // It takes all lights below it, and each light belongs to one group.
      while (mFound.size() > foundBefore) mFound.pop_back();
      return &parent;
    }
    for (BaseObject* group : groups) mFound.push_back(group);
    return nullptr;
  }

  Flags<LightCheckFlags> mTest;
  Stack<BaseObject*> mFound;
};

// What a generator makes of lights counts as its own.
BaseObject* getShownObject(BaseObject& light) {
  BaseObject* shown = &light;
  // The walk goes on to the root, so the outermost generator wins. If a light is controlled by G1,
  // and G1 by G2, the result moves from the light to G1 and then to G2. Without a control bit on
  // the way it stays the light itself.
  for (BaseObject* object = &light; object; object = object->GetUp())
    if (object->HasBits(NodeBit::Control) && object->GetUp()) shown = object->GetUp();
  return shown;
}

bool isAncestor(BaseObject const& object, BaseObject const& of) {
  BaseObject const* up = of.GetUp();
  while (up && up != &object) up = up->GetUp();
  return up;
}

// Instances that show the light.
Stack<BaseObject*> findInstances(BaseDocument& document, BaseObject& light, Flags<LightCheckFlags> test) {
  Stack<BaseObject*> instances;
  for (Detail::C4DNodeIterator<BaseObject> object(document.GetFirstObject()); object; ++object) {
    if (!(*object)->IsInstanceOf(Oinstance)) continue;
    // An instance counts if it resolves to the light itself, or if the light lies below it and its
    // cache holds a light that passes the test.
    bool const shows =
        getRealNodeInstance(*object) == &light || (isAncestor(**object, light) && hasLightInCache(*object, {}, test));
    if (shows) instances.push_back(*object);
  }
  return instances;
}

Stack<BaseObject*> findPasses(GeListHead const& passes, RenderPassType type) {
  Stack<BaseObject*> found;
  for (Detail::C4DNodeIterator<GeListNode> node(passes.GetFirst()); node; ++node) {
    auto* const pass = static_cast<BaseObject*>(*node);
    if (pass->GetDataInstance()->GetInt32(PassParameter::Type) == Int32(type)) found.push_back(pass);
  }
  return found;
}

}

C4DLightMixSetup::C4DLightMixSetup(BaseDocument& document, GeListHead& passes) : mPasses(passes), mDocument(document) {
  // In 64 bits, because the whole product is then computed so: 1920 x 1080 gives 33,177,600 bytes,
  // while 16384 x 16384 would already exceed 32 bits. Without active render settings the size
  // stays 0.
  constexpr int64_t PIXEL_BYTES = 16;
  RenderData const* const settings = document.GetActiveRenderData();
  if (!settings) return;
  BaseContainer const size = settings->GetData();
  mImageBytes =
      PIXEL_BYTES * size.GetInt32(RenderSettingsParameter::Width) * size.GetInt32(RenderSettingsParameter::Height);
}

bool C4DLightMixSetup::hasLightSelectElements() const {
  return !findPasses(mPasses, RenderPassType::LightSelect).empty();
}

int C4DLightMixSetup::getNumLayers(Mode mode, Flags<Options> options) const { return findGroups(mode, options).size(); }

int64_t C4DLightMixSetup::getElementSize(Flags<Options> options) const {
  return mImageBytes * (options.has(Options::ThirdImage) ? 3 : 2);
}

Stack<BaseObject*> C4DLightMixSetup::findGroups(Mode mode, Flags<Options> options) const {
  // With one pass per light, instances are not resolved here; createLightSelect adds them to the
  // pass of the light that they show.
  Flags<LightCheckFlags> const test = getLightTest(options, mode != Mode::EachLight);
  if (mode == Mode::Hierarchy) return HierarchyGroups(test).find(mDocument.GetFirstObject());
  Stack<BaseObject*> lights;
  for (Detail::C4DNodeIterator<BaseObject> object(mDocument.GetFirstObject()); object; ++object)
    if (isLightNode(*object, {}, test)) {
      BaseObject* const shown = getShownObject(**object);
      // Several lights of one generator lead to the same shown object, which must give only one
      // pass.
      if (std::find(lights.begin(), lights.end(), shown) == lights.end()) lights.push_back(shown);
    }
  return lights;
}

void C4DLightMixSetup::createElements(Mode mode, Flags<Options> options) {
  mDocument.StartUndo();
  // The passes are collected before the first is freed, so that no iterator stands on a deleted
  // node.
  Stack<BaseObject*> former = findPasses(mPasses, RenderPassType::LightSelect);
  for (; !former.empty(); former.pop_back()) {  // children before their parents
    BaseObject* pass = former.back();
    // The undo for a deletion has to be recorded while the node is still in the list; the one for
    // a new node comes after its insertion.
    mDocument.AddUndo(UNDOTYPE::DELETEOBJ, pass);
    pass->Remove();
    BaseObject::Free(pass);
  }

  // An existing light mix stays as it is, with its settings.
  if (findPasses(mPasses, RenderPassType::LightMix).empty()) {
    if (BaseObject* const mix = BasePassInterface::createPassNode(RenderPassType::LightMix).release()) {
      mix->SetName("Interactive LightMix");
      mPasses.InsertLast(mix);
      mDocument.AddUndo(UNDOTYPE::NEWOBJ, mix);
    }
  }
  for (BaseObject* group : findGroups(mode, options)) createLightSelect(*group, mode, options);
  // Nothing would be rendered of them otherwise.
  BaseList2D* const hook = mDocument.FindSceneHook(HiddenType::PassesHook);
  // Looked up again after the creation: with no groups, or if no pass could be allocated, the
  // switch is left alone.
  if (hook && hasLightSelectElements() && !hook->GetDataInstance()->GetBool(PassListParameter::Enabled)) {
    mDocument.AddUndo(UNDOTYPE::CHANGE_SMALL, hook);
    hook->SetParameter(DescID(PassListParameter::Enabled), true);
  }
  mDocument.EndUndo();
}

void C4DLightMixSetup::createLightSelect(BaseObject& group, Mode mode, Flags<Options> options) {
  BaseObject* const pass = BasePassInterface::createPassNode(RenderPassType::LightSelect).release();
  if (!pass) return;
  pass->SetName(group.GetName());
  mPasses.InsertLast(pass);

  InExcludeData sources;
  sources.InsertObject(&group, 0);
  if (mode == Mode::EachLight)
    for (BaseObject* instance : findInstances(mDocument, group, getLightTest(options, true)))
      sources.InsertObject(instance, 0);
  BaseContainer& c = *pass->GetDataInstance();
  c.SetData(LightSelectParameter::Sources, GeData(InExcludeData::ID, sources));
  // In hierarchy mode the source may be a mere parent, so the lights below it must be included
  // when the pass is built.
  c.SetBool(LightSelectParameter::WithChildren, mode == Mode::Hierarchy);
  c.SetBool(PassParameter::Denoise, options.has(Options::ThirdImage));
  mDocument.AddUndo(UNDOTYPE::NEWOBJ, pass);
}

}
