/*
 * Exercises shared ownership, creation by class name and copying of state on three small entity
 * classes. Torch derives from Lamp and so inherits its data, while Plain has none. A class is
 * registered before it is created by name.
 */
#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "dataobjects/DataObject.h"
#include "kestal/Entity.h"

using namespace Kestal;

namespace {

class Lamp : public EntityClass<Lamp> {
 public:
  struct Data : DataObject<Data> {
    Property<float> power{"power", 60};
  } data;
};
class Torch : public EntityClass<Torch, Lamp> {};
class Plain : public EntityClass<Plain> {};

}

TEST(Entity, AHolderOfAReferenceSharesTheEntity) {
  auto lamp = makeEntity<Lamp>();
  EntityHolder<Lamp> second(*lamp);
  EXPECT_EQ(second, lamp);
  EXPECT_EQ(lamp.getStrongCount(), 2);
  lamp.reset();
  EXPECT_EQ(second->data.power.get(), 60);

  Lamp unshared;
  // No holder owns this local object, so a holder made from it must stay empty rather than try to
  // delete it.
  EXPECT_FALSE(EntityHolder<Lamp>(unshared));
}

TEST(Entity, ClassesAreMadeByTheirRegisteredName) {
  StringView name = Lamp::CLASS_NAME;
  EXPECT_EQ(&Entity::registerClass<Lamp>(), &Lamp::CLASS_NAME);
  auto made = Entity::createByClassName(name);
  ASSERT_TRUE(dynamicPointerCast<Lamp>(made));
  EXPECT_EQ(made->getClassName(), name);
  EXPECT_FALSE(Entity::createByClassName(L"Kestal::Nobody"));

  // The test accepts derived classes, here Torch, and answers false for an empty holder.
  bool (*isLamp)(EntityHolder<Entity> const&) = EntityClassInfo::make<Lamp>().test;
  EXPECT_TRUE(isLamp(makeEntity<Torch>()));
  EXPECT_FALSE(isLamp(makeEntity<Plain>()));
  EXPECT_FALSE(isLamp({}));
}

TEST(Entity, InstancesAreNewAndCopiesTakeTheValues) {
  auto lamp = makeEntity<Lamp>();
  lamp->data.power = 100;
  // A new instance starts with the default of 60, not the 100 set on its source; only
  // copyStateFrom carries values over.
  auto instance = dynamicPointerCast<Lamp>(lamp->createInstance());
  EXPECT_EQ(instance->data.power.get(), 60);
  instance->copyStateFrom(*lamp);
  EXPECT_EQ(instance->data.power.get(), 100);
  EXPECT_EQ(makeEntity<Plain>()->getDataObject(), nullptr);
}

TEST(Entity, EightThreadsRegisterAndMakeClasses) {
  std::vector<std::thread> threads;
  // All threads register the same class repeatedly while others create it, so both calls must
  // tolerate running at once.
  for (int i = 0; i < 8; ++i)
    threads.emplace_back([] {
      for (int k = 0; k < 100; ++k) {
        Entity::registerClass<Torch>();
        EXPECT_TRUE(Entity::createByClassName(Torch::CLASS_NAME));
      }
    });
  for (std::thread& thread : threads) thread.join();
}
