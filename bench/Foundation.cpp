// Our containers and function objects beside the standard ones on the same work: a table of times and ratios. The two
// sides take turns and the fastest run of each counts, so that other load on the machine hardly matters.
#include <benchmark/benchmark.h>

#include <chrono>
#include <cstdio>
#include <functional>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "dataobjects/FillList.h"
#include "dataobjects/GeometryObjects.h"
#include "foundation/Array.h"
#include "foundation/FlatMap.h"
#include "foundation/FlatSet.h"
#include "foundation/Function.h"
#include "foundation/Random.h"

using namespace Kestal;

namespace {

// A row above this ratio is marked slow and makes the program return 1.
constexpr double LARGEST_RATIO = 1.2;
constexpr int ROUNDS = 60;
// Aimed-at length of one measurement, half a millisecond. With 60 rounds of two sides a row takes
// about 60 ms, or longer if a single call exceeds it.
constexpr double ROUND_NANOSECONDS = 5e5;

using Clock = std::chrono::steady_clock;
// Returns nanoseconds per call. The work is taken by reference and not const, so its state, such
// as the generator in insert(), carries on from call to call.
template<class Work> [[gnu::noinline]] double measure(Work& work, int repetitions) {
  auto start = Clock::now();
  for (int i = 0; i < repetitions; ++i) work();
  return std::chrono::duration<double, std::nano>(Clock::now() - start).count() / repetitions;
}

bool isAnySlow = false;

// size: of the container; operations: in one call of the work
template<class Ours, class Standard>
void compare(std::string const& name, int size, int operations, Ours ours, Standard standard) {
  // The better of two trial calls, since the first may be slowed by cold caches.
  double once = std::min(measure(standard, 1), measure(standard, 1));
  // The standard side sets the number for both: 100 ns per call gives 5000 repetitions, 2 ms gives
  // 1. The upper bound also catches a trial time of 0, where the quotient is infinite and could
  // not become an int.
  int repetitions = int(std::clamp(ROUND_NANOSECONDS / once, 1.0, 1e5));
  double bestOurs = 1e18, bestStandard = 1e18;
  for (int round = 0; round < ROUNDS; ++round) {
    bestOurs = std::min(bestOurs, measure(ours, repetitions));
    bestStandard = std::min(bestStandard, measure(standard, repetitions));
  }
  double ratio = bestOurs / bestStandard;
  isAnySlow |= ratio > LARGEST_RATIO;
  // Times are printed per operation, the ratio per call; as both sides do the same number of
  // operations, it is the same either way.
  std::printf("%-26s %8d %9.2f %9.2f %7.2f%s\n", name.c_str(), size, bestOurs / operations, bestStandard / operations,
              ratio, ratio > LARGEST_RATIO ? "  slow" : "");
  std::fflush(stdout);
}

// Nothing is reserved, so growing the container is part of what is measured.
template<class Container> auto append(int count, typename Container::value_type const& item) {
  return [=] {
    Container items;
    for (int i = 0; i < count; ++i) items.push_back(item);
    // Hands the address to code the optimiser cannot see through; with the clobber after it, the
    // items count as read and the loop cannot be dropped.
    benchmark::DoNotOptimize(items.data());
    benchmark::ClobberMemory();
  };
}
template<class Container> auto copy(int count, typename Container::value_type const& item) {
  Container source;
  source.resize(count);
  std::fill(source.begin(), source.end(), item);
  // The source is filled once, outside the timing. Each call then measures one copy and its
  // destruction.
  return [source] {
    Container items = source;
    benchmark::DoNotOptimize(items.data());
    benchmark::ClobberMemory();
  };
}
template<class Container> auto make(int count) {
  return [=] {
    // The parentheses matter: with braces a vector of numbers would hold the single item count.
    Container items(count);
    benchmark::DoNotOptimize(items.data());
    benchmark::ClobberMemory();
  };
}
template<class T> void compareArrays(std::string const& type, T const& item) {
  using Vector = std::vector<T>;
  for (int size : {10, 1000, 100'000}) {
    compare("Stack: append " + type, size, size, append<Stack<T>>(size, item), append<Vector>(size, item));
    compare("Stack: copy " + type, size, size, copy<Stack<T>>(size, item), copy<Vector>(size, item));
    compare("Array: copy " + type, size, size, copy<Array<T>>(size, item), copy<Vector>(size, item));
    compare("Array: make " + type, size, size, make<Array<T>>(size), make<Vector>(size));
  }
}

// in no order that a processor could learn
std::vector<int> makeKeys(int count) {
  std::vector<int> keys;
  // The product wraps at 32 bits and the shift drops one more, so the key is a non-negative int: 1
  // gives 1327217880, 2 gives 506952113.
  for (int i = 1; i <= count; ++i) keys.push_back(int(uint32_t(i) * 2654435761u >> 1));
  return keys;
}
constexpr int QUERIES = 20'000;
template<class Container> auto lookUp(std::vector<int> const& keys) {
  Container items;
  // The set hands over the keys sorted and without duplicates. Filling the container is not timed.
  for (int key : std::set<int>(keys.begin(), keys.end())) {
    // Tells maps from sets: a container with operator[] gets a value for the key, the others just
    // the key.
    if constexpr (requires { items[key]; })
      items[key] = key;
    else
      items.insert(key);
  }
  std::vector<int> queries;
  Xorshift64StarRng random(1);
  // About half the queries are a key plus 1, which is hardly ever present, so misses are measured
  // too. The fixed seed gives both sides the same queries.
  for (int i = 0; i < QUERIES; ++i) queries.push_back(keys[random.next() % keys.size()] + int(random.next() % 2));
  return [queries, items = std::move(items)] {
    for (int key : queries) benchmark::DoNotOptimize(items.contains(key));
  };
}
template<class Container> auto insert(int size) {
  // The generator lives in the closure and runs on, so each repetition inserts other keys and the
  // processor cannot learn their order.
  return [size, random = Xorshift64StarRng(1)]() mutable {
    Container items;
    for (int i = 0; i < size; ++i) {
      // Leaves 31 of 64 bits, so the key is never negative.
      int key = int(random.next() >> 33);
      if constexpr (requires { items[key]; })
        items[key] = key;
      else
        items.insert(key);
    }
    benchmark::DoNotOptimize(items.size());
  };
}

template<class F> auto call(int count) {
  // one of two, so that the compiler cannot guess what it calls
  F function = [sum = 0](int number) mutable { return sum += number; };
  if (count == 0) function = [](int number) { return -number; };
  return [=]() mutable {
    // The compiler must assume that the function object has changed here, so it cannot call the
    // lambda directly.
    benchmark::DoNotOptimize(function);
    for (int i = 0; i < count; ++i) benchmark::DoNotOptimize(function(i));
  };
}

void compareFilledLists(int size) {
  Stack<Pos> positions;
  positions.resize(size);
  auto convert = [](Pos const& position) { return CompressedPos(position.x, position.y, position.z); };
  auto fillList = [&] { benchmark::DoNotOptimize(efficientlyFillList(positions, convert).getListData()); };
  auto fillVector = [&] {
    // The vector sets its items to zero before they are overwritten, which is part of the standard
    // side's time.
    std::vector<CompressedPos> items(size);
    std::transform(positions.begin(), positions.end(), items.begin(), convert);
    benchmark::DoNotOptimize(items.data());
    benchmark::ClobberMemory();
  };
  compare("List: fill from a Stack", size, size, fillList, fillVector);
}

}

int main() {
  std::printf("%-26s %8s %9s %9s %7s\n", "ns per operation", "size", "ours", "standard", "ratio");
  compareArrays<int>("numbers", 7);
  compareArrays<std::string>("texts", "a name that needs memory of its own");
  for (int size : {10, 1000, 100'000}) {
    std::vector<int> keys = makeKeys(size);
    compare("FlatMap: look up", size, QUERIES, lookUp<FlatMap<int, int>>(keys), lookUp<std::map<int, int>>(keys));
    compare("FlatSet: look up", size, QUERIES, lookUp<FlatSet<int>>(keys), lookUp<std::set<int>>(keys));
    if (size > 1000) continue;  // large ones are not made for it
    compare("FlatMap: insert", size, size, insert<FlatMap<int, int>>(size), insert<std::map<int, int>>(size));
    compare("FlatSet: insert", size, size, insert<FlatSet<int>>(size), insert<std::set<int>>(size));
  }
  // The 1000 operations must equal the count given to call(), or the time per call would be wrong.
  compare("Function: call", 1, 1000, call<Function<int(int)>>(1000), call<std::function<int(int)>>(1000));
  for (int size : {1000, 1'000'000}) compareFilledLists(size);
  // Becomes exit code 1 if any row was slow, so a script can notice it.
  return isAnySlow;
}
