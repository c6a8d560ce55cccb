#include "renderer/newir/InteractiveOperation.h"

#include "renderer/RenderSession.h"

namespace Kestal::Nubrix {

// --- main thread ---

// Not built yet: but for moves, edits change nothing in the copy.
InteractiveOperation InteractiveOperation::createInsert(BaseObject&, C4DNodeUuid const& object, ObjectPlace&& place,
                                                        NodeSynchronizationFlags) {
  return {Type::Insert, object, std::move(place)};
}

InteractiveOperation InteractiveOperation::createHierarchyCheck(C4DNodeUuid const& object, ObjectPlace&& place) {
  return {Type::Check, object, std::move(place)};
}

InteractiveOperation InteractiveOperation::createChange(BaseObject&, C4DNodeUuid const& object, ObjectPlace&& place,
                                                        NodeSynchronizationFlags) {
  return {Type::Change, object, std::move(place)};
}

InteractiveOperation InteractiveOperation::createRemoval(C4DNodeUuid const& object) {
  return {Type::Remove, object, {}};
}

InteractiveOperation InteractiveOperation::createMoveAndCheck(BaseObject const& user, C4DNodeUuid const& object,
                                                              ObjectPlace&& place) {
  InteractiveOperation operation(Type::Move, object, std::move(place));
  operation.mMatrix = user.GetMg();
  operation.mRenderMode = user.GetRenderMode();
  return operation;
}

InteractiveOperation InteractiveOperation::createCameraUpdate(BaseObject&) { return {Type::Camera, {}, {}}; }

// --- render thread ---

bool InteractiveOperation::affectsRender(RenderedCopy const&) const { return mType == Type::Move; }

bool InteractiveOperation::tryApplyWithoutInterrupt(RenderedCopy&) { return false; }

void InteractiveOperation::apply(RenderedCopy& copy, RenderSession& session) {
  BaseObject* const object = copy.findObject(mObject);
  if (!object) return;
  object->SetMg(mMatrix);
  object->SetRenderMode(mRenderMode);
  session.materialPool.markDependenciesDirty(*object);
}

}
