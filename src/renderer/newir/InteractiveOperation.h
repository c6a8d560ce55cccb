#pragma once

#include "renderer/newir/NodeDirtyInfo.h"
#include "renderer/newir/RenderedCopy.h"

namespace Kestal::Nubrix {

class MaterialPool;

// One edit of an object of the user's document. The check makes it on the main thread, with copies of all that the
// render thread needs to repeat the edit in the rendered copy; that happens once, under the update lock. When motion
// blur evaluates a copy of its own, the edit is repeated there as well.
class InteractiveOperation {
 public:
  enum class Type : int { Insert, Check, Change, Remove, Move, Camera };

  // Main thread
  static InteractiveOperation createInsert(BaseObject& user, C4DNodeUuid const&, ObjectPlace&&,
                                           NodeSynchronizationFlags);
  static InteractiveOperation createHierarchyCheck(C4DNodeUuid const&, ObjectPlace&&);
  // `isDataOnly`: neither its keys have changed, nor is it another object in the place of the former one.
  static InteractiveOperation createChange(BaseObject& user, C4DNodeUuid const&, ObjectPlace&&,
                                           NodeSynchronizationFlags, bool isDataOnly);
  static InteractiveOperation createRemoval(C4DNodeUuid const&);
  static InteractiveOperation createMoveAndCheck(BaseObject const& user, C4DNodeUuid const&, ObjectPlace&&);
  static InteractiveOperation createCameraUpdate(BaseObject& editorCamera);
  void addFollower() { ++mPlace.followers; }

  // Render thread, in this order. An edit whose object has no copy does nothing.
  bool affectsRender(RenderedCopy const&) const;  // false: the copy looks like that already
  bool tryApplyWithoutInterrupt(RenderedCopy&);   // true for post-processing values of a camera: the edit is done
  void apply(RenderedCopy&, RenderSession&);      // while the core does not render

  Type getType() const { return mType; }
  C4DNodeUuid const& getObject() const { return mObject; }
  ObjectPlace const& getPlace() const { return mPlace; }

 private:
  struct MovingCopy;  // that motion blur evaluates

  InteractiveOperation(Type type, C4DNodeUuid const& object, ObjectPlace&& place)
      : mType(type), mObject(object), mPlace(std::move(place)) {}
  void copyData(BaseObject& user, NodeSynchronizationFlags);
  bool isInPlace(RenderedCopy const&, BaseObject const&) const;
  void place(RenderedCopy&, BaseObject&, MaterialPool&, MovingCopy const&) const;
  void insert(RenderedCopy&, MaterialPool&, MovingCopy const&);
  void change(RenderedCopy&, BaseObject&, MaterialPool&, MovingCopy const&);
  void remove(RenderedCopy&, BaseObject&, MaterialPool&, MovingCopy const&) const;
  void move(BaseObject&, MaterialPool&, MovingCopy const&) const;
  void changeEditorCamera(RenderedCopy&);

  Type mType;
  C4DNodeUuid mObject;  // of the user's document
  ObjectPlace mPlace;
  BaseLink mIdentity;                    // Insert: of the user's object: undo brings it back at another address
  BaseList2D* mSource = nullptr;         // the user's object or camera; a key
  NodePtr<BaseObject> mNewData;          // Insert, Change, Camera: a copy of it without children
  IrLinkTranslator::Branches mBranches;  // from its tags and shaders to those of the copy
  Optional<Matrix> mWorld;               // Move, Camera, and objects that stand elsewhere than their data says
  Int32 mRenderMode = 0;                 // Move
  bool mIsDataOnly = false;              // Change
};

}
