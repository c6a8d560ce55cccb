#pragma once

#include "nubrixcore/src/materials/ShadeContext.h"
#include "nubrixcore/src/paths/IntegratorState.h"
#include "nubrixcore/src/paths/Path.h"

namespace Kestal::Nubrix {

// How much light arrives at a place of a path. Shadow rays go straight on, through leaves, glass and media. They belong
// to one camera sample.
class ShadowRays {
 public:
  struct Passage {
    Rgb transmission;
    Rgb bent;  // the part of it that comes through solid glass, where the path cannot go the same way
    bool isThroughGlass = false;
  };
  ShadowRays(Integrator::State const& state, CameraSample const& camera, Sampler& sampler, int& rays)
      : mState(state), mCamera(camera), mSampler(sampler), mRays(rays) {}

  // From a vertex to a lamp, whose distance is infinite or measured from the vertex itself.
  Passage toLamp(Path const&, Vertex const&, Dir const& direction, float distance) const;
  // From any place. Ends a little before the distance, where the lamp is.
  Passage along(Path const&, Pos const& origin, Dir const& direction, float distance) const;

  // A place that the sample's rays meet, as maps see it: a hit, or the type of what is met instead.
  template<class Place> ShadeContext getContext(Ray const& ray, Place const& place, RayType type, int depth) const {
    return {mState.scene, mCamera, ray, place, type, depth, mSampler};
  }
  FrozenScene const& getScene() const { return mState.scene; }

 private:
  Integrator::State const& mState;
  CameraSample const& mCamera;
  Sampler& mSampler;
  int& mRays;  // counts them
};

}
