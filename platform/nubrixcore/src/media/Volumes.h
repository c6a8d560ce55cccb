#pragma once

#include "nubrixcore/src/materials/MaterialSlots.h"

namespace Kestal::Nubrix {

// What a stretch of medium does to light, per length unit.
struct MediumValues {
  Rgb extinction, scattering, emission;
  float meanCosine = 0;
  bool singleScattering = false;  // after one event only direct light counts
  bool isEmpty() const { return extinction == Rgb() && emission == Rgb(); }
};

// The medium that fills objects of a material. Its values are read where a ray enters, or all along the way.
class CompiledMedium : public Polymorphic {
 public:
  // Null: nothing, or a medium that has no effect. Throws OpenVdbException when a file that it needs cannot be read.
  static AutoPtr<CompiledMedium> create(IMediumParams const*);

  virtual bool isEven() const { return false; }  // a ray meets the same values until it leaves
  virtual bool needsSurface() const { return false; }
  virtual bool canScatter() const = 0;
  virtual bool usesMaps() const = 0;
  virtual bool moves() const { return false; }  // while the shutter is open
  virtual MediumValues evaluate(MaterialPoint const&) const = 0;
  // In object space, for media without maps. With a random number the values may be right on average only.
  virtual MediumValues evaluate(Pos const&, float /*time*/, Optional<uint32_t> /*chance*/) const { return {}; }

  // Where a ray in object space goes from a distance on, in lengths of its direction: nothing takes more light there.
  struct Stretch {
    float end = std::numeric_limits<float>::infinity();
    float largestExtinction = 0, largestAbsorption = 0;
    bool glows = false;
    bool isEmpty() const { return largestExtinction == 0 && !glows; }
  };
  virtual Stretch getStretch(Pos const& origin, Dir const& direction, float from) const = 0;
  virtual float getStepSize(Dir const& direction) const = 0;  // in lengths of it; 0: as fits the object
  virtual bool hasDetails() const { return false; }           // too many for steps to show them all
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
  MediumStack() {}
  MediumStack(MediumStack const& other) { *this = other; }
  MediumStack& operator=(MediumStack const& other) {
    mCount = other.mCount;
    std::copy(other.mEntries, other.mEntries + mCount, mEntries);
    return *this;
  }
  void enter(int instance, CompiledMedium const&, MaterialPoint const&);
  void leave(int instance);
  bool contains(int instance) const;
  bool isEmpty() const { return mCount == 0; }
  bool canScatter(bool onlyLast) const;
  MediumValues getValues(bool onlyLast) const;
  ArrayView<Entry> getEntries() { return {mEntries, size_t(mCount)}; }

 private:
  union {
    Entry mEntries[CAPACITY];  // unset until entered: every path has a stack, and most stay empty
  };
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
