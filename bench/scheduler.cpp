// How the scheduler spreads the tiles of a picture over 1, 2, 4 and 8 threads, and what a task costs by itself.
#include "kestal/Scheduler.h"

#include <benchmark/benchmark.h>

#include <cmath>
#include <numeric>
#include <vector>

using namespace Kestal;

namespace {

float shadePixel(int pixel, int samples) {
  float value = float(pixel);
  for (int i = 0; i < samples; ++i) value = std::sin(value) + 1;
  return value;
}

// Range 0: threads. Range 1: samples per pixel; a picture of 1024 × 768 in tiles of 32 × 32.
void renderTiles(benchmark::State& state) {
  constexpr int TILES = 32 * 24, PIXELS = 32 * 32;
  Scheduler scheduler(int(state.range(0)));
  int samples = int(state.range(1));
  std::vector<int> tiles(TILES);
  std::iota(tiles.begin(), tiles.end(), 0);
  std::vector<float> image(TILES * PIXELS);
  auto renderTile = [&](int tile) {
    for (int i = tile * PIXELS; i < (tile + 1) * PIXELS; ++i) image[i] = shadePixel(i, samples);
  };
  using Loop = Detail::ParallelForTask<int*, decltype(renderTile)>;
  for (auto _ : state) {
    auto loop = makeSharedPtr<Loop>(tiles.data(), tiles.data() + TILES, renderTile, 1, -1);
    scheduler.submit(loop, TaskPriority::Normal, TaskNesting::Independent);
    loop->wait();
  }
  state.SetItemsProcessed(state.iterations() * TILES);
}
BENCHMARK(renderTiles)->ArgsProduct({{1, 2, 4, 8}, {4, 64}})->UseRealTime()->Unit(benchmark::kMillisecond);

// Range 0: threads. Tasks that do nothing, submitted by one of them.
void runEmptyTasks(benchmark::State& state) {
  constexpr int TASKS = 10000;
  struct Empty : Task {
    SharedPtr<Task> process() override { return {}; }
  };
  struct Parent : Task {
    SharedPtr<Task> process() override {
      for (int i = 0; i < TASKS; ++i)
        Scheduler::getWorkerThreadScheduler()->submit(makeSharedPtr<Empty>(), TaskPriority::Normal, TaskNesting::Child);
      return {};
    }
  };
  Scheduler scheduler(int(state.range(0)));
  for (auto _ : state) {
    auto parent = makeSharedPtr<Parent>();
    scheduler.submit(parent, TaskPriority::Normal, TaskNesting::Independent);
    parent->wait();
  }
  state.SetItemsProcessed(state.iterations() * TASKS);
}
BENCHMARK(runEmptyTasks)->Arg(1)->Arg(8)->UseRealTime()->Unit(benchmark::kMillisecond);

}

BENCHMARK_MAIN();
