#pragma once

#include "cinema/Forward.h"
#include "cinema/Types.h"
#include "kestal/Color.h"

// A colour or opacity as the host's viewport shows it.
struct NubrixChannelProperties {
  Kestal::Rgb color;
};

// Mixes channels into the picture that the host's viewport shows of a material. Not built yet: it draws nothing.
class ChannelBaker {
 public:
  Int32 AddShader(NubrixChannelProperties const& /* color */, NubrixChannelProperties const& /* alpha */,
                  double /* weight */) {
    constexpr Int32 FAILED = 1;
    return FAILED;
  }
};

namespace Kestal::Nubrix {
Int32 addDiffuseChannelToBaker(BaseDocument*, ChannelBaker&, BaseMaterial*, bool withAlpha, double weight);
}
