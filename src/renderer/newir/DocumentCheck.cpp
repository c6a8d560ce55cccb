/*
 * Compares the user's document with what is remembered of it and turns the differences into edits
 * for the rendered copy. The remember methods lay down the first state; findEdits then looks at
 * the camera, the objects and the materials, and renews that state on its way. Objects get a walk
 * of the whole tree when its counter has changed, else a pass over the counters in mOrder. A last
 * step, after an undo or when shaders have changed hands, adds the nodes that refer to returned
 * ones.
 */
#include "renderer/newir/DocumentCheck.h"

#include <algorithm>

#include "cinema/NodeTypes.h"
#include "materials/utils/ShaderTree.h"
#include "plugin/PluginIds.h"
#include "renderer/InteractiveViewport.h"
#include "renderer/utils/CameraHandler.h"
#include "utils/Logging.h"
#include "utils/NodeBranches.h"
#include "utils/NodeLinks.h"
#include "utils/NodeUtils.h"

namespace Kestal::Nubrix {

namespace {

// Whether the node, or what belongs to it, names one of the others in a list or links to something that belongs to one.
bool usesAny(BaseList2D& node, std::unordered_set<BaseList2D const*> const& others) {
  bool isUser = false;
  forEachLinkedNode(node, [&](BaseList2D& linked, bool isListed) {
    // Climbs from the linked node to the object or material that it belongs to.
    BaseList2D const* owner = &linked;
    while (owner && !owner->IsInstanceOf(NodeType::Object) && !owner->IsInstanceOf(NodeType::Material))
      owner = getOwner(*owner);
    // A plain link to the object or material itself does not count. A link to a tag or shader of
    // it does, and so does its entry in a list.
    isUser |= (isListed || owner != &linked) && others.contains(owner);
  });
  if (!isUser) forEachBranchNode(node, [&](BaseList2D& member) { isUser = isUser || usesAny(member, others); });
  return isUser;
}

}

void DocumentCheck::rememberObject(BaseObject& user, C4DNodeUuid const& id, NodeSynchronizationFlags flags) {
  mObjects[id] = {&user, user.GetUp(), user.GetPred(), ObjectDirtyInfo(user, flags), true};
}

void DocumentCheck::rememberMaterial(BaseMaterial& user) { mMaterials.insert_or_assign(&user, MaterialInfo(user)); }

void DocumentCheck::rememberEditorCamera(BaseObject& camera, NodeSynchronizationFlags flags) {
  mEditorCamera = &camera;
  mEditorCameraDirty = ObjectDirtyInfo(camera, flags);
}

void DocumentCheck::clear() { *this = {}; }

DocumentEdits DocumentCheck::findEdits(BaseDocument& user, CameraHandler& cameras) {
  DocumentEdits edits;
  // The counts in mOrder belong to the former flags. Without mTreeChanges, checkObjects walks the
  // tree and counts all anew.
  if (NodeSynchronizationFlags const flags = getIrSynchronizationFlags(user); !(flags == mSynchronization)) {
    mSynchronization = flags;
    mTreeChanges = {};
  }
  try {
    checkCamera(edits, cameras);
    checkObjects(edits, user);
    checkMaterials(edits, user);
    // Reads the edits of the steps before, so it must come last. If one of them throws, mIsUndone
    // stays set and the next look makes up for it.
    if (mIsUndone || std::ranges::any_of(edits.materials, &MaterialOperation::hasOtherShaders))
      checkUsersOfReturned(edits, user);
  } catch (std::exception const& failure) {
    reportWarning("The interactive render misses some of the last changes: " + String::fromAscii(failure.what()));
  }
  return edits;
}

void DocumentCheck::checkCamera(DocumentEdits& edits, CameraHandler& cameras) {
  InteractiveViewport::FollowedCamera const camera = InteractiveViewport::getCamera();
  if (!camera.object) return;
  // checkObjects does not meet the editor camera, so its counters are compared here.
  if (camera.isEditorCamera) {
    ObjectDirtyInfo const dirty(*camera.object, mSynchronization);
    if (camera.object != mEditorCamera || dirty != mEditorCameraDirty) {
      edits.objects.push_back(InteractiveOperation::createCameraUpdate(*camera.object));
      rememberEditorCamera(*camera.object, mSynchronization);
    }
  }
  auto& followed = static_cast<CameraObject&>(*camera.object);
  if (!cameras.isDirty(followed)) return;
  cameras.overrideCamera(followed);
  edits.cameraChanged = true;
}

void DocumentCheck::checkObjects(DocumentEdits& edits, BaseDocument& user) {
  BaseObject* const generated = getSceneNodesClassicalRepresentation(user);
  uint32_t const treeChanges = user.GetHDirty(HDirty::ObjectTree);
  // A generated tree forces the full walk at every look. Without one, an equal count means that
  // mOrder still fits the tree.
  if (!generated && mTreeChanges == treeChanges) return checkCounters(edits);
  // Stays empty until both walks are through: if one throws, the next look walks again and does
  // not rely on a half-filled mOrder.
  mTreeChanges = {};
  mOrder.clear();

  for (auto& [id, info] : mObjects) info.seen = false;
  Siblings topLevel;
  checkTree(edits, user.GetFirstObject(), topLevel);
  // The generated objects go on as siblings behind the user's last one, but do not count as
  // followers of a move in the user's tree.
  topLevel.moved = -1;
  checkTree(edits, generated, topLevel);
  mTreeChanges = treeChanges;

  // What is gone leaves the copy first: then what stood around it need not be moved.
  Stack<InteractiveOperation> removals;
  std::erase_if(mObjects, [&removals](auto const& entry) {
    if (!entry.second.seen) removals.push_back(InteractiveOperation::createRemoval(entry.first));
    return !entry.second.seen;
  });
  if (removals.empty()) return;
  // Possible only after the walks, because Siblings::moved is an index into edits.objects. Two
  // removals turn edit 0 into edit 2.
  for (InteractiveOperation& operation : edits.objects) removals.push_back(std::move(operation));
  edits.objects = std::move(removals);
}

// No object has come, gone or changed its place.
void DocumentCheck::checkCounters(DocumentEdits& edits) {
  for (auto& [object, known] : mOrder) {
    uint32_t const changes = countChanges(*object, mSynchronization);
    if (std::exchange(known, changes) != changes) checkInPlace(edits, *object);
  }
}

void DocumentCheck::checkInPlace(DocumentEdits& edits, BaseObject& object) {
  // No walk supplies the neighbours here, so they are read from the object. Siblings only points
  // to these two, which must live until checkObject returns.
  C4DNodeUuid const parent(object.GetUp()), predecessor(object.GetPred());
  Siblings siblings{object.GetUp() ? &parent : nullptr, object.GetPred() ? &predecessor : nullptr, -1};
  checkObject(edits, object, siblings);
}

void DocumentCheck::checkTree(DocumentEdits& edits, BaseObject* first, Siblings& topLevel) {
  // One entry for each level from the top down to the current object, in place of recursion. For A
  // with child B, followed by C, B gets a level whose parent is A; it is dropped on the way up,
  // and C finds A as its predecessor.
  Stack<Siblings> levels{topLevel};
  for (BaseObject* object = first; object;) {
    mOrder.push_back({object, countChanges(*object, mSynchronization)});
    checkObject(edits, *object, levels.back());
    if (object->GetDown()) {
      object = object->GetDown();
      levels.push_back({levels.back().last, nullptr, -1});
      continue;
    }
    for (; object->GetUp() && !object->GetNext(); object = object->GetUp()) levels.pop_back();
    object = object->GetNext();
  }
  // Handed back, so that a second tree can go on behind the last object of this one.
  topLevel = levels.back();
}

void DocumentCheck::checkObject(DocumentEdits& edits, BaseObject& object, Siblings& siblings) {
  auto const [entry, isNew] = mObjects.try_emplace(C4DNodeUuid(&object));
  auto& [id, info] = *entry;
  // The new state replaces the old one at once, and all comparisons below use the copy in former.
  // For a new object that copy is empty.
  ObjectInfo const former =
      std::exchange(info, {&object, object.GetUp(), object.GetPred(), ObjectDirtyInfo(object, mSynchronization), true});
  // Points to the key in mObjects, which keeps its address while others are inserted.
  C4DNodeUuid const* const predecessor = std::exchange(siblings.last, &id);
  auto const getPlace = [&] {
    ObjectPlace place;
    if (siblings.parent) place.parent = *siblings.parent;
    if (predecessor) place.predecessor = *predecessor;
    return place;
  };

  bool const hasStayed = !isNew && info.parent == former.parent && info.predecessor == former.predecessor;
  // The index is that of the edit added below, which a known object in another place gets in any
  // case. If A, B, C, D become C, D, A, B, then C gets edit 0 with D as its follower, and A gets
  // edit 1 with B as its follower.
  if (!hasStayed)
    siblings.moved = isNew ? -1 : edits.objects.size();
  else if (siblings.moved >= 0)
    edits.objects[siblings.moved].addFollower();

  // Undo puts objects in the place of others, whose counters tell nothing about them.
  bool const isDataOnly = former.object == &object && info.dirty.animation == former.dirty.animation;
  // One edit at most for an object, from the most far-reaching case down. Each carries the place,
  // so an object with new data that has also moved needs only the change.
  if (isNew)
    edits.objects.push_back(InteractiveOperation::createInsert(object, id, getPlace(), mSynchronization));
  else if (!isDataOnly || info.dirty.data != former.dirty.data)
    edits.objects.push_back(InteractiveOperation::createChange(object, id, getPlace(), mSynchronization, isDataOnly));
  else if (info.dirty.matrix != former.dirty.matrix)
    edits.objects.push_back(InteractiveOperation::createMoveAndCheck(object, id, getPlace()));
  else if (!hasStayed)
    edits.objects.push_back(InteractiveOperation::createHierarchyCheck(id, getPlace()));
}

void DocumentCheck::checkMaterials(DocumentEdits& edits, BaseDocument& user) {
  // Another material may have got the address of a deleted one.
  std::erase_if(mMaterials, [&](auto const& entry) {
    auto const& [material, info] = entry;
    // If the address now belongs to another material, the link does not lead to it: the old entry
    // goes, and the loop below inserts the material as new.
    if (info.link.GetLink(&user) == material) return false;
    edits.materials.push_back(MaterialOperation::createRemoval(material, info));
    return true;
  });
  for (BaseMaterial* material = user.GetFirstMaterial(); material; material = material->GetNext()) {
    auto const [entry, isNew] = mMaterials.try_emplace(material);
    // After one step the remembered count stays as it is, so steps add up over several looks: from
    // 10 to 11 nothing happens, at 12 the difference is 2 and the material is changed. For a new
    // material the value is not used.
    uint32_t const steps = material->GetDirty(Dirty::Data) - entry->second.dirty;  // one alone is no edit
    if (isNew)
      edits.materials.push_back(MaterialOperation::createInsert(*material, entry->second));
    else if (steps > 1)
      edits.materials.push_back(MaterialOperation::createChange(*material, entry->second));
  }
}

// Undo brings nodes back without touching those that name them in lists, or link to tags and textures of them. Their
// copies have lost these links, so they are copied again. So have materials that show a shader of another one, when
// that shader moves to a third.
void DocumentCheck::checkUsersOfReturned(DocumentEdits& edits, BaseDocument& user) {
  using Type = InteractiveOperation::Type;
  std::unordered_set<BaseList2D const*> returned;
  for (InteractiveOperation const& edit : edits.objects)
    if (edit.getType() == Type::Insert || edit.getType() == Type::Change)
      returned.insert(mObjects[edit.getObject()].object);
  // Removed materials are in the set, too; their addresses are only compared.
  for (MaterialOperation const& edit : edits.materials) returned.insert(edit.getMaterial());
  // Spent even if nothing has returned.
  bool const isUndone = std::exchange(mIsUndone, false);
  if (returned.empty()) return;

  // Objects are searched only after an undo, the materials below in either case. Both checks of
  // the objects leave mOrder filled for this.
  if (isUndone)
    for (CountedObject const& counted : mOrder) {
      BaseObject& object = *counted.object;
      if (returned.contains(&object) || !usesAny(object, returned)) continue;
      // The counters of this object have not changed, so checkObject would find nothing. Against
      // an emptied state they differ.
      mObjects[C4DNodeUuid(&object)].dirty = {};
      checkInPlace(edits, object);
    }
  for (BaseMaterial* material = user.GetFirstMaterial(); material; material = material->GetNext()) {
    // What is in the set has its edit already.
    if (returned.contains(material) || !usesAny(*material, returned)) continue;
    MaterialInfo& info = mMaterials[material];
    info.shaders.clear();  // all of them count as changed
    edits.materials.push_back(MaterialOperation::createChange(*material, info));
  }
}

}
