#pragma once

#include <atomic>

#include "nubrixcore/src/basics/Sampler.h"
#include "nubrixcore/src/materials/ShadeContext.h"
#include "nubrixcore/src/media/Volumes.h"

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
  std::atomic<bool> const& isStopped;  // the walk ends, wherever it is
};

// The way of a ray through the media that it is inside of, in stretches with the same values from end to end: a single
// one where no medium changes on the way, else steps. One place stands for the whole step, the same in all of them and
// picked by chance, so that in the end all places are looked at and no layers show. Single places picked by chance say
// as much as all steps where a medium is thin or has more details than steps would show: each stands for the way before
// it, as a layer that takes the light which that way takes on average. Lives on the stack, shorter than the ray and the
// media.
class MediumWalk {
 public:
  // The part of the ray from a distance on, of this length.
  MediumWalk(MediumVisitor const&, MediumStack&, Ray const&, float from, float length);
  bool next();  // to the next stretch; false: there is none

  // Of the stretch. The start counts from the beginning of the way.
  MediumValues const& getValues() const { return mValues; }
  float getStart() const { return mStart; }
  float getLength() const { return mThickness; }

  // Share of the light that passes all that is left of the way.
  Rgb getTransmittance();
  static bool isAllSwallowed(Rgb const& passed);  // what is left cannot be seen any more

 private:
  float getStepSize(MediumStack::Entry const&) const;
  void findPiece();
  bool jump(float rate);
  float getLeastStep() const;
  void lookAt(float distance, Optional<uint32_t> chance = {});
  uint32_t getRandom();
  void readValues();

  MediumVisitor const& mVisitor;
  MediumStack& mMedia;
  Ray mRay;  // ends where the maps are read
  struct LocalRay {
    Pos origin;
    Dir direction;
  } mLocalRays[MediumStack::CAPACITY];  // in the space of each uneven medium's object
  float mFrom, mLength, mStep = Ray::infinity, mStart = 0, mEnd = 0, mThickness = 0;
  bool mIsEven = true, mHasDetails = false;
  int mStepCount = 0;
  MediumValues mValues;

  // The piece that the walk is in: no place there takes more light.
  float mPieceEnd = 0, mDensest = 0;
  bool mGlows = false;
  float mPlace = -1;  // in a step, from 0 to 1
  uint32_t mRandom = 0;
  float mDepth = 0;  // left until the next place picked by chance, as the densest medium counts
};

}
