// Instances, generators that multiply their children, and the deformer.
#include "cinema/src/nodes/Generators.h"

#include <limits>

#include "cinema/BaseDocument.h"
#include "cinema/C4DThread.h"
#include "cinema/ObjectData.h"
#include "cinema/PolygonObject.h"
#include "cinema/Registration.h"
#include "cinema/src/nodes/InstanceRings.h"
#include "cinema/src/nodes/ParameterTable.h"

namespace {
using namespace Table;
constexpr Int32 countId = 990001, stepId = 990002, cloneModeId = 1025;
constexpr Int32 instanceTargetId = 1001, instanceModeId = 1002;
constexpr Int32 hiddenInRender = 1;

constexpr Parameter instanceParameters[] = {
    L(instanceTargetId, NodeType::Object, "Reference Object"),
    I(instanceModeId, 0, "Instance Mode", "Instance|Render Instance|Multi-Instance")};
// The four types in arrayTypes share this table.
constexpr Parameter arrayParameters[] = {I(countId, 3, "Copies"), V(stepId, 100, 0, 0, "Step").In("length")};
constexpr Parameter symmetryParameters[] = {I(countId, 3), V(stepId, 100, 0, 0)};  // only kept: it mirrors once
constexpr Parameter clonerParameters[] = {I(cloneModeId, 0, "Instance Mode", "Instance|Render Instance|Multi-Instance"),
                                          I(countId, 3, "Count"), V(stepId, 0, 50, 0, "Step").In("length")};
constexpr Parameter deformerParameters[] = {V(990001, 0, 0, 0, "Offset").In("length")};

// A damaged document may ask for any number.
Int32 CountOf(BaseContainer const& data) { return std::clamp(data.GetInt32(countId, 3), 0, 100000); }

// False: there was no memory for the copy.
Bool AppendMoved(BaseObject* parent, BaseObject* copy, Matrix const& move) {
  if (!copy) return false;
  // Multiplying from the left moves the copy along the generator's axes, however the child itself
  // is turned: a child at x = 10 moved by 200 lands at 210.
  copy->SetMl(move * copy->GetMl());
  copy->InsertAsLastChild(parent);
  return true;
}

Bool IsBroken(BaseThread const* thread) { return thread && thread->TestBreak(); }

// Clones of the children, each set moved by one step more.
void AppendClones(BaseObject* parent, BaseObject* generator, Int32 count, Vector const& step, BaseThread* thread) {
  // The first set stays in place: step 100 and count 3 give offsets 0, 100 and 200. A break leaves
  // the group incomplete, which the caller has to check.
  for (Int32 i = 0; i < count; ++i)
    for (BaseObject* child = generator->GetDown(); child; child = child->GetNext())
      if (IsBroken(thread) || !AppendMoved(parent, child->GetClone(COPYFLAGS::NoAnimation), MatrixMove(step * i)))
        return;
}

// Handles caching, allocation and breaks for all multiplying generators; a subclass only replaces
// Fill.
class MultiplyingData : public ObjectData {
 public:
  BaseObject* GetVirtualObjects(BaseObject* object, HierarchyHelp* help) override {
    if (!object->NeedsNewCache(help)) return object->GetCache();
    // Without a child there is no group, so Fill can rely on at least one child.
    BaseObject* group = object->GetDown() ? BaseObject::Alloc(Onull) : nullptr;
    if (!group) return nullptr;
    group->SetName(object->GetName());
    Fill(group, object, *object->GetDataInstance(), help->thread);
    // Checked once more after Fill, which returns nothing and may have stopped halfway.
    if (!IsBroken(help->thread)) return group;
    BaseList2D::Free(group);  // not complete, so it must not count as made
    return object->GetCache();
  }

 private:
  virtual void Fill(BaseObject* group, BaseObject* object, BaseContainer const& data, BaseThread* thread) {
    AppendClones(group, object, CountOf(data), data.GetVector(stepId), thread);
  }
};

class SymmetryData : public MultiplyingData {
  void Fill(BaseObject* group, BaseObject* object, BaseContainer const&, BaseThread*) override {
    // The first pass copies, the second mirrors across the generator's YZ plane: a child at x = 30
    // also appears at -30.
    for (Float side : {1.0, -1.0})
      for (BaseObject* child = object->GetDown(); child; child = child->GetNext())
        AppendMoved(group, child->GetClone(COPYFLAGS::NoAnimation), MatrixScale({side, 1, 1}));
  }
};

class ClonerData : public MultiplyingData {
  // The order must match the choices in clonerParameters, because the stored number is compared
  // with these values.
  enum Mode : Int32 { Clones, RenderInstances, WithoutIds };

  void Fill(BaseObject* group, BaseObject* object, BaseContainer const& data, BaseThread* thread) override {
    Int32 const mode = data.GetInt32(cloneModeId), count = CountOf(data);
    Vector const step = data.GetVector(stepId);
    // Any number other than 1, even an unknown one, makes real clones.
    if (mode != RenderInstances) {
      AppendClones(group, object, count, step, thread);
      // Counts on across the sets: with two children, the second child of the second set gets 4.
      Int32 number = 0;
      for (BaseObject* member = group->GetDown(); member; member = member->GetNext())
        member->SetUniqueIP(mode == WithoutIds ? 0 : ++number);
      return;
    }
    // The child itself is hidden as an input, so the instances show a copy that waits below a hidden group.
    BaseObject* shown = object->GetDown()->GetClone(COPYFLAGS::NoAnimation);
    BaseObject* store = BaseObject::Alloc(Onull);
    // Neither object has a parent yet, so nobody else would free them.
    if (!shown || !store) {
      BaseList2D::Free(shown);
      BaseList2D::Free(store);
      return;
    }
    // Each instance takes over the child's own placement, with its step applied on top. Only the
    // first child is shown.
    Matrix const place = shown->GetMl();
    for (Int32 i = 0; i < count; ++i) {
      BaseObject* instance = BaseObject::Alloc(Oinstance);
      if (!instance) break;
      instance->GetDataInstance()->SetLink(instanceTargetId, shown);
      instance->GetDataInstance()->SetInt32(instanceModeId, 1);
      instance->SetUniqueIP(i + 1);
      AppendMoved(group, instance, MatrixMove(step * i) * place);
    }
    // Keeps the stored copy itself out of both the render and the editor view.
    store->SetRenderMode(hiddenInRender);
    store->SetEditorMode(hiddenInRender);
    store->SetUniqueIP(std::numeric_limits<Int32>::max());  // the same however many there are
    // From here the group owns both; the store goes last, so the instances keep the leading
    // places.
    shown->InsertUnder(store);
    store->InsertAsLastChild(group);
  }
};

class InstanceData : public ObjectData {
 public:
  BaseObject* GetVirtualObjects(BaseObject* object, HierarchyHelp* help) override {
    // Only mode 0 builds a cache by cloning; the other modes return none.
    Bool const isClone = object->GetDataInstance()->GetInt32(instanceModeId) == 0;
    BaseObject* const target = isClone ? help->rings->FindShown(*object) : nullptr;
    if (!target) return nullptr;
    // A sum of change counters, so a change in the target or below it gives a new state. Unsigned
    // overflow simply wraps.
    UInt32 const state = target->GetDirty(Dirty::Data | Dirty::Children | Dirty::Description) +
                         target->CountChangesBelow() + target->GetHDirty(HDirty::ObjectTree);
    // The cache is reused only if the instance, its target and the target's state are all
    // unchanged.
    if (object->GetCache() && !object->IsDirty(Dirty::Data | Dirty::Cache) && target == mTarget && state == mState)
      return object->GetCache();

    BaseObject* copy = target->GetClone(COPYFLAGS::NoAnimation);
    if (!copy) return nullptr;
    // The copy sits at the instance's origin, without the target's own placement.
    copy->SetMl({});
    // Remembered only once the clone exists, so a failed attempt is repeated next time.
    mTarget = target;
    mState = state;
    return copy;
  }

 private:
  BaseObject* mTarget = nullptr;  // only compared
  UInt32 mState = 0;
};

class DeformerData : public ObjectData {
 public:
  Bool ModifyObject(BaseObject* modifier, BaseObject* target, BaseDocument*, BaseThread*) override {
    // Other object types pass through unchanged, which does not count as a failure.
    if (target->GetType() != Opolygon) return true;
    auto* mesh = static_cast<PolygonObject*>(target);
    Vector const offset = modifier->GetDataInstance()->GetVector(990001);
    Vector* points = mesh->EditPoints();
    // The null test is part of the loop condition, so a mesh without editable points is skipped.
    for (Int32 i = 0; points && i < mesh->GetPointCount(); ++i) points[i] += offset;
    return true;
  }
};

struct MultiplyingType {
  Int32 type;
  char const* name;
};
// Drives both TakesInputs and the registration; a type added here gets both.
constexpr MultiplyingType arrayTypes[] = {
    {Oarray, "Array"}, {Osubdivision, "Subdivision Surface"}, {1010865, "Connect"}, {1019396, "Fracture"}};
}

BaseObject* GetInstanceTarget(BaseObject& instance) {
  return instance.GetDataInstance()->GetObjectLink(instanceTargetId, instance.GetDocument());
}

// Tells whether a type uses its children as inputs. A multiplying generator registered outside
// arrayTypes must be added to the last line.
Bool TakesInputs(Int32 type) {
  for (MultiplyingType const& array : arrayTypes)
    if (array.type == type) return true;
  return type == Osymmetry || type == NodeType::Cloner;
}

void RegisterGenerators() {
  constexpr Int32 generator = PluginInfo::Object::Generator;
  RegisterHostNode({.type = Oinstance,
                    .base = NodeType::Object,
                    .name = "Instance",
                    .info = generator,
                    .parameters = instanceParameters,
                    .alloc = Make<InstanceData>,
                    .create = Create<InstanceObject>});
  for (MultiplyingType const& array : arrayTypes)
    RegisterHostNode({.type = array.type,
                      .base = NodeType::Object,
                      .name = array.name,
                      .info = generator,
                      .parameters = arrayParameters,
                      .alloc = Make<MultiplyingData>});
  RegisterHostNode({.type = Osymmetry,
                    .base = NodeType::Object,
                    .name = "Symmetry",
                    .info = generator,
                    .parameters = symmetryParameters,
                    .alloc = Make<SymmetryData>});
  // ClonerData sets the unique numbers in its cache itself, hence the extra flag.
  RegisterHostNode({.type = NodeType::Cloner,
                    .base = NodeType::Object,
                    .name = "Cloner",
                    .info = generator | PluginInfo::Object::NumbersItsCache,
                    .parameters = clonerParameters,
                    .alloc = Make<ClonerData>});
  // Has no generator flag: it changes the points of other objects and builds none.
  RegisterHostNode({.type = NodeType::Deformer,
                    .base = NodeType::Object,
                    .name = "Deformer",
                    .parameters = deformerParameters,
                    .alloc = Make<DeformerData>});
}
