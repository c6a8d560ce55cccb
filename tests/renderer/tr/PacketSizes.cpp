/*
 * Checks how the packet size follows measured transfers, and how many rows go into one chunk. Each
 * case adds its transfers to a new `NetworkTransferInfo` and asks for the next size. For example,
 * 1 MiB in 100 ms is 10 MiB/s, so 8 MiB take 0.8 s.
 */
#include <gtest/gtest.h>

#include "renderer/tr/NetworkData.h"
#include "renderer/tr/NetworkTransferInfo.h"

using namespace Kestal::Nubrix::TeamRender;

// A packet should take between half a second and two.
TEST(PacketSizes, FollowTheSpeedOfTheLastThree) {
  constexpr int MIB = 1 << 20;
  struct {
    char const* what;
    std::vector<std::pair<int, int>> sent;  // MiB, ms
    int current, expected;                  // MiB
  } const cases[] = {{"nothing is known", {}, 100, 100},
                     {"fast", {{1, 100}}, 1, 8},
                     {"slow", {{64, 20000}}, 64, 4},
                     {"within the bounds", {{64, 1}}, 64, 64},
                     {"no time at all", {{1, 0}}, 1, 64},
                     {"the first is forgotten", {{64, 100000}, {1, 100}, {1, 100}, {1, 100}}, 1, 8}};
  for (auto const& [what, sent, current, expected] : cases) {
    SCOPED_TRACE(what);
    NetworkTransferInfo info;
    for (auto const& [size, ms] : sent) info.add(size * MIB, ms);
    EXPECT_EQ(info.adjustPacketSize(current * MIB), expected * MIB);
  }
  NetworkTransferInfo fixed;
  fixed.minPacketSize = fixed.maxPacketSize = 5 * MIB;
  fixed.add(MIB, 1);
  // Equal bounds win over the measured speed.
  EXPECT_EQ(fixed.adjustPacketSize(MIB), 5 * MIB);
}

// However large a packet the user wants.
TEST(PacketSizes, BandsFitIntoAMessage) {
  constexpr int64_t SIZE = 16384, PIXEL_BYTES = 64;
  // A row takes 16384 * 64 bytes = 1 MiB here, so the rows must be limited by the message, not by
  // the wanted size.
  EXPECT_LT(ClassicProtocol::Chunks(SIZE, SIZE, 0, INT32_MAX).rowsPerChunk * SIZE * PIXEL_BYTES, LARGEST_BINARY_PART);
}
