// Any bytes are a light profile or are refused with a reason; a profile answers 0 … 1 in every direction.
#include <cstdlib>

#include "kestal/Exception.h"
#include "nubrixcore/IesLight.h"

extern "C" int LLVMFuzzerTestOneInput(unsigned char const* data, std::size_t size) {
  using namespace Kestal;
  try {
    auto profile = Nubrix::Io::createIesLightFromMemory({data, size});
    for (int i = 0; i < 64; ++i) {
      Dir direction(float(i % 4) - 1.5f, float(i / 4 % 4) - 1.5f, float(i / 16) - 1.5f);
      float value = profile->evaluate(direction);
      if (!(value >= 0 && value <= 1)) std::abort();
    }
  } catch (Exception const& problem) {
    if (!*problem.what()) std::abort();
  }
  return 0;
}
