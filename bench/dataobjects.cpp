// Parameter groups beside plain structures, shared pointers beside the standard ones.
#include <benchmark/benchmark.h>

#include <memory>
#include <thread>
#include <vector>

#include "dataobjects/GeometryObjects.h"

using namespace Kestal;

namespace {

// Times the library's property groups, shared pointers and list values; member reads, pointer
// copies and triangle fills also run on a plain struct, std::shared_ptr and std::vector. Both
// sides of such a pair go through the same loop, so the difference between them is the cost of the
// type. The macros register the benchmarks before main begins, and main runs them after it has
// started and joined a thread.
struct Group : DataObject<Group> {
  Property<float> number{"number", 0};
  Property<float> limited{"limited", 1, MinimumValue(0)};
};
struct Plain {
  float number = 0, limited = 1;
};

template<class T> void readMember(benchmark::State& state) {
  std::vector<T> objects(1000);
  for (auto _ : state) {
    float sum = 0;
    // Publishing the address and clobbering memory makes the compiler assume that the objects have
    // changed, so each pass must read all 1000 again instead of reusing an earlier sum.
    benchmark::DoNotOptimize(objects.data());
    benchmark::ClobberMemory();
    for (T& object : objects) {
      if constexpr (std::is_same_v<T, Group>)
        sum += object.number.get();
      else
        sum += object.number;
    }
    benchmark::DoNotOptimize(sum);
  }
  state.SetItemsProcessed(state.iterations() * 1000);
}
BENCHMARK(readMember<Plain>);
BENCHMARK(readMember<Group>);

void writeProperty(benchmark::State& state) {
  Group group;
  float value = 0;
  for (auto _ : state) group.number = ++value;
}
void writeLimitedProperty(benchmark::State& state) {
  Group group;
  float value = 0;
  // Values count up from 1, so none falls below the minimum of 0.
  for (auto _ : state) group.limited = ++value;
}
void makeGroup(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(Group());
}
void copyGroup(benchmark::State& state) {
  Group group;
  for (auto _ : state) benchmark::DoNotOptimize(Group(group));
}
BENCHMARK(writeProperty);
BENCHMARK(writeLimitedProperty);
BENCHMARK(makeGroup);
BENCHMARK(copyGroup);

template<class Pointer> void copyPointer(benchmark::State& state, Pointer pointer) {
  for (auto _ : state) {
    // Each pass makes and destroys one copy; the parameter keeps the int alive, so no pass frees
    // it.
    Pointer copy = pointer;
    benchmark::DoNotOptimize(copy);
  }
}
BENCHMARK_CAPTURE(copyPointer, std_shared_ptr, std::make_shared<int>(1));
BENCHMARK_CAPTURE(copyPointer, SharedPtr, makeSharedPtr<int>(1));

using Triangle = Nubrix::TriangleObject::Triangle;
constexpr int TRIANGLES = 10'000'000;
void fillTriangles(Triangle* triangles) {
  for (int i = 0; i < TRIANGLES; ++i) triangles[i].vertex[0] = i;
}
void fillVector(benchmark::State& state) {
  for (auto _ : state) {
    // Built inside the loop, so the time covers allocating, initializing and freeing the triangles
    // as well as filling them.
    std::vector<Triangle> triangles(TRIANGLES);
    fillTriangles(triangles.data());
  }
  state.SetBytesProcessed(state.iterations() * TRIANGLES * sizeof(Triangle));
}
void fillList(benchmark::State& state) {
  for (auto _ : state) {
    ListPropertyValue<Triangle> triangles;
    triangles.resize(TRIANGLES);
    fillTriangles(triangles.getMutableItems());
  }
  state.SetBytesProcessed(state.iterations() * TRIANGLES * sizeof(Triangle));
}
BENCHMARK(fillVector)->Unit(benchmark::kMillisecond);
BENCHMARK(fillList)->Unit(benchmark::kMillisecond);

}

int main(int count, char** arguments) {
  std::thread([] {}).join();  // from now on the standard pointers count atomically too
  benchmark::Initialize(&count, arguments);
  benchmark::RunSpecifiedBenchmarks();
}
