#pragma once

#include "nubrixcore/src/media/Volumes.h"
#include "nubrixcore/src/paths/ElementPlan.h"
#include "nubrixcore/src/paths/Guide.h"
#include "nubrixcore/src/paths/Integrator.h"

namespace Kestal::Nubrix {

// What all paths of a render share.
struct Integrator::State {
  FrozenScene const& scene;
  ElementPlan elements;
  Lights lights;
  MediumStack cameraMedia;           // the camera's surroundings
  float clampDirect, clampIndirect;  // radiance, infinite when off
  Guide guide;
  bool branches;      // the first surfaces may send several rays on: a pixel's samples see the same
  int roughWays = 1;  // how many the first rough one sends on, as learnt
  float white;        // the brightest luminance that the screen can show
  std::atomic<bool> const& isStopped;

  State(FrozenScene const&, ArrayView<RenderElementData const>, Scheduler&, std::atomic<bool> const& isStopped);
};

}
