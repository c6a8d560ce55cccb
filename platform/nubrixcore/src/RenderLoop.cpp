/*
 * Renders a picture tile by tile on several workers, in passes that each add samples to the sums
 * in the frame. The constructor sorts the tiles from the centre outwards and finds where an
 * earlier rendering left off. renderGrid gives quick coarse previews, renderPasses the real
 * passes, and measureNoise, called between them, shifts samples to noisy tiles. They share the
 * workers and the counter mNextUnit, so they must not overlap; each returns after runWorkers has
 * waited for its tasks. A worker gathers a tile in its own buffers and hands it to
 * FrameStore::addTile when it is complete.
 */
#include "nubrixcore/src/RenderLoop.h"

#include <chrono>
#include <exception>
#include <thread>

#include "nubrixcore/src/denoiser/Noise.h"
#include "nubrixcore/src/frame/KeptPicture.h"

namespace Kestal::Nubrix {

namespace {

// One sum tests three channels: infinity or NaN in any of them carries over, and opposite
// infinities give NaN.
bool isFinite(Rgb const& c) { return std::isfinite(c.r + c.g + c.b); }

}

// A pixel that a camera sample counts for.
struct RenderLoop::Receiver {
  int index;  // in the tile's samples
  PixelFilter::Share share;
  bool isOwn;  // the sample lies in it
};

// One thread's buffers, kept from pass to pass. Others must not wait for the cache lines that it writes.
class alignas(128) RenderLoop::Worker {
 public:
  TileSamples samples;
  Stack<Float4> elementValues;
  std::vector<Receiver> receivers;  // of one camera sample
  // Counted since the last report; work moves them to the statistics after each tile and starts
  // again from 0.
  int64_t rays = 0, cameraSamples = 0;
  // What the task threw, kept until runWorkers throws it again on the calling thread.
  std::exception_ptr error;
};

RenderLoop::RenderLoop(Scheduler& scheduler, FrozenScene const& scene, Integrator const& integrator, FrameStore& frame,
                       Stats& stats, std::atomic<bool> const& cancelled, bool resume)
    : mScheduler(scheduler),
      mScene(scene),
      mIntegrator(integrator),
      mFrame(frame),
      mLayout(frame.getLayout()),
      mStats(stats),
      mCancelled(cancelled),
      mFilter(scene.settings.pixelFilter, scene.settings.filterWidth) {
  for (ElementChannel const& element : mLayout->elements) mElementFiltered.push_back(element.data.filter.get());
  sortTiles();
  // More workers than tiles would find nothing to do. An empty region gets none.
  for (int i = 0; i < std::min(mScheduler.parallelWorkerThreadsCount(), mOrder.size()); ++i) {
    mWorkers.push_back(makeAutoPtr<Worker>());
    mWorkers.back()->elementValues.resize(mLayout->elements.size());
  }
  startTiles(resume);
}

// Stands here because Worker is a complete type only in this file, and its owner must see that to
// delete it.
RenderLoop::~RenderLoop() = default;

void RenderLoop::sortTiles() {
  FrameRegion const& region = mLayout->region;
  Pixel centre{(region.min.x + region.max.x) / 2, (region.min.y + region.max.y) / 2};
  Stack<std::pair<int64_t, int>> distances;
  for (int tile = 0; tile < mLayout->getTileCount(); ++tile) {
    auto [min, max] = mLayout->getTile(tile);
    // Tiles wholly outside the region never enter mOrder, so the loops over it need no further
    // test.
    if (max.x <= region.min.x || max.y <= region.min.y || min.x >= region.max.x || min.y >= region.max.y) continue;
    int64_t dx = min.x + TileSamples::SIZE / 2 - centre.x, dy = min.y + TileSamples::SIZE / 2 - centre.y;
    distances.push_back({dx * dx + dy * dy, tile});
  }
  // Equal distances are ordered by tile number, which makes the order the same in each run.
  std::sort(distances.begin(), distances.end());
  for (auto const& [distance, tile] : distances) mOrder.push_back(tile);
}

void RenderLoop::startTiles(bool resume) {
  mSampleCount.resize(mLayout->getTileCount());
  float rate = float(mScene.settings.samplesPerPass);
  if (!resume) {
    for (TilePlan& plan : mLayout->tiles->plans) plan = {0, rate, 0};
    return;
  }

  // A tile goes on after the samples that all its pixels have; some may be ahead after an interrupted first pass.
  Pixel size = mLayout->size;
  bool isAnyAhead = false;
  for (int tile : mOrder) {
    auto [min, max] = mLayout->getTile(tile);
    int fewest = std::numeric_limits<int>::max(), most = 0;
    for (int y = min.y; y < max.y; ++y)
      for (int x = min.x; x < max.x; ++x) {
        int count = int((*mLayout->sums)[int64_t(y) * size.x + x].count);
        fewest = std::min(fewest, count);
        most = std::max(most, count);
      }
    // If some pixels have 8 samples and others 11, the tile goes on at number 8, and those with 11
    // are noted below as 3 ahead.
    mSampleCount[tile] = fewest;
    isAnyAhead |= most > fewest;
    TilePlan& plan = mLayout->tiles->plans[tile];
    if (plan.rate <= 0) plan.rate = rate;
    // A target below the samples already there would give the next passes nothing to do until it
    // caught up.
    plan.target = std::max(plan.target, float(fewest));
  }
  if (!isAnyAhead) return;
  // Stays empty when no pixel is ahead, which isWanted and renderTile take as nothing to skip.
  mPartlyDone.resize(size.x * size.y);
  for (int tile : mOrder) {
    auto [min, max] = mLayout->getTile(tile);
    for (int y = min.y; y < max.y; ++y)
      for (int x = min.x; x < max.x; ++x)
        mPartlyDone[y * size.x + x] =
            uint16_t(std::min(int((*mLayout->sums)[int64_t(y) * size.x + x].count) - mSampleCount[tile], 0xFFFF));
  }
}

// Runs the body once per worker and returns when the begun tasks have ended. The tasks hold
// references to the body and the workers, so leaving earlier, even by an exception, would pull
// these away from under them.
template<class Body> void RenderLoop::runWorkers(Body const& body) {
  struct WorkerTask : Task {
    Body const& body;
    Worker& worker;
    std::atomic<bool>& hasFailed;
    WorkerTask(Body const& body, Worker& worker, std::atomic<bool>& hasFailed)
        : body(body), worker(worker), hasFailed(hasFailed) {}
    SharedPtr<Task> process() override {
      // The exception is kept for the caller instead of leaving through the scheduler's thread,
      // and the flag tells of the failure at once.
      try {
        body(worker);
      } catch (...) {
        worker.error = std::current_exception();
        hasFailed = true;
      }
      return {};
    }
  };
  Stack<SharedPtr<Task>> tasks;
  for (auto const& worker : mWorkers) tasks.push_back(makeSharedPtr<WorkerTask>(body, *worker, mHasFailed));
  // A worker that cannot begin leaves its work to the others.
  int begunCount = 0;
  try {
    for (; begunCount < tasks.size(); ++begunCount)
      mScheduler.submit(tasks[begunCount], TaskPriority::Normal, TaskNesting::Independent);
  } catch (std::exception const&) {
    // One begun worker is enough, because the work is drawn from a shared counter and not dealt
    // out beforehand. Without any, the error goes to the caller.
    if (begunCount == 0) throw;
    // Tasks that were not submitted are dropped, or the wait below would never end for them.
    tasks.resize(begunCount);
  }

  // What fails here has to wait until no worker needs the body any more.
  std::exception_ptr waitingError;
  for (auto const& task : tasks)
    while (!task->waitFor(20)) {
      try {
        // The callback runs on the calling thread, about every 20 units of waitFor, and no more
        // once it has failed.
        if (whileWaiting && !waitingError) whileWaiting();
      } catch (...) {
        waitingError = std::current_exception();
        mHasFailed = true;
      }
    }
  if (waitingError) std::rethrow_exception(waitingError);
  // Taking the error out empties the slot, so that the next run does not report it again.
  for (auto const& worker : mWorkers)
    if (auto error = std::exchange(worker->error, nullptr)) std::rethrow_exception(error);
}

// Renders the passes done + 1 to last and tells whether the units asked for were finished.
// stopAfterPass may lower that number meanwhile; the shortened run then counts as finished.
bool RenderLoop::renderPasses(int64_t done, int64_t last) {
  int tileCount = mOrder.size(), passCount = int(last - done);
  if (tileCount == 0) mStats.addToValue(StatId::Passes, passCount);  // an empty region is done at once
  SharedPtr<RegionMask const> const regions = mFrame.getRegions();
  if (regions && regions.get() != mRegions.get()) mFrame.takeIn(*regions);
  // The mask is held for the whole call, so the passes in it agree on the region and the mask
  // lives as long as workers read it.
  mRegions = regions;
  mStep = 1;
  mCoarser = 0;
  mPassesDone = done;
  mTilePasses = std::make_unique<std::atomic<int64_t>[]>(size_t(tileCount));
  // Each tile starts with the passes before this call done, so that no worker waits for a pass
  // that nobody will render.
  for (int i = 0; i < tileCount; ++i) mTilePasses[i] = done;
  mFinishedTiles = std::make_unique<std::atomic<int>[]>(size_t(passCount));
  mNextUnit = 0;
  mUnitCount = int64_t(tileCount) * passCount;
  runWorkers([this](Worker& worker) { work(worker); });
  // A request that comes after the last tile leaves nothing undone.
  int64_t finishedUnits = 0;
  for (int i = 0; i < passCount; ++i) finishedUnits += mFinishedTiles[i];
  return finishedUnits == mUnitCount;
}

void RenderLoop::stopAfterPass() {
  int64_t tileCount = std::max(mOrder.size(), 1);
  // Rounds the units handed out up to whole passes, so that no pass stays half done. With 10 tiles
  // and 23 units out, the limit becomes 30. The count of at least 1 avoids a division by zero in
  // an empty region.
  mUnitCount = std::min<int64_t>(mUnitCount, (mNextUnit + tileCount - 1) / tileCount * tileCount);
}

void RenderLoop::work(Worker& worker) {
  int tileCount = mOrder.size();
  for (int64_t unit; (unit = mNextUnit++) < mUnitCount;) {
    int place = int(unit % tileCount);
    // Units run through the tiles pass by pass. With 10 tiles and 4 passes done, unit 23 is the
    // tile at place 3 in pass 4 + 1 + 2 = 7.
    int64_t pass = mPassesDone + 1 + unit / tileCount;
    // Another worker may still be busy with the tile's last pass. In small pictures that is often so, and looking on
    // would take the processor from other programs.
    while (mTilePasses[place] < pass - 1) {
      // Without this test the wait could last forever, since the worker that had the tile may have
      // given up.
      if (isStopped()) return;
      std::this_thread::sleep_for(std::chrono::microseconds(20));
    }
    if (!renderTile(worker, mOrder[place], pass)) return;
    // Set last, as it lets another worker take the tile's next pass. The tile's entries in
    // mSampleCount and mPartlyDone have no lock and rely on this order.
    mTilePasses[place] = pass;
    mStats.addToValue(StatId::Rays, std::exchange(worker.rays, 0));
    mStats.addToValue(StatId::CameraSamples, std::exchange(worker.cameraSamples, 0));
  }
}

void RenderLoop::countTile(int64_t pass) {
  // Each increment yields a different number, so exactly one worker sees the last tile and counts
  // the pass.
  int const finished = ++mFinishedTiles[pass - mPassesDone - 1];
  mStats.setFraction(float(finished) / float(mOrder.size()));
  if (finished == mOrder.size()) mStats.addToValue(StatId::Passes, 1);
}

// Renders one pixel in step x step as a preview, leaving out the grid of the call before. After a
// step of 8, a step of 4 takes (4, 0) but skips (8, 8). Steps should therefore go from coarse to
// fine; renderPasses forgets the grids again.
bool RenderLoop::renderGrid(int step) {
  mRegions = mFrame.getRegions();
  mStep = step;
  mNextUnit = 0;
  runWorkers([this](Worker& worker) {
    for (int64_t i; (i = mNextUnit++) < mOrder.size();)
      if (!renderTile(worker, mOrder[int(i)], 1)) return;
  });
  mCoarser = step;
  return !mCancelled;
}

// Returns false when stopped, and then nothing of the tile has reached the frame.
bool RenderLoop::renderTile(Worker& worker, int tile, int64_t pass) {
  RenderSettings const& settings = mScene.settings;
  TilePlan plan;
  {
    std::lock_guard guard(mLayout->tiles->locks[tile]);
    plan = mLayout->tiles->plans[tile];
  }
  if (plan.passes >= pass) {  // had it before an interruption
    countTile(pass);
    return true;
  }
  // The target keeps its fraction, so rates below 1 work too: at 0.4 it goes 0.4, 0.8, 1.2, and
  // the third pass takes one sample. A pass without samples still counts as done.
  TilePlan next{plan.target + plan.rate, plan.rate, int(pass)};
  int first = mSampleCount[tile], end = std::max(int(next.target), first);

  auto [min, max] = mLayout->getTile(tile);
  TileSamples& samples = worker.samples;
  int elementCount = mLayout->elements.size();
  samples.begin(min, max, elementCount, bool(mLayout->guides));
  SampleResult result;
  result.elements = worker.elementValues.data();

  // Samples around the tile count for its pixels as well: it takes them itself, so that no tile waits for another.
  FrameRegion const& region = mLayout->region;
  FrameRegion const inside{{std::max(min.x, region.min.x), std::max(min.y, region.min.y)},
                           {std::min(max.x, region.max.x), std::min(max.y, region.max.y)}};
  // A preview pixel takes its own samples and gives nothing to its neighbours.
  int const reach = mStep == 1 ? mFilter.getReach() : 0;
  for (int y = inside.min.y - reach; y < inside.max.y + reach; ++y) {
    if (y % mStep) continue;
    for (int x = inside.min.x - reach; x < inside.max.x + reach; ++x) {
      if (x % mStep || (mCoarser && x % mCoarser == 0 && y % mCoarser == 0)) continue;
      for (int number = first; number < end; ++number) {
        if (isStopped()) return false;
        // One sample through the scene, unless no pixel needs it.
        Sampler sampler(settings.samplerKind, settings.seed, {x, y}, uint32_t(number));
        PixelFilter::Offset const offset = mFilter.draw(sampler.next2());
        worker.receivers.clear();
        for (int toY = std::max(y - reach, inside.min.y); toY <= std::min(y + reach, inside.max.y - 1); ++toY) {
          float const row = mFilter.getFactor(offset.y, toY - y);
          if (row == 0) continue;
          for (int toX = std::max(x - reach, inside.min.x); toX <= std::min(x + reach, inside.max.x - 1); ++toX) {
            PixelFilter::Share const share = mFilter.getShare(offset, mFilter.getFactor(offset.x, toX - x), row);
            // The second test counts from the start of this pass, as mPartlyDone does.
            if (share.light == 0 || !isWanted({toX, toY}, number - first)) continue;
            worker.receivers.push_back({samples.getIndex(toX, toY), share, toX == x && toY == y});
          }
        }
        if (worker.receivers.empty()) continue;
        CameraSample camera;
        // Samples in the margin may lie outside the picture. The pixel is held at the border,
        // while the place below keeps its true position.
        camera.pixel = {std::clamp(x, 0, mLayout->size.x - 1), std::clamp(y, 0, mLayout->size.y - 1)};
        // The result is reused from sample to sample, so the values of the last one have to go.
        result.radiance = result.albedo = {};
        result.alpha = 0;
        result.masked = false;
        result.rays = 0;
        Vector2 place{float(x) + 0.5f + offset.x, float(y) + 0.5f + offset.y};
        if (mScene.camera.createSample(place, sampler, camera))
          mIntegrator.sample(camera, sampler, result);
        else
          std::fill(worker.elementValues.begin(), worker.elementValues.end(), Float4());
        worker.rays += result.rays;
        ++worker.cameraSamples;
        // A single infinite or NaN value would spoil the pixel's sum for good. The sample still
        // counts, as black.
        if (!isFinite(result.radiance)) result.radiance = {};

        bool const isInSquare = std::abs(offset.x) <= 0.5f && std::abs(offset.y) <= 0.5f;
        for (Receiver& receiver : worker.receivers) {
          if (result.masked && leftOut) {
            Pixel const shown{min.x + receiver.index % TileSamples::SIZE, min.y + receiver.index / TileSamples::SIZE};
            leftOut->read(shown, result);
            receiver.share.light = receiver.share.weight;  // the pixel stays as it was
          }
          addSample(worker, result, receiver, receiver.isOwn && isInSquare, Sampler::isOdd(uint32_t(number)));
        }
      }
    }
  }
  if (isStopped()) return false;  // the last sample may have missed what its maps still waited for
  bool isWholePass = mStep == 1;
  if (!isWholePass) {
    // Keeps the old plan and the sample count, so the preview does not pass for a first pass and
    // the real one starts from the beginning.
    FrameStore::addTile(*mLayout, samples, plan);
    return true;
  }
  FrameStore::addTile(*mLayout, samples, next, [&] { countTile(pass); });
  mSampleCount[tile] = end;
  for (int y = min.y; y < max.y && !mPartlyDone.empty(); ++y)
    for (int x = min.x; x < max.x; ++x) {
      uint16_t& ahead = mPartlyDone[y * mLayout->size.x + x];
      // Pixels that were ahead have skipped these samples: 3 ahead and 2 taken leaves 1 to skip in
      // the next pass.
      ahead = uint16_t(std::max(ahead - (end - first), 0));
    }
  return true;
}

bool RenderLoop::isWanted(Pixel pixel, int number) const {
  if (mRegions && !mRegions->accepts(pixel.x, pixel.y)) return false;
  return mPartlyDone.empty() || mStep > 1 || number >= mPartlyDone[pixel.y * mLayout->size.x + pixel.x];
}

// Into the sums of one pixel. What is not filtered counts only for the square that it was seen in.
void RenderLoop::addSample(Worker& worker, SampleResult const& result, Receiver const& receiver, bool isInSquare,
                           bool isOdd) {
  TileSamples& samples = worker.samples;
  auto const [light, weight] = receiver.share;
  int const i = receiver.index;
  Rgb const color = result.radiance * light;
  Float4& beauty = samples.beauty[i];
  beauty = {{beauty[0] + color.r, beauty[1] + color.g, beauty[2] + color.b, beauty[3] + result.alpha * light}};
  SampleSums& sums = samples.sums[i];
  sums.weight += weight;
  // Counted in the pixel that the sample was drawn for, not in its neighbours, so the count says
  // how many samples a pixel has taken. startTiles resumes from it.
  if (receiver.isOwn) sums.count += mStep == 1 ? 1 : SampleSums::FIRST_IMPRESSION;
  // Samples with odd numbers are also summed apart; the even half follows by subtraction from the
  // whole.
  if (isOdd) {
    sums.oddLuminance += getLuminance(color);
    sums.oddWeight += weight;
  }
  for (int element = 0; element < mLayout->elements.size(); ++element) {
    bool const isFiltered = mElementFiltered[element];
    if (!isFiltered && !isInSquare) continue;
    Float4 const& value = worker.elementValues[element];
    // Filtered elements are weighted like the picture. The others count fully, but just for
    // samples within the pixel's own square; the fourth channel adds up the weights.
    float const factor = isFiltered ? light : 1, part = isFiltered ? weight : 1;
    Float4& sum = samples.getElement(element)[i];
    if (!mLayout->elements[element].keepsMainValue)
      sum = {{sum[0] + value[0] * factor, sum[1] + value[1] * factor, sum[2] + value[2] * factor, sum[3] + part}};
    else if (receiver.isOwn)  // whole votes, so that equal values stay equal
      ElementChannel::vote(sum, {{value[0], value[1], value[2], 1}});
  }
  if (samples.guides.empty()) return;
  Pixel const pixel{i % TileSamples::SIZE, i / TileSamples::SIZE};
  // The weight is captured by a copy of its own, because before C++20 a lambda cannot capture a
  // name from a structured binding.
  auto const addGuide = [&, weight = weight](Float4& sum, Rgb const& value) {
    sum = {{sum[0] + value.r * weight, sum[1] + value.g * weight, sum[2] + value.b * weight,
            sum[3] + (isOdd ? SampleSums::mix(value, pixel) * weight : 0)}};
  };
  addGuide(samples.guides[i], result.albedo);
  // Normals lie in a second block behind the albedo of the tile's pixels.
  addGuide(samples.guides[i + TileSamples::PIXELS], {result.normal.x, result.normal.y, result.normal.z});
}

// Returns the noise of the whole region, or -1 while it cannot be told. With steer it also sets
// how many samples each tile gets per pass from then on.
float RenderLoop::measureNoise(bool steer) {
  Stack<Noise> noises;
  noises.resize(mOrder.size());
  mNextUnit = 0;
  runWorkers([&](Worker&) {
    // Each worker writes to entries of its own in a list that already has its full size, so no
    // lock is needed.
    for (int i; (i = int(mNextUnit++)) < mOrder.size();)
      noises[i] = Noise::measure(*mLayout, mOrder[i], mRegions.get());
  });

  Noise whole;
  double meanTile = 0;
  for (Noise const& tile : noises) {
    whole += tile;
    meanTile += tile.getFraction() / noises.size();
  }
  if (!whole.isKnown()) return -1;

  if (steer && meanTile > 0) {
    RenderSettings const& settings = mScene.settings;
    for (int i = 0; i < mOrder.size(); ++i) {
      // Noise relative to the average tile, capped at 4 so that a few bad tiles don't take over
      // the pass.
      double share = std::min(noises[i].getFraction() / meanTile, 4.0);
      std::lock_guard guard(mLayout->tiles->locks[mOrder[i]]);
      // With 4 samples per pass and an adaptivity of 0.5, a tile with twice the mean noise gets 4
      // * (0.5 + 1) = 6 and one with half of it 3. An adaptivity of 0 gives each tile the same
      // rate.
      mLayout->tiles->plans[mOrder[i]].rate =
          float(settings.samplesPerPass * (1 - settings.adaptivity + settings.adaptivity * share));
    }
  }
  return float(whole.getFraction());
}

}
