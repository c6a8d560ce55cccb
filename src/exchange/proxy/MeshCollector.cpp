/*
 * Walks an object's caches, children and instances and lists the polygon meshes that renders show,
 * each with its place and the instances that led to it. add settles the render mode at the object;
 * visit then goes down recursively, and followInstance enters visit again at an instance's target.
 * Path, instances and transform are shared by these steps, so each puts back what it changed.
 * Picked objects have to be added first, because the climb in add stops at them.
 */
#include "exchange/proxy/MeshCollector.h"

#include <algorithm>
#include <climits>

#include "cinema/BaseDocument.h"
#include "cinema/Layer.h"
#include "cinema/NodeTypes.h"
#include "cinema/PolygonObject.h"
#include "plugin/PluginIds.h"
#include "renderer/utils/ObjectVisibility.h"
#include "renderer/utils/RayObjectHelpers.h"
#include "utils/InstanceWrapper.h"

namespace Kestal::Nubrix {

namespace {

enum RenderMode : int { On = 0, AsParent = 2 };

bool contains(std::vector<BaseObject*> const& list, BaseObject const* object) {
  return std::ranges::find(list, object) != list.end();
}

}

void MeshCollector::add(BaseObject& object, bool isPicked) {
  if (isPicked) mPicked.push_back(&object);
  mPickedLayer = isPicked ? GetLayer(object, &mDocument) : nullptr;
  mPath.clear();
  mShownBy.clear();
  mToWorld = {};

  // What is picked counts as shown, and hands that down
  int mode = AsParent;
  // The nearest mode that is not AsParent wins. If none is found up to the top or to a picked
  // object, the mode becomes On below.
  for (BaseObject* above = &object; above && !contains(mPicked, above); above = getAbove(*above)) {
    if (isLeftOut(*above)) return;
    if (mode == AsParent) mode = above->GetRenderMode();
  }
  // With the parents on the path, an instance that refers to one of its own parents is not
  // followed, which would never end.
  for (BaseObject* above = getAbove(object); above; above = getAbove(*above)) mPath.push_back(above);
  visit(object, mode == AsParent ? int(On) : mode, false);
}

// The mode is the object's own, or what it takes from above.
void MeshCollector::visit(BaseObject& object, int mode, bool withChildren) {
  if (isTooLarge()) return;
  mPath.push_back(&object);
  Int32 const type = object.GetType();
  BaseObject* const cache = object.GetDeformCache() ? object.GetDeformCache() : object.GetCache();
  bool const isShown = mode == On && !ObjectVisibility::isControlObject(object) && isOnRenderedLayer(object);

  auto visitBelow = [&](BaseObject& below) {
    if (!isLeftOut(below)) visit(below, ObjectVisibility::resolveRenderMode(below, mode), true);
  };
  if (type == ObjectType::Proxy || type == ObjectType::VolumeGrid) {
    if (isShown && object.GetDeformMode()) missing.push_back(&object);
  } else if (cache) {
    visitBelow(*cache);
  } else if (isShown && object.IsInstanceOf(Opolygon)) {
    if (object.GetDeformMode() || contains(mPicked, &object)) addMesh(static_cast<PolygonObject&>(object));
  }
  // The mode is not tested here but handed on: the target's own mode is resolved against it.
  if (type == Oinstance && !ObjectVisibility::isControlObject(object) && isOnRenderedLayer(object))
    followInstance(object, mode);
  if (withChildren)
    for (BaseObject* child = object.GetDown(); child; child = child->GetNext()) visitBelow(*child);
  mPath.pop_back();
}

// Instances that only refer to their object have no cache. They show it also where its parents are hidden.
void MeshCollector::followInstance(BaseObject& instance, int mode) {
  BaseObject* const target = findShownObject(instance, &mDocument);
  if (!target || !instance.GetDeformMode() || contains(mPath, target) || isLeftOut(*target)) return;
  Matrix const outer = mToWorld, fromTarget = ~target->GetMg();
  mShownBy.push_back({target, &instance});
  for (C4DInstanceData const& element : iterateInstances(&instance)) {
    if (isTooLarge()) break;
    // Takes the target out of its own place and puts it into the instance's. With the target at x
    // = 10, its mesh at 12 and the element at 100, the mesh lands at 102.
    mToWorld = outer * element.matrix * fromTarget;
    visit(*target, ObjectVisibility::resolveRenderMode(*target, mode), true);
  }
  mShownBy.pop_back();
  mToWorld = outer;
}

void MeshCollector::addMesh(PolygonObject& mesh) {
  if (mesh.GetPointCount() <= 0 || mesh.GetPolygonCount() <= 0) return;
  meshes.push_back({&mesh, mToWorld * mesh.GetMg(), mShownBy});
  // Quadrangles: two triangles, and four corners with a normal and coordinates
  int64_t const polygons = mesh.GetPolygonCount();
  mCornerCount += 4 * polygons;
  // An upper estimate, as if each polygon were a quadrangle: 100 polygons count as 200 triangles
  // and 400 corners. Every placement counts again, since instances are written out as meshes.
  mSize += mesh.GetPointCount() * int64_t(sizeof(CompressedPos)) +
           polygons * int64_t(2 * sizeof(Io::Triangle) + 8 * sizeof(CompressedPos));
}

bool MeshCollector::isTooLarge() const {
  constexpr int64_t ALWAYS_THERE = 256 << 20;
  // Below 256 MiB the free memory does not matter. Corners are numbered with int, hence the second
  // limit.
  return mSize > std::max(ALWAYS_THERE, mFreeMemory) || mCornerCount > INT_MAX;
}

bool MeshCollector::isOnRenderedLayer(BaseObject& object) const {
  return ObjectVisibility::isOnRenderedLayer(object, &mDocument) ||
         (mPickedLayer && GetLayer(object, &mDocument) == mPickedLayer);
}

}
