#pragma once

#include "foundation/Optional.h"
#include "nubrixcore/Types.h"

namespace Kestal::Nubrix {

// fraction: finished share of the current pass (6) or step
struct Progress {
  int phase = 0;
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
// what every core instance holds
class Stats : public IStats {
 public:
  void reset();                // all values and timings
  void resetExrStats();        // only what the next dump reports
  void add(FileStats const&);  // passes and time sum, noise = smaller known value
  Optional<Progress> getProgress() const override;
  int64_t getValue(int id) const override;
  int64_t getTiming(int id) const override;
};

}
