#pragma once

#include "nubrixcore/src/MaterialSlots.h"

namespace Kestal::Nubrix {

// What a stretch of medium does to light, per length unit.
struct MediumValues {
  Rgb extinction, scattering, emission;
  float meanCosine = 0;
  bool singleScattering = false;  // after one event only direct light counts
  bool isEmpty() const { return extinction == Rgb() && emission == Rgb(); }
};

// The medium that fills objects of a material. Its maps are read where a ray enters, or all along the way.
class CompiledMedium : public Polymorphic {
 public:
  static AutoPtr<CompiledMedium> create(IMediumParams const*);  // null: nothing, or a medium that has no effect
  bool isEven() const { return mIsEven; }                       // a ray meets the same values until it leaves
  bool needsSurface() const { return mIsEven && usesMaps(); }
  bool canScatter() const { return mDistance > 0 && !mAlbedo.isZero(); }
  bool canGlow() const { return mEmissionDistance > 0 && !mEmission.isZero(); }
  float getLargestExtinction() const { return mDistance > 0 ? getExtinction(0) : 0; }
  float getStepSize() const { return mStepSize; }  // 0: as fits the object
  MediumValues evaluate(MaterialPoint const&) const;
  explicit CompiledMedium(SimpleMediumParams const&);

 private:
  float getExtinction(float color) const { return -std::log(std::clamp(color, 1e-4f, 1.f)) / mDistance; }
  bool usesMaps() const { return mColor.usesMap() || mEmission.usesMap() || mAlbedo.usesMap(); }
  CompiledSlot mColor, mEmission, mAlbedo;
  float mDistance, mEmissionDistance, mMeanCosine, mStepSize;
  bool mSingleScattering, mIsEven;
};

// The media that a path is inside of. Objects may overlap: their media add up, or replace each other in legacy scenes.
class MediumStack {
 public:
  static constexpr int CAPACITY = 8;
  struct Entry {
    int instance = 0;
    CompiledMedium const* uneven = nullptr;  // null: the values hold until the ray leaves
    MediumValues values;
  };
  void enter(int instance, CompiledMedium const&, MaterialPoint const&);
  void leave(int instance);
  bool contains(int instance) const;
  bool isEmpty() const { return mCount == 0; }
  bool canScatter(bool onlyLast) const;
  MediumValues getValues(bool onlyLast) const;
  ArrayView<Entry> getEntries() { return {mEntries, size_t(mCount)}; }

 private:
  Entry mEntries[CAPACITY];
  int mCount = 0;
};

namespace Volumes {
Rgb getTransmittance(Rgb const& extinction, float distance);
// Light that a stretch gives off towards its start.
Rgb getEmission(MediumValues const&, float distance);
float getPhase(float cosine, float meanCosine);  // per solid angle; cosine between the directions of travel
Dir samplePhase(Dir const& travel, float meanCosine, Vector2 const& random);
}

}
