#pragma once

#include <cstdint>

#include "foundation/Optional.h"

namespace Kestal::Nubrix::TeamRender {

// The last packets that a client sent, and the size that the next ones should have: so that one takes neither too short
// nor too long. Belongs to the thread that sends them.
class NetworkTransferInfo {
 public:
  int64_t growBelowMs = 500, shrinkAboveMs = 2000;
  int32_t minPacketSize = 1 << 20, maxPacketSize = 64 << 20;  // bytes; equal ones fix the size

  void add(uint64_t bytes, int64_t milliseconds);
  int adjustPacketSize(Optional<int> current) const;  // current times or divided by a power of two, within the bounds
  Optional<uint64_t> getLastTransferTime() const;     // ms
  Optional<float> getLastTransferRate() const;        // bytes per second
  Optional<float> getAverageTransferRate() const;

 private:
  struct Transfer {
    uint64_t bytes, milliseconds;
  };
  static constexpr int KEPT = 3;
  static float getRate(Transfer const&);
  Transfer getSum() const;

  Transfer mTransfers[KEPT];  // the newest last
  int mCount = 0;
};

}
