/*
 * Walks a document's objects, their caches and the links of instances, and sorts what is shown
 * into geometry, skies, lights, foreground and background. The constructor runs once for what
 * stands in the document itself and, if an instance object was met, once more for what instances
 * show. That order lets the second pass find the first one's records in mFirst and share their
 * arrays. A stage is applied last, when the lists it changes are complete.
 */
#include "cinema/src/render/RayWalk.h"

#include <algorithm>

#include "cinema/BaseDocument.h"
#include "cinema/NodeTypes.h"
#include "cinema/PolygonObject.h"

namespace {
constexpr Int32 LeftOutByRenderers = 1035739;
}

Bool IsShown(BaseObject const* object, BaseDocument const* document, ShownIn place) {
  // Objects with this bit are left out, but the mesh of an exact sphere has to pass: List makes
  // the sphere's record from it.
  if (object->HasBits(NodeBit::Control) && !GetExactSphere(object)) return false;
  LayerData const* layer = object->GetLayerData(document, false);
  return object->GetDeformMode() && (!layer || (place == ShownIn::Renders ? layer->render : layer->view));
}

BaseObject* GetAbove(BaseObject const* object) { return object->GetUp() ? object->GetUp() : object->GetCacheParent(); }

BaseObject* GetExactSphere(BaseObject const* mesh) {
  BaseObject* sphere = mesh->HasBits(NodeBit::Control) ? mesh->GetCacheParent() : nullptr;
  if (!sphere || sphere->GetType() != Osphere || sphere->HasBits(NodeBit::Control)) return nullptr;
  return sphere->GetDataInstance()->GetBool(1113) ? sphere : nullptr;
}

RayWalk::RayWalk(BaseDocument* document, ShownIn place) : mDocument(document), mPlace(place) {
  for (Bool instancePass : {false, true}) {
    if (instancePass && !mHasInstances) break;
    mInstancePass = instancePass;
    for (BaseObject* object = document->GetFirstObject(); object; object = object->GetNext()) {
      Visit(object, ShownMode::On, nullptr, false);
    }
  }
  if (mStage) ApplyStage();
}

void RayWalk::Visit(BaseObject* object, Int32 parentMode, InstanceStep const* step, Bool lightsOnly) {
  const Int32 own = mPlace == ShownIn::Renders ? object->GetRenderMode() : object->GetEditorMode();
  // The parent's mode arrives already resolved, so AsParent works over several levels. A child
  // that is On itself shows even below a hidden parent.
  const Int32 mode = own == ShownMode::AsParent ? parentMode : own;
  // Holds for everything below, too: lights are still listed there, the rest is not. Views ignore
  // the switch.
  lightsOnly |= mPlace == ShownIn::Renders && object->GetDataInstance()->GetBool(LeftOutByRenderers);
  mPath.push_back(object);

  // The first pass lists what has no step, the second what has one; otherwise objects of the
  // document would be listed twice.
  if ((step != nullptr) == mInstancePass && mode == ShownMode::On && IsShown(object, mDocument, mPlace)) {
    List(object, step, lightsOnly);
  }
  for (BaseObject* child = object->GetDown(); child; child = child->GetNext()) Visit(child, mode, step, lightsOnly);
  // The deformed cache replaces the plain one; visiting both would show the object twice.
  BaseObject* cache = object->GetDeformCache() ? object->GetDeformCache() : object->GetCache();
  if (cache) Visit(cache, mode, step, lightsOnly);
  if (object->GetType() == Oinstance) {
    mHasInstances = true;
    if (mInstancePass && IsShown(object, mDocument, mPlace)) ExpandInstance(object, mode, step, lightsOnly);
  }

  mPath.pop_back();
}

void RayWalk::List(BaseObject* object, InstanceStep const* step, Bool lightsOnly) {
  const Int32 type = object->GetType();
  if (type == Olight) lights.push_back({object, RecordType::Sky, step});
  if (lightsOnly) return;

  switch (type) {
    case Osky:
      skies.push_back({object, RecordType::Sky, step});
      return;
    case NodeType::Foreground:
      foreground = foreground ? foreground : object;
      return;
    case NodeType::Background:
      background = background ? background : object;
      return;
    case NodeType::Stage:
      mStage = mStage ? mStage : object;
      return;
    default:
      break;
  }
  // Such an object is represented by its cache, which Visit enters next.
  if (object->GetCache() || object->GetDeformCache()) return;
  if (type == NodeType::Floor) ListGeometry(object, RecordType::Floor, step);
  if (type == Osphere) ListGeometry(object, RecordType::Sphere, step);
  if (type == Opolygon && static_cast<PolygonObject*>(object)->GetPolygonCount() > 0) {
    ListGeometry(object, GetExactSphere(object) ? RecordType::Sphere : RecordType::Polygons, step);
  }
}

void RayWalk::ListGeometry(BaseObject* object, RecordType type, InstanceStep const* step) {
  // An instance whose source is not listed itself becomes the source of those that follow.
  auto const [first, isNew] = mFirst.try_emplace(object, Int32(objects.size()));
  // Number 4 has source -1 when it is the first record of its object; a later record of the same
  // object has source 4.
  objects.push_back({object, type, step, isNew ? -1 : first->second});
}

void RayWalk::ExpandInstance(BaseObject* object, Int32 mode, InstanceStep const* step, Bool lightsOnly) {
  const Int32 kind = object->GetDataInstance()->GetInt32(1002);
  if (kind != 1 && kind != 2) return;
  BaseObject* linked = object->GetDataInstance()->GetObjectLink(1001, mDocument);
  // A linked object that is being visited right now would lead back here without end.
  if (!linked || std::find(mPath.begin(), mPath.end(), linked) != mPath.end()) return;

  auto const* instance = static_cast<InstanceObject const*>(object);
  const Bool multi = instance->IsMultiInstance();
  // Takes points out of the linked object's place before the element places them: with the link at
  // x = 100 and the element at x = 300, a point at 110 lands at 310.
  const Matrix fromLinked = ~linked->GetMg();
  for (Int32 i = 0; i < instance->GetInstanceCount(); i++) {
    const Matrix own = instance->GetInstanceMatrix(i), element = step ? step->toWorld * own : own;
    const Vector colour = multi ? instance->GetInstanceColor(i) : Vector();
    // Records and inner steps keep pointers to these, and a deque does not move its elements when
    // it grows at the end.
    mSteps.push_back({step, object, linked, element, element * fromLinked, multi ? i : -1, colour});
    Visit(linked, mode, &mSteps.back(), lightsOnly);
  }
}

// A stage names the surroundings; what it leaves open stays as found.
void RayWalk::ApplyStage() {
  BaseContainer const& links = *mStage->GetDataInstance();
  if (BaseObject* sky = links.GetObjectLink(1101, mDocument); sky && sky->GetType() == Osky) {
    // The chosen sky's own record goes, then it enters at the front: once, first, and even if its
    // switches hid it. Records through instances stay.
    std::erase_if(skies, [&](ListedObject const& listed) { return listed.object == sky && !listed.step; });
    skies.insert(skies.begin(), {sky, RecordType::Sky});
  }
  if (BaseObject* chosen = links.GetObjectLink(1102, mDocument)) foreground = chosen;
  if (BaseObject* chosen = links.GetObjectLink(1103, mDocument)) background = chosen;
}
