/*
 * Tests groups of properties whose values lie in a storage behind the object and are reached
 * through typed members or, by way of asGeneric(), by name and type. Copies share a storage until
 * one side writes. A write first passes the property's validator and is then compared with the
 * stored value; only a difference returns true and is told to observers, property first and object
 * after. Nested groups are changed through the handle that edit() returns, and lists as wholes or
 * by item. The tests build on the two groups Fog and Inner and on Recorder, which logs what it is
 * told.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "dataobjects/DataObject.h"
#include "kestal/Color.h"

using namespace Kestal;
using namespace Kestal::DataObjects;

namespace {

struct Inner : DataObject<Inner> {
  Property<int> number{"number", 7};
  ListProperty<int> numbers{"numbers"};
};
struct Fog : DataObject<Fog> {
  KESTAL_MEMBER_ENUM(Shape, uint8_t, round, flat)
  Property<float> density{"density", 0.5f};
  // The range limits what can be stored, while the quantity does not touch the number and can only
  // be looked up as a trait.
  Property<float> height{"height", 2, ClampToRange(1, 10), Quantity(1)};
  Property<int> layers{"layers", 3, MinimumValue(0)};
  Property<String> name{"name", "fog"};
  Property<Shape> shape{"shape", Shape::flat};
  Property<Inner> inner{"inner"};
  ListProperty<int> seeds{"seeds"};
  ListProperty<Inner> parts{"parts"};
  // The nesting exists only in C++: the property belongs to Fog itself and is found there as
  // "sun_color".
  struct {
    Property<Rgb> color{"sun_color", Rgb(1, 0.5f, 0)};
  } sun;
};

struct Recorder : IStorageObserver {
  std::string log;
  float densityBefore = -1;
  // Reads the first float whichever property has changed, so the number means something only while
  // a Fog is observed.
  void propertyChanged(PropertyDefinition const& property, ValueStorage const& before) override {
    StringView name = property.name;
    log.append(name.begin(), name.end()).append(" ");
    densityBefore = static_cast<float const*>(before.getData())[0];  // "density" lies first
  }
  void objectChanged(ValueStorage const&) override { log += "object "; }
};

}

TEST(DataObject, CopiesShareTheirValuesUntilOneSideWrites) {
  Fog fog;
  fog.density = 0.7f;
  Fog copy = fog;
  // Equal addresses show that both objects use one storage, not merely equal values.
  EXPECT_EQ(asGeneric(copy).getData(), asGeneric(fog).getData());
  // Writing the value that is already there is no change, so it must not part the two storages
  // either.
  EXPECT_FALSE(copy.density.set(0.7f));
  EXPECT_EQ(asGeneric(copy).getData(), asGeneric(fog).getData());

  copy.density = 0.9f;
  copy.sun.color = Rgb(0, 0, 1);
  EXPECT_EQ(fog.density.get(), 0.7f);
  EXPECT_EQ(fog.sun.color.get(), Rgb(1, 0.5f, 0));
  EXPECT_FALSE(asGeneric(copy).areStoredValuesEqual(asGeneric(fog)));
  copy = fog;
  EXPECT_TRUE(asGeneric(copy).areStoredValuesEqual(asGeneric(fog)));
  // Groups of different types compare as unequal, whereas assigning one to the other stops, as
  // MisuseStops shows.
  EXPECT_FALSE(asGeneric(copy).areStoredValuesEqual(asGeneric(Inner())));
}

TEST(DataObject, ValidatorsKeepNumbersInTheirRange) {
  Fog fog;
  // The rows build on each other, since each starts from what the last one stored. 99 is cut to
  // 10; 12 is cut to 10 as well, which is then no change. A NaN leaves the 10 standing, and minus
  // infinity ends at 1.
  struct {
    float given, stored;
    bool isChange;
  } heights[] = {{5, 5, true}, {99, 10, true}, {12, 10, false}, {NAN, 10, false}, {-INFINITY, 1, true}};
  for (auto const& height : heights) {
    EXPECT_EQ(fog.height.set(height.given), height.isChange) << height.given;
    EXPECT_EQ(fog.height.get(), height.stored);
  }
  fog.layers = -4;
  EXPECT_EQ(fog.layers.get(), 0);
  EXPECT_TRUE(fog.density.set(NAN));  // without an option everything is stored, and a NaN equals nothing
  EXPECT_TRUE(fog.density.set(NAN));
  // The copy already holds the 0 that -4 was raised to, so setting 0 changes nothing.
  EXPECT_FALSE(Fog(fog).layers.set(0));
}

TEST(DataObject, ObserversHearOfRealChangesOnlyAndSeeTheStateBefore) {
  Fog fog;
  Recorder recorder;
  asGeneric(fog).addObserver(&recorder);
  fog.density = 0.5f;
  EXPECT_EQ(recorder.log, "");
  fog.density = 3;
  EXPECT_EQ(recorder.log, "density object ");
  EXPECT_EQ(recorder.densityBefore, 0.5f);

  recorder.log = "";
  // The handle lives until the end of the statement, and the group is compared as a whole.
  // Observers hear the name of the outer property, "inner", not that of the number within.
  fog.inner.edit()->number = 7;  // what it is
  fog.inner.edit()->number = 8;
  EXPECT_EQ(recorder.log, "inner object ");

  recorder.log = "";
  // Of these five writes only the first and the last change the list, hence two entries in the
  // log. Item 1 is already 2, and a list assigned to itself stays equal.
  fog.seeds.setItems({1, 2});
  fog.seeds.setItems({1, 2});
  fog.seeds.setItem(1, 2);
  fog.seeds = fog.seeds.get();
  fog.seeds.appendItem(0);  // a default item: the list has grown all the same
  EXPECT_EQ(recorder.log, "seeds object seeds object ");

  recorder.log = "";
  Fog other = fog;  // observers stay with their object
  other.density = 4;
  EXPECT_EQ(recorder.log, "");
  fog = other;
  // Assigning a whole object is told once for the object, without naming properties.
  EXPECT_EQ(recorder.log, "object ");
  asGeneric(fog).removeObserver(&recorder);
  fog.density = 5;
  EXPECT_EQ(recorder.log, "object ");
}

// Half a setting would render something else, and the process must not end.
TEST(DataObject, EditsThatFindNoMemoryThrow) {
  struct Hungry : IStorageObserver {
    void propertyChanged(PropertyDefinition const&, ValueStorage const&) override { throw std::bad_alloc(); }
  } hungry;
  Fog fog;
  asGeneric(fog).addObserver(&hungry);
  // The exception of the observer has to reach the caller of the edit, and not be swallowed or end
  // the process on its way.
  EXPECT_THROW(fog.inner.edit()->number = 9, std::bad_alloc);
  auto const failInBetween = [&] {
    auto inner = fog.inner.edit();
    inner->number = 10;
    // Here the handle goes while an exception is already under way. Were the observer told now,
    // its bad_alloc would leave a destructor during unwinding, and std::terminate would end the
    // process.
    throw std::runtime_error("");
  };
  EXPECT_THROW(failInBetween(), std::runtime_error);
}

// An observer may end another's observation, and its life, while both are being told.
TEST(DataObject, AnObserverMayRemoveTheNext) {
  struct Remover : IStorageObserver {
    GenericDataObject* object = nullptr;
    Recorder* next = nullptr;
    void propertyChanged(PropertyDefinition const&, ValueStorage const&) override {
      if (!next) return;
      object->removeObserver(next);
      // The pointer is emptied before the observer is deleted, so a second call returns early and
      // the test can see that the removal took place.
      delete std::exchange(next, nullptr);
    }
  } remover;
  Fog fog;
  remover.object = &asGeneric(fog);
  remover.next = new Recorder;
  // The order matters: the remover is told first, so the recorder is gone when its turn comes, and
  // the round must not touch it any more.
  asGeneric(fog).addObserver(&remover);
  asGeneric(fog).addObserver(remover.next);
  fog.density = 9;
  EXPECT_EQ(remover.next, nullptr);
}

TEST(DataObject, NestedGroupsAndListsOfGroupsAreValues) {
  Fog fog;
  Inner inner = fog.inner.get();
  inner.number = 1;
  inner.numbers.setItems({4, 5, 6});
  // get() hands out a value of its own, so changing it leaves the group at its default of 7 until
  // it is assigned back.
  EXPECT_EQ(fog.inner.get().number.get(), 7);
  fog.inner = inner;
  fog.parts.setItems({inner, Inner()});
  inner.number = 2;
  EXPECT_EQ(fog.inner.get().number.get(), 1);

  auto parts = fog.parts.get();
  ASSERT_EQ(parts.size(), 2);
  EXPECT_EQ(parts[0].numbers.get()[2], 6);
  EXPECT_EQ(parts[1].number.get(), 7);
  Inner first = parts[0];
  fog.parts.setItem(0, Inner());
  EXPECT_EQ(first.number.get(), 1);  // outlives its list
  EXPECT_EQ(fog.parts.get()[0].number.get(), 7);
}

TEST(DataObject, AGroupThatCannotBeCopiedLeavesTheOldOne) {
  Fog fog;
  fog.inner.edit()->numbers.setItems({1, 2, 3});
  Inner other;
  // With this limit the copy of the group fails. The new value has to be complete before the old
  // one is given up, or the 1, 2, 3 would be lost.
  setAllocationLimit(1);
  EXPECT_THROW(fog.inner = other, OutOfMemoryException);
  // Lifts the limit again, without which the assignment below would fail too.
  setAllocationLimit(0);
  EXPECT_EQ(fog.inner.get().numbers.get()[2], 3);
  fog.inner = other;
  EXPECT_EQ(fog.inner.get().numbers.get().size(), 0);
}

// A property may also hold a whole group object, with a storage of its own, instead of the group's values.
TEST(DataObject, WholeGroupObjectsAreReplaced) {
  struct ObjectDefinition : TypeDefinition {
    ObjectDefinition() : TypeDefinition(Plain, "object", TypeIndex::of<Inner>(), sizeof(Inner), alignof(Inner)) {}
    // Compares the stored values and not the objects, so that a copy with equal values counts as
    // no change.
    bool valuesEqual(void const* a, void const* b) const override {
      return asGeneric(*static_cast<Inner const*>(a)).areStoredValuesEqual(asGeneric(*static_cast<Inner const*>(b)));
    }
    void constructDefaultValue(void* at) const override { ::new (at) Inner; }
    void constructCopyValue(void* at, void const* from) const override {
      ::new (at) Inner(*static_cast<Inner const*>(from));
    }
    // The target is raw memory and the source is dead afterwards, so the copy is made first and
    // the old object then destroyed.
    void relocateValue(void* at, void* from) const override { constructCopyValue(at, from), destructValue(from); }
    void destructValue(void* at) const override { static_cast<Inner*>(at)->~Inner(); }
    void serialize(SerializationVisitor&, void*) const override {}
  };
  PropertyDefinition property;
  property.type = property.storedType = makeSharedPtr<ObjectDefinition>();
  // The object lies at the very start of the storage, which is what lets the casts below treat its
  // data as an Inner.
  property.dataOffset = 0;
  ValueStorage storage;
  storage.reset(property.type, nullptr);

  Recorder recorder;
  asGeneric(*static_cast<Inner*>(storage.getMutableData())).addObserver(&recorder);
  Inner inner;
  EXPECT_FALSE(property.setValue(storage, inner));
  inner.number = 4;
  // The old object is destroyed and a copy of the new one put in its place, and the recorder goes
  // with the old. The later write of 5 reaches that copy alone, so `inner` keeps its 4.
  EXPECT_TRUE(property.setValue(storage, inner));
  EXPECT_EQ(property.getValue<Inner>(storage).number.get(), 4);
  static_cast<Inner*>(storage.getMutableData())->number = 5;
  EXPECT_EQ(recorder.log, "");  // observers end with the old object
  EXPECT_EQ(inner.number.get(), 4);
}

TEST(DataObject, WholeListsAreSharedNotCopied) {
  ListPropertyValue<int> list;
  list.resize(1000);
  list.getMutableItems()[999] = 5;
  int const* items = list.begin();
  Fog fog;
  fog.seeds = list;
  EXPECT_EQ(fog.seeds.get().begin(), items);
  // The property still holds the same items, so asking for mutable ones has to give the list a
  // copy of its own first.
  list.getMutableItems()[999] = 6;
  EXPECT_EQ(fog.seeds.get()[999], 5);
  // Growing may move the items that are being read, so the old ones must stay alive until they are
  // copied. Item 1999 is then the copy of item 999.
  list.appendItems({list.begin(), 1000});  // its own items
  EXPECT_EQ(list[1999], 6);
}

TEST(DataObject, PropertiesAreReachedByNameAndType) {
  Fog fog;
  GenericDataObject& generic = asGeneric(fog);
  EXPECT_TRUE(generic.setValue(L"sun_color", Rgb(0, 1, 0)));
  EXPECT_EQ(fog.sun.color.get(), Rgb(0, 1, 0));
  EXPECT_EQ(generic.getValue<Fog::Shape>(L"shape").value(), Fog::Shape::flat);
  // Types have to match exactly: an enum is not read as int, and an int is not turned into a
  // float. Both, like an unknown name, give an empty or false result and do not stop.
  EXPECT_FALSE(generic.getValue<int>(L"shape"));
  EXPECT_FALSE(generic.setValue(L"density", 1));
  EXPECT_FALSE(generic.getValue<int>(L"missing"));

  PropertyDefinition const& height = *generic.findProperty(L"height");
  EXPECT_EQ(height.getUserData().getTrait(L"Orvan.Quantity")->getIf<Quantity>()->code, 1u);
  EXPECT_FALSE(generic.findProperty(L"density")->getUserData().getTrait(L"Orvan.Quantity"));
}

TEST(DataObject, MisuseStops) {
  Fog fog;
  EXPECT_THROW(fog.seeds.setItem(0, 1), StopException);
  EXPECT_THROW(asGeneric(fog).assign(asGeneric(Inner())), StopException);
  ListPropertyValue<int> list;
  EXPECT_THROW(list.resize(-1), StopException);

  struct TwiceNamed : DataObject<TwiceNamed> {
    Property<int> a{"a", 0};
    Property<int> b{"a", 0};
  };
  // Names are checked when the first object of a type is made, so the constructor is what throws.
  EXPECT_THROW(TwiceNamed(), StopException);
  EXPECT_NO_THROW(Fog());  // the failed registration left nothing behind
}

// The two parts are a minimum of 0 and a range from -1 to 1. For 5 the minimum changes nothing and
// the range gives 1; for -3 the minimum gives 0, which the range keeps.
TEST(Validators, CompoundAppliesItsPartsInOrder) {
  auto minimum = makeSharedPtr<MinimumValueValidator<float>>(0.f);
  SharedPtr<IPropertyValidator> compound =
      minimum->makeCompoundValidator(makeSharedPtr<ClampValueToRangeValidator<float>>(-1.f, 1.f));
  for (auto [given, valid] : {std::pair(5.f, 1.f), {-3.f, 0.f}, {0.5f, 0.5f}}) {
    // A NaN equals nothing, so a validator that writes no result fails the comparison.
    float result = NAN;
    compound->copyValidatedValue(&result, &given);
    EXPECT_EQ(result, valid);
  }
  ASSERT_EQ(compound->getParameterNames().size(), 3u);
  EXPECT_EQ(compound->getParameterNames()[2], ValidatorParameter::MAXIMUM_VALUE);
  // Both parts have a minimum, and the one of the first part answers: 0, not -1. A name that is
  // cut short finds nothing.
  EXPECT_EQ(compound->getParameter(L"minimum_value"), minimum->getParameter(L"minimum_value"));
  EXPECT_EQ(compound->getParameter(L"minimum_valu"), nullptr);
  // Adding a part that is already contained gives back the same validator, so repeated options do
  // not pile up.
  EXPECT_EQ(compound->makeCompoundValidator(minimum), compound);
  // Minus zero equals zero when compared, so only the sign bit shows that it was stored as plain
  // zero.
  float minusZero = -0.f, stored = 1;
  minimum->copyValidatedValue(&stored, &minusZero);
  EXPECT_FALSE(std::signbit(stored));
}
