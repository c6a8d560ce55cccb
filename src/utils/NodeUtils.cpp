/*
 * Turns instances into independent copies, frees node lists, simulates button presses and finds
 * scene-node objects. InstanceReplacer works recursively: replace looks at one node, copyTarget
 * clones what an instance links to and sends the clone through replace again, and replaceChildren
 * does the same one level down. The shared mPath must mirror that recursion, each push with its
 * pop, or circles would go unnoticed.
 */
#include "utils/NodeUtils.h"

#include <algorithm>

#include "cinema/BaseTag.h"
#include "cinema/C4DThread.h"
#include "cinema/NodeMessages.h"
#include "cinema/NodeTypes.h"
#include "plugin/HostVersion.h"
#include "plugin/PluginIds.h"
#include "utils/InstanceWrapper.h"

namespace Kestal::Nubrix {

namespace {

BaseObject* getInstanceTarget(BaseObject& instance, BaseDocument const* document) {
  return static_cast<BaseObject*>(
      instance.GetDataInstance()->GetLink(InstanceParameter::LinkedObject, document, NodeType::Object));
}

}

// --- instances ---

BaseObject* getRealNodeInstance(BaseObject* object) {
  // Follows one link only: an instance of an instance yields the inner instance, and an empty link
  // yields null.
  if (!object || !object->IsInstanceOf(Oinstance)) return object;
  return getInstanceTarget(*object, object->GetDocument());
}

namespace {

// Instances below a node become objects of their own, with materials of their own. `path` holds the objects being
// copied, so that instances in a circle end at one with an empty link.
class InstanceReplacer {
 public:
  explicit InstanceReplacer(BaseDocument& document) : mDocument(document) {}

  InstanceReplacement replace(BaseList2D* node, ::String const& suffix) {
    if (!node) return {};
    // An instance passed in from outside stays in the scene beside its copy, and the caller gets
    // both. Inside the tree replaceChildren removes it.
    if (node->IsInstanceOf(Oinstance)) return {copyTarget(static_cast<BaseObject&>(*node)), node};
    if (node->IsInstanceOf(NodeType::Object)) {
      copyMaterials(static_cast<BaseObject&>(*node), suffix);
      mPath.push_back(node);
      replaceChildren(*node, suffix);
      mPath.pop_back();
    } else {
      replaceChildren(*node, suffix);
    }
    return {nullptr, node};
  }

 private:
  BaseObject* copyTarget(BaseObject& instance) {
    BaseObject* target = getInstanceTarget(instance, &mDocument);
    if (!target) return nullptr;
    // If A holds an instance of A, then A is on the path when that instance is reached. Cloning it
    // would never end, so the link is cut instead.
    if (std::find(mPath.begin(), mPath.end(), target) != mPath.end()) {
      instance.GetDataInstance()->SetLink(InstanceParameter::LinkedObject, nullptr);
      return nullptr;
    }
    BaseObject* copy = target->GetClone(COPYFLAGS::None);
    if (!copy) return nullptr;
    copy->SetName(instance.GetName());
    mDocument.InsertObject(copy, instance.GetUp(), &instance);
    copy->SetMl(instance.GetMl());

    mPath.push_back(target);
    // The target may be an instance itself; then replace returns a further copy and the one in
    // between goes. For an instance of B, where B is an instance of C, only the clone of C
    // remains.
    auto* further = static_cast<BaseObject*>(replace(copy, ::String("_") + instance.GetName()).copy);
    mPath.pop_back();
    if (!further) return copy;
    remove(copy);
    return further;
  }

  void copyMaterials(BaseObject& object, ::String const& suffix) {
    // Each texture tag gets a material of its own, even where two tags shared one before. A tag
    // whose material is missing or can't be cloned keeps what it has.
    for (BaseTag* tag = object.GetFirstTag(); tag; tag = tag->GetNext()) {
      auto* textureTag = tag->IsInstanceOf(NodeType::TextureTag) ? static_cast<TextureTag*>(tag) : nullptr;
      BaseMaterial* material = textureTag ? textureTag->GetMaterial(true) : nullptr;
      BaseMaterial* copy = material ? material->GetClone(COPYFLAGS::None) : nullptr;
      if (!copy) continue;
      copy->SetName(material->GetName() + suffix);
      mDocument.InsertMaterial(copy);
      textureTag->SetMaterial(copy);
    }
  }

  void replaceChildren(BaseList2D& node, ::String const& suffix) {
    BaseList2D* next = nullptr;
    for (BaseList2D* child = node.GetDown(); child; child = next) {
      next = child->GetNext();  // a copy goes in between and is complete already
      replace(child, suffix);
      // The instance goes even if copyTarget made nothing, for example because its link is empty.
      if (child->IsInstanceOf(Oinstance)) remove(child);
    }
  }

  static void remove(BaseList2D* node) {
    node->Remove();
    BaseList2D::Free(node);
  }

  BaseDocument& mDocument;
  Stack<BaseList2D*> mPath;
};

}

InstanceReplacement replaceInstancesWithCopies(BaseList2D* node, BaseDocument* document) {
  return document ? InstanceReplacer(*document).replace(node, {}) : InstanceReplacement{nullptr, node};
}

// --- nodes ---

void deleteRemainingNodes(BaseList2D* first) {
  while (first) {
    // Read before Remove and Free, which take the node out of its list.
    BaseList2D* next = first->GetNext();
    first->Remove();
    BaseList2D::Free(first);
    first = next;
  }
}

bool sendButtonClickMessage(BaseList2D& node, int id) {
  // Off the main thread nothing is sent. True tells that the messages went out, not that the node
  // acted on them.
  if (!GeIsMainThread()) return false;
  DescID const button(IdLevel{id, DataType::Button, node.GetType()});
  DescriptionCommand command{button};
  node.Message(NodeMessage::Command, &command);
  ButtonPress press{GetActiveDocument(), 0, button};
  node.Message(NodeMessage::ButtonDone, &press);
  node.Message(NodeMessage::ButtonReleased);
  node.Message(NodeMessage::ButtonEnd);
  return true;
}

// Hosts before R23 have no scene nodes.
static bool hasSceneNodes() { return getHostVersion().getRelease() >= 23; }

bool isSceneNodesGeneratedObject(BaseObject& object) {
  GeListNode* main = hasSceneNodes() ? object.GetMain() : nullptr;
  return main && main->IsInstanceOf(NodeType::SceneNodesHook);
}

BaseObject* getSceneNodesClassicalRepresentation(BaseDocument& document) {
  BaseList2D* hook = hasSceneNodes() ? document.FindSceneHook(NodeType::SceneNodesHook) : nullptr;
  SceneNodesRoot root;
  if (hook) hook->Message(NodeMessage::SceneNodesTree, &root);
  return root.first;
}

}
