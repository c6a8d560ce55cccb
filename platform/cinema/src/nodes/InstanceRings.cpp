#include "cinema/src/nodes/InstanceRings.h"

#include <algorithm>

#include "cinema/NodeTypes.h"
#include "cinema/src/NodeCore.h"
#include "cinema/src/nodes/Generators.h"

namespace {

// It adds nothing to what it shows: no material, no colour, no children, and it is not hidden.
Bool IsPlain(BaseObject& object) {
  if (object.GetType() != Oinstance || object.GetDown() || object.GetFirstTag()) return false;
  constexpr Int32 asParent = 2;
  if (object.GetRenderMode() != asParent || NodeCore::GetLayer(object)) return false;
  static BaseContainer const fresh = [] {
    NodeCore::Owned const instance(BaseObject::Alloc(Oinstance));
    return instance ? instance->GetData() : BaseContainer();
  }();
  BaseContainer const& data = *object.GetDataInstance();
  for (Int32 i = 0; data.DataAt(i); ++i)
    if (data.DataAt(i)->GetType() != DataType::Link && !(*data.DataAt(i) == fresh.GetData(data.IdAt(i)))) return false;
  return true;
}

}

BaseObject* InstanceRings::FindShown(BaseObject& instance) {
  BaseObject* const target = GetInstanceTarget(instance);
  if (!target) return nullptr;
  Explore(*target);
  BaseObject* const shown = PassOver(*target);
  Int32 const ring = Find(shown)->ring;
  return ring && LiesIn(ring, instance) ? nullptr : shown;
}

BaseObject* InstanceRings::PassOver(BaseObject& target) {
  std::vector<BaseObject*> passed;
  BaseObject* object = &target;
  while (Find(object)->ring == 0 && IsPlain(*object)) {
    BaseObject* const known = Find(object)->end;
    BaseObject* const next = known ? known : GetInstanceTarget(*object);
    if (!next) break;
    passed.push_back(object);
    object = next;
  }
  for (BaseObject* const each : passed) mPlaces.at(each).end = object;
  return object;
}

InstanceRings::Place const* InstanceRings::Find(BaseObject* object) const {
  auto const place = mPlaces.find(object);
  return place == mPlaces.end() ? nullptr : &place->second;
}

// Also when something that the instance lies in belongs to the ring. What an instance around it shows counts, too: the
// caches there hold clones, whose instances still link to the originals.
Bool InstanceRings::LiesIn(Int32 ring, BaseObject& instance) const {
  auto const belongs = [&](BaseObject* object) {
    Place const* const place = Find(object);
    return place && place->ring == ring;
  };
  for (BaseObject* object = &instance; object;) {
    if (belongs(object)) return true;
    Bool const isInCache = !object->GetUp();
    object = isInCache ? object->GetCacheParent() : object->GetUp();
    if (!isInCache || !object || object->GetType() != Oinstance) continue;
    BaseObject* const target = GetInstanceTarget(*object);
    Place const* const place = Find(target);
    if (belongs(place && place->end ? place->end : target)) return true;
  }
  return false;
}

// Finds the rings among all that an object shows: Tarjan's search for strongly connected nodes, along children and
// links. Step by step, not by recursion: chains of instances may be long.
void InstanceRings::Explore(BaseObject& first) {
  struct Step {
    BaseObject* object;
    BaseObject* nextChild;
    BaseObject* target;
  };
  std::vector<Step> path;
  auto const enter = [&](BaseObject& object) {
    Int32 const order = Int32(mPlaces.size()) + 1;
    if (!mPlaces.try_emplace(&object, Place{order, order}).second) return false;
    mOpen.push_back(&object);
    path.push_back({&object, object.GetDown(), object.GetType() == Oinstance ? GetInstanceTarget(object) : nullptr});
    return true;
  };
  enter(first);
  while (!path.empty()) {
    Step& step = path.back();
    Place& place = mPlaces.at(step.object);
    if (BaseObject* const next = step.target ? step.target : step.nextChild) {
      step.target ? step.target = nullptr : step.nextChild = next->GetNext();
      if (enter(*next)) continue;
      Place const& known = mPlaces.at(next);
      if (known.isOpen) place.earliest = std::min(place.earliest, known.order);
      continue;
    }
    BaseObject* const object = step.object;
    path.pop_back();
    if (!path.empty()) {
      Place& above = mPlaces.at(path.back().object);
      above.earliest = std::min(above.earliest, place.earliest);
    }
    if (place.earliest == place.order) Close(*object);
  }
}

// No object found after this one leads further back: together they are a ring, or it stands alone.
void InstanceRings::Close(BaseObject& first) {
  Bool const isRing = mOpen.back() != &first || (first.GetType() == Oinstance && GetInstanceTarget(first) == &first);
  Int32 const ring = isRing ? ++mRings : 0;
  for (BaseObject* object = nullptr; object != &first;) {
    object = mOpen.back();
    mOpen.pop_back();
    Place& place = mPlaces.at(object);
    place.ring = ring;
    place.isOpen = false;
  }
}
