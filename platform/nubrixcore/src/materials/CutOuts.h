#pragma once

#include <vector>

#include "nubrixcore/src/materials/MaterialCompile.h"
#include "nubrixcore/src/materials/ShadeContext.h"

namespace Kestal::Nubrix {

// Asks the materials of leaves and other cut-outs for their opacity while a ray searches. Lives on the stack, beside
// the ray.
class CutOutVisitor : public Geometry::Visitor {
 public:
  CutOutVisitor(FrozenScene const& scene, CameraSample const& camera, Ray const& ray, RayType type, int depth,
                Sampler& sampler)
      : mScene(scene), mCamera(camera), mRay(ray), mType(type), mDepth(depth), mSampler(sampler) {}

 protected:
  CompiledMaterial const* findMaterial(Hit const&) const;  // null: such rays do not see the surface
  float getOpacity(Hit const&, CompiledMaterial const&) const;
  FrozenScene const& mScene;

 private:
  CameraSample const& mCamera;
  Ray const& mRay;
  RayType mType;
  int mDepth;
  Sampler& mSampler;
};

// What is left of a lamp's light behind them, and the surfaces of glass and media on its way.
class CutOutShadow final : public CutOutVisitor {
 public:
  using CutOutVisitor::CutOutVisitor;
  bool stopsAt(Hit const&) override;
  float getTransmission() const { return mTransmission; }
  // After the search; from the ray's start on.
  std::vector<Hit> const& getTransparent() {
    if (mTransparent.size() > 1) sortTransparent();
    return mTransparent;
  }

 private:
  void sortTransparent();
  std::vector<Hit> mTransparent;
  int mCount = 0;
  float mTransmission = 1;
};

// Paths go through holes as if nothing were there.
class CutOutHoles final : public CutOutVisitor {
 public:
  using CutOutVisitor::CutOutVisitor;
  // Render elements may have to describe the first surface, whether it has a hole or not.
  void showFirstSurface() { mShowsFirst = true; }
  bool stopsAt(Hit const&) override;
  // Of the surface that the search ended at, if it was asked.
  Optional<float> getOpacity(Hit const& hit) const {
    return hit.distance == mDistance ? Optional<float>(mOpacity) : Optional<float>();
  }

 private:
  bool mShowsFirst = false;
  float mDistance = -1, mOpacity = 1;
};

}
