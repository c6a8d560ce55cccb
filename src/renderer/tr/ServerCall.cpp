/*
 * Holds what the exchange of results needs on the side: a limit for their size, a warning about
 * missing room and a random seed.
 */
#include "renderer/tr/ServerCall.h"

#include <chrono>

#include "cinema/HostInfo.h"
#include "kestal/Environment.h"
#include "nubrixcore/FrameBuffer.h"
#include "utils/Converter.h"
#include "utils/Logging.h"

namespace Kestal::Nubrix::TeamRender {

int64_t getLargestResult(IFrameBuffer const& frame, bool isDenoised) {
  constexpr int64_t HEADER = 1 << 20;
  Pixel const size = frame.getSize();
  // For 100 by 100 pixels, 2 elements and a denoiser that is 8 + 8 + 8 = 24 floats each, or 960000
  // bytes, plus the header.
  int64_t const floats = 8 + 4 * frame.getElementCount() + (isDenoised ? 8 : 0);
  return HEADER + floats * size.x * size.y * int64_t(sizeof(float));
}

void warnOfNoRoom() {
  reportWarning("What this machine rendered cannot be sent to the server: there is not enough memory or space in " +
                Converter::convertString(GeGetStartupWritePath().GetString()));
}

uint32_t createRandomSeed() {
  uint32_t seed = 0;
  // The clock only steps in when no random bytes can be had.
  if (!secureRandom(&seed, sizeof seed)) seed = uint32_t(std::chrono::steady_clock::now().time_since_epoch().count());
  return seed;
}

}
