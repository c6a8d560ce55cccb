#pragma once

#include "nubrixcore/src/Sampler.h"
#include "nubrixcore/src/ShadeContext.h"
#include "nubrixcore/src/Volumes.h"

namespace Kestal::Nubrix {

// Who asks for the maps of a medium.
struct MediumVisitor {
  FrozenScene const& scene;
  CameraSample const& camera;
  RayType type;
  int depth;
  Sampler& sampler;
  bool takesChances;  // for light that changes its way by chance anyway: fewer places of thin media are looked at
  bool onlyAbsorbs;   // light that would turn aside goes straight on
};

// The way of a ray through the media that it is inside of, in stretches with the same values from end to end: a single
// one where no medium changes on the way, else steps, whose middle stands for the whole. The first step is shortened at
// random, so that all places are looked at and no layers show. Where a medium can only be thin, places picked by chance
// say as much as all steps: each stands for the way before it, as a layer that takes the light which that way takes on
// average. Lives on the stack, shorter than the ray and the media.
class MediumWalk {
 public:
  // The part of the ray from a distance on, of this length.
  MediumWalk(MediumVisitor const&, MediumStack&, Ray const&, float from, float length);
  bool next();  // to the next stretch; false: there is none

  // Of the stretch. The start counts from the beginning of the way.
  MediumValues const& getValues() const { return mValues; }
  float getStart() const { return mStart; }
  float getLength() const { return mEnd - mStart; }

  // Share of the light that passes all that is left of the way.
  Rgb getTransmittance();
  static bool isAllSwallowed(Rgb const& passed);  // what is left cannot be seen any more

 private:
  float getStepSize(MediumStack::Entry const&) const;
  float getMeanGap() const;
  bool jump();
  void lookAt(float distance);
  void readValues();

  MediumVisitor const& mVisitor;
  MediumStack& mMedia;
  Ray mRay;  // ends where the maps are read
  float mFrom, mLength, mStep, mStart = 0, mEnd = 0;
  float mGap = 0;  // between places picked by chance, on average; 0: there are none
  bool mIsEven;
  MediumValues mValues;
};

}
