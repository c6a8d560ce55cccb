#pragma once

#include "kestal/Scheduler.h"
#include "nubrixcore/src/frame/FrameStore.h"
#include "nubrixcore/src/frame/PixelFilter.h"
#include "nubrixcore/src/paths/Integrator.h"
#include "nubrixcore/src/scene/SceneStore.h"

namespace Kestal::Nubrix {

// Renders passes: every worker takes tile after tile, from the middle outwards, and adds the finished tile to the frame
// buffer. Workers go on with the next pass while others finish the last one, but a tile gets its passes one after the
// other; a cancelled render drops the tiles that are under way. So samples arrive in the same order whatever the number
// of threads. One render uses one loop, on the render's thread.
class RenderLoop : public Noncopyable {
 public:
  // `resume`: go on after the samples that the frame buffer holds.
  RenderLoop(Scheduler&, FrozenScene const&, Integrator const&, FrameStore&, Stats&, std::atomic<bool> const& cancelled,
             bool resume);
  ~RenderLoop();

  // Called about every 20 ms on the render's thread while workers are busy.
  Function<void()> whileWaiting;
  SharedPtr<KeptPicture const> leftOut;  // shows where objects that the mask leaves out stand; null: nothing does

  // Renders the passes after `done` up to and with `last`; the statistics count them. False: cancelled before all were
  // done.
  bool renderPasses(int64_t done, int64_t last);
  void stopAfterPass();  // while they run: the pass that has begun is the last one
  // For a first impression: one sample on every step-th pixel of every step-th row, without those that a coarser grid
  // brought already. The first whole pass takes their place, since they know nothing of their neighbours.
  bool renderGrid(int step);

  // Mean noise of the image as a fraction; -1 while there are too few samples. With `steer`, tiles with more noise get
  // more of the coming samples.
  float measureNoise(bool steer);

 private:
  class Worker;
  template<class Body> void runWorkers(Body const& body);
  void work(Worker&);
  bool renderTile(Worker&, int tile, int64_t pass);
  void countTile(int64_t pass);            // it is finished
  bool isWanted(Pixel, int number) const;  // of the tile's next samples
  struct Receiver;
  void addSample(Worker&, SampleResult const&, Receiver const&, bool isInSquare, bool isOdd);
  bool isStopped() const { return mCancelled || mHasFailed; }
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
  SharedPtr<RegionMask const> mRegions;  // of the running passes
  int mStep = 1, mCoarser = 0;           // of the running grid and the one before; 0: none

  // A unit of work is one pass over one tile; they are numbered pass by pass.
  int64_t mPassesDone = 0;
  std::atomic<int64_t> mNextUnit{0}, mUnitCount{0};
  std::unique_ptr<std::atomic<int64_t>[]> mTilePasses;  // per place in the order: passes that the tile has
  std::unique_ptr<std::atomic<int>[]> mFinishedTiles;   // per running pass
  std::atomic<bool> mHasFailed{false};                  // an exception ends the work
};

}
