/*
 * Cuts a ray's way through media into stretches and gives the combined medium values for each. The
 * constructor settles how: one stretch if no medium is uneven, else steps, or random jumps while
 * the step is shorter than the mean gap. Callers loop on next() and read values, start and length
 * after each true; getTransmittance() runs that loop itself and so uses up the walk.
 */
#include "nubrixcore/src/MediumWalk.h"

#include "tintora/MapMath.h"

namespace Kestal::Nubrix {

MediumWalk::MediumWalk(MediumVisitor const& visitor, MediumStack& media, Ray const& ray, float from, float length)
    : mVisitor(visitor), mMedia(media), mRay(ray), mFrom(from), mLength(length), mStep(Ray::infinity) {
  for (MediumStack::Entry const& entry : media.getEntries())
    if (entry.uneven) mStep = std::min(mStep, getStepSize(entry));
  mIsEven = mStep == Ray::infinity;
  // Even media are read just this once. Otherwise mGap stays 0 unless chances are taken, and
  // next() then never jumps.
  if (mIsEven)
    readValues();
  else if (visitor.takesChances)
    mGap = getMeanGap();
}

float MediumWalk::getStepSize(MediumStack::Entry const& entry) const {
  if (entry.uneven->getStepSize() > 0) return entry.uneven->getStepSize();

  // A fiftieth of the object's longest side.
  constexpr float STEPS_ACROSS = 50;
  bool const isObject = entry.instance >= 0;
  BoundingBox<Pos> const box =
      isObject ? mVisitor.scene.instances[entry.instance].geometry->bounds : mVisitor.scene.geometry.getBounds();
  if (!box.isFinite()) return 1;
  Dir const size = vectorCast<Dir>(box.max - box.min);
  AffineTm const toWorld = isObject ? mVisitor.scene.instances[entry.instance].objectToWorld : AffineTm();
  float longest = 0;
  // Each side is transformed by itself, as scaling may differ by axis: a 2 by 1 by 1 box stretched
  // fivefold along x measures 10, which gives steps of 0.2.
  for (Dir const& side : {Dir(size.x, 0, 0), Dir(0, size.y, 0), Dir(0, 0, size.z)}) {
    Dir const inWorld = toWorld.transformDir(side);
    longest = std::max(longest, std::sqrt(dot(inWorld, inWorld)));
  }
  // A step of 0 could keep next() at the start for good.
  return longest > 0 ? longest / STEPS_ACROSS : 1;
}

// As far as light gets in the densest medium that there may be. What glows does so everywhere.
float MediumWalk::getMeanGap() const {
  float densest = 0;
  for (MediumStack::Entry const& entry : mMedia.getEntries()) {
    if (entry.uneven ? entry.uneven->canGlow() : !(entry.values.emission == Rgb())) return 0;
    // Overlapping media add up: largest extinctions of 0.5 and 1.5 give a mean gap of 0.5.
    densest += entry.uneven ? entry.uneven->getLargestExtinction() : MapMath::largest(entry.values.extinction);
  }
  return densest > 0 ? 1 / densest : 0;
}

bool MediumWalk::next() {
  if (!(mEnd < mLength)) return false;
  mStart = mEnd;
  if (mIsEven) {
    mEnd = mLength;
    return true;
  }

  // Far ways take longer steps, the more so the farther they are: about a thousand lead to the end of any.
  constexpr float MOST = 500, GROWTH = 0.025f;
  // With a length of 1000 and mStep 0.1, steps grow from a start of 4 on and stay at 2 from 80 on.
  float step = std::max(mStep, std::min(mStart * GROWTH, mLength / MOST));
  if (step < mGap) return jump();
  if (mStart == 0) step *= 1 - mVisitor.sampler.next();
  mEnd = std::min(mStart + step, mLength);
  lookAt((mStart + mEnd) / 2);
  return true;
}

bool MediumWalk::jump() {
  constexpr float THIN = 1e-3f, ALL = 0.9999f;
  mStart = mEnd - mGap * std::log(1 - mVisitor.sampler.next());
  mEnd = std::min(mStart + THIN * mGap, mLength);
  // A place beyond the end finishes the walk: mEnd is mLength by now, so later calls return false
  // as well.
  if (!(mStart < mEnd)) return false;
  lookAt(mStart);

  // The thin layer there takes the share of light that this medium takes of what the densest one would.
  auto const gather = [&](float& extinction, float& scattering) {
    if (!(extinction > 0)) return;
    // The factor makes the layer pass exactly 1 - taken, however short the end of the way cuts it:
    // extinction 0.5 with a gap of 1 lets half through. ALL keeps the logarithm finite. Scattering
    // gets the same factor, so its ratio to extinction stays.
    float const taken = std::min(extinction * mGap, ALL), factor = -std::log(1 - taken) / (extinction * getLength());
    extinction *= factor;
    scattering *= factor;
  };
  gather(mValues.extinction.r, mValues.scattering.r);
  gather(mValues.extinction.g, mValues.scattering.g);
  gather(mValues.extinction.b, mValues.scattering.b);
  return true;
}

void MediumWalk::lookAt(float distance) {
  mRay.maxDistance = mFrom + distance;
  for (MediumStack::Entry& entry : mMedia.getEntries()) {
    if (!entry.uneven) continue;
    ShadeContext const context(mVisitor.scene, mVisitor.camera, mRay, HitType::PointInVolume, mVisitor.type,
                               mVisitor.depth, mVisitor.sampler, entry.instance);
    MapCache cache;
    Hit const none;
    MaterialPoint point{none, -mRay.direction, -mRay.direction, mVisitor.type, &context, &cache};
    // This overwrites the values in the caller's stack; even entries keep theirs.
    entry.values = entry.uneven->evaluate(point);
  }
  readValues();
}

void MediumWalk::readValues() {
  mValues = mMedia.getValues(mVisitor.scene.settings.legacyMedia);
  if (!mVisitor.onlyAbsorbs) return;
  mValues.extinction = mValues.extinction - mValues.scattering;
  mValues.scattering = {};
}

Rgb MediumWalk::getTransmittance() {
  Rgb passed(1, 1, 1);
  while (next()) {
    passed = passed * Volumes::getTransmittance(mValues.extinction, getLength());
    if (mIsEven) break;

    // Weak light ends by chance; what is left carries it.
    constexpr float WEAK = 0.05f;
    float const share = MapMath::largest(passed) / WEAK;
    if (share >= 1) continue;
    // At 0.01 the share is 0.2: four of five walks end, the fifth goes on with 0.05. Black always
    // ends here, before the division by share.
    if (mVisitor.sampler.next() >= share) return {};
    passed = passed * (1 / share);
  }
  return passed;
}

bool MediumWalk::isAllSwallowed(Rgb const& passed) {
  constexpr float VISIBLE = 1e-6f;
  return !(MapMath::largest(passed) > VISIBLE);
}

}
