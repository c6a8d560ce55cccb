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

// The medium that fills objects of a material. Maps are read where a ray enters.
class CompiledMedium : public Polymorphic {
 public:
  static AutoPtr<CompiledMedium> create(IMediumParams const*);  // null: nothing, or a medium that has no effect
  bool usesMaps() const { return mColor.usesMap() || mEmission.usesMap() || mAlbedo.usesMap(); }
  MediumValues evaluate(MaterialPoint const&) const;
  explicit CompiledMedium(SimpleMediumParams const&);

 private:
  CompiledSlot mColor, mEmission, mAlbedo;
  float mDistance, mEmissionDistance, mMeanCosine;
  bool mSingleScattering;
};

// The media that a path is inside of. Objects may overlap: their media add up, or replace each other in legacy scenes.
class MediumStack {
 public:
  static constexpr int CAPACITY = 8;
  void enter(int instance, MediumValues const&);
  void leave(int instance);
  bool contains(int instance) const;
  bool isEmpty() const { return mCount == 0; }
  MediumValues getValues(bool onlyLast) const;

 private:
  struct Entry {
    int instance = 0;
    MediumValues values;
  };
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
