#include "renderer/newir/ChangeTracker.h"

#include "cinema/BaseDocument.h"
#include "cinema/NodeTypes.h"
#include "renderer/utils/ObjectVisibility.h"
#include "renderer/utils/RayObjectHelpers.h"

namespace Kestal::Nubrix {

void ChangeTracker::initialize(BaseDocument& document) {
  reset();
  mRecords.clear();
  mDocument = &document;
}

void ChangeTracker::reset() {
  newObjects.clear();
  changedObjects.clear();
  newInstances.clear();
  movedObjects.clear();
  removedObjects.clear();
  removedInstances.clear();
  hierarchyChangedObjects.clear();
  replacedObjects.clear();
}

void ChangeTracker::addChangedObject(BaseObject& object) {
  if (object.GetDocument() == mDocument) changedObjects.push_back({&object, &object});
}

bool ChangeTracker::isValidRenderInstance(BaseObject& object) const {
  constexpr Int32 LINKED_OBJECT = 1001, MODE = 1002, RENDER_INSTANCE = 1, MULTI_INSTANCE = 2;
  if (!object.IsInstanceOf(Oinstance)) return false;
  BaseContainer const& c = *object.GetDataInstance();
  Int32 const mode = c.GetInt32(MODE);
  return (mode == RENDER_INSTANCE || mode == MULTI_INSTANCE) && c.GetObjectLink(LINKED_OBJECT, mDocument);
}

void ChangeTracker::update(std::unordered_set<C4DNodeUuid> const& forced) {
  mSynchronization = getIrSynchronizationFlags(*mDocument);
  SiblingPositions positions;
  for (BaseObject* object = mDocument->GetFirstObject(); object; object = object->GetNext())
    updateObject(*object, {}, forced, positions);

  // What was not met is gone.
  for (auto record = mRecords.begin(); record != mRecords.end();) {
    ObjectInfo& info = record->second;
    if (std::exchange(info.seen, false)) {
      ++record;
      continue;
    }
    (info.isRenderInstance ? removedInstances : removedObjects).push_back({info.object, info.object, record->first});
    record = mRecords.erase(record);
  }
}

void ChangeTracker::updateObject(BaseObject& object, Inherited const& inherited,
                                 std::unordered_set<C4DNodeUuid> const& forced, SiblingPositions& positions) {
  if (isLeftOut(object)) return;
  int const renderMode = ObjectVisibility::resolveRenderMode(object, inherited.renderMode);
  C4DNodeUuid const id(&object, &positions);
  auto const [record, isNew] = mRecords.try_emplace(id);
  ObjectInfo const former = record->second;
  ObjectInfo& now = record->second;
  now.object = &object;
  now.parent = getAbove(object);
  now.dirty = ObjectDirtyInfo(object, mSynchronization);
  now.seen = true;
  now.visible = ObjectVisibility::isVisibleAndRenderable(object, renderMode, nullptr);
  now.isRenderInstance = isValidRenderInstance(object);

  bool const dataChanged =
      !isNew && (now.dirty.data != former.dirty.data || now.dirty.animation != former.dirty.animation);
  bool const cacheChanged = !isNew && now.dirty.cache != former.dirty.cache;
  bool const moved = inherited.moved || (!isNew && now.dirty.matrix != former.dirty.matrix);
  bool const hierarchyChanged = !isNew && now.dirty.hierarchy != former.dirty.hierarchy;
  bool const isForced = inherited.changed || (!isNew && forced.contains(id));
  if (isNew || dataChanged) now.hasTextureTag = object.GetTag(NodeType::TextureTag);
  bool const hadTextures = now.hasTextureTag || former.hasTextureTag;
  bool const texturesChanged = dataChanged && hadTextures ? true : !hadTextures && inherited.texturesChanged;

  auto const add = [&] {
    if (now.isRenderInstance)
      newInstances.push_back(&object);
    else
      newObjects.push_back({former.object, &object});
  };
  auto const remove = [&] {
    (former.isRenderInstance ? removedInstances : removedObjects).push_back({former.object, &object, id});
  };
  // Of a render instance all that it shows comes anew.
  auto const renew = [&] {
    if (!former.isRenderInstance && !now.isRenderInstance)
      changedObjects.push_back({former.object, &object});
    else
      remove(), add();
  };
  if (!isNew && former.object != &object) replacedObjects[former.object] = &object;
  if (!former.visible) {
    if (now.visible) add();
  } else if (!now.visible) {
    remove();
  } else if (isForced || dataChanged || cacheChanged || now.parent != former.parent) {
    renew();
  } else {
    if (hierarchyChanged) hierarchyChangedObjects.push_back(&object);
    if ((inherited.texturesChanged && !now.hasTextureTag) || (moved && now.isRenderInstance))
      renew();
    else if (moved)
      movedObjects.push_back({&object, id});
  }

  for (BaseObject* child = object.GetDown(); child; child = child->GetNext())
    updateObject(*child, {renderMode, isForced || hierarchyChanged, moved, texturesChanged}, forced, positions);
  BaseObject* const deformed = object.GetDeformCache();
  if (BaseObject* const cache = deformed ? deformed : object.GetCache())
    updateObject(*cache, {renderMode, isForced || dataChanged || cacheChanged, moved, texturesChanged}, forced,
                 positions);
}

}
