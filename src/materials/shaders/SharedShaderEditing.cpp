// How shared textures are edited, and what that does to the other instances.
#include <limits>

#include "cinema/MainLoop.h"
#include "cinema/Menus.h"
#include "cinema/NodeTypes.h"
#include "dialogs/ShaderSelectDialog.h"
#include "kestal/MainThread.h"
#include "materials/nodesystem/LinkReplacement.h"
#include "materials/nodesystem/MenuUtils.h"
#include "materials/shaders/SharedShader.h"
#include "materials/shaders/SharedShaderParameters.h"
#include "materials/utils/ShaderTree.h"

namespace Kestal::Nubrix {

using namespace SharedShaderParameter;

namespace {

// While one edit spreads, what it does to the copies is no edit of its own.
class Spreading : public Noncopyable {
 public:
  static bool isRunning() { return sIsRunning; }
  ~Spreading() { sIsRunning = mOuter; }

 private:
  static inline thread_local bool sIsRunning = false;
  bool const mOuter = std::exchange(sIsRunning, true);
};

void record(UndoHandleRef undo, C4DUndoType type, BaseList2D& node) {
  if (undo) undo->addUndo(type, &node);
}

void stopWatching(BaseShader& texture, BaseShader* instance) {
  visitShaders(texture, [=](BaseShader& shader) {
    for (Int32 const event : {WatchedEvent::UndoStep, WatchedEvent::Message})
      shader.RemoveEventNotification(nullptr, instance, event);
    return true;
  });
}

void replaceInOwner(UndoHandleRef undo, BaseList2D* owner, BaseShader& former, BaseShader& replacement) {
  if (owner) replaceLinksInContainer(undo, *owner, *owner->GetDataInstance(), former, replacement);
}

// Puts a new instance in the place of a texture, which it then holds.
BaseShader* wrap(BaseShader& texture, UndoHandleRef undo) {
  BaseShader* const instance = BaseShader::Alloc(ShaderType::Shared);
  BaseList2D* const owner = getOwner(texture);
  if (!instance) return nullptr;
  instance->InsertAfter(&texture);
  record(undo, UNDOTYPE::NEWOBJ, *instance);
  record(undo, UNDOTYPE::HIERARCHY_PSR, texture);
  texture.Remove();
  instance->InsertShader(&texture);
  instance->SetParameter(Texture, GeData(&texture));
  replaceInOwner(undo, owner, texture, *instance);
  return instance;
}

bool isInside(BaseList2D const& shader, BaseList2D const& other) {
  BaseList2D const* each = &shader;
  while (each && each != &other) each = getOwner(*each);
  return each;
}

}

// --- One instance

void SharedShader::updateName() {
  BaseShader* const texture = getSubshader();
  ::String const name = texture ? getTitle(*texture) + " (shared)" : ::String("Empty Shared Shader");
  if (!(getShader()->GetName() == name)) getShader()->SetName(name);
}

// Takes a texture that lies nowhere as the one to share from now on, in the place of all that it held; null: none.
void SharedShader::hold(BaseShader* texture, C4DUniqueID const& id, UndoHandleRef undo) {
  BaseShader* const instance = getShader();
  record(undo, UNDOTYPE::CHANGE_SMALL, *instance);
  for (BaseShader* held : getHeldShaders(*instance)) {
    record(undo, UNDOTYPE::DELETEOBJ, *held);
    held->Remove();
    BaseList2D::Free(held);
  }
  leaveShare();
  id.write(ContainerWrapper(instance), Id);
  if (texture) {
    instance->InsertShader(texture);
    record(undo, UNDOTYPE::NEWOBJ, *texture);
  }
  instance->SetParameter(Texture, GeData(texture));
  instance->Message(NodeMessage::Changed);
}

void SharedShader::setShader(BaseShader* shader, UndoHandleRef undo) {
  BaseShader* const instance = getShader();
  BaseDocument* const document = instance->GetDocument();
  if (!document || (shader && shader->GetDocument() != document)) return;
  if (!shader) return hold(nullptr, C4DUniqueID(), undo);

  // A texture that is shared already is joined.
  if (!cast(shader) && cast(getOwner(*shader))) shader = static_cast<BaseShader*>(getOwner(*shader));
  if (shader == instance || !canLinkWithoutRecursion(*instance, *shader)) return;
  if (!cast(shader)) {
    BaseLink self;
    self.SetLink(instance);
    shader = wrap(*shader, undo);
    if (!self.ForceGetLink()) return;  // both lay in copies of one share: the edit there has renewed this one
  }
  SharedShader* const other = cast(shader);
  BaseShader* const texture = other ? other->connect() : nullptr;
  if (!other) return;
  if (!texture) return hold(nullptr, C4DUniqueID(), undo);
  BaseShader* const copy = texture->GetClone(COPYFLAGS::None);
  if (!copy) return;
  stopWatching(*copy, shader);
  hold(copy, other->getId(), undo);
}

void SharedShader::unshareSelf(UndoHandleRef undo) {
  BaseShader* instance = getShader();
  if (BaseShader* const texture = connect()) {
    BaseList2D* const owner = getOwner(*instance);
    record(undo, UNDOTYPE::HIERARCHY_PSR, *texture);
    stopWatching(*texture, instance);
    texture->Remove();
    texture->InsertAfter(instance);
    replaceInOwner(undo, owner, *instance, *texture);
  }
  record(undo, UNDOTYPE::DELETEOBJ, *instance);
  instance->Remove();
  BaseList2D::Free(instance);
}

// --- The share

// One instance may lie in what another one frees, so links name them.
static Stack<BaseLink> getLinks(SharedShader& shared) {
  Stack<BaseLink> links;
  links.emplace_back().SetLink(shared.getShader());
  for (BaseShader* const instance : shared.getInstances())
    if (instance != shared.getShader()) links.emplace_back().SetLink(instance);
  return links;
}

void SharedShader::unshare(UndoHandleRef undo) {
  Spreading const spreading;
  for (BaseLink const& link : getLinks(*this))
    if (SharedShader* const shared = cast(link.ForceGetLink())) shared->unshareSelf(undo);
}

void SharedShader::selfdestruct(UndoHandleRef undo) {
  Spreading const spreading;
  for (BaseLink const& link : getLinks(*this)) {
    BaseList2D* instance = link.ForceGetLink();
    if (!instance) continue;
    BaseList2D* const owner = getOwner(*instance);
    record(undo, UNDOTYPE::DELETEOBJ, *instance);
    instance->Remove();
    BaseList2D::Free(instance);
    if (owner) owner->Message(NodeMessage::Changed);
  }
}

void SharedShader::watch(BaseShader& texture) {
  visitShaders(texture, [this](BaseShader& shader) {
    for (Int32 const event : {WatchedEvent::UndoStep, WatchedEvent::Message})
      shader.AddEventNotification(getShader(), event, 0);
    SharedShader* const inner = cast(&shader);  // watches its own copy
    if (inner) inner->connect();
    return !inner;
  });
}

// Before a shader of this copy changes, the other copies are recorded; afterwards they become what this one is.
void SharedShader::handleEvent(EventNotification const& event) {
  if (Spreading::isRunning() || !event.node || findEnclosing(*event.node) != getShader()) return;
  BaseShader* const texture = connect();
  if (!texture) return;
  Int32 const value = *static_cast<Int32*>(event.value);
  bool const isStep = event.event == WatchedEvent::UndoStep;
  bool const isLeaving = event.node == texture && (value == UNDOTYPE::DELETEOBJ || value == UNDOTYPE::HIERARCHY_PSR);
  if (isStep ? isLeaving || value == UNDOTYPE::Bits : value != NodeMessage::Changed) return;

  Spreading const spreading;
  if (!isStep) watch(*texture);  // new shaders may be among them
  for (BaseShader* const instance : mShare->getInstances()) {
    if (instance == getShader() || !mShare->isLinked(instance)) continue;
    SharedShader& other = *cast(instance);
    if (!isStep)
      other.follow(*texture);
    else if (BaseShader* const copy = other.getSubshader())
      texture->GetDocument()->AddUndo(UNDOTYPE::Tree, copy);
  }
  if (!isStep) updateName();
}

// The copy stays the same node, so that undo finds it.
void SharedShader::follow(BaseShader& source) {
  BaseShader* const copy = getSubshader();
  if (!copy || isInside(*copy, source) || isInside(source, *copy)) return;  // a circle in a damaged document
  if (copy->GetType() != source.GetType()) return hold(source.GetClone(COPYFLAGS::None), getId(), nullptr);
  source.CopyTo(copy, COPYFLAGS::None);
  stopWatching(*copy, static_cast<BaseShader*>(getOwner(source)));
  watch(*copy);
  updateName();
  getShader()->Message(NodeMessage::Changed);
}

// A texture made for a parameter of the shared one lies in the instance at first.
void SharedShader::adoptTexture(DescID const& parameter) {
  BaseShader* const texture = connect();
  GeData value;
  if (!texture || !texture->GetParameter(parameter, value) || !value.GetBaseLink()) return;
  BaseList2D* const linked = value.GetLink(texture->GetDocument(), NodeType::Shader);
  if (!linked || linked == texture || getOwner(*linked) != getShader()) return;
  texture->GetDocument()->AddUndo(UNDOTYPE::HIERARCHY_PSR, linked);
  linked->Remove();
  texture->InsertShader(static_cast<BaseShader*>(linked));
  texture->Message(NodeMessage::Changed);
}

// --- Buttons

// In the main loop's next turn: the host still needs the node whose button was pressed.
void SharedShader::requestCommand(Int32 button) {
  BaseLink self;
  self.SetLink(getShader());
  auto const run = [self, button] {
    SharedShader* const shared = cast(self.ForceGetLink());
    if (!shared) return;
    StopAllThreads();
    shared->runCommand(button);
  };
  executeInMainThread(run, MainThreadFlag::Deferred);
}

void SharedShader::runCommand(Int32 button) {
  BaseDocument* const document = getShader()->GetDocument();
  if (!document) return;
  UndoHandle undo(*document, UndoHandle::Mode::OwnGroup);
  switch (button) {
    case Select: {
      auto const affected = getAffectedShaders(*getShader());
      auto const isPossible = [&](BaseList2D* node) { return !affected.contains(node); };
      BaseList2D* const chosen =
          ShaderSelectDialog::executeModal(*document, ShaderSelectDialog::Entity::Shaders, getShader(), isPossible);
      if (chosen) setShader(static_cast<BaseShader*>(chosen), &undo);
      break;
    }
    case Create:
      createShader(&undo);
      break;
    case Clear:
      setShader(nullptr, &undo);
      break;
    case UnshareHere:
      unshareSelf(&undo);
      break;
    case Unshare:
      unshare(&undo);
      break;
  }
  EventAdd();
}

void SharedShader::createShader(UndoHandleRef undo) {
  constexpr Int32 AT_MOUSE = std::numeric_limits<Int32>::max(), FLAGS = 72;
  constexpr int EXCLUDED[] = {ShaderType::Shared};
  BaseContainer menu;
  NodeSystem::buildShaderCreationMenu(menu, EXCLUDED);
  Int32 const chosen = ShowPopupMenu(nullptr, AT_MOUSE, AT_MOUSE, menu, FLAGS);
  BaseShader* created = nullptr;
  if (!chosen || !HandleShaderMenu(getShader(), created, chosen)) return;
  created->Remove();
  hold(created, C4DUniqueID(), undo);
}

}
