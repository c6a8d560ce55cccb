#pragma once

#include <deque>
#include <map>
#include <vector>

#include "cinema/Animation.h"
#include "cinema/BaseDocument.h"
#include "cinema/Filename.h"
#include "cinema/src/NodeCore.h"

// The undo steps of one document. A step holds a private copy of what it restores, so the caller may free the node;
// undoing a step records the opposite one, which redo undoes again.
class UndoHistory {
 public:
  explicit UndoHistory(BaseDocument& document) : mDocument(document) {}

  Bool Open();
  Bool Close();
  Bool IsOpen() const { return mDepth > 0; }
  Bool Record(Int32 type, BaseList2D& node);
  Bool Undo() { return Exchange(mDone, mUndone); }
  Bool Redo() { return Exchange(mUndone, mDone); }
  void Enable(Bool on);

 private:
  struct FreeNode {
    void operator()(BaseList2D* node) const { BaseList2D::FreeNode(node); }
  };
  using OwnedNode = std::unique_ptr<BaseList2D, FreeNode>;
  struct Place {  // in the tree: behind a sibling, else first below the parent or in the list
    NodeCore::Identity pred, up, owner;
    Int32 branch = 0;
    Bool hasPred = false, hasUp = false, hasOwner = false;
  };
  struct Pose {  // of an object below its parent
    Vector position, rotation, scale;
    Matrix local;
    std::vector<AnimationCurve> curves;
  };
  struct Step {
    Int32 type = 0;
    std::vector<NodeCore::Identity> nodes;  // the node, then everything that was copied below it
    OwnedNode copy;
    Place place;
    Pose pose;
    Int32 bits = 0;
    Filename folder;  // of the document, from where the copy names its files
  };
  using Group = std::vector<Step>;

  Step MakeStep(Int32 type, BaseList2D& node);
  Step Restore(Step& step);
  Step RestoreState(Step& step, BaseList2D& node);
  static void Restore(BaseObject& object, Pose const& pose);
  Place FindPlace(BaseList2D& node) const;
  void PutBack(BaseList2D& node, Place const& place);
  Bool Exchange(std::deque<Group>& from, std::deque<Group>& to);

  static constexpr std::size_t maximumGroups = 100;
  BaseDocument& mDocument;
  std::deque<Group> mDone, mUndone;
  // Where the open group holds a node's own state. The node may be gone, and another one in its place.
  std::map<std::pair<BaseList2D const*, Int32>, std::size_t> mOwnStates;
  Int32 mDepth = 0;
  Bool mGroupOpen = false, mEnabled = true;
};
