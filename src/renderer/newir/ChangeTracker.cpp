/*
 * Compares the evaluated document with the records of the round before and sorts the differences
 * into the public lists. update chooses between a walk of the whole tree and one of just those
 * subtrees whose counters differ; both end in updateObject, which goes down through children and
 * caches and hands on what they take over. mRecords holds what is known of each identity, mMet the
 * order of the last walk, and mRound tells which records have been met. initialize must come
 * before update, and since update only appends, reset must empty the lists between rounds.
 */
#include "renderer/newir/ChangeTracker.h"

#include <algorithm>

#include "cinema/BaseDocument.h"
#include "cinema/NodeTypes.h"
#include "plugin/PluginIds.h"
#include "renderer/utils/ObjectVisibility.h"
#include "renderer/utils/RayObjectHelpers.h"
#include "utils/InstanceWrapper.h"

namespace Kestal::Nubrix {

void ChangeTracker::initialize(BaseDocument& document) {
  reset();
  mRecords.clear();
  // An empty mMet rules out the short way in update, so the tree count left from another document
  // does no harm.
  mMet.clear();
  mDocument = &document;
}

void ChangeTracker::reset() {
  changedObjects.clear();
  changedInstances.clear();
  movedObjects.clear();
  removedObjects.clear();
  removedInstances.clear();
  changedHiddenObjects.clear();
  alteredObjects.clear();
}

void ChangeTracker::addChangedObject(C4DNodeUuid const& id) {
  auto const record = mRecords.find(id);
  // A record can outlive its object with a null pointer, as updateWhereCounted leaves it. What
  // passes is appended without a search for an earlier entry, so the caller must not add what is
  // listed already.
  if (record == mRecords.end() || !record->second.object) return;
  getChangedObjects(record->second.kind).push_back({record->second.object, id});
  alteredObjects.push_back(record->second.object);
}

Stack<ChangeTracker::Object>& ChangeTracker::getChangedObjects(Kind kind) {
  if (kind == Kind::Hidden) return changedHiddenObjects;
  return kind == Kind::Shown ? changedObjects : changedInstances;
}

ChangeTracker::Kind ChangeTracker::getKind(BaseObject& object, int renderMode) const {
  // A hidden render instance still shows what is switched on itself below its linked object.
  if (findShownObject(object, mDocument)) {
    // Each mode but RenderInstance counts as MultiInstance, for which updateObject takes a mere
    // move as a change.
    Int32 const mode = object.GetDataInstance()->GetInt32(InstanceParameter::Mode);
    return mode == InstanceParameter::RenderInstance ? Kind::Instance : Kind::MultiInstance;
  }
  return ObjectVisibility::isVisibleAndRenderable(object, renderMode, nullptr) ? Kind::Shown : Kind::Hidden;
}

bool ChangeTracker::hasOnlyMoves() const {
  // Also true when nothing has moved either. A left-out object makes it false, because no list
  // tells whether that one has changed.
  return !mLeavesOut && changedObjects.empty() && changedInstances.empty() && changedHiddenObjects.empty() &&
         removedObjects.empty() && removedInstances.empty();
}

void ChangeTracker::update(std::unordered_set<C4DNodeUuid> const& forced) {
  NodeSynchronizationFlags const synchronization = getIrSynchronizationFlags(*mDocument);
  uint32_t const treeChanges = mDocument->GetHDirty(HDirty::ObjectTree);
  // The counts in mMet were taken with the former flags, so other flags make them useless for
  // comparison, just as another tree does.
  bool const isSameTree = !mMet.empty() && treeChanges == mTreeChanges && synchronization == mSynchronization;
  mSynchronization = synchronization;
  mTreeChanges = treeChanges;
  ++mRound;
  // Forced objects may have unchanged counters, which the short way would pass over.
  if (isSameTree && forced.empty())
    updateWhereCounted();
  else
    updateAll(forced);
}

void ChangeTracker::updateAll(std::unordered_set<C4DNodeUuid> const& forced) {
  mMet.clear();
  mMetCount = 0;
  mLeavesOut = false;
  SiblingPositions positions;
  for (BaseObject* object = mDocument->GetFirstObject(); object; object = object->GetNext())
    updateObject(*object, {}, forced, positions);

  // What was not met is gone.
  if (mMetCount == mRecords.size()) return;
  // mMetCount counts a record once in a round, so equal numbers mean that none is left over. With
  // 5 records, of which 4 are met again, and one new object, 5 are met out of 6, and the one with
  // an older round goes.
  std::erase_if(mRecords, [this](Record const& record) {
    if (record.second.round == mRound) return false;
    noteRemoval(record);
    return true;
  });
}

// An object whose counters have changed is compared with all that lies below it. Generators stand before what they have
// generated, so that nothing is looked at that they have thrown away.
void ChangeTracker::updateWhereCounted() {
  SiblingPositions positions;
  size_t const count = mMet.size();
  bool isSameCount = true;
  auto const hasChanged = [this](Met const& met) {
    return !met.isGeneratedMesh && countChanges(*met.object, mSynchronization) != met.changes;
  };
  for (size_t next = 0; next < count;) {
    // Taken anew on each pass, and the entry is copied below, because updateObject appends to mMet
    // and may move its storage.
    auto const end = mMet.begin() + count;
    auto const changed = std::find_if(mMet.begin() + next, end, hasChanged);
    if (changed == end) break;
    Met const top = *changed;
    size_t const first = changed - mMet.begin();
    // The subtree ends at the first later entry that is no deeper. With depths 0, 1, 2, 1, 0 and a
    // change at index 1, it covers indices 1 and 2, and the search goes on at 3.
    next = std::find_if(changed + 1, end, [&](Met const& met) { return met.depth <= top.depth; }) - mMet.begin();

    // What it meets comes behind all others first.
    updateObject(*top.object, {getAbove(*top.object), top.inheritedRenderMode, top.depth}, {}, positions);
    // Old entries of the subtree that this round has not met again are gone. An entry is passed
    // over if it has no record, or if its record names another object by now.
    for (size_t i = first; i < next; ++i) {
      Record* const record = mMet[i].record;
      if (!record || record->second.object != mMet[i].object || record->second.round == mRound) continue;
      noteRemoval(*record);
      record->second = {};  // others may name the record still: it stays until all are met again
    }
    // As many entries as before fit into the old places, which keeps the walk order. Any other
    // number would shift all that follows.
    if (mMet.size() - count == next - first)
      std::copy(mMet.begin() + count, mMet.end(), mMet.begin() + first);
    else
      isSameCount = false;
    // The next pass counts its own entries from this index again.
    mMet.erase(mMet.begin() + count, mMet.end());
  }
  if (!isSameCount) mMet.clear();  // the next update meets all
}

// A record without an object was noted when it was emptied, so its later erasure reports nothing
// twice. The comparison relies on both instance kinds standing last in Kind.
void ChangeTracker::noteRemoval(Record const& record) {
  auto const& [id, info] = record;
  if (info.object) (info.kind >= Kind::Instance ? removedInstances : removedObjects).push_back(id);
}

void ChangeTracker::updateObject(BaseObject& object, Inherited const& inherited,
                                 std::unordered_set<C4DNodeUuid> const& forced, SiblingPositions& positions) {
  bool const isGeneratedMesh =
      object.GetType() == Opolygon && !object.GetDown() && !object.GetUp() && object.GetCacheParent();
  // Entered before the early returns, so that mMet stays complete and the counters of skipped
  // objects are watched, too. The record stays null for these.
  mMet.push_back({&object, countChanges(object, mSynchronization), uint16_t(inherited.depth),
                  uint8_t(inherited.renderMode), isGeneratedMesh, nullptr});
  if (isLeftOut(object)) {
    mLeavesOut = true;
    return;
  }
  int const renderMode = ObjectVisibility::resolveRenderMode(object, inherited.renderMode);
  C4DNodeUuid const id(&object, &positions);
  auto const record = mRecords.try_emplace(id).first;
  // A copy, because now refers to the same record and overwrites it.
  ObjectInfo const former = record->second;
  bool const isNew = !former.object;
  if (!isNew && former.round == mRound && former.object != &object) return;  // other plug-ins may number twice
  // Elements of an unordered_map keep their address when others are inserted, so mMet may hold
  // this pointer until the record is erased.
  mMet.back().record = &*record;
  ObjectInfo& now = record->second;
  now.object = &object;
  now.parent = getAbove(object);
  now.dirty = ObjectDirtyInfo(object, mSynchronization);
  now.kind = getKind(object, renderMode);
  now.renderMode = uint8_t(renderMode);
  if (std::exchange(now.round, mRound) != mRound) ++mMetCount;

  // Another object with the same identity has other tags and other geometry, whatever its counters say.
  bool const dataChanged =
      former.object != &object || now.dirty.data != former.dirty.data || now.dirty.animation != former.dirty.animation;
  // Otherwise the record still holds the right flags from an earlier round, and the search for
  // tags is spared.
  if (dataChanged) {
    now.hasTextures = object.GetTag(NodeType::TextureTag);
    now.hasCompositing = object.GetTag(TagType::Compositing) || object.GetTag(NodeType::CompositingTag);
  }
  bool const cacheChanged = now.dirty.cache != former.dirty.cache;
  // Compares with the former holder of the identity above, not with the present one. If P2 has
  // replaced P1 under the same identity, the child's former parent and inherited.former are both
  // P1, so the child has not changed its place.
  bool const isElsewhere = inherited.isNew || former.parent != inherited.former;  // in the tree
  bool const isMovedItself = now.dirty.matrix != former.dirty.matrix;
  bool const isMoved = isMovedItself || inherited.moved;
  // Changed textures above matter only to an object that has no texture tag of its own.
  bool const wearsOthers = inherited.texturesChanged && !now.hasTextures;
  bool const isChanged = dataChanged || cacheChanged || isElsewhere || wearsOthers || inherited.changed ||
                         now.kind != former.kind || now.renderMode != former.renderMode || forced.contains(id) ||
                         (isMoved && now.kind == Kind::MultiInstance);

  // A change of kind is a removal from the old list and an entry in the new one: from Shown to
  // Instance, the object is in removedObjects and in changedInstances. New objects start as Hidden
  // and skip this.
  if (former.kind != Kind::Hidden && now.kind != former.kind)
    (former.kind >= Kind::Instance ? removedInstances : removedObjects).push_back(id);
  if (isChanged)
    getChangedObjects(now.kind).push_back({&object, id});
  else if (isMoved && (now.kind != Kind::Hidden || object.IsInstanceOf(Ocamera)))  // a hidden one may project textures
    movedObjects.push_back({&object, id});

  // A place counts for what shows the objects above; the linked object itself stands where the instance does.
  if (isChanged || now.dirty.hierarchy != former.dirty.hierarchy)
    alteredObjects.push_back(&object);
  else if (isMovedItself && now.parent)
    alteredObjects.push_back(now.parent);

  // With unchanged data, an object that has its own texture tag stops a texture change from above
  // here. Its own changed data is not handed to its children as a change, unless compositing tags
  // are involved.
  Inherited below{former.object,
                  renderMode,
                  inherited.depth + 1,
                  isNew,
                  isElsewhere || inherited.changed,
                  isMoved,
                  dataChanged ? now.hasTextures || former.hasTextures || inherited.texturesChanged : wearsOthers};
  if (dataChanged && (now.hasCompositing || former.hasCompositing)) below.changed = true;
  for (BaseObject* child = object.GetDown(); child; child = child->GetNext())
    updateObject(*child, below, forced, positions);
  BaseObject* const deformed = object.GetDeformCache();
  // Set only after the children are done: changed data or a changed cache concerns what the object
  // has generated, not what stands below it.
  below.changed |= dataChanged || cacheChanged;
  // The deformed cache takes the place of the plain one, and only one of them is walked.
  if (BaseObject* const cache = deformed ? deformed : object.GetCache()) updateObject(*cache, below, forced, positions);
}

}
