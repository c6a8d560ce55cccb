/*
 * Represents one edit of an object and repeats it in the rendered copy. The create functions run
 * on the main thread and take a snapshot of what the edit needs: a clone, a matrix or just a
 * place. On the render thread affectsRender is asked first, then tryApplyWithoutInterrupt where
 * the core still runs, and apply last. Objects are found by id in the rendered copy, and most
 * changes are repeated in a second copy for motion blur, found through MovingCopy. New nodes are
 * noted for link translation, which the caller completes after the batch.
 */
#include "renderer/newir/InteractiveOperation.h"

#include <algorithm>

#include "api/CinemaUtils.h"
#include "cinema/BaseDraw.h"
#include "cinema/BaseTag.h"
#include "cinema/NodeTypes.h"
#include "plugin/PluginIds.h"
#include "renderer/AnimationPool.h"
#include "renderer/MaterialPool.h"
#include "renderer/RenderSession.h"
#include "renderer/utils/CameraPostProcessing.h"
#include "utils/NodeUtils.h"

namespace Kestal::Nubrix {

// --- main thread ---

namespace {

COPYFLAGS getCopyFlags(NodeSynchronizationFlags flags) {
  bool const isAnimated = flags.has(NodeSynchronizationFlag::SynchronizeAnimation);
  // Without children, because the clone stands for one object: an insert of a whole branch would
  // otherwise bring the children along with their parent.
  return isAnimated ? COPYFLAGS::NoChildren : COPYFLAGS::NoChildren | COPYFLAGS::NoAnimation;
}

}

// Clones on the main thread, so that the render thread takes the new data from the snapshot and
// not from an object the user may be editing.
void InteractiveOperation::copyData(BaseObject& user, NodeSynchronizationFlags flags) {
  mSource = &user;
  mNewData.reset(user.GetClone(getCopyFlags(flags)));
  // A failed clone leaves the operation without data: affectsRender then drops an insert or camera
  // update, and change returns early.
  if (!mNewData) return;
  // The world matrix is set for a converted object alone. For the others it stays empty, and
  // insert and change leave the local matrix of the clone as it is.
  if (convertSingleMultiInstance(*mNewData, user)) mWorld = mNewData->GetMg();
  IrLinkTranslator::constructBranchesMap(mBranches, user, *mNewData);
}

InteractiveOperation InteractiveOperation::createInsert(BaseObject& user, C4DNodeUuid const& object,
                                                        ObjectPlace&& place, NodeSynchronizationFlags flags) {
  InteractiveOperation operation(Type::Insert, object, std::move(place));
  operation.copyData(user, flags);
  operation.mIdentity.SetLink(&user);
  return operation;
}

InteractiveOperation InteractiveOperation::createHierarchyCheck(C4DNodeUuid const& object, ObjectPlace&& place) {
  return {Type::Check, object, std::move(place)};
}

InteractiveOperation InteractiveOperation::createChange(BaseObject& user, C4DNodeUuid const& object,
                                                        ObjectPlace&& place, NodeSynchronizationFlags flags,
                                                        bool isDataOnly) {
  InteractiveOperation operation(Type::Change, object, std::move(place));
  operation.copyData(user, flags);
  // Opens the way through tryApplyWithoutInterrupt, which refuses every operation without this
  // mark.
  operation.mIsDataOnly = isDataOnly;
  return operation;
}

InteractiveOperation InteractiveOperation::createRemoval(C4DNodeUuid const& object) {
  return {Type::Remove, object, {}};
}

InteractiveOperation InteractiveOperation::createMoveAndCheck(BaseObject const& user, C4DNodeUuid const& object,
                                                              ObjectPlace&& place) {
  InteractiveOperation operation(Type::Move, object, std::move(place));
  // A multi-instance with a single instance is placed by the matrix of that instance, not by its
  // own. A move carries no clone, just this matrix and the render mode.
  operation.mWorld =
      isSingleMultiInstance(user) ? static_cast<InstanceObject const&>(user).GetInstanceMatrix(0) : user.GetMg();
  operation.mRenderMode = user.GetRenderMode();
  return operation;
}

InteractiveOperation InteractiveOperation::createCameraUpdate(BaseObject& editorCamera) {
  // Has neither id nor place, as the editor camera stands outside the object tree. The empty flags
  // mean that its animation is not cloned.
  InteractiveOperation operation(Type::Camera, {}, {});
  operation.copyData(editorCamera, {});
  operation.mWorld = editorCamera.GetMg();
  return operation;
}

// --- render thread ---

// The copy of the rendered copy that motion blur evaluates at other times; none when it does not follow edits.
struct InteractiveOperation::MovingCopy {
  std::optional<AnimationPool::UpdatedDocument> copy;

  // Null when there is no such copy, for a null object and for one without a record. Callers may
  // thus pass the parent of a top-level object and get the null that InsertObject expects.
  BaseObject* find(BaseObject* rendered) const {
    if (!copy || !rendered) return nullptr;
    auto const known = copy->links.records.forward.find(rendered);
    return known == copy->links.records.forward.end() ? nullptr : static_cast<BaseObject*>(known->second);
  }
  // Its links lead into the user's document still: first to the rendered copy, from there to this one.
  void awaitTranslation(RenderedCopy& rendered, BaseObject& moved, IrLinkTranslator::Branches const& branches) const {
    rendered.links.appendNodeForTranslation(moved, branches);
    copy->links.appendNodeForTranslation(moved, branches);
  }
};

namespace {

// The object, with the siblings that follow it.
void putBehind(BaseDocument& document, BaseObject* object, BaseObject* parent, BaseObject* predecessor, int followers) {
  // With 2 followers and the siblings A, B, C, A goes behind the predecessor, B behind A and C
  // behind B. The next sibling is read before the insertion, which gives the object new
  // neighbours. The loop ends early if there are fewer siblings.
  for (; object && followers >= 0; --followers) {
    BaseObject* const next = object->GetNext();
    document.InsertObject(object, parent, predecessor);
    predecessor = std::exchange(object, next);
  }
}

// Before its shaders and those of its tags are freed.
void removeShaders(MaterialPool& pool, BaseObject& object) {
  pool.removeShaders(object);
  for (BaseTag* tag = object.GetFirstTag(); tag; tag = tag->GetNext()) pool.removeShaders(*tag);
}

void forget(IrLinkTranslator& links, BaseObject& copy) {
  links.removeBranchesRecords(copy);
  links.removeRecordWithCloned(&copy);
}

bool hasSameAxes(Matrix const& a, Matrix const& b) {
  // Takes over the other offset before comparing, so that just the axes count: two matrices with
  // equal axes, one at height 0 and one at 500, are the same here.
  Matrix turned = a;
  turned.offset = b.offset;
  return C4DMath::matricesEpsEqual(turned, b);
}

// Takes over the post-processing values, found at one of the table's columns. True: now all parameters are the same.
bool takePostProcessing(BaseContainer const& from, BaseContainer& to, int PostProcessPropertyInfo::*column) {
  for (PostProcessPropertyInfo const& row : PostProcessPropertyInfo::getProperties()) {
    Int32 const id = row.*column;
    if (!row.isValue() || id <= 0 || from.GetData(id) == to.GetData(id)) continue;
    // A value missing in the source is removed from the target too. Writing an empty value instead
    // would leave an entry, and the comparison at the end could fail.
    if (from.GetType(id))
      to.SetData(id, from.GetData(id));
    else
      to.Remove(id);
  }
  // If a listed and an unlisted value differ, the listed one is taken over and the result is still
  // false, as the other difference remains.
  return from == to;
}

}

bool InteractiveOperation::isInPlace(RenderedCopy const& copy, BaseObject const& object) const {
  // Compares with the copies of the wanted parent and predecessor. The number of followers plays
  // no part.
  return object.GetUp() == copy.findObject(mPlace.parent) && object.GetPred() == copy.findObject(mPlace.predecessor);
}

bool InteractiveOperation::affectsRender(RenderedCopy const& copy) const {
  if (mType == Type::Insert || mType == Type::Camera) return mNewData != nullptr;
  // An object without a copy has nothing to edit. Removals and changes always count, a check
  // counts if the object stands elsewhere, and a move also if it stays in its place in the tree.
  BaseObject const* const object = copy.findObject(mObject);
  if (!object) return false;
  if (mType == Type::Remove || mType == Type::Change || !isInPlace(copy, *object)) return true;
  if (mType == Type::Check) return false;
  // A sun is infinitely far away.
  bool const isSun = object->GetType() == ObjectType::Sun && !object->GetDown();
  // A childless sun that is shifted but neither turned nor given another render mode does not
  // disturb the render. With children it does, since they move along. The matrix is there: a move
  // alone gets this far, and createMoveAndCheck sets it.
  return !isSun || object->GetRenderMode() != mRenderMode || !hasSameAxes(*mWorld, object->GetMg());
}

bool InteractiveOperation::tryApplyWithoutInterrupt(RenderedCopy& copy) {
  // Handles a camera whose post-processing values alone have changed. On false some of them may
  // have been taken over already; that does no harm, since apply then transfers the whole object
  // from the same data.
  if (!mIsDataOnly || !mNewData || !mNewData->IsInstanceOf(Ocamera)) return false;
  BaseObject* const camera = copy.findObject(mObject);
  if (!camera || !isInPlace(copy, *camera)) return false;
  if (camera->GetRenderMode() != mNewData->GetRenderMode()) return false;
  if (!C4DMath::matricesEpsEqual(camera->GetMl(), mNewData->GetMl())) return false;

  // All tags but the renderer's must be the same. What their shaders hold cannot be told from here.
  auto const isKnown = [&copy](auto const& pair) { return copy.links.records.forward.contains(pair.first); };
  // A branch without a record is new to the copy, such as an added tag, and needs the full change.
  if (!std::ranges::all_of(mBranches, isKnown) || mNewData->GetFirstShader()) return false;
  // The links of the new data still lead into the user's document. Untranslated, they would differ
  // from those of the copy even where nothing was edited.
  copy.links.fixNodeLinks(*mNewData);
  BaseTag *tag = camera->GetFirstTag(), *newTag = mNewData->GetFirstTag();
  for (; tag && newTag; tag = tag->GetNext(), newTag = newTag->GetNext()) {
    if (tag->GetType() != newTag->GetType() || newTag->GetFirstShader()) return false;
    copy.links.fixNodeLinks(*newTag);
    BaseContainer const& newData = *newTag->GetDataInstance();
    bool const isSame = tag->GetType() == TagType::Camera
                            ? takePostProcessing(newData, *tag->GetDataInstance(), &PostProcessPropertyInfo::tagId)
                            : newData == *tag->GetDataInstance();
    if (!isSame) return false;
  }
  // A tag left over on either side means that one was added or removed.
  return !tag && !newTag &&
         takePostProcessing(*mNewData->GetDataInstance(), *camera->GetDataInstance(),
                            &PostProcessPropertyInfo::cameraId);
}

void InteractiveOperation::apply(RenderedCopy& copy, RenderSession& session) {
  MaterialPool& pool = session.materialPool;
  MovingCopy const moving{session.animationPool.getDocumentToUpdate()};
  // These two come before the lookup: the object to insert has no copy yet, and the editor camera
  // has no id.
  if (mType == Type::Insert) return insert(copy, pool, moving);
  if (mType == Type::Camera) return changeEditorCamera(copy);
  BaseObject* const object = copy.findObject(mObject);
  if (!object) return;
  if (mType == Type::Remove) return remove(copy, *object, pool, moving);
  // Placed before its data or matrix is set: SetMg works out the local matrix from the parent, so
  // the object must already hang below the new one.
  if (!isInPlace(copy, *object)) place(copy, *object, pool, moving);
  if (mType == Type::Change) change(copy, *object, pool, moving);
  if (mType == Type::Move) move(*object, pool, moving);
}

void InteractiveOperation::place(RenderedCopy& copy, BaseObject& object, MaterialPool& pool,
                                 MovingCopy const& moving) const {
  BaseObject *const parent = copy.findObject(mPlace.parent), *const predecessor = copy.findObject(mPlace.predecessor);
  // Runs before the object is moved, while GetUp still gives the old parent. Both parents are
  // marked when they differ, neither when the object just changes its order among siblings.
  for (BaseObject* group : {object.GetUp(), parent})  // its users may count what lies in it
    if (group && object.GetUp() != parent) pool.markDependenciesDirty(*group);
  putBehind(*copy.document, &object, parent, predecessor, mPlace.followers);
  // The neighbours are looked up again, as each copy has its own objects. A predecessor unknown
  // there gives null, which puts the object first below its parent.
  if (BaseObject* const moved = moving.find(&object))
    putBehind(moving.copy->document, moved, moving.find(parent), moving.find(predecessor), mPlace.followers);
}

void InteractiveOperation::insert(RenderedCopy& copy, MaterialPool& pool, MovingCopy const& moving) {
  BaseObject *const parent = copy.findObject(mPlace.parent), *const predecessor = copy.findObject(mPlace.predecessor);
  // The document owns the object from its insertion on, so the operation gives it up and has no
  // data afterwards.
  BaseObject* const object = mNewData.release();
  copy.document->InsertObject(object, parent, predecessor);
  if (parent) pool.markDependenciesDirty(*parent);
  // Needs the parent, hence after the insertion.
  if (mWorld) object->SetMg(*mWorld);
  copy.objects[mObject].SetLink(object);
  copy.links.updateTrackedRecords(*mSource, *object, mBranches);
  copy.links.appendNodeForTranslation(*object, mBranches);

  // Undo has brought it back: what linked it before links it again.
  auto const former = copy.standIns.extract(mObject), movingFormer = copy.movingStandIns.extract(mObject);
  NodePtr<BaseList2D> const unknown = copy.links.takeStandIn(mIdentity);
  for (BaseList2D* standIn : {former ? former.mapped().get() : nullptr, unknown.get()}) {
    if (!standIn) continue;
    pool.markDependenciesDirty(*standIn);
    standIn->TransferGoals(object);
  }

  if (!moving.copy) return;
  // Cloned from the object in the rendered copy and not from the user's, since the records of the
  // motion blur copy start there. If this fails, find returns null for the object and later edits
  // skip it in that copy.
  BaseObject* const moved = object->GetClone(COPYFLAGS::NoChildren);
  if (!moved) return;
  IrLinkTranslator::Branches branches;
  IrLinkTranslator::constructBranchesMap(branches, *object, *moved);
  moving.copy->document.InsertObject(moved, moving.find(parent), moving.find(predecessor));
  moving.copy->links.updateTrackedRecords(*object, *moved, branches);
  moving.awaitTranslation(copy, *moved, branches);
  if (movingFormer) movingFormer.mapped()->TransferGoals(moved);
  BaseLink identity;
  // For the same reason this identity links the rendered object, where mIdentity links the user's.
  identity.SetLink(object);
  if (NodePtr<BaseList2D> const standIn = moving.copy->links.takeStandIn(identity)) standIn->TransferGoals(moved);
}

void InteractiveOperation::change(RenderedCopy& copy, BaseObject& object, MaterialPool& pool,
                                  MovingCopy const& moving) {
  if (!mNewData) return;
  // Made before transferNode gets the new data, because each of the two copies needs its own.
  NodePtr<BaseObject> const movedData(moving.copy ? mNewData->GetClone(COPYFLAGS::NoChildren) : nullptr);
  removeShaders(pool, object);
  copy.links.transferNode(*mNewData, object, mBranches, false);
  if (mWorld) object.SetMg(*mWorld);

  // Undo may have put another object in the place of the one that was copied first.
  copy.links.removeRecordWithCloned(&object);
  copy.links.updateTrackedRecords(*mSource, object, IrLinkTranslator::BranchesUpdate::NoBranches);
  pool.markDependenciesDirty(object);

  BaseObject* const moved = moving.find(&object);
  if (!moved || !movedData) return;
  IrLinkTranslator::Branches branches;
  IrLinkTranslator::constructBranchesMap(branches, object, *movedData);
  moving.copy->links.transferNode(*movedData, *moved, branches, false);
  moved->SetMl(object.GetMl());
  // The map is built twice. The first leads to the nodes of the loose clone, for the transfer; the
  // second to those of the object as it stands after it, which are the ones whose links wait for
  // translation.
  branches.clear();
  IrLinkTranslator::constructBranchesMap(branches, object, *moved);
  moving.awaitTranslation(copy, *moved, branches);
}

void InteractiveOperation::remove(RenderedCopy& copy, BaseObject& object, MaterialPool& pool,
                                  MovingCopy const& moving) const {
  // Looked up first, while the rendered object is still in the copy: its address is the key.
  BaseObject* const moved = moving.find(&object);
  removeShaders(pool, object);
  pool.markDependenciesDirty(object);
  forget(copy.links, object);
  copy.removeObject(mObject);
  if (!moved) return;
  forget(moving.copy->links, *moved);
  // Kept under the id of the removed object, where insert looks when undo brings it back.
  copy.takeOut(*moved, copy.movingStandIns[mObject]);
}

void InteractiveOperation::move(BaseObject& object, MaterialPool& pool, MovingCopy const& moving) const {
  object.SetMg(*mWorld);
  object.SetRenderMode(mRenderMode);
  constexpr int BELOW = 1;
  // What lies below moves along with the object, so its dependencies are marked as well.
  for (Detail::C4DNodeIterator<BaseObject> moved(&object, BELOW); moved; ++moved) pool.markDependenciesDirty(**moved);
  if (BaseObject* const moved = moving.find(&object)) {
    moved->SetMl(object.GetMl());  // what lies above may stand elsewhere there: at another time
    moved->SetRenderMode(mRenderMode);
  }
}

void InteractiveOperation::changeEditorCamera(RenderedCopy& copy) {
  // The camera is reached through the view, as no id leads to it. Without a view there is nothing
  // to change.
  BaseDraw* const view = copy.document->GetRenderBaseDraw();
  BaseObject* const camera = view ? view->GetEditorCamera() : nullptr;
  if (!camera || !mNewData) return;
  copy.links.transferNode(*mNewData, *camera, mBranches, false);
  // createCameraUpdate has set the matrix, whether or not the clone needed converting.
  camera->SetMg(*mWorld);
}

}
