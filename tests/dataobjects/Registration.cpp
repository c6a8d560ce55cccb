#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "dataobjects/MaterialHandles.h"

using namespace Kestal;
using namespace Kestal::DataObjects;

namespace {

// Nobody has asked for these before the threads do.
template<int N> struct Leaf : DataObject<Leaf<N>> {
  using Base = DataObject<Leaf<N>>;
  enum class Kind : int { a, b };
  typename Base::template Property<int> number{"number", N};
  typename Base::template Property<Kind> kind{"kind", Kind::b};
};
template<int N> struct Branch : DataObject<Branch<N>> {
  using Base = DataObject<Branch<N>>;
  typename Base::template Property<Leaf<N>> leaf{"leaf"};
  typename Base::template ListProperty<Leaf<N + 1>> leaves{"leaves"};
};
template<int... N> int sumOfNew(std::integer_sequence<int, N...>) {
  return (Branch<N>().leaf.get().number.get() + ...);
}

// constructed before main and before the other files of this program
struct Early : DataObject<Early> {
  Property<Leaf<100>> leaf{"leaf"};
} early;

}

TEST(Registration, EightThreadsMeetNewGroupsAtOnce) {
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i)
    threads.emplace_back([] { EXPECT_EQ(sumOfNew(std::make_integer_sequence<int, 20>()), 190); });
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(getTypeDefinition<Leaf<3>>(), getTypeDefinition<Leaf<3>>());
}

TEST(Registration, WorksBeforeMainAndAfterShutDown) {
  EXPECT_EQ(early.leaf.get().number.get(), 100);

  EXPECT_GT(TypeDatabase::countDelayedCallbacks(), 0);
  TypeDatabase::deleteStaticRegistrationCallbacks();
  EXPECT_EQ(TypeDatabase::countDelayedCallbacks(), 0);
  EXPECT_EQ(Nubrix::DisplacementMaterialData().minLevel.get(), 0);
}
