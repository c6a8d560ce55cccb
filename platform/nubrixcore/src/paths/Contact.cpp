#include "nubrixcore/src/paths/Contact.h"

namespace Kestal::Nubrix {
namespace {

// Ends the search at something opaque. Of what is clear, only a thing on the other side of the surface matters.
class Neighbours final : public CutOutVisitor {
 public:
  Neighbours(CutOutVisitor const& ray, Hit const& hit) : CutOutVisitor(ray), mHit(hit) {}
  bool stopsAt(Hit const& found) override {
    CompiledMaterial const* const material = findMaterial(found);
    if (!material) return false;
    if (!material->isClear) return material->isOpaque || getOpacity(found, *material) > 0;
    if (dot(found.geometryNormal, mHit.geometryNormal) < -0.5f) clear = found;
    return false;
  }
  Optional<Hit> clear;

 private:
  Hit const& mHit;
};

}

bool Contact::meet(Geometry const& geometry, Ray const& ray, Hit& hit, CutOutVisitor const& visitor) {
  if (mPair) return false;  // this is the other one already
  Neighbours neighbours(visitor, hit);
  Hit other;
  bool const isHidden = geometry.findTouching(hit, other, neighbours);
  if (!isHidden) {
    if (!neighbours.clear) return false;
    other = *neighbours.clear;
  }

  // Both are where the ray ends. Those that start there keep away from both.
  constexpr float FURTHER = 1.25f;
  other.distance = hit.distance;
  other.epsilon = hit.epsilon = hit.epsilon * FURTHER;
  other.backside = dot(ray.direction, other.geometryNormal) > 0;
  bool const isOtherFirst = isHidden || hit.backside;
  if (isOtherFirst) std::swap(hit, other);
  if (!isHidden) mPair = Pair{hit, other};
  return isOtherFirst;
}

void Contact::cross(Ray const& ray, Hit& hit) {
  std::swap(mPair->here, mPair->other);
  hit = mPair->here;
  hit.distance = ray.minDistance;
  hit.backside = true;
}

}
