/*
 * Compares the containers with standard ones and probes their limits. Random operations run on a
 * stack beside a std::vector, or on a flat map and a flat set beside a std::map, with a comparison
 * after each step; fixed cases pin down capacities, buffer reuse and failures. Contents are mostly
 * reduced to ints by valuesOf before they are compared. Tests with Counted elements share its
 * static counters, so their containers must be gone before the final check that none is alive.
 */
#include <gtest/gtest.h>

#include <map>
#include <set>
#include <vector>

#include "Counted.h"
#include "foundation/Array.h"
#include "foundation/FlatMap.h"
#include "foundation/Random.h"
#include "foundation/StaticArray.h"
#include "foundation/StaticStack.h"
#include "foundation/String.h"
#include "kestal/NodeHandles.h"

using namespace Kestal;

namespace {

template<class T> int valueOf(T const& item) {
  if constexpr (std::is_same_v<T, Counted>)
    return item.value;
  else
    return int(item);
}
template<class Container> std::vector<int> valuesOf(Container const& items) {
  std::vector<int> values;
  for (auto const& item : items) values.push_back(valueOf(item));
  return values;
}

// every allocation fails while it exists
struct NoMemory {
  NoMemory() { setAllocationLimit(1); }
  // Zero lifts the limit again, and doing it in the destructor ends the limit even when an
  // exception leaves the scope.
  ~NoMemory() { setAllocationLimit(0); }
};

template<class S> class StackTest : public testing::Test {
 protected:
  // Runs after the locals of the test body are destroyed: a count above zero means a leaked
  // element, one below zero an element destroyed twice.
  void TearDown() override { EXPECT_EQ(Counted::alive, 0); }
};
using Stacks = testing::Types<Stack<int>, Stack<Counted>, Stack<Counted, HeapAllocator, long>,
                              Stack<int, HybridAllocator<int, 5>>, Stack<Counted, HybridAllocator<Counted, 5>>>;
TYPED_TEST_SUITE(StackTest, Stacks);

}

// Long random work, with elements and parts of the stack itself as arguments, gives what the standard vector gives.
TYPED_TEST(StackTest, BehavesLikeAVector) {
  using T = typename TypeParam::value_type;
  // The fixed seed repeats the same sequence on each run, so the step number in a failure message
  // is enough to find the operation again.
  Xorshift64StarRng random(7);
  auto below = [&](int64_t end) { return int(random.next() % uint64_t(end)); };
  TypeParam stack, other;
  std::vector<int> expected, expectedOther;
  for (int step = 0; step < 20'000; ++step) {
    bool isExact = true;
    // An insertion position runs from 0 to count, the end included, while item names an existing
    // element. With an empty stack item is just 0, hence the checks of count below.
    int count = int(expected.size()), at = below(count + 1), item = count ? below(count) : 0;
    // Cases 10 to 13 come into play only above 40 elements. They empty or cut the stack, which
    // keeps the repeated appending of its own tail from growing it without bound.
    switch (below(count > 40 ? 14 : 10)) {
      case 0:
        stack.push_back(T(step)), expected.push_back(step);
        break;
      case 1:
        // The argument refers into the stack's own buffer, so growth must not destroy the old
        // element before it has been copied.
        if (count) stack.push_back(stack[item]), expected.push_back(int(expected[item]));
        break;
      case 2:
        stack.insert(at, T(step)), expected.insert(expected.begin() + at, step);
        break;
      case 3:
        if (count) stack.insert(at, stack[item]), expected.insert(expected.begin() + at, int(expected[item]));
        break;
      case 4: {
        stack.append(ArrayView<T const>(stack.data() + at, size_t(count - at)));
        // A std::vector may not insert a range of its own iterators, so the expected side copies
        // the tail first.
        std::vector<int> rest(expected.begin() + at, expected.end());
        expected.insert(expected.end(), rest.begin(), rest.end());
        break;
      }
      case 5:
        if (count) stack.erase(item), expected.erase(expected.begin() + item);
        break;
      case 6:
        // Grows or shrinks: with 10 elements, at = 2 gives 5 and at = 10 gives 13. Added elements
        // must read as 0, as in the vector.
        stack.resize(at + 3), expected.resize(at + 3);
        break;
      case 7:
        stack.shrinkToFit(), isExact = stack.capacity() == count;
        break;
      case 8:
        other = stack, expectedOther = expected;
        break;
      case 9: {
        // Assigning the stack to itself must keep its contents; the swap then exercises move
        // construction and move assignment.
        TypeParam const& same = stack;
        stack = same;
        std::swap(stack, other), std::swap(expected, expectedOther);
        break;
      }
      case 10:
        stack.clear(), expected.clear();
        break;
      case 11:
        stack.dealloc(), expected.clear();
        break;
      default:
        stack.resize(at), expected.resize(at);
    }
    ASSERT_TRUE(isExact);
    ASSERT_EQ(valuesOf(stack), expected) << "step " << step;
    ASSERT_EQ(valuesOf(other), expectedOther) << "step " << step;
    // Catches elements left alive in spare capacity or destroyed too often, at the very step where
    // it happens.
    if constexpr (std::is_same_v<T, Counted>) { ASSERT_EQ(Counted::alive, stack.size() + other.size()); }
  }
}

// With size and capacity both at 1000, each change tried here needs a new block, and copying from
// large needs room for 2000. The expected values are taken before the limit applies, and contents
// and capacity must survive all the failures.
TYPED_TEST(StackTest, AFailedGrowthChangesNothing) {
  using T = typename TypeParam::value_type;
  TypeParam stack, large;
  for (int i = 0; i < 1000; ++i) stack.push_back(T(i));
  stack.shrinkToFit();
  large.resize(2000);
  std::vector<int> expected = valuesOf(stack);
  auto fail = [&](auto change) {
    NoMemory here;
    EXPECT_THROW(change(), OutOfMemoryException);
  };
  fail([&] { stack.push_back(T(1)); });
  fail([&] { stack.insert(0, T(1)); });
  fail([&] { stack.append(ArrayView<T const>(stack)); });
  fail([&] { stack.resize(1001); });
  fail([&] { stack = std::as_const(large); });
  fail([&] { TypeParam copy = std::as_const(stack); });
  // Fails without NoMemory: a negative size is refused by itself.
  EXPECT_THROW(stack.resize(-1), OutOfMemoryException);  // as a size that overflowed
  EXPECT_EQ(valuesOf(stack), expected);
  EXPECT_EQ(stack.capacity(), 1000);
}

TEST(Stack, GrowsByHalfAndNoFurtherThanAskedFor) {
  Stack<String> stack;
  EXPECT_EQ(stack.capacity(), 0);
  // A full stack grows by half its size, rounded down, but by at least one: 1 becomes 2, 4 becomes
  // 6, 6 becomes 9 and 9 becomes 13.
  for (int capacity : {1, 2, 3, 4, 6, 6, 9, 9, 9, 13}) {
    stack.push_back("text");
    EXPECT_EQ(stack.capacity(), capacity);
  }
  auto capacityAfterAppending = [](int capacity, int count, int added) {
    Stack<int> numbers;
    // Shrinking by resize keeps the buffer, so the two calls set capacity and count independently.
    numbers.resize(capacity);
    numbers.resize(count);
    numbers.append(std::vector<int>(added));
    return numbers.capacity();
  };
  // Half more than 4 would be 6, too little for 3 + 10 elements, so exactly 13 are allocated. In
  // the next case 8 + 4 = 12 is more than the 9 needed.
  EXPECT_EQ(capacityAfterAppending(4, 3, 10), 13);
  EXPECT_EQ(capacityAfterAppending(8, 8, 1), 12);

  // A copy allocates for the 10 elements, not for the source's capacity of 13.
  Stack<String> copy = stack;
  EXPECT_EQ(copy.capacity(), 10);
  copy = Stack<String>(ArrayView<String const>());  // exchanged
  EXPECT_EQ(copy.capacity(), 0);
  Stack<String> const none;
  stack = none;  // copied into the buffer that is there
  EXPECT_EQ(stack.capacity(), 13);
  stack.shrinkToFit();
  EXPECT_EQ(stack.data(), nullptr);
}

TEST(Stack, MovesHandOverTheBuffer) {
  Stack<int> three{1, 2, 3}, five{1, 2, 3, 4, 5};
  int* buffer = three.data();
  // Move assignment exchanges the two buffers, so three ends up with the five elements. Move
  // construction further down leaves its source without a buffer.
  five = std::move(three);
  EXPECT_EQ(five.data(), buffer);
  EXPECT_EQ(three.size(), 5);
  Stack<int> taken = std::move(five);
  EXPECT_EQ(taken.data(), buffer);
  EXPECT_EQ(five.capacity(), 0);
}

TEST(Stack, AHybridOneKeepsFewElementsInPlaceAndCopiesWhenMoved) {
  using Hybrid = Stack<String, HybridAllocator<String, 5>>;
  auto isInPlace = [](Hybrid const& stack) {
    auto* data = reinterpret_cast<char const*>(stack.data());
    // The elements are in place when their address lies within the bytes of the stack object
    // itself.
    return data >= reinterpret_cast<char const*>(&stack) && data < reinterpret_cast<char const*>(&stack + 1);
  };
  Hybrid stack;
  // The fifth element raises the capacity from 4 to 6, past the 5 places inside the object, so it
  // already moves the elements to the heap.
  for (int capacity : {1, 2, 3, 4, 6}) {
    stack.push_back("text");
    EXPECT_EQ(stack.capacity(), capacity);
    EXPECT_EQ(isInPlace(stack), capacity <= 5);
  }
  // The source keeps its five elements, and the new stack has them in place although they came
  // from a heap block.
  Hybrid moved = std::move(stack);
  EXPECT_TRUE(isInPlace(moved));
  EXPECT_EQ(moved.capacity(), 5);
  EXPECT_EQ(moved, stack);
  stack.dealloc();
  stack.push_back("again");
  EXPECT_TRUE(isInPlace(stack));

  // As lists grows, its elements change address, so the data of each must follow its object
  // instead of pointing into the old block.
  Stack<Hybrid> lists;  // elements that copy when they move
  for (int i = 0; i < 10; ++i) lists.push_back(moved);
  EXPECT_EQ(lists[0], moved);
}

TEST(Stack, AnElementThatCannotBeCopiedLeavesNothingBehind) {
  {
    Stack<Counted> source, target;
    source.resize(10);
    target.resize(4);
    // The unary plus turns each lambda into a plain function pointer, giving the list a single
    // element type.
    for (auto copy : {+[](Stack<Counted>&, Stack<Counted> const&from) { Stack<Counted> made = from; },
                      +[](Stack<Counted>&to, Stack<Counted> const&from) { to = from; },
                      +[](Stack<Counted>&to, Stack<Counted> const&from) { to.append(from); }}) {
      // Five copies succeed and the sixth throws. The five must be destroyed again, leaving the 10
      // elements of source and the 4 of target.
      Counted::copiesUntilFailure = 5;
      EXPECT_THROW(copy(target, source), std::runtime_error);
      EXPECT_EQ(target.size(), 4);
      EXPECT_EQ(Counted::alive, 14);
    }
  }
  EXPECT_EQ(Counted::alive, 0);
}

TEST(Array, HoldsExactlyItsElements) {
  {
    Array<Counted> array(3);
    for (int i = 0; i < 3; ++i) array[i] = i + 1;
    // True keeps the elements that fit and adds zeros; with false, as used further down, none of
    // the old values remain.
    array.resize(5, true);
    EXPECT_EQ(valuesOf(array), std::vector<int>({1, 2, 3, 0, 0}));
    array.resize(2, true);
    EXPECT_EQ(valuesOf(array), std::vector<int>({1, 2}));
    EXPECT_EQ(Counted::alive, 2);

    Array<Counted> other(2);
    Array<Counted> const& same = array;
    Counted* buffer = other.data();
    // Both hold two elements, so the copy goes into the existing buffer.
    other = array;
    EXPECT_EQ(other.data(), buffer);
    array = same;
    EXPECT_EQ(array, other);

    other.resize(4, false);
    EXPECT_EQ(valuesOf(other), std::vector<int>(4));
    {
      NoMemory here;
      EXPECT_THROW(array = other, OutOfMemoryException);
      EXPECT_THROW(array.resize(3, true), OutOfMemoryException);
    }
    EXPECT_THROW(array.resize(-1), OutOfMemoryException);
    EXPECT_EQ(valuesOf(array), std::vector<int>({1, 2}));
    // The fourth and last copy fails, and array must still hold its old two values.
    Counted::copiesUntilFailure = 3;
    EXPECT_THROW(array = other, std::runtime_error);
    EXPECT_EQ(valuesOf(array), std::vector<int>({1, 2}));
    other.resize(0);
    EXPECT_EQ(other.data(), nullptr);
  }
  EXPECT_EQ(Counted::alive, 0);
}

TEST(StaticStack, RefusesMoreThanItsCapacity) {
  {
    StaticStack<Counted, 2> stack;
    stack.push_back(1);
    stack.push_back(2);
    EXPECT_THROW(stack.push_back(3), StopException);
    EXPECT_EQ(valuesOf(stack), std::vector<int>({1, 2}));
  }
  EXPECT_EQ(Counted::alive, 0);
}

TEST(StaticArray, IsMadeFromValuesOfAnotherType) {
  auto names = makeStaticArray<String>(StringView(L"minimum"), StringView(L"maximum"));
  static_assert(std::is_same_v<decltype(names), StaticArray<String, 2>>);
  EXPECT_EQ(names[1], "maximum");
  EXPECT_EQ(makeStaticArray(1, 2, 3), (StaticArray<int, 3>{1, 2, 3}));
}

TEST(FlatMap, BehavesLikeAMap) {
  Xorshift64StarRng random(3);
  FlatMap<int, int> map;
  FlatSet<int> set;
  std::map<int, int> expected;
  for (int step = 0; step < 20'000; ++step) {
    // Keys run from -50 to 49; so few of them make repeated insertions and successful erasures
    // frequent.
    int key = int(random.next() % 100) - 50;
    switch (random.next() % 4) {
      case 0:
        // Inserting a present key returns false and keeps the old value, just as emplace does; the
        // assignment in case 1 replaces it.
        ASSERT_EQ(map.insert(key, step), expected.emplace(key, step).second);
        set.insert(key);
        break;
      case 1:
        map[key] = expected[key] = step, set.insert(key);
        break;
      default:
        bool isErased = expected.erase(key) == 1;
        ASSERT_EQ(map.erase(key), isErased);
        ASSERT_EQ(set.erase(key), isErased);
    }
    // From -51 to 50, one beyond the keys at either end, so the search also has to answer with the
    // first position and with the end.
    int asked = int(random.next() % 102) - 51;
    auto [position, isFound] = std::as_const(map).lowerBound(asked);
    ASSERT_EQ(position - map.begin(), std::distance(expected.begin(), expected.lower_bound(asked)));
    ASSERT_EQ(isFound, expected.contains(asked));
    ASSERT_EQ(set.lowerBound(asked).first - set.begin(), position - map.begin());
    ASSERT_TRUE(std::ranges::equal(map, expected, [](auto const& entry, auto const& pair) {
      return entry.key == pair.first && entry.value == pair.second;
    }));
  }
}

TEST(FlatMap, APresentKeyLeavesTheArgumentsAlone) {
  FlatMap<String, String> map;
  EXPECT_TRUE(map.insert("key", "first"));
  KeyValue<String, String> entry{"key", "second"};
  EXPECT_FALSE(map.insert(std::move(entry)));
  // Despite std::move, a refused insertion must not have moved anything out of entry, which the
  // next checks read.
  EXPECT_FALSE(map.insert(std::move(entry.key), std::move(entry.value)));
  EXPECT_EQ(entry.key, "key");
  EXPECT_EQ(entry.value, "second");
  EXPECT_EQ(map["key"], "first");
  // Reading a missing key through the brackets adds it with an empty value, as the next line
  // confirms.
  EXPECT_EQ(map["missing"], "");
  EXPECT_TRUE(map.contains(StringView(L"missing")));
}

TEST(FlatSet, OrdersTextsAndHandles) {
  FlatSet<String> texts;
  for (char const* text : {"b", "ab", "", "a", "abc", "B"}) texts.insert(String::fromAscii(text));
  // Capitals sort before small letters, and a text before any longer one that starts with it.
  EXPECT_TRUE(std::ranges::equal(texts, std::vector<String>{"", "B", "a", "ab", "abc", "b"}));

  char nodes[2];
  FlatSet<OpaqueHandle> handles;
  EXPECT_TRUE(handles.insert({&nodes[0], 0}));
  EXPECT_TRUE(handles.insert({&nodes[1], 5}));
  // The same pointer with another nonzero number counts as present. Nonzero numbers sort before
  // zero, so the second node comes first despite its higher address.
  EXPECT_FALSE(handles.insert({&nodes[1], 6}));
  EXPECT_EQ(handles.begin()->pointer, &nodes[1]);  // typed ones first
}
