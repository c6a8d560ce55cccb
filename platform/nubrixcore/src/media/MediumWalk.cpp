#include "nubrixcore/src/media/MediumWalk.h"

#include "tintora/MapMath.h"

namespace Kestal::Nubrix {

MediumWalk::MediumWalk(MediumVisitor const& visitor, MediumStack& media, Ray const& ray, float from, float length)
    : mVisitor(visitor), mMedia(media), mRay(ray), mFrom(from), mLength(length) {
  LocalRay* local = mLocalRays;
  for (MediumStack::Entry const& entry : media.getEntries()) {
    *local = {ray.origin, ray.direction};
    if (entry.uneven) {
      if (entry.instance >= 0) {
        SceneInstance const& instance = visitor.scene.instances[entry.instance];
        AffineTm const toObject = instance.getWorldToObject(ray.time);
        *local = {toObject.transformPoint(ray.origin), toObject.transformDir(ray.direction)};
      }
      mIsEven = false;
      mHasDetails |= entry.uneven->hasDetails();
      float const step = entry.uneven->getStepSize(local->direction);
      mStep = std::min(mStep, step > 0 ? step : getStepSize(entry));
    }
    ++local;
  }
  if (mIsEven) readValues();
}

// A fiftieth of the longest side of the object, or of the scene.
float MediumWalk::getStepSize(MediumStack::Entry const& entry) const {
  constexpr float STEPS_ACROSS = 50;
  bool const isObject = entry.instance >= 0;
  BoundingBox<Pos> const box =
      isObject ? mVisitor.scene.instances[entry.instance].geometry->bounds : mVisitor.scene.geometry.getBounds();
  if (!box.isFinite()) {
    // Nothing is there that the steps could fit but the medium itself.
    float const densest = entry.uneven->getStretch(mRay.origin, mRay.direction, 0).largestExtinction;
    return densest > 0 ? 1 / densest : 1;
  }
  Dir const size = vectorCast<Dir>(box.max - box.min);
  AffineTm const toWorld = isObject ? mVisitor.scene.instances[entry.instance].objectToWorld : AffineTm();
  float longest = 0;
  for (Dir const& side : {Dir(size.x, 0, 0), Dir(0, size.y, 0), Dir(0, 0, size.z)}) {
    Dir const inWorld = toWorld.transformDir(side);
    longest = std::max(longest, std::sqrt(dot(inWorld, inWorld)));
  }
  return longest > 0 ? longest / STEPS_ACROSS : 1;
}

void MediumWalk::findPiece() {
  mPieceEnd = mLength;
  mDensest = 0;
  mGlows = false;
  LocalRay const* local = mLocalRays;
  for (MediumStack::Entry const& entry : mMedia.getEntries()) {
    if (entry.uneven) {
      auto const stretch = entry.uneven->getStretch(local->origin, local->direction, mFrom + mEnd);
      mPieceEnd = std::min(mPieceEnd, stretch.end - mFrom);
      mDensest += mVisitor.onlyAbsorbs ? stretch.largestAbsorption : stretch.largestExtinction;
      mGlows |= stretch.glows;
    } else {
      mDensest += MapMath::largest(entry.values.extinction);
      mGlows |= !(entry.values.emission == Rgb());
    }
    ++local;
  }
  constexpr float LEAST = 1e-4f;
  mPieceEnd = std::max(mPieceEnd, mEnd + std::max(LEAST * mStep, getLeastStep()));
}

// Rounding must not keep the walk where it is: far away, small steps change no number.
float MediumWalk::getLeastStep() const {
  constexpr float ROUNDING = 0x1p-22f;
  return (mFrom + mEnd) * ROUNDING;
}

bool MediumWalk::next() {
  if (mIsEven) {
    if (!(mEnd < mLength)) return false;
    mThickness = mEnd = mLength;
    return true;
  }
  while (mEnd < mLength) {
    constexpr int OFTEN = 1000;
    if (++mStepCount % OFTEN == 0 && mVisitor.isStopped) break;
    if (mEnd >= mPieceEnd) findPiece();

    // Far ways take longer steps, the more so the farther they are: about a thousand lead to the end of any.
    constexpr float MOST = 500, GROWTH = 0.025f;
    float step = std::max(mStep, std::min(mEnd * GROWTH, mLength / MOST));
    float const rate = std::max(mDensest, mGlows ? 1 / step : 0);
    if (mVisitor.takesChances && (mHasDetails || rate * step < 1)) {
      // Textures may leave next to nothing of what could be very dense. Whether light ends within this part of a step
      // or sooner, nobody sees.
      constexpr float MOST_PLACES = 100;
      if (jump(std::min(rate, MOST_PLACES / step))) return true;
      continue;
    }

    mStart = mEnd;
    if (rate == 0) {
      mEnd = mPieceEnd;
      continue;
    }
    // Dense places have to be looked at closely.
    constexpr float FINE = 0.25f;
    if (mHasDetails) step = std::clamp(FINE / rate, step * FINE, step);
    mEnd = std::min(mStart + step, mLength);
    mThickness = mEnd - mStart;
    if (mPlace < 0) mPlace = mVisitor.sampler.next();
    lookAt(mStart + mPlace * mThickness);
    return true;
  }
  return false;
}

// To the next place that chance picks, as often as the densest medium of the piece takes light, or less often where
// light ends at once; false: it lies farther than the piece.
bool MediumWalk::jump(float rate) {
  constexpr float THIN = 1e-3f, ALL = 0.9999f;
  if (mRandom == 0) {
    float const first = mVisitor.sampler.next();
    mDepth = -std::log(1 - first);
    mRandom = (std::bit_cast<uint32_t>(first) ^ mVisitor.sampler.getStreamSeed()) | 1;
  }
  if (!(mDepth > 0)) mDepth = -std::log(1 - float(getRandom() >> 8) * 0x1p-24f);
  float const depthOfPiece = (mPieceEnd - mEnd) * rate;
  if (mDepth >= depthOfPiece) {
    mDepth -= depthOfPiece;
    mEnd = mPieceEnd;
    return false;
  }
  mStart = mEnd += std::max(mDepth / rate, getLeastStep());
  mDepth = 0;
  lookAt(mStart, getRandom());

  // The thin layer there takes the share of light that this medium takes of what the densest one would, and gives off
  // all the light of the way; what is denser hides most of its own.
  mThickness = THIN / rate;
  auto const gather = [&](float& extinction, float& scattering, float& emission) {
    emission /= THIN;
    if (!(extinction > 0)) return;
    if (extinction > rate) emission *= rate / extinction;
    float const taken = std::min(extinction / rate, ALL), depth = -std::log(1 - taken);
    float const factor = depth / (extinction * mThickness);
    extinction *= factor;
    scattering *= factor;
    emission *= depth / taken;
  };
  gather(mValues.extinction.r, mValues.scattering.r, mValues.emission.r);
  gather(mValues.extinction.g, mValues.scattering.g, mValues.emission.g);
  gather(mValues.extinction.b, mValues.scattering.b, mValues.emission.b);
  return true;
}

// Begins with one of the path's numbers, which are evenly spread. Many places must not use those up.
uint32_t MediumWalk::getRandom() {
  mRandom ^= mRandom << 13;
  mRandom ^= mRandom >> 17;
  mRandom ^= mRandom << 5;
  return mRandom;
}

void MediumWalk::lookAt(float distance, Optional<uint32_t> chance) {
  mRay.maxDistance = mFrom + distance;
  LocalRay const* local = mLocalRays;
  for (MediumStack::Entry& entry : mMedia.getEntries()) {
    LocalRay const& ray = *local++;
    if (!entry.uneven) continue;
    if (!entry.uneven->usesMaps()) {
      entry.values =
          entry.uneven->evaluate(ray.origin + vectorCast<Pos>(ray.direction) * mRay.maxDistance, mRay.time, chance);
      continue;
    }
    ShadeContext const context(mVisitor.scene, mVisitor.camera, mRay, HitType::PointInVolume, mVisitor.type,
                               mVisitor.depth, mVisitor.sampler, entry.instance);
    MapCache cache;
    Hit const none;
    MaterialPoint point{none, -mRay.direction, -mRay.direction, mVisitor.type, &context, &cache};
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
