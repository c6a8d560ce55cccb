#include "renderer/tr/ServerCall.h"

#include <chrono>

#include "kestal/Environment.h"

namespace Kestal::Nubrix::TeamRender {

uint32_t createRandomSeed() {
  uint32_t seed = 0;
  if (!secureRandom(&seed, sizeof seed)) seed = uint32_t(std::chrono::steady_clock::now().time_since_epoch().count());
  return seed;
}

}
