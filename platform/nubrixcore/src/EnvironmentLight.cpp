#include "nubrixcore/src/EnvironmentLight.h"

#include "nubrixcore/src/Microfacet.h"
#include "nubrixcore/src/ShadeContext.h"
#include "tintora/MapMath.h"

namespace Kestal::Nubrix {
namespace {

using Microfacet::PI;

// The table covers longitude and latitude, the top first.
Dir getDirection(float u, float v) {
  float down = PI * v, across = std::sin(down), angle = 2 * PI * u;
  return {across * std::cos(angle), std::cos(down), across * std::sin(angle)};
}
Vector2 getPlace(Dir const& d) {
  float u = std::atan2(d.z, d.x) / (2 * PI);
  return {u < 0 ? u + 1 : u, std::acos(std::clamp(d.y, -1.f, 1.f)) / PI};
}
// Solid angle of the unit square around a place, relative to the square's size.
float getStretch(float v) { return 2 * PI * PI * std::max(std::sin(PI * v), 1e-4f); }

// Cells of a running sum that are looked at together, without a branch for each; a guide has one place for as many.
// Behind each sum there is room for as many again.
constexpr int GROUP = 4;

// Lets a running sum end at 1, and notes where the search begins for each part of the numbers.
void closeSums(float* sums, int count, uint16_t* guide) {
  float const scale = 1 / sums[count - 1];
  for (int i = 0; i < count; ++i) sums[i] *= scale;
  std::fill_n(sums + count - 1, 1 + GROUP, 1.f);
  for (int i = 0, cell = 0; i < count; i += GROUP) {
    while (sums[cell] <= float(i) / float(count)) ++cell;
    guide[i / GROUP] = uint16_t(cell);
  }
}

// Where a number below 1 falls in a running sum; what is left of it places the sample inside the cell.
struct Cell {
  int index;
  float width, part;
};
inline Cell findCell(float const* sums, int count, uint16_t const* guide, float number) {
  int cell = guide[int(number * float(count / GROUP))];
  for (int passed = GROUP; passed == GROUP; cell += passed) {
    passed = 0;
    for (int i = 0; i < GROUP; ++i) passed += sums[cell + i] <= number;
  }
  float const start = cell ? sums[cell - 1] : 0, width = sums[cell] - start;
  return {cell, width, (number - start) / width};
}

}

static int getTableWidth(FrozenScene const& scene) {
  return scene.settings.enviroLightType == EnviroLightType::Fast ? 256 : 512;
}

EnvironmentLight::EnvironmentLight(FrozenScene const& scene, ColorOrMap const& color)
    : mScene(scene), mSource(color), mCamera(scene.camera), mColor(color) {
  if (!mColor.map) {
    mMean = MapMath::luminance(color.color);
    return;
  }
  mWidth = getTableWidth(scene);
  mHeight = mWidth / 2;
  mColumns.resize(size_t(mWidth + GROUP) * mHeight);
  mRows.resize(mHeight + GROUP);
  mColumnGuides.resize(size_t(mWidth / GROUP) * mHeight);
  mRowGuide.resize(mHeight / GROUP);
  mRowSums.resize(mHeight);
}

bool EnvironmentLight::shows(ColorOrMap const& color) const {
  return mSource == color && (!mHeight || (mWidth == getTableWidth(mScene) && mCamera == mScene.camera));
}

void EnvironmentLight::fillRow(int row) {
  CameraSample camera;
  Sampler sampler(0, 1, {row, 0}, 0);
  float* const columns = &mColumns[size_t(row) * (mWidth + GROUP)];
  float sum = 0;
  for (int column = 0; column < mWidth; ++column) {
    // Four looks per cell: a small sun between the cells must not get lost.
    float light = 0;
    for (int i = 0; i < 4; ++i) {
      Ray ray;
      ray.direction = getDirection((float(column) + 0.25f + 0.5f * float(i & 1)) / float(mWidth),
                                   (float(row) + 0.25f + 0.5f * float(i >> 1)) / float(mHeight));
      light += std::max(MapMath::luminance(getRadiance(camera, ray, RayType::normal, 1, sampler)), 0.f);
    }
    sum += light / 4 * getStretch((float(row) + 0.5f) / float(mHeight));
    columns[column] = sum;
  }
  mRowSums[row] = sum;
}

void EnvironmentLight::finishTable() {
  if (!mHeight) return;
  // A little of every direction stays possible, so that no light is ever missed.
  double total = 0;
  for (float sum : mRowSums) total += sum;
  mMean = float(total / (double(mWidth) * mHeight * 4 * PI));
  float running = 0;
  for (int row = 0; row < mHeight; ++row) {
    float* columns = &mColumns[size_t(row) * (mWidth + GROUP)];
    float least = (mMean > 0 ? mMean * 0.02f : 1) * getStretch((float(row) + 0.5f) / float(mHeight));
    for (int column = 0; column < mWidth; ++column) columns[column] += least * float(column + 1);
    running += columns[mWidth - 1];
    mRows[row] = running;
    closeSums(columns, mWidth, &mColumnGuides[size_t(row) * (mWidth / GROUP)]);
  }
  closeSums(mRows.data(), mHeight, mRowGuide.data());
}

Rgb EnvironmentLight::getRadiance(CameraSample const& camera, Ray const& ray, RayType type, int depth,
                                  Sampler& sampler) const {
  if (!mColor.map) return mColor.constantColor.getRgb();
  ShadeContext context(mScene, camera, ray, HitType::Environment, type, depth, sampler);
  RgbAlpha color = MapMath::finite(mColor.evalColor(context, nullptr));
  return {std::max(color.r, 0.f), std::max(color.g, 0.f), std::max(color.b, 0.f)};
}

Dir EnvironmentLight::sample(Vector2 const& random, float& density) const {
  if (!mHeight) {
    density = 1 / (4 * PI);
    float y = 1 - 2 * random.y, across = std::sqrt(std::max(1 - y * y, 0.f)), angle = 2 * PI * random.x;
    return {across * std::cos(angle), y, across * std::sin(angle)};
  }
  Cell const row = findCell(mRows.data(), mHeight, mRowGuide.data(), random.y);
  Cell const column = findCell(&mColumns[size_t(row.index) * (mWidth + GROUP)], mWidth,
                               &mColumnGuides[size_t(row.index) * (mWidth / GROUP)], random.x);
  float const u = (float(column.index) + column.part) / float(mWidth),
              v = (float(row.index) + row.part) / float(mHeight);
  density = column.width * row.width * float(mWidth) * float(mHeight) / getStretch(v);
  return getDirection(u, v);
}

float EnvironmentLight::getDensity(Dir const& direction) const {
  if (!mHeight) return 1 / (4 * PI);
  Vector2 place = getPlace(direction);
  int column = std::min(int(place.x * float(mWidth)), mWidth - 1),
      row = std::min(int(place.y * float(mHeight)), mHeight - 1);
  float const* columns = &mColumns[size_t(row) * (mWidth + GROUP)];
  float across = columns[column] - (column ? columns[column - 1] : 0), down = mRows[row] - (row ? mRows[row - 1] : 0);
  return across * down * float(mWidth) * float(mHeight) / getStretch(place.y);
}

}
