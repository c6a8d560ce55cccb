/*
 * Keeps size and duration of the latest transfers and derives from their summed rate how large the
 * next packet should be.
 */
#include "renderer/tr/NetworkTransferInfo.h"

#include <algorithm>

namespace Kestal::Nubrix::TeamRender {

void NetworkTransferInfo::add(uint64_t bytes, int64_t milliseconds) {
  // With three entries the oldest drops out and the count falls to 2, where the new one goes.
  if (mCount == KEPT) std::shift_left(mTransfers, mTransfers + mCount--, 1);
  mTransfers[mCount++] = {bytes, uint64_t(std::max<int64_t>(milliseconds, 0))};
}

NetworkTransferInfo::Transfer NetworkTransferInfo::getSum() const {
  Transfer sum{0, 0};
  for (int i = 0; i < mCount; ++i) {
    sum.bytes += mTransfers[i].bytes;
    sum.milliseconds += mTransfers[i].milliseconds;
  }
  return sum;
}

float NetworkTransferInfo::getRate(Transfer const& transfer) {
  // A transfer measured as 0 ms counts as 1, which avoids dividing by zero.
  return float(transfer.bytes) * 1000 / float(std::max<uint64_t>(transfer.milliseconds, 1));
}

int NetworkTransferInfo::adjustPacketSize(Optional<int> current) const {
  if (minPacketSize == maxPacketSize) return minPacketSize;
  int const known = current ? *current : minPacketSize;
  if (mCount == 0) return known;

  constexpr float SLOWEST = 1024;
  // At 8 MiB per second, 1 MiB takes 125 ms; two doublings reach 500 ms, so 4 MiB come out. The
  // time starts at 1 or more, else doubling would never end.
  int64_t size = known, time = std::max<int64_t>(int64_t(known * 1000.f / std::max(getRate(getSum()), SLOWEST)), 1);
  for (; time < growBelowMs; time *= 2) size *= 2;
  for (; time > shrinkAboveMs; time /= 2) size /= 2;
  return int(std::max<int64_t>(minPacketSize, std::min<int64_t>(size, maxPacketSize)));
}

Optional<uint64_t> NetworkTransferInfo::getLastTransferTime() const {
  return mCount ? Optional<uint64_t>(mTransfers[mCount - 1].milliseconds) : Optional<uint64_t>();
}
Optional<float> NetworkTransferInfo::getLastTransferRate() const {
  return mCount ? Optional<float>(getRate(mTransfers[mCount - 1])) : Optional<float>();
}
Optional<float> NetworkTransferInfo::getAverageTransferRate() const {
  return mCount ? Optional<float>(getRate(getSum())) : Optional<float>();
}

}
