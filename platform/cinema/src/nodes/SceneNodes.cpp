// The scene-nodes hook owns a second object tree beside the document's own.
#include "cinema/BaseDocument.h"
#include "cinema/BaseObject.h"
#include "cinema/NodeMessages.h"
#include "cinema/SceneHookData.h"
#include "cinema/src/CacheBuilder.h"
#include "cinema/src/nodes/ParameterTable.h"

namespace {
// Keeps the tree in a list head of its own and shows it to the host as a branch, through a message
// and by building its caches.
class SceneNodesData : public SceneHookData {
 public:
  Bool Init(GeListNode* node) override {
    // Ties the head to the hook's node, so that a way up from the objects leads there.
    mObjects.SetParent(node);
    return true;
  }
  Int32 GetBranchInfo(GeListNode* node, BranchEntry info[], Int32 max, Int32 flags) override {
    // Static, because the entry keeps its address after the return.
    static String const name("Scene Nodes");
    Int32 count = SceneHookData::GetBranchInfo(node, info, max, flags);
    // A bit in flags: with it, an empty tree is left out. The test against max keeps the write
    // inside the caller's array.
    constexpr Int32 onlyFilled = 2;
    if (count < max && (!(flags & onlyFilled) || mObjects.GetFirst()))
      info[count++] = {&mObjects, &name, NodeType::Object, 0};
    return count;
  }
  Bool Message(GeListNode* node, Int32 type, void* data) override {
    if (type != NodeMessage::SceneNodesTree || !data) return SceneHookData::Message(node, type, data);
    // Null when the tree is empty, and still answered with true.
    static_cast<SceneNodesRoot*>(data)->first = static_cast<BaseObject*>(mObjects.GetFirst());
    return true;
  }
  EXECUTIONRESULT Execute(BaseList2D*, BaseDocument* document, BaseThread* thread, Int32, EXECUTIONFLAGS) override {
    HierarchyHelp help{document, thread, {}};
    auto* first = static_cast<BaseObject*>(mObjects.GetFirst());
    // A build that returns false counts as a break by the user.
    return BuildCaches(first, help) ? EXECUTIONRESULT::Ok : EXECUTIONRESULT::UserBreak;
  }

 private:
  GeListHead mObjects;
};
}

void RegisterSceneNodes() {
  RegisterHostNode({.type = NodeType::SceneNodesHook,
                    .base = NodeType::SceneHook,
                    .name = "Scene Nodes",
                    .alloc = Make<SceneNodesData>});
}
