#pragma once

#include <array>
#include <atomic>
#include <chrono>

#include "foundation/Optional.h"
#include "kestal/Locks.h"
#include "nubrixcore/Types.h"

namespace Kestal::Nubrix {

// fraction: finished share of the current pass or step
struct Progress {
  RenderPhase phase = RenderPhase::Parsing;
  Optional<float> fraction;
};
// carried by dumps
struct FileStats {
  uint64_t passes = 0;
  int64_t renderTimeMs = 0, noise = -1;
};

class IStats {
 public:
  virtual ~IStats() = default;
  virtual Optional<Progress> getProgress() const = 0;  // empty while the core is idle, also right after an exception
  virtual int64_t getValue(int id) const = 0;          // table; unknown id: 0
  virtual int64_t getTiming(int id) const = 0;         // 0..9, ms; their sum is the whole time
  uint64_t getPassCount() const { return uint64_t(getValue(2)); }
};

// numbers of IStats::getValue
namespace StatId {
enum : int {
  UniquePrimitives = 0,
  InstancedPrimitives = 1,
  Passes = 2,
  Instances = 3,
  GeometryGroups = 4,
  Rays = 5,
  RenderTimeMs = 6,  // the unit of setting 136; 0 until rendering runs
  CameraSamples = 8,
  SamplesPerSecond = 9,
  Lights = 11,
  Materials = 12,
  Maps = 13,
  Textures = 14,
  TextureBytes = 15,
  GeometryBytes = 16,
  Noise = 17,  // fraction x 100000, -1 unknown
  FrameBufferBytes = 18,
  RenderElements = 20,
  Count = 21
};
}

// what every core instance holds; all operations from any thread
class Stats : public IStats {
 public:
  Stats() { reset(); }
  void reset();                // all values and timings
  void resetExrStats();        // only what the next dump reports
  void add(FileStats const&);  // passes and time sum, noise = smaller known value
  Optional<Progress> getProgress() const override;
  int64_t getValue(int id) const override;
  int64_t getTiming(int id) const override;

  // for the renderer
  FileStats getFileStats() const;        // since resetExrStats
  void noteReported(FileStats const&);   // the next dump reports only what comes on top
  void setPhase(Optional<RenderPhase>);  // empty: idle; closes the timing of the phase before
  void setFraction(Optional<float> fraction);
  void setValue(int id, int64_t value) { mValues[id] = value; }
  void addToValue(int id, int64_t amount) { mValues[id] += amount; }
  void addTiming(int id, int64_t ms) { mTimings[id] += ms; }

 private:
  using Clock = std::chrono::steady_clock;
  int64_t getPhaseTime() const;  // ms in the current phase; under the lock

  std::array<std::atomic<int64_t>, StatId::Count> mValues;
  std::array<std::atomic<int64_t>, 10> mTimings;
  mutable SimpleLock mLock;  // guards what follows
  Optional<Progress> mProgress;
  Clock::time_point mPhaseStart;
  FileStats mFileBase;  // values at the last resetExrStats
};

}
