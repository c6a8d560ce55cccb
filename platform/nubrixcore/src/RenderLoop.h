#pragma once

#include "kestal/Scheduler.h"
#include "nubrixcore/src/FrameStore.h"
#include "nubrixcore/src/Integrator.h"
#include "nubrixcore/src/PixelFilter.h"
#include "nubrixcore/src/SceneStore.h"

namespace Kestal::Nubrix {

// Renders passes: every worker takes tile after tile, from the middle outwards, and adds the finished tile to the frame
// buffer. A pass either reaches all tiles or, when cancelled, drops the tiles that were under way, so that samples
// arrive in the same order whatever the number of threads. One render uses one loop, on the render's thread.
class RenderLoop : public Noncopyable {
 public:
  // `resume`: go on after the samples that the frame buffer holds.
  RenderLoop(Scheduler&, FrozenScene const&, Integrator const&, FrameStore&, Stats&, std::atomic<bool> const& cancelled,
             bool resume);
  ~RenderLoop();

  // Called about every 20 ms on the render's thread while workers are busy.
  Function<void()> whileWaiting;

  // False: cancelled. `step`: only every step-th pixel of every step-th row, without those that a pass over a coarser
  // grid, `coarser`, brought already; 0: there was none.
  bool renderPass(int step = 1, int coarser = 0);

  // Mean noise of the image as a fraction; -1 while there are too few samples. With `steer`, tiles with more noise get
  // more of the coming samples.
  float measureNoise(bool steer);

 private:
  class Worker;
  struct TilePass {          // what a pass does with a tile
    int first = 0, end = 0;  // sample numbers
  };
  template<class Body> void runWorkers(Body const& body);
  void work(Worker&);
  bool renderTile(Worker&, int tile);
  void sortTiles();
  void startTiles(bool resume);

  Scheduler& mScheduler;
  FrozenScene const& mScene;
  Integrator const& mIntegrator;
  FrameStore& mFrame;
  SharedPtr<FrameStore::Layout> mLayout;
  Stats& mStats;
  std::atomic<bool> const& mCancelled;
  PixelFilter mFilter;
  Stack<bool> mElementFiltered;

  Stack<int> mOrder;            // tiles of the region from the middle outwards
  Stack<int> mSampleCount;      // per tile: samples that each of its pixels has
  Stack<uint16_t> mPartlyDone;  // per pixel: samples beyond the tile's, from a pass that was cancelled; usually empty
  Stack<AutoPtr<Worker>> mWorkers;
  int mStep = 1, mCoarser = 0;
  std::atomic<int> mNextTile{0}, mDoneTiles{0};
  SharedPtr<RegionMask const> mRegions;  // of the current pass
};

}
