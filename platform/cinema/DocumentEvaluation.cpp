// Brings a document to its present time: animation, expressions, caches.
#include "cinema/BaseDocument.h"
#include "cinema/BaseObject.h"
#include "cinema/BaseTag.h"
#include "cinema/C4DThread.h"
#include "cinema/Console.h"
#include "cinema/NodeTypes.h"
#include "cinema/ObjectData.h"
#include "cinema/Registration.h"
#include "cinema/SceneHookData.h"
#include "cinema/TagData.h"
#include "cinema/src/CacheBuilder.h"
#include "cinema/src/NodeCore.h"

namespace {
// The usual priority for objects and tags, and for scene hooks whose type is not found.
constexpr Int32 expressionPriority = 3000;

// One evaluation of a document. The scene hooks are prepared when it is constructed and released
// when it is destroyed, so they are also released when a pass is broken off or throws.
class Evaluation {
 public:
  Evaluation(BaseDocument& document, BaseThread* thread) : mDocument(document), mThread(thread) {
    ForEachHook([&](BaseList2D* hook, SceneHookData* data) { data->InitSceneHook(hook, &mDocument, mThread); });
  }
  ~Evaluation() {
    ForEachHook([&](BaseList2D* hook, SceneHookData* data) { data->FreeSceneHook(hook, &mDocument); });
  }

  // Without a thread nothing can break the evaluation off.
  Bool Broken() const { return mThread && mThread->TestBreak(); }

  // Sets the nodes that have curves to their values at the document's time. The break is tested
  // after each visited node, and returning false from the callback stops the walk.
  Bool Animate() {
    auto const evaluate = [&](BaseList2D& node) {
      if (!NodeCore::GetCurves(node).empty()) NodeCore::EvaluateCurves(node, mDocument.GetTime());
      return !Broken();
    };
    return NodeCore::Walk(&mDocument, evaluate, NodeCore::HasCurves);
  }

  // Gathers all entries first and runs them afterwards, because the priorities run across the
  // whole document and not object by object. Returns false as soon as a break is noticed; entries
  // that have run by then are not taken back.
  Bool RunExpressions() {
    PriorityList list;
    ForEachHook([&](BaseList2D* hook, SceneHookData* data) {
      NodeTypeInfo const* type = FindNodeType(hook->GetType());
      Enter(list, hook, type ? type->priority : expressionPriority,
            [&](PriorityList* own) { return data->AddToExecution(hook, own); });
    });
    CollectObjects(list, mDocument.GetFirstObject());
    // Must be stable: at equal priority the order of collection decides, which is hooks first,
    // then each object, its tags and its children. With entries of 3000, 1000 and 3000 the middle
    // one runs first and the other two keep their order.
    std::stable_sort(list.entries.begin(), list.entries.end(),
                     [](auto const& a, auto const& b) { return a.priority < b.priority; });

    for (PriorityList::Entry const& entry : list.entries) {
      if (Broken()) return false;
      // The link is resolved just before the call, since an entry that ran earlier may have
      // removed this node. It is then skipped.
      if (BaseList2D* node = entry.node.GetLink(&mDocument)) Execute(node, entry);
    }
    return true;
  }

 private:
  // The successor is fetched before the call, so the callback may take the hook out of the list.
  // Hooks without data are passed over.
  template<class F> void ForEachHook(F const& f) {
    GeListNode* next = nullptr;
    for (GeListNode* hook = mDocument.GetList(NodeType::SceneHook).GetFirst(); hook; hook = next) {
      next = hook->GetNext();
      if (auto* data = hook->GetNodeData<SceneHookData>()) f(static_cast<BaseList2D*>(hook), data);
    }
  }

  // A node that names no priority of its own and does not refuse runs once at the usual one.
  template<class F> static void Enter(PriorityList& list, BaseList2D* node, Int32 usual, F const& add) {
    // The count tells whether the node entered anything itself. False with no new entry gives one
    // run at the usual priority, false with new entries keeps just those, and true with none means
    // that the node does not want to run.
    std::size_t const before = list.entries.size();
    Bool const complete = add(&list);
    if (!complete && list.entries.size() == before) list.Add(node, usual, {});
  }

  // Goes through siblings in the loop and through children by recursion, so a parent is entered
  // before what lies below it.
  void CollectObjects(PriorityList& list, BaseObject* first) {
    for (BaseObject* object = first; object; object = object->GetNext()) {
      auto* data = object->GetNodeData<ObjectData>();
      if (data && (object->GetInfo() & PluginInfo::Object::Execution))
        Enter(list, object, expressionPriority, [&](PriorityList* own) { return data->AddToExecution(object, own); });
      // Spares the tags and children where no expression is found. The object's own entry has been
      // made above and is not affected.
      if (!NodeCore::LieBelow(*object, NodeCore::HasExpression)) continue;
      for (BaseTag* tag = object->GetFirstTag(); tag; tag = tag->GetNext())
        if (auto* tagData = tag->GetNodeData<TagData>())
          Enter(list, tag, expressionPriority, [&](PriorityList* own) { return tagData->AddToExecution(tag, own); });
      CollectObjects(list, object->GetDown());
    }
  }

  void Execute(BaseList2D* node, PriorityList::Entry const& entry) {
    // What the document says about the present interaction joins the flags that the node asked for
    // in its entry.
    EXECUTIONFLAGS const flags = entry.flags | mDocument.GetInteraction();
    switch (node->GetKind()) {
      case NodeType::Object:
        node->GetNodeData<ObjectData>()->Execute(static_cast<BaseObject*>(node), &mDocument, mThread, entry.priority,
                                                 flags);
        break;
      case NodeType::Tag: {
        auto* tag = static_cast<BaseTag*>(node);
        node->GetNodeData<TagData>()->Execute(tag, &mDocument, tag->GetObject(), mThread, entry.priority, flags);
        break;
      }
      case NodeType::SceneHook:
        node->GetNodeData<SceneHookData>()->Execute(node, &mDocument, mThread, entry.priority, flags);
        break;
    }
  }

  BaseDocument& mDocument;
  BaseThread* mThread;
};
}

// The order matters: expressions work with the animated values, and caches are built from what the
// expressions leave behind. A pass that fails or is broken off ends the evaluation with false, and
// later passes do not run.
Bool BaseDocument::ExecutePasses(BaseThread* thread, Bool animation, Bool expressions, Bool caches,
                                 BUILDFLAGS flags) try {
  Evaluation evaluation(*this, thread);
  if (animation && !evaluation.Animate()) return false;
  if (expressions && !evaluation.RunExpressions()) return false;
  if (caches) {
    HierarchyHelp help{this, thread, flags};
    if (!BuildCaches(GetFirstObject(), help)) return false;
  }
  // A break during the last pass counts as well, although that pass itself returned true.
  return !evaluation.Broken();
} catch (std::bad_alloc const&) {
  GePrint("There is not enough memory to bring \"" + GetDocumentName().GetString() + "\" up to date.");
  return false;
}

// Stays in force until the next call; UpdateDocument therefore puts the former value back.
void BaseDocument::SetInteraction(EXECUTIONFLAGS flags) { mInteraction = flags; }
