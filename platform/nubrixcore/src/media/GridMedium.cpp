/*
 * Compiles smoke, fire and clouds from volume files into a medium that can be asked for values at
 * a point and for upper limits along a ray. ShownFiles picks the files and turns shutter time into
 * a moment between them; GridMapping loads one grid per file and turns its numbers into colours;
 * GridMedium combines absorption, scattering and emission. What getStretch reports has to agree
 * with what evaluate does with the same grids, so changes to one usually concern the other. When
 * velocities lead the smoke, lookups go back to where it came from.
 */
#include "nubrixcore/src/media/GridMedium.h"

#include "nubrixcore/src/media/SmokeMotion.h"
#include "tintora/MapMath.h"

namespace Kestal::Nubrix {
namespace {

constexpr int COLORS = 1024;
constexpr float HEAT_STEP = 16;               // kelvin between two colours of glowing bodies
constexpr float WHITE_HEAT = 0.00036653498f;  // one by the temperature of brightness 1

// Blends two neighbours: place 2.25 gives three quarters of item 2 and one quarter of item 3. The
// index stops one before the last, so that a right neighbour exists; the list needs at least two
// items.
template<class Item> Item lookUp(std::vector<Item> const& items, float place) {
  float const last = float(items.size() - 1), at = place > 0 ? std::min(place, last) : 0;  // NaN gives the first
  int const i = std::min(int(at), int(items.size()) - 2);
  return items[size_t(i)] * (float(i + 1) - at) + items[size_t(i) + 1] * (at - float(i));
}

float clean(float v) { return v > 0 ? v : 0; }  // NaN gives 0
Rgb clean(Rgb const& c) { return {clean(c.r), clean(c.g), clean(c.b)}; }
Rgb limit(Rgb const& c) { return {std::min(c.r, 1.f), std::min(c.g, 1.f), std::min(c.b, 1.f)}; }

}

std::vector<Io::Path> listFiles(SampleInterpolationWithPaths const& files) {
  std::vector<Io::Path> paths{files.firstSamplePath.get()};
  if (files.value.get().isInterpolated() && !files.secondSamplePath.get().empty())
    paths.push_back(files.secondSamplePath.get());
  return paths;
}

GridMapping::GridMapping(DataMapping const& data, std::vector<Io::Path> const& files, Interpolation interpolation,
                         float temperature)
    : mIsOn(data.enabled),
      mIsConstant(data.grid.kind == 0),
      mInterpolation(interpolation),
      mMode(data.mode),
      mScale(data.scale),
      mTemperature(temperature),
      mFactor(clean(data.tint * data.multiplier)),
      mTexture(MaterialMapSlot(Rgb(1, 1, 1), data.map)) {
  // A black factor makes the mapping contribute nothing, so it is switched off before any file is
  // read. Such a mapping has no grids, and evaluate may not be called on it.
  mIsOn &= !(mFactor == Rgb());
  if (!mIsOn) return;
  if (mMode != Direct) listColors(data);
  if (mIsConstant) return;

  mLargestValue = 0;
  for (Io::Path const& file : files) {
    // A grid that was not found still takes its place in the list, so that the index remains that
    // of the file.
    auto const& grid = mGrids.emplace_back(LoadedGrid::load(file, data.grid.name));
    if (!grid) continue;
    mLargestValue = std::max(mLargestValue, grid->getLargestValue());
    mIsColored |= mMode == Direct && grid->hasVectors();
  }
}

void GridMapping::listColors(DataMapping const& data) {
  mIsEndHeld = !data.curve.getPoints().empty();
  for (int i = 0; i < COLORS; ++i) {
    float const value = clean(data.curve(float(i) / (COLORS - 1)));
    bool const isTinted = mMode == CurveAndGradient && !data.gradient.points.empty();
    mColors.push_back(isTinted ? clean(toRgb(data.gradient.getColorAt(value))) * value : MapMath::grey(value));
    float const largest = MapMath::largest(mColors.back());
    // A running maximum: values 0.2, 0.8, 0.5 are kept as 0.2, 0.8, 0.8. One lookup then covers
    // the whole curve up to that place.
    mLargestColors.push_back(i > 0 ? std::max(largest, mLargestColors.back()) : largest);
  }
  if (mMode != Heat) return;
  for (int i = 0; i < COLORS; ++i) {
    Rgb const color = clean(convertXyzToRgb(blackbodyColor(std::max(float(i), 1.f) * HEAT_STEP)));
    // The table holds the hue, scaled to its largest channel; how bright the body glows is worked
    // out in map.
    mHeatColors.push_back(color * (1 / MapMath::largest(color)));
  }
}

Rgb GridMapping::map(float value) const {
  if (mMode == Direct) return mFactor * clean(value);
  float const heat = clean(value) * mTemperature, glow = heat * WHITE_HEAT;
  // A glowing body's brightness grows with the fourth power of its temperature. About 2728 kelvin
  // gives a glow of 1, and half of that a sixteenth.
  float const scaled = mScale * (mMode == Heat ? glow * glow * glow * glow : value);
  Rgb color = lookUp(mColors, scaled * (COLORS - 1));
  // Past its end a mapping without curve points goes on in proportion: scaled 3 gives three times
  // the last colour. A curve with points holds its last value.
  if (scaled > 1 && !mIsEndHeld) color = color * scaled;
  if (mMode == Heat) color = color * lookUp(mHeatColors, heat / HEAT_STEP);
  return mFactor * color;
}

// Curves may go up and down: the largest value need not give the most.
float GridMapping::mapLargest(float value) const {
  float const factor = MapMath::largest(mFactor);
  if (mMode == Direct) return factor * value;
  if (mMode == Heat) return value > 0 ? factor * std::max(mLargestColors.back(), 1.f) : factor * mLargestColors.front();
  float const scaled = mScale * value;
  // Rounding up takes in both entries that map would blend: place 2.3 reads the running maximum at
  // 3, which covers entries 2 and 3.
  return factor * lookUp(mLargestColors, std::ceil(scaled * (COLORS - 1))) * (scaled > 1 && !mIsEndHeld ? scaled : 1);
}

Rgb GridMapping::getValue(LoadedGrid const* grid, Pos const& at, Optional<uint32_t> chance) const {
  if (!grid) return {};
  // What curves make of single voxels would be something else.
  if (chance && mMode == Direct && !mIsColored) return MapMath::grey(grid->pickValue(at, mInterpolation, *chance));
  if (!mIsColored) return MapMath::grey(grid->getValue(at, mInterpolation));
  Dir const color = grid->getVector(at, mInterpolation);
  return clean(Rgb(color.x, color.y, color.z));
}

Rgb GridMapping::evaluate(Place const& place, Optional<uint32_t> chance) const {
  if (mIsConstant) return map(1);
  // The whole part of the moment is the index of a file and the fraction the way to the next: 1.25
  // mixes a quarter of file 2 into file 1. A whole moment reads one file, so the last file needs
  // no successor.
  size_t const first = size_t(place.moment);
  float const amount = place.moment - float(first);
  Rgb value = getValue(mGrids[first].get(), place.inFirst, chance);
  if (amount > 0) value = MapMath::mix(value, getValue(mGrids[first + 1].get(), place.inSecond, chance), amount);
  // Files are mixed before the curve is applied. Coloured grids exist only in direct mode, so the
  // factor is all they need.
  return mIsColored ? value * mFactor : map(value.r);
}

LoadedGrid::Stretch GridMapping::getStretch(Pos const& origin, Dir const& direction, float from,
                                            Optional<BoundingBox<Pos>> const& moving) const {
  // A constant mapping starts from 1, the value that evaluate maps for it.
  LoadedGrid::Stretch stretch{Ray::infinity, mIsConstant ? 1.f : 0.f};
  // Takes the nearest end and the largest value over the files, whatever the moment, so the result
  // holds for the whole shutter. Moving smoke may be anywhere in its reach, so the whole box gets
  // the grid's largest value.
  for (auto const& grid : mGrids) {
    if (!grid) continue;
    LoadedGrid::Stretch const part =
        moving ? LoadedGrid::crossBox(*moving, grid->getLargestValue(), origin, direction, from)
               : grid->getStretch(origin, direction, from);
    stretch.end = std::min(stretch.end, part.end);
    stretch.largestValue = std::max(stretch.largestValue, part.largestValue);
  }
  stretch.largestValue = mapLargest(stretch.largestValue);

  // Smoke that is led far away leaves next to nothing almost everywhere. Nobody sees more places than these.
  constexpr float MOST_PLACES = 2000;
  // The largest value times the length is held to 2000: a stretch of length 10 gets at most 200.
  if (moving && std::isfinite(stretch.end))
    stretch.largestValue = std::min(stretch.largestValue, MOST_PLACES / (stretch.end - from));
  return stretch;
}

float GridMapping::getCellSize() const {
  // Stays infinite when there is no grid, which the constructor of GridMedium tests for.
  float smallest = Ray::infinity;
  for (auto const& grid : mGrids) {
    Dir const size = grid ? grid->getCellSize() : Dir();
    for (float side : {size.x, size.y, size.z})
      if (side > 0) smallest = std::min(smallest, side);
  }
  return smallest;
}

namespace {

// The files that a picture shows, and which of them when.
struct ShownFiles {
  using Params = VolumeGridMediumParams;

  explicit ShownFiles(Params::VolumeGridMediumParamsData const& data)
      : shutterStart(data.motionBlurInterval.get().start.get()),
        shutterLength(data.motionBlurInterval.get().end.get() - shutterStart) {
    // An interval that is not finite counts as a shutter that is closed at frame 0.
    if (!std::isfinite(shutterStart + shutterLength)) shutterStart = shutterLength = 0;
    auto const files = data.passingFiles.get();
    auto const frames = data.passingTimes.get();
    int inOrder = 0;
    while (inOrder < frames.size() && (inOrder == 0 || frames[inOrder - 1] < frames[inOrder])) ++inOrder;
    if (data.motionBlurMode.get() == Params::MotionBlurMode::Simple && shutterLength > 0 && inOrder > 1 &&
        inOrder == files.size()) {
      paths.assign(files.begin(), files.end());
      times.assign(frames.begin(), frames.end());
      return;
    }
    paths = listFiles(data.sampleInterpolation.get());
    float const amount = data.sampleInterpolation.get().value.get().amount();
    // One fixed moment between the two files, whatever the shutter time.
    if (paths.size() > 1 && amount > 0) moment = std::min(amount, 1.f);
  }
  float getFrame(float time) const { return shutterStart + shutterLength * time; }
  // For mappings of these files; the time is that of the shutter.
  float getMoment(float time) const {
    if (times.empty()) return moment;
    float const frame = getFrame(time);
    // Finds the first file later than the frame. With times 10, 12, 16 and frame 13 that is index
    // 2, so the moment is 1 + 1/4 = 1.25. Frames outside of the times take the first or last file.
    size_t const next = size_t(std::ranges::upper_bound(times, frame) - times.begin());
    if (next == 0) return 0;
    if (next == times.size()) return float(next - 1);
    return float(next - 1) + (frame - times[next - 1]) / (times[next] - times[next - 1]);
  }

  float shutterStart, shutterLength;  // in frames
  std::vector<Io::Path> paths;
  std::vector<float> times;  // empty: the moment is always the same
  float moment = 0;
};

// Smoke, fire or cloud. The absorption says how much light the smoke takes from a ray, the scattering which share of
// that turns aside instead of being swallowed; without absorption the scattering stands for both.
class GridMedium final : public CompiledMedium {
 public:
  using Params = VolumeGridMediumParams;

  explicit GridMedium(Params::VolumeGridMediumParamsData const&);

  bool canScatter() const override { return mScattering.isOn(); }
  bool usesMaps() const override { return mUsesMaps; }
  bool moves() const override { return !mMotions.empty() || !mFiles.times.empty(); }
  MediumValues evaluate(MaterialPoint const& point) const override {
    // The camera may stand inside, where nobody can ask maps.
    if (!point.context) return {};
    return evaluate(point.context->getLocalPosition(), point.context->getTime(), {}, &point);
  }
  MediumValues evaluate(Pos const& at, float time, Optional<uint32_t> chance) const override {
    return evaluate(at, time, chance, nullptr);
  }
  Stretch getStretch(Pos const& origin, Dir const& direction, float from) const override;
  // Divided by the length so that it counts in units of the direction: a step of 0.4 along a
  // direction of length 2 is 0.2.
  float getStepSize(Dir const& direction) const override { return mStep / getLength(direction); }
  bool hasDetails() const override { return true; }

 private:
  MediumValues evaluate(Pos const& at, float time, Optional<uint32_t> chance, MaterialPoint const*) const;
  // Swaps the last two axes between scene and file. Points and directions must both go through it.
  template<class V> V toFile(V const& v) const { return mFlipYz ? V(v.x, v.z, v.y) : v; }

  void readMotion(Params::VolumeGridMediumParamsData const&);

  // Must be declared before the mappings, whose constructors read its paths.
  ShownFiles mFiles;
  GridMapping mAbsorption, mScattering, mEmission;
  // Refers to one of the two members above: the absorption if it is on, otherwise the scattering.
  // It must come after them, and a copied object would still point into the first.
  GridMapping const& mDensity;
  bool mUsesMaps, mFlipYz, mSingleScattering;
  float mMeanCosine, mStep, mLeastAlbedo = 0;

  // While the shutter is open, when velocities lead the smoke of each file
  std::vector<SmokeMotion> mMotions;
  float mWayPerFrame = 0;             // in lengths of the velocity
  Optional<BoundingBox<Pos>> mReach;  // it comes nowhere else
};

GridMedium::GridMedium(Params::VolumeGridMediumParamsData const& data)
    : mFiles(data),
      mAbsorption(data.absorption.get(), mFiles.paths, data.interpolation.get()),
      mScattering(data.scattering.get(), mFiles.paths, data.interpolation.get()),
      mEmission(data.emission.get(), mFiles.paths, data.interpolation.get(), data.emissionTemperature.get()),
      mDensity(mAbsorption.isOn() ? mAbsorption : mScattering),
      mUsesMaps(mAbsorption.usesMap() || mScattering.usesMap() || mEmission.usesMap()),
      mFlipYz(data.flipYz.get()),
      mSingleScattering(!data.multipleScattering.get()),
      mMeanCosine(std::clamp(data.meanCosine.get(), -0.98f, 0.98f)) {
  constexpr float CELLS_PER_STEP = 4, LEAST_SCALE = 0.1f;
  float const cell = std::min(mDensity.getCellSize(), mEmission.getCellSize());
  // Four cells at scale 1: cells of 0.1 give a step of 0.4. Without any grid the step is 0.
  mStep = std::isfinite(cell) ? cell * CELLS_PER_STEP * std::max(data.stepScale.get(), LEAST_SCALE) : 0;
  // Only an even scattering without a map has an albedo known in advance. For (0.9, 0.8, 0.95) the
  // least is 0.8, so at most a fifth of the extinction is absorbed; otherwise it stays 0 and
  // nothing is assumed.
  if (mScattering.isOn() && mScattering.isConstant() && !mScattering.usesMap()) {
    Rgb const albedo = limit(mScattering.getConstant());
    mLeastAlbedo = std::min({albedo.r, albedo.g, albedo.b});
  }
  if (data.motionBlurMode.get() == Params::MotionBlurMode::VelocityBased) readMotion(data);
}

void GridMedium::readMotion(Params::VolumeGridMediumParamsData const& data) {
  mWayPerFrame = data.inverseSpeed.get() > 0 ? data.velocityScale.get() / data.inverseSpeed.get() : 0;
  // Written as negated comparisons so that NaN also ends here. mReach then stays unset, and
  // getStretch asks the grids themselves.
  if (data.velocityGrid.get().empty() || !(mFiles.shutterLength > 0) || !(std::abs(mWayPerFrame) > 0)) return;
  float const earliest = mFiles.getFrame(0) * mWayPerFrame, latest = mFiles.getFrame(1) * mWayPerFrame;
  BoundingBox<Pos> reach;
  for (size_t i = 0; i < mFiles.paths.size(); ++i) {
    SmokeMotion::Grids smoke;
    // Mappings that are off or constant have no grids, hence the test of the index.
    for (GridMapping const* mapping : {&mAbsorption, &mScattering, &mEmission})
      if (auto const& grids = mapping->getGrids(); i < grids.size() && grids[i]) smoke.push_back(grids[i]);
    SmokeMotion const& motion =
        mMotions.emplace_back(LoadedGrid::load(mFiles.paths[i], data.velocityGrid.get()), std::move(smoke));
    BoundingBox<Pos> const part = motion.getReach(earliest, latest);
    if (!part.isFinite()) continue;
    reach.extend(part.min);
    reach.extend(part.max);
  }
  mReach = reach;
}

MediumValues GridMedium::evaluate(Pos const& place, float time, Optional<uint32_t> chance,
                                  MaterialPoint const* point) const {
  Pos const inFile = toFile(place);
  GridMapping::Place at{mFiles.getMoment(time), inFile, inFile};
  if (!mMotions.empty()) {
    float const way = mFiles.getFrame(time) * mWayPerFrame;
    at.inFirst = mMotions.front().getOrigin(inFile, way);
    if (at.moment > 0) at.inSecond = mMotions.back().getOrigin(inFile, way);
  }
  auto const read = [&](GridMapping const& mapping) {
    Rgb const color = mapping.evaluate(at, chance);
    return point ? color * mapping.getTexture(*point) : color;
  };

  MediumValues values;
  if (mDensity.isOn()) {
    values.extinction = mDensity.evaluate(at, chance);
    // Limited to 1, because getStretch knows nothing of the textures and they may not raise the
    // extinction above what it reports.
    if (point) values.extinction = values.extinction * limit(mDensity.getTexture(*point));
    // Without absorption the extinction is the scattering itself, and nothing is swallowed.
    // Otherwise the scattering is a share of at most 1, so it cannot exceed the extinction.
    if (!mAbsorption.isOn())
      values.scattering = values.extinction;
    else if (mScattering.isOn() && !(values.extinction == Rgb()))
      values.scattering = values.extinction * limit(read(mScattering));
  }
  if (mEmission.isOn()) {
    values.emission = read(mEmission);
    // An even heat is that of the smoke, not of the air around it.
    if (mEmission.isConstant() && mDensity.isOn()) values.emission = values.emission * values.extinction;
  }
  values.meanCosine = mMeanCosine;
  values.singleScattering = mSingleScattering;
  return values;
}

CompiledMedium::Stretch GridMedium::getStretch(Pos const& origin, Dir const& direction, float from) const {
  Pos const start = toFile(origin);
  Dir const way = toFile(direction);
  Stretch stretch;
  // Besides returning the largest value, this shortens the stretch to where the mapping's own
  // limit ends. A mapping that is off does neither.
  auto const read = [&](GridMapping const& mapping) {
    if (!mapping.isOn()) return 0.f;
    LoadedGrid::Stretch const part = mapping.getStretch(start, way, from, mReach);
    stretch.end = std::min(stretch.end, part.end);
    return part.largestValue;
  };
  stretch.largestExtinction = read(mDensity);
  // With a largest extinction of 2 and a least albedo of 0.8, at most 0.4 is absorbed.
  stretch.largestAbsorption = mAbsorption.isOn() ? stretch.largestExtinction * (1 - mLeastAlbedo) : 0;
  // The emission is read first so that its end is always taken into account. An even emission is
  // multiplied by the extinction in evaluate, so it cannot glow where there is no smoke.
  stretch.glows = read(mEmission) > 0 && (stretch.largestExtinction > 0 || !mEmission.isConstant() || !mDensity.isOn());
  return stretch;
}

}

AutoPtr<CompiledMedium> compileGridMedium(VolumeGridMediumParams::VolumeGridMediumParamsData const& data) {
  // No file means no medium: the caller gets an empty pointer.
  if (data.sampleInterpolation.get().firstSamplePath.get().empty()) return {};
  try {
    return AutoPtr<CompiledMedium>(new GridMedium(data));
  } catch (OpenVdbException const&) {
    // Without passing files a second attempt would read the same files again, so the failure goes
    // to the caller.
    if (data.passingFiles.get().empty()) throw;
  }
  // One that only passes by cannot be read: the picture's own may do.
  VolumeGridMediumParams::VolumeGridMediumParamsData still = data;
  // With motion blur disabled, ShownFiles takes the picture's own files and no velocities are
  // read. If this fails too, the exception reaches the caller.
  still.motionBlurMode = VolumeGridMediumParams::MotionBlurMode::Disabled;
  return AutoPtr<CompiledMedium>(new GridMedium(still));
}

}
