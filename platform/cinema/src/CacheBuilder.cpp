/*
 * Builds the caches of generators and the deform caches of objects with deformers. Build walks a
 * list of siblings, and BuildWhole does one object: first its own cache and what lies inside it,
 * then its children, and last the deformers. A break of the thread ends the whole walk, while a
 * lack of memory costs only the object of the document in which it happened. CollectMeshes reads
 * the result and prefers the deform cache to the cache, and that to the object.
 */
#include "cinema/src/CacheBuilder.h"

#include <unordered_set>

#include "cinema/BaseDocument.h"
#include "cinema/BaseObject.h"
#include "cinema/BasePlugin.h"
#include "cinema/C4DThread.h"
#include "cinema/Console.h"
#include "cinema/Memory.h"
#include "cinema/NodeTypes.h"
#include "cinema/ObjectData.h"
#include "cinema/Problems.h"
#include "cinema/Registration.h"
#include "cinema/src/NodeCore.h"
#include "cinema/src/nodes/Generators.h"
#include "cinema/src/nodes/InstanceRings.h"
#include "cinema/src/nodes/MeshPool.h"

namespace {
// A list in which an id is missing or repeated is numbered 1, 2, 3 …, the same after every rebuild.
void NumberMembers(BaseObject* first) {
  // The ids must differ from zero and from each other among siblings only; each list of children
  // is judged by itself. So 4, 4, 7 becomes 1, 2, 3, while 4, 9, 7 stays.
  std::unordered_set<Int32> used;
  Bool sound = true;
  for (BaseObject* member = first; member && sound; member = member->GetNext())
    sound = member->GetUniqueIP() != 0 && used.insert(member->GetUniqueIP()).second;
  Int32 number = 0;
  for (BaseObject* member = first; member; member = member->GetNext()) {
    if (!sound) member->SetUniqueIP(++number);
    NumberMembers(member->GetDown());
  }
}

class CacheBuilder {
 public:
  // Lends its own pools only where the caller brought none. The destructor takes back just those,
  // so that the help does not point to pools that are gone, and a caller's pools serve several
  // builds.
  explicit CacheBuilder(HierarchyHelp& help) : mHelp(help) {
    if (!mHelp.meshes) mHelp.meshes = &mMeshes;
    if (!mHelp.rings) mHelp.rings = &mRings;
  }
  ~CacheBuilder() {
    if (mHelp.meshes == &mMeshes) mHelp.meshes = nullptr;
    if (mHelp.rings == &mRings) mHelp.rings = nullptr;
  }

  // `inputs`: a generator above takes these objects in; they show nothing of their own.
  Bool Build(BaseObject* first, Bool inputs) {
    for (BaseObject* object = first; object; object = object->GetNext()) {
      NodeCore::FetchCounters(object->GetNext());
      if (!IsSettled(*object, inputs) && !BuildOne(object, inputs)) return false;
    }
    return true;
  }
  Bool BuildOne(BaseObject* object, Bool inputs) {
    Bool built = false;
    try {
      built = BuildWhole(object, inputs);
    } catch (std::bad_alloc const&) {}
    // Asked on both ways out, after an exception and after a normal return. An exception that the
    // watch does not count as failed memory leaves `built` false and ends the walk.
    return mMemory.HasFailed() ? GiveUp(*object) : built;
  }

 private:
  Bool BuildWhole(BaseObject* object, Bool inputs) {
    if (mHelp.thread && mHelp.thread->TestBreak()) return false;
    if (inputs) {
      object->SetDeformCache(nullptr);
      object->RestCache();
    } else if (object->IsGenerator()) {
      BuildOwn(*object);
      if (mMemory.HasFailed()) return false;
      // Objects in a cache can be generators themselves, so the cache is built like any other
      // list. It does not inherit `inputs`: what is in it is meant to show.
      if (!MakesMesh(object->GetType()) && !Build(object->GetCache(), false)) return false;
    }
    // Being an input passes down to all levels below. A generator that is switched off takes
    // nothing in, and its children show themselves again.
    Bool const takesChildren = inputs || (TakesInputs(object->GetType()) && object->GetDeformMode());
    if (!Build(object->GetDown(), takesChildren)) return false;
    object->SetInput(inputs);  // not before: a walk that was stopped below must come here again
    if (!inputs) Deform(*object);
    return true;
  }

  // Gives back what the object took, but for roots that a plug-in may keep. Inside a cache its generator gives up, too:
  // the one in the document asked for all.
  Bool GiveUp(BaseObject& object) {
    object.SetDeformCache(nullptr);
    FindPlugin(object.GetType(), PluginType::Object) ? object.RestCache() : object.SetCache(nullptr);
    // False climbs through the builds of the enclosing caches, each of which gives up in turn,
    // until the object of the document is reached.
    if (object.GetCacheParent()) return false;
    ReturnFreeMemory();
    GePrintWarning(object.GetLabel() + " needs more memory than there is left. Nothing is made of it.");
    // A fresh watch and the answer true let the walk go on with the next object; with the old one
    // BuildOne would give up on that, too.
    mMemory = MemoryWatch();
    return true;
  }

  // Nothing to build here or below, and the object knows its place.
  static Bool IsSettled(BaseObject const& object, Bool inputs) {
    // A generator that shows something is never settled, for only BuildOwn asks its plug-in
    // whether anything has changed.
    return object.IsInput() == inputs && (inputs || !object.IsGenerator()) &&
           !NodeCore::LieBelow(object, NodeCore::HasCache);
  }

  void BuildOwn(BaseObject& object) {
    auto* data = object.GetNodeData<ObjectData>();
    if (data) data->CheckDirty(&object, mHelp.document);
    if (!object.GetDeformMode()) return object.RestCache();
    BaseObject* former = object.GetCache();
    BaseObject* cache = data ? data->GetVirtualObjects(&object, &mHelp) : nullptr;
    // The same pointer means that the plug-in kept its cache: it must not be numbered or set
    // again. Without data and without a former cache this ends here, too.
    if (cache == former) return;
    if (cache && !(object.GetInfo() & PluginInfo::Object::NumbersItsCache)) NumberMembers(cache);
    object.SetCache(cache);
  }

  void Deform(BaseObject& object) {
    Bool any = false;
    for (BaseObject* child = object.GetDown(); child && !any; child = child->GetNext()) any = IsDeformer(*child);
    if (!any) return object.SetDeformCache(nullptr);
    // The stored sum is from the time when the deform cache was made; if it is still the same,
    // that cache is still right.
    if (object.GetDeformCache() && object.GetDeformState() == CountInputs(object)) return;

    BaseObject* source = object.GetCache() ? object.GetCache() : &object;
    auto const flags = source == &object ? COPYFLAGS::NoChildren : COPYFLAGS::None;
    BaseObject* deformed = source->GetClone(flags | COPYFLAGS::NoAnimation);
    if (!deformed) return;
    // The copy of the object itself hangs inside the object as its cache. With its own matrix left
    // in, the placement would count twice.
    if (source == &object) deformed->SetMl({});
    object.SetDeformCache(deformed);
    // The deformers work in the order of the children, each on what the one before it has left.
    for (BaseObject* child = object.GetDown(); child; child = child->GetNext())
      if (IsDeformer(*child)) Modify(*child, deformed);
    object.SetDeformState(CountInputs(object));
  }
  // Moves with everything that a deform cache is made from.
  static UInt32 CountInputs(BaseObject const& object) {
    // A deformer's matrix counts, since moving it changes the result. With 5 for the object and 3
    // for its only deformer the sum is 8; when the deformer moves, its 3 changes and the sum no
    // longer fits the stored one.
    UInt32 sum = object.GetDirty(Dirty::Data | Dirty::Cache);
    for (BaseObject* child = object.GetDown(); child; child = child->GetNext())
      if (IsDeformer(*child)) sum += child->GetDirty(Dirty::Data | Dirty::Matrix);
    return sum;
  }
  static Bool IsDeformer(BaseObject& object) {
    return object.GetType() == NodeType::Deformer && object.GetDeformMode();
  }
  // Reaches the target, its followers and all that lies below them, so a cache of several objects
  // is deformed as a whole.
  void Modify(BaseObject& deformer, BaseObject* first) {
    for (BaseObject* target = first; target; target = target->GetNext()) {
      deformer.GetNodeData<ObjectData>()->ModifyObject(&deformer, target, mHelp.document, mHelp.thread);
      Modify(deformer, target->GetDown());
    }
  }

  HierarchyHelp& mHelp;
  MemoryWatch mMemory;
  MeshPool mMeshes;
  InstanceRings mRings;
};

// A cache stands for its object completely: neither the object nor its children are added then.
// Everything inside a cache belongs to the picture of the object, hence true for the children
// there, while the first call leaves the children in the document out.
void AddMeshes(BaseObject& object, Bool withChildren, std::vector<BaseObject*>& meshes) {
  if (BaseObject* cache = object.GetDeformCache() ? object.GetDeformCache() : object.GetCache())
    return AddMeshes(*cache, true, meshes);
  if (object.GetType() == Opolygon || object.GetType() == NodeType::Line) meshes.push_back(&object);
  if (!withChildren) return;
  for (BaseObject* child = object.GetDown(); child; child = child->GetNext()) AddMeshes(*child, true, meshes);
}
}

Bool BuildCaches(BaseObject* first, HierarchyHelp& help) { return CacheBuilder(help).Build(first, false); }
// Skips IsSettled and the followers, and leaves the object in its present role as an input or not.
Bool BuildCache(BaseObject& object, HierarchyHelp& help) {
  return CacheBuilder(help).BuildOne(&object, object.IsInput());
}

std::vector<BaseObject*> CollectMeshes(BaseObject& object) {
  std::vector<BaseObject*> meshes;
  AddMeshes(object, false, meshes);
  return meshes;
}
