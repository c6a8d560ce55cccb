#pragma once

#include "kestal/Geometry.h"

namespace Kestal::Nubrix {

// A property of instances: where they stand when the shutter opens and when it closes, for the Velocity element alone.
// The picture may show them at rest.
struct ShutterMotion {
  static constexpr uint64_t KEY = 0x2b8f60c9e471ad35;
  AffineTm inWorld[2];
  AffineTm inView[2];  // where the scene's camera would have to see them, if it rests and the real one moves
};

}
