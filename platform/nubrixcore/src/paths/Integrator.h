#pragma once

#include <atomic>

#include "foundation/AutoPtr.h"
#include "kestal/Scheduler.h"
#include "nubrixcore/RenderElements.h"
#include "nubrixcore/src/basics/Hit.h"
#include "nubrixcore/src/basics/Sampler.h"

namespace Kestal::Nubrix {

struct FrozenScene;

// What one camera sample brought. The caller owns it and its element values and uses it for all samples of a tile.
struct SampleResult {
  Rgb radiance;         // linear, unexposed
  float alpha = 0;      // coverage
  bool masked = false;  // the camera sees none of the objects that the render mask names
  Rgb albedo;           // this and the next: guides for denoising
  Dir normal;
  int rays = 0;                // traced for this sample
  Float4* elements = nullptr;  // one value per element, in the order given to the constructor; all are written
};

// Path tracer: follows camera samples through a frozen scene. Made when the scene is ready and read by all workers;
// sample() allocates nothing and takes no lock.
class Integrator : public Noncopyable {
 public:
  // Builds the light tables and the element plan; returns early, unusable, when `cancelled` becomes true. Maps are
  // evaluated on the scheduler's workers, so the caller must be none of them.
  Integrator(FrozenScene const&, ArrayView<RenderElementData const> elements, Scheduler&,
             std::atomic<bool> const& cancelled);
  ~Integrator();
  void sample(CameraSample const&, Sampler&, SampleResult&) const;
  int getLightCount() const;
  // Follows some paths to see where diffuse surfaces get their light from, at most a tenth as many as the samples that
  // so many passes take. Later samples are less noisy. Nobody may sample meanwhile. Called again, it begins anew, but
  // only for more paths than before. Answers how many rays it took.
  int64_t learn(int64_t passes, Scheduler&, std::atomic<bool> const& cancelled);
  struct State;  // IntegratorState.h

 private:
  AutoPtr<State> mState;
  int mLearntPaths = 0;  // in the first round
};

}
