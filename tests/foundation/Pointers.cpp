/*
 * Checks the ownership rules of SharedPtr, WeakPtr and AutoPtr by counting living objects. A Node
 * raises the test's counter when it is built and lowers it when it dies, so a leak leaves the
 * count too high and a double delete too low.
 */
#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "foundation/AutoPtr.h"

using namespace Kestal;

namespace {

struct Node {
  explicit Node(int* alive, SharedPtr<Node> next = {}) : alive(alive), next(std::move(next)) { ++*alive; }
  virtual ~Node() { --*alive; }
  int* alive;
  SharedPtr<Node> next;
};
struct Leaf : Node {
  using Node::Node;
};
struct SelfAware : EnableSharedFromThis<SelfAware> {
  int value = 3;
};

}

TEST(SharedPtr, AssignmentKeepsASourceThatTheOldObjectOwns) {
  int alive = 0;
  auto list = makeSharedPtr<Node>(&alive, makeSharedPtr<Node>(&alive, makeSharedPtr<Node>(&alive)));
  // The source lies inside the node that this assignment releases, so it must be secured first.
  // Two of the three nodes remain.
  list = list->next;
  EXPECT_EQ(alive, 2);
  SharedPtr<Node>& same = list;
  list = same;
  EXPECT_EQ(alive, 2);
  EXPECT_EQ(list.getStrongCount(), 1);
  // Two nodes are left, so this assigns the null at the end of the chain and frees both.
  list = list->next->next;
  EXPECT_EQ(alive, 0);
}

TEST(SharedPtr, AWeakReferenceNeverRevivesTheObject) {
  int alive = 0;
  WeakPtr<Node> observer;
  {
    SharedPtr<Node> owner = makeSharedPtr<Leaf>(&alive);
    observer = owner;
    EXPECT_EQ(observer.lock(), owner);
  }
  EXPECT_EQ(alive, 0);
  EXPECT_FALSE(observer.lock());
}

TEST(SharedPtr, DeletesARawObjectWhenItsControlBlockFindsNoMemory) {
  int deleted = 0, object = 0;
  SharedPtr<int> pointer = makeSharedPtr<int>(1);
  setAllocationLimit(1);
  // The pointer was handed over already, so the deleter must run although reset throws. The object
  // is a local variable; the deleter only counts.
  EXPECT_THROW(pointer.reset(&object, [&](int* given) { deleted += given == &object; }), OutOfMemoryException);
  setAllocationLimit(0);
  EXPECT_EQ(deleted, 1);
  EXPECT_FALSE(pointer);
}

TEST(SharedPtr, TakesAnAutoPtrAndGivesTheObjectItsSelfReference) {
  int alive = 0;
  SharedPtr<Node> node = makeSharedPtr<Node>(&alive);
  node = makeAutoPtr<Leaf>(&alive);
  EXPECT_EQ(alive, 1);
  node = AutoPtr<Leaf>();
  EXPECT_EQ(alive, 0);

  SelfAware unshared;
  EXPECT_FALSE(unshared.sharedFromThis());
  SharedPtr<SelfAware> made = makeSharedPtr<SelfAware>(), taken(new SelfAware);
  EXPECT_EQ(made->sharedFromThis(), made);
  EXPECT_EQ(taken->sharedFromThis(), taken);
}

// What a lock yields is alive until it is released, and the object dies once.
TEST(SharedPtr, EightThreadsRaceWithTheLastRelease) {
  for (int round = 0; round < 40; ++round) {
    int alive = 0;
    auto owner = makeSharedPtr<Node>(&alive);
    WeakPtr<Node> observer(owner);
    std::vector<std::thread> threads;
    // Odd threads own a copy and even ones only observe, so the last release can fall into any
    // thread.
    for (int i = 0; i < 8; ++i)
      threads.emplace_back([observer, copy = i % 2 ? owner : SharedPtr<Node>()]() mutable {
        for (int k = 0; k < 20; ++k)
          if (SharedPtr<Node> locked = observer.lock()) { EXPECT_EQ(*locked->alive, 1); }
        copy.reset();
      });
    owner.reset();
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(alive, 0);
    EXPECT_FALSE(observer.lock());
  }
}
