#pragma once

#include "nubrixcore/src/materials/CutOuts.h"

namespace Kestal::Nubrix {

// Where a clear thing touches another, two surfaces lie in one place, and chance would decide which of them a ray
// meets. It shall look as if the two reached a little into each other: something opaque hides the clear surface, and
// light enters a second clear thing before it leaves the first.
class Contact {
 public:
  // For a hit on something clear: turns it into the surface there that comes first. False: that is this one.
  bool meet(Geometry const&, Ray const&, Hit&, CutOutVisitor const&);
  // Whether a ray that leaves this surface meets the other one at once: inside of either thing, that lies before it.
  bool lead(Ray const& ray, Hit& hit) {
    if (!mPair) return false;
    if (dot(ray.direction, mPair->here.geometryNormal) < 0) {
      cross(ray, hit);
      return true;
    }
    leave();
    return false;
  }
  void leave() { mPair = {}; }  // the ray starts elsewhere

 private:
  void cross(Ray const&, Hit&);
  struct Pair {
    Hit here, other;
  };
  Optional<Pair> mPair;  // of clear things that touch here
};

}
