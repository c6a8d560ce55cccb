/*
 * Keeps the counters, phase timings and progress of a render. Counters are atomic and can be
 * raised without the lock, while the phase, its start and the base for file reports change under
 * mLock. setPhase books the elapsed time when a phase ends, and the getters add the running
 * phase's share on top.
 */
#include "nubrixcore/Stats.h"

#include "nubrixcore/src/basics/CallRecorder.h"

namespace Kestal::Nubrix {

namespace {

// Timing that a phase counts into.
constexpr int PHASE_TIMINGS[] = {0, 1, 2, 3, 4, 5, 5, 6, 7, 9};
// The phase number is the index, so the list also has an entry for the unused number 4. FirstPass
// and Rendering share timing 5.
constexpr int getTimingOf(RenderPhase phase) { return PHASE_TIMINGS[int(phase)]; }
constexpr bool isRenderingPhase(RenderPhase phase) {
  return phase == RenderPhase::FirstPass || phase == RenderPhase::Rendering;
}

}

void Stats::reset() {
  std::lock_guard guard(mLock);
  for (auto& value : mValues) value = 0;
  for (auto& timing : mTimings) timing = 0;
  // Zero would read as a noise of 0, so unknown is -1.
  mValues[StatId::Noise] = -1;
  mPhaseStart = Clock::now();
  mFileBase = {};
}

void Stats::resetExrStats() {
  // getValue locks mLock itself for this id, so it is called before the guard is taken.
  int64_t renderTime = getValue(StatId::RenderTimeMs);
  std::lock_guard guard(mLock);
  mFileBase = {uint64_t(mValues[StatId::Passes]), renderTime, -1};
}

void Stats::add(FileStats const& added) {
  mValues[StatId::Passes] += int64_t(added.passes);
  mValues[StatId::RenderTimeMs] += added.renderTimeMs;
  if (added.noise < 0) return;
  // Comparing and storing must happen as one step, or a larger value could overwrite a smaller
  // one.
  std::lock_guard guard(mLock);
  int64_t known = mValues[StatId::Noise];
  mValues[StatId::Noise] = known < 0 ? added.noise : std::min(known, added.noise);
}

FileStats Stats::getFileStats() const {
  int64_t renderTime = getValue(StatId::RenderTimeMs);
  std::lock_guard guard(mLock);
  // Passes and time count from the base, but noise is the current value, not a difference.
  return {uint64_t(mValues[StatId::Passes]) - mFileBase.passes, renderTime - mFileBase.renderTimeMs,
          mValues[StatId::Noise]};
}

int64_t Stats::getPhaseTime() const {
  return std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - mPhaseStart).count();
}

void Stats::noteReported(FileStats const& reported) {
  std::lock_guard guard(mLock);
  // Adds what was reported instead of taking the current totals, so passes finished meanwhile are
  // kept: with 12 done and 10 reported, the next report has 2.
  mFileBase.passes += reported.passes;
  mFileBase.renderTimeMs += reported.renderTimeMs;
}

void Stats::setPhase(Optional<RenderPhase> phase) {
  std::lock_guard guard(mLock);
  if (mProgress) {
    int64_t elapsed = getPhaseTime();
    mTimings[getTimingOf(mProgress->phase)] += elapsed;
    if (isRenderingPhase(mProgress->phase)) mValues[StatId::RenderTimeMs] += elapsed;
  }
  // The clock restarts only after the old phase is booked, so no time is lost or counted twice.
  mPhaseStart = Clock::now();
  mProgress = phase ? Optional<Progress>(Progress{*phase, {}}) : Optional<Progress>();
}

void Stats::setFraction(Optional<float> fraction) {
  std::lock_guard guard(mLock);
  if (mProgress) mProgress->fraction = fraction;
}

Optional<Progress> Stats::getProgress() const {
  if (auto faked = Testing::getFakedProgress()) return faked;
  std::lock_guard guard(mLock);
  return mProgress;
}

int64_t Stats::getValue(int id) const {
  if (auto faked = Testing::getFakedStatistic(id)) return *faked;
  // The unsigned cast turns negative ids into large numbers, so one comparison rejects both ends.
  if (unsigned(id) >= StatId::Count) return 0;
  if (id != StatId::RenderTimeMs && id != StatId::SamplesPerSecond) return mValues[id];

  std::lock_guard guard(mLock);
  int64_t renderTime = mValues[StatId::RenderTimeMs];
  if (mProgress && isRenderingPhase(mProgress->phase)) renderTime += getPhaseTime();
  if (id == StatId::RenderTimeMs) return renderTime;
  // 3000 samples in 1500 ms give 2000 per second; zero time gives 0 instead of a division by zero.
  return renderTime > 0 ? mValues[StatId::CameraSamples] * 1000 / renderTime : 0;
}

int64_t Stats::getTiming(int id) const {
  if (unsigned(id) >= mTimings.size()) return 0;
  std::lock_guard guard(mLock);
  bool isRunning = mProgress && getTimingOf(mProgress->phase) == id;
  return mTimings[id] + (isRunning ? getPhaseTime() : 0);
}

}
