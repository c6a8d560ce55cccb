/*
 * Declares two ways to walk host nodes and the helpers for instances, buttons and scene nodes.
 * C4DNodeIterator steps through the plain tree and is complete here, while C4DCacheIterator
 * follows generator caches and keeps a stack of visibilities for it. Both hold raw pointers into
 * the tree, so the current node must stay in place until the step past it is done.
 */
#pragma once

#include <unordered_set>

#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseObject.h"
#include "foundation/SharedPtr.h"
#include "foundation/Stack.h"

namespace Kestal::Nubrix {

// Bits to be combined in Flags, hence the powers of two.
enum class CacheIterationFlag : int {
  Children = 1,
  RootSiblings = 2,
  CacheContents = 4,
  RenderVisible = 8,
  EditorVisible = 16
};
enum class C4DNodeVisibilityFlag : uint8_t { Editor = 1, Render = 2 };

namespace Detail {

// Walks the objects that the host would really show: generators are replaced by what their caches hold.
class C4DCacheIterator {
 public:
  C4DCacheIterator(BaseObject* root, Flags<CacheIterationFlag> flags);
  bool tryProcessNextLeafNode();
  void moveToNextNode();
  static int getNodeVisibilityMode(BaseObject&, C4DNodeVisibilityFlag);
  static uint32_t getObjectVisibilityLevel(BaseObject&, uint8_t inherited);

  BaseObject* getCurrent() const { return mCurrent; }
  uint8_t getVisibility() const { return mVisibility; }
  uint8_t getParentVisibility() const { return mParentVisibility; }

  // for (BaseObject* leaf : C4DCacheIterator(root, flags))
  struct End {};
  C4DCacheIterator& begin();
  End end() const { return {}; }
  C4DCacheIterator& operator++();
  BaseObject* operator*() const { return mCurrent; }
  bool operator!=(End) const { return mCurrent != nullptr; }

 private:
  BaseObject* mRoot;
  Stack<uint8_t, HybridAllocator<uint8_t, 8>> mVisibilities;
  bool mStarted = false;
  BaseObject* mCurrent;
  // Both bits of C4DNodeVisibilityFlag, 1 + 2: the walk starts out visible in editor and render.
  uint8_t mVisibility = 3, mParentVisibility = 3;
  Flags<CacheIterationFlag> mFlags;
};

// Depth-first, pre-order walk over host nodes: the start and all that comes after and below it. Other modes have some
// of the bits 1 children, 2 the start's siblings, 4 sideways and upwards, 8 carried.
template<class Node> class C4DNodeIterator {
 public:
  // 1 + 2 + 8: children and the start's siblings.
  static constexpr int WHOLE_LIST = 11;

  explicit C4DNodeIterator(Node* start, int mode = WHOLE_LIST) : mStart(start), mCurrent(start), mMode(mode) {}
  Node* operator*() const { return mCurrent; }
  explicit operator bool() const { return mCurrent; }
  C4DNodeIterator& operator++() {
    if (!mCurrent) return *this;
    if (mMode & 4) {
      Node* const next = (mMode & 2) ? mCurrent->GetNext() : nullptr;
      mCurrent = next ? next : mCurrent->GetUp();
      return *this;
    }
    if ((mMode & 1) && mCurrent->GetDown()) {
      mCurrent = mCurrent->GetDown();
      return *this;
    }
    // No child to enter: climb until a node has a next sibling, but never past the start. From A
    // with child A1 and sibling B the order is A, A1, B.
    while (mCurrent != mStart) {
      if (mCurrent->GetNext()) {
        mCurrent = mCurrent->GetNext();
        return *this;
      }
      mCurrent = mCurrent->GetUp();
      if (!mCurrent) return *this;
    }
    // The start's subtree is done. Its sibling becomes the new start, so the climb stays below the
    // list's parent.
    mCurrent = mStart = (mMode & 2) ? mStart->GetNext() : nullptr;
    return *this;
  }

 private:
  Node* mStart;
  Node* mCurrent;
  int mMode;
};

}

BaseObject* getRealNodeInstance(BaseObject*);
struct InstanceReplacement {
  // Null when the node was no instance or gave no copy.
  BaseList2D* copy = nullptr;
  BaseList2D* node = nullptr;
};
InstanceReplacement replaceInstancesWithCopies(BaseList2D* node, BaseDocument*);
void deleteRemainingNodes(BaseList2D* first);
bool sendButtonClickMessage(BaseList2D&, int id);
bool isSceneNodesGeneratedObject(BaseObject&);
BaseObject* getSceneNodesClassicalRepresentation(BaseDocument&);

}
