/*
 * Turns camera parameters into rays, and world positions back into pixels. The constructor reads
 * the parameters once into views spread evenly over the shutter, from time 0 to 1, along with
 * lens, stereo and fisheye values. Each sample then blends the view for its time, maps its pixel
 * through the screen window to -1 … 1 and lets the camera type make the ray from that. Projection,
 * pixel size and depth use the same views, by default or always at the middle of the shutter.
 */
#include "nubrixcore/src/scene/Cameras.h"

namespace Kestal::Nubrix {

namespace {

template<class T> T getAnimated(AnimatedType<T> const& animated, float time) {
  int count = animated.samples.size();
  if (count == 0) return animated.value;
  if (count == 1) return animated.samples[0];
  // The samples lie evenly over times 0 to 1. Of three samples, time 0.75 gives place 1.5, half of
  // the second and half of the third. At time 1 first is held at 1 and the share becomes 1, so the
  // last sample is read without going past the end.
  float place = time * float(count - 1);
  int first = std::min(int(place), count - 2);
  float share = place - float(first);
  return animated.samples[first] * (1 - share) + animated.samples[first + 1] * share;
}

// Square to disc without tearing neighbours apart.
Vector2 toDisc(Vector2 const& square) {
  float x = square.x * 2 - 1, y = square.y * 2 - 1;
  // The middle would divide zero by zero below. Elsewhere the larger of the two coordinates is the
  // divisor, so it is not zero.
  if (x == 0 && y == 0) return {};
  bool isWide = std::abs(x) > std::abs(y);
  // The radius keeps its sign: a negative one points to the opposite side, so the angles need to
  // cover only half of the disc. The square's place (0, 0.5) gives x = -1, y = 0, thus radius -1
  // at angle 0, which is (-1, 0).
  float radius = isWide ? x : y;
  float angle = isWide ? HALF_TURN / 4 * (y / x) : HALF_TURN / 2 - HALF_TURN / 4 * (x / y);
  return {radius * std::cos(angle), radius * std::sin(angle)};
}

// How far from the middle a fisheye of focal length 1 shows what lies at an angle to its axis. Its mapping is 0 where
// equal angles are equally long, -0.5 where equal solid angles are equally large, -1 orthographic, 0.5 stereographic.
float toFisheyeDistance(float angle, float mapping) {
  constexpr float STEEPEST = 1.5665f;  // what lies at a right angle would be infinitely far away
  // Both formulas approach the angle itself as the mapping nears 0, where they would divide by it.
  if (std::abs(mapping) < 1e-6f) return angle;
  // Past a quarter turn the sine would fall again and two angles would share one distance, so it
  // is held there. Both factors are negative, so the result is positive.
  if (mapping < 0) return std::sin(std::max(angle * mapping, -HALF_TURN / 2)) / mapping;
  return std::tan(std::min(angle * mapping, STEEPEST)) / mapping;
}
float toFisheyeAngle(float distance, float mapping) {
  if (std::abs(mapping) < 1e-6f) return distance;
  if (mapping > 0) return std::atan(distance * mapping) / mapping;
  // The sine reaches no further than 1, so nothing lies at such a distance. The infinite angle
  // fails the limit in getPanoramaDirection, and the pixel stays empty.
  return distance * mapping < -1 ? Ray::infinity : std::asin(distance * mapping) / mapping;
}

}

void CameraData::createPerspective(AnimatedType<Pos> const& newPosition, AnimatedType<Pos> const& newTarget,
                                   AnimatedType<Dir> const& newUp, AnimatedType<float> const& newFieldOfView,
                                   Handedness newHandedness) {
  position = newPosition;
  target = newTarget;
  up = newUp;
  type = CameraType::Perspective;
  handedness = newHandedness;
  fieldOfView = newFieldOfView;

  AnimatedType<Dir> newX, newY;
  auto computeAxes = [&](float time, Dir& x, Dir& y) {
    Dir ahead = toUnit(vectorCast<Dir>(getAnimated(newTarget, time) - getAnimated(newPosition, time)));
    Dir side = toUnit(cross(ahead, getAnimated(newUp, time)));
    // Looking along z with y up, side is (-1, 0, 0), so x becomes (1, 0, 0) and y (0, 1, 0).
    x = -side;
    y = toUnit(cross(side, ahead));
  };
  computeAxes(0, newX.value, newY.value);
  // The axes need as many samples as the most finely animated of their three sources. If none has
  // samples, the loop does nothing and the plain values set above count.
  int count = std::max({newPosition.samples.size(), newTarget.samples.size(), newUp.samples.size()});
  newX.samples.resize(count);
  newY.samples.resize(count);
  for (int i = 0; i < count; ++i)
    computeAxes(count > 1 ? float(i) / float(count - 1) : 0, newX.samples[i], newY.samples[i]);
  axisX = newX;
  axisY = newY;
}

CameraModel::CameraModel(CameraData const& data, Pixel imageSize)
    : mImageSize(imageSize), mType(data.type.get()), mHandedness(data.handedness.get()) {
  mWindowStart = data.screenWindowStart.get();
  mWindowEnd = data.screenWindowEnd.get();
  mNearClip = std::max(0.f, data.nearClip.get());  // nothing behind the camera
  mFarClip = data.farClip.get();
  mCylinderHeight = data.projectionHeight.get();

  // One view for each sample of whatever moves most finely.
  int count =
      std::max({getMovingSampleCount(data.position.get()), getMovingSampleCount(data.target.get()),
                getMovingSampleCount(data.up.get()), getMovingSampleCount(data.fieldOfView.get()),
                getMovingSampleCount(data.orthographicWidth.get()), getMovingSampleCount(data.focusDistance.get())});
  for (int i = 0; i < count; ++i) mViews.push_back(readView(data, count > 1 ? float(i) / float(count - 1) : 0));
  // setSceneMoves can still turn this on later for a camera at rest, which then keeps its single
  // view.
  mDrawsTime = count > 1;

  // Two eyes are made only for the types that look around; the flat ones take no notice of the
  // setting.
  mStereo = data.stereo.get() && mType != CameraType::Perspective && mType != CameraType::Orthographic;
  mEyeDistance = data.eyeDistance.get();
  mEyeNeckDistance = data.eyeNeckDistance.get();
  mConvergence = data.convergence.get();
  if (mType == CameraType::Perspective && data.depthOfField.get()) readLens(data);

  if (mType == CameraType::Fisheye) {
    // The circle of view touches the shorter side, the longer side or the corners; or the lens says it.
    float width = float(imageSize.x), height = float(imageSize.y);
    mFisheyeFov = getAnimated(data.fisheyeFov.get(), 0);
    mFisheyeMapping = data.fisheyeMapping.get();
    // Distance from the middle at which the field of view ends. The formats below scale it so that
    // it falls on the wanted edge. For a circular picture of 1920 by 1080 the scale is 1.78 times
    // the edge; the upper border lies at 0.5625 of half the width, and 0.5625 * 1.78 is 1.
    float edge = toFisheyeDistance(mFisheyeFov / 2, mFisheyeMapping);
    mFisheyeCrop = data.fisheyeCrop.get();
    switch (data.fisheyeFormat.get()) {
      case FisheyeLensFormat::Circular:
        mFisheyeScale = edge * width / std::min(width, height);
        break;
      case FisheyeLensFormat::Cropped:
        mFisheyeScale = edge * width / std::max(width, height);
        break;
      case FisheyeLensFormat::FullFrame:
        mFisheyeScale = edge * width / std::hypot(width, height);
        break;
      case FisheyeLensFormat::Custom:
        // Half of the sensor measured in focal lengths: a width of 36 and a focal length of 18
        // give 1. The lower bound keeps a focal length of 0 from dividing.
        mFisheyeScale = getAnimated(data.fisheyeSensorWidth.get(), 0) / 2 /
                        std::max(getAnimated(data.fisheyeFocalLength.get(), 0), 1e-3f);
    }
  }

  View view = getView(0.5f);
  for (int row = 0; row < 3; ++row) {
    auto component = [row](auto const& v) { return row == 0 ? v.x : row == 1 ? v.y : v.z; };
    // Right, up, forward and position become the columns, so the matrix takes camera coordinates
    // to the world and its inverse gives the depth as z.
    float values[4] = {component(view.right), component(view.up), component(view.forward), component(view.position)};
    std::copy(values, values + 4, mCameraToWorld.m[row]);
  }
  mWorldToCamera = mCameraToWorld.inverse();
}

CameraModel::View CameraModel::readView(CameraData const& data, float time) const {
  View view;
  view.position = getAnimated(data.position.get(), time);
  view.forward = toUnit(vectorCast<Dir>(getAnimated(data.target.get(), time) - view.position));
  // A target at the camera's own position gives no direction; then it looks along z.
  if (view.forward == Dir()) view.forward = {0, 0, 1};
  Dir up = getAnimated(data.up.get(), time);
  Dir side = toUnit(cross(up, view.forward));
  // An up vector that is zero or parallel to the view gives no side. The y axis replaces it, or z
  // where the view is itself almost vertical.
  if (side == Dir()) side = toUnit(cross(std::abs(view.forward.y) < 0.9f ? Dir(0, 1, 0) : Dir(0, 0, 1), view.forward));
  view.up = cross(view.forward, side);
  // For a view along z with y up, side is (1, 0, 0): right for a left-handed camera, left for a
  // right-handed one.
  view.right = mHandedness == Handedness::Left ? side : -side;
  // The bounds keep the tangent below positive and finite, since it is divided by later. A quarter
  // turn gives a half width of 1.
  view.fieldOfView = std::clamp(getAnimated(data.fieldOfView.get(), time), 1e-4f, HALF_TURN - 1e-3f);
  view.halfWidth = std::tan(view.fieldOfView / 2);
  view.width = getAnimated(data.orthographicWidth.get(), time);
  view.focusDistance = std::max(getAnimated(data.focusDistance.get(), time), 1e-4f);
  return view;
}

CameraModel::View CameraModel::getView(float time) const {
  if (mViews.size() < 2) return mViews.empty() ? View() : mViews[0];
  float place = std::clamp(time, 0.f, 1.f) * float(mViews.size() - 1);
  // The last view needs a neighbour before it: at time 1 first is the last but one and the share
  // is 1.
  int first = std::min(int(place), mViews.size() - 2);
  float share = place - float(first);
  View const &a = mViews[first], &b = mViews[first + 1];
  auto mix = [share](auto const& x, auto const& y) { return x * (1 - share) + y * share; };
  View view;
  view.position = mix(a.position, b.position);
  view.forward = toUnit(mix(a.forward, b.forward));
  view.right = toUnit(mix(a.right, b.right));
  // Blended axes need no longer be at right angles, so the part of right that lies along forward
  // is taken out.
  view.right = toUnit(view.right - view.forward * dot(view.right, view.forward));
  view.up = toUnit(mix(a.up, b.up));
  view.fieldOfView = mix(a.fieldOfView, b.fieldOfView);
  // Taken from the blended angle, as readView does it, not blended from the two tangents.
  view.halfWidth = std::tan(view.fieldOfView / 2);
  view.width = mix(a.width, b.width);
  view.focusDistance = mix(a.focusDistance, b.focusDistance);
  return view;
}

void CameraModel::readLens(CameraData const& data) {
  mSensorWidth = data.sensorWidth.get();
  mFNumber = data.fNumber.get();
  mCenterBias = std::clamp(data.bokehCenterBias.get(), -1.f, 1.f);
  mVignetting = std::clamp(data.bokehVignetting.get(), 0.f, 1.f);
  mAnisotropy = std::clamp(data.bokehAnisotropy.get(), -1.f, 1.f);
  ApertureShape shape = data.apertureShape.get();
  if (shape == ApertureShape::Polygonal) {
    // Fewer than three corners make no polygon; 0 stands for the round aperture.
    mBlades = data.bladeCount.get() > 2 ? data.bladeCount.get() : 0;
    mBladeRotation = data.bladeRotation.get();
  }
  if (shape != ApertureShape::Bitmap) return;
  auto image = data.bokehImage.get();
  // Negative brightness counts as 0 so that the running sums never fall, as the binary search in
  // drawLensPoint requires. An image without any brightness leaves no sums, and the aperture is
  // then round.
  mBokehSize = image.getSize();
  float sum = 0;
  for (int i = 0; i < mBokehSize.x * mBokehSize.y; ++i)
    mBokehSums.push_back(sum += std::max(image.data()[i].getMean(), 0.f));
  if (!(sum > 0)) mBokehSums.clear();
}

Vector2 CameraModel::drawLensPoint(Vector2 screen, Vector2 random) const {
  Vector2 point;
  if (!mBokehSums.empty()) {
    // A pixel of the aperture image by its brightness, then a place inside it.
    float wanted = random.x * mBokehSums.back();
    // Brightness 1, 0, 3 gives the sums 1, 1, 4. A random 0.5 wants 2 and finds index 2, a third
    // of the way into it; the dark pixel is passed over. The last sum is left out of the search,
    // so the index stays in range even if rounding makes wanted equal to the total.
    int index = int(std::upper_bound(mBokehSums.begin(), mBokehSums.end() - 1, wanted) - mBokehSums.begin());
    float before = index ? mBokehSums[index - 1] : 0;
    float inside = (wanted - before) / std::max(mBokehSums[index] - before, 1e-20f);
    // The rest of the first random number serves as the place across the pixel, the second one as
    // the place down it. Rows count from the top, while y of the lens points up.
    point = {(float(index % mBokehSize.x) + inside) / float(mBokehSize.x) * 2 - 1,
             1 - (float(index / mBokehSize.x) + random.y) / float(mBokehSize.y) * 2};
  } else if (mBlades) {
    // One of the triangles between the centre and two neighbouring corners.
    float side = random.x * float(mBlades);
    // With 6 blades and a random 0.4, side is 2.4: the third triangle, from 120 to 180 degrees
    // plus the rotation. The remaining 0.4 is used again below.
    float angle = mBladeRotation + 2 * HALF_TURN * std::floor(side) / float(mBlades),
          next = angle + 2 * HALF_TURN / float(mBlades);
    // A triangle widens away from the centre; the root puts more points there, so they are spread
    // evenly over its area. As a + b is the root and at most 1, they stay inside.
    float root = std::sqrt(side - std::floor(side));
    float a = root * (1 - random.y), b = root * random.y;
    point = {a * std::cos(angle) + b * std::cos(next), a * std::sin(angle) + b * std::sin(next)};
  } else
    point = toDisc(random);

  if (mCenterBias != 0) {
    float radius = std::hypot(point.x, point.y);
    // A bias of 0.5 squares the radius, so 0.5 moves in to 0.25; -0.5 takes the root, and 0.5
    // moves out to 0.71. Centre and rim stay in place.
    float scale =
        radius > 0 ? std::pow(radius, mCenterBias > 0 ? 1 + mCenterBias * 2 : 1 / (1 - mCenterBias * 2)) / radius : 0;
    point = {point.x * scale, point.y * scale};
  }
  // A positive value narrows the aperture in height, a negative one in width: 0.5 halves y, -0.5
  // halves x.
  point = {point.x * (1 + std::min(mAnisotropy, 0.f)), point.y * (1 - std::max(mAnisotropy, 0.f))};
  // Away from the middle the lens barrel cuts the disc: it becomes narrower along the line from the centre.
  float away = std::hypot(screen.x, screen.y);
  if (mVignetting > 0 && away > 0) {
    Vector2 axis{screen.x / away, screen.y / away};
    // Only the part along the axis shrinks, and at least a twentieth of it stays, so the aperture
    // never closes to a line.
    float along = (point.x * axis.x + point.y * axis.y) * std::min(mVignetting * away, 0.95f);
    point = {point.x - axis.x * along, point.y - axis.y * along};
  }
  return point;
}

Dir CameraModel::getPanoramaDirection(Vector2 screen) const {
  float x = screen.x, y = screen.y;  // -1 … 1, y up
  switch (mType) {
    case CameraType::Spherical: {
      float longitude = x * HALF_TURN, latitude = y * HALF_TURN / 2;
      return {std::sin(longitude) * std::cos(latitude), std::sin(latitude), std::cos(longitude) * std::cos(latitude)};
    }
    case CameraType::Cylindrical:
      // The height does not tilt the ray; createSample moves its origin up or down instead.
      return {std::sin(x * HALF_TURN), 0, std::cos(x * HALF_TURN)};
    case CameraType::CubeMap: {
      // Six square faces side by side: right, left, up, down, ahead, behind.
      float column = (x + 1) * 3;
      // At x = 1 the column is 6, past the last face, so the index is held at 5. For x = 0.5 it is
      // 4.5: face 4 with u = 0, the middle of the view ahead.
      int face = std::clamp(int(column), 0, 5);
      float u = (column - float(face)) * 2 - 1, v = y;
      Dir const faces[6] = {{1, v, -u}, {-1, v, u}, {u, 1, -v}, {u, -1, v}, {u, v, 1}, {-u, v, -1}};
      return toUnit(faces[face]);
    }
    default: {
      float aspect = float(mImageSize.y) / float(std::max(mImageSize.x, 1));
      // Both coordinates are measured in halves of the image width, so the circle stays round in
      // an image that is not square.
      float radius = std::hypot(x, y * aspect), angle = toFisheyeAngle(radius * mFisheyeScale, mFisheyeMapping);
      if (angle > (mFisheyeCrop ? mFisheyeFov / 2 : HALF_TURN)) return {};
      // Makes the sideways part as long as the sine, so with the cosine ahead the direction has
      // length 1. In the very middle it is straight ahead.
      float side = radius > 0 ? std::sin(angle) / radius : 0;
      return {x * side, y * aspect * side, std::cos(angle)};
    }
  }
}

// Moves the ray to the eye and turns it so that both eyes' rays meet at the convergence distance.
void CameraModel::shiftEye(Ray& ray, View const& view, bool isLeft) const {
  Dir ahead = toUnit(ray.direction - view.up * dot(ray.direction, view.up));
  // A ray straight up or down has no level part, thus no side to move an eye to; it stays at the
  // centre.
  if (ahead == Dir()) return;
  Dir side = cross(view.up, ahead);
  // The cross product points left for one handedness; side must point right for the eyes not to be
  // swapped.
  if (dot(cross(view.up, view.forward), view.right) < 0) side = -side;
  Dir offset = side * (isLeft ? -mEyeDistance / 2 : mEyeDistance / 2) + ahead * mEyeNeckDistance;
  // With convergence 100, neck distance 10 and eyes 6 apart, the rays of a level view meet 110
  // ahead of the centre: the left eye sits at (-3, 10) and looks along (3, 100). An infinite
  // convergence keeps both rays parallel.
  if (std::isfinite(mConvergence) && mConvergence > 0)
    ray.direction = toUnit(ray.direction * (mConvergence + mEyeNeckDistance) - offset);
  ray.origin = ray.origin + vectorCast<Pos>(offset);
}

bool CameraModel::createSample(Vector2 place, Sampler const& sampler, CameraSample& sample) const {
  sample.imagePosition = place;
  sample.spread = sample.width = 0;
  Ray& ray = sample.ray;
  // The lens takes x and y of the shot and the time takes z. A camera that needs neither does not
  // ask the sampler.
  Pos const shot = mDrawsTime || mFNumber > 0 ? sampler.getShot() : Pos();
  ray.time = mDrawsTime ? shot.z : 0;
  View view = mViews.size() == 1 ? mViews[0] : getView(ray.time);
  ray.origin = view.position;

  // The place in the screen window, -1 … 1 with y up; two images side by side for two eyes.
  float width = float(mImageSize.x), height = float(mImageSize.y);
  float x = place.x / width, y = 1 - place.y / height;
  bool isLeftEye = x < 0.5f;
  // Each half of the image covers the whole window for its eye: a quarter of the width becomes
  // 0.5, the middle of the left eye's picture.
  if (mStereo) x = isLeftEye ? x * 2 : x * 2 - 1;
  Vector2 screen{(mWindowStart.x + x * (mWindowEnd.x - mWindowStart.x)) * 2 - 1,
                 1 - (mWindowStart.y + y * (mWindowEnd.y - mWindowStart.y)) * 2};

  float clipScale = 1;  // length of the ray per distance along the view
  if (mType == CameraType::Orthographic) {
    float half = view.width / 2;
    ray.origin = ray.origin + vectorCast<Pos>(view.toWorld(screen.x * half, screen.y * half * height / width, 0));
    ray.direction = view.forward;
    sample.width = view.width / width;
  } else if (mType == CameraType::Perspective) {
    float half = view.halfWidth;
    Dir direction{screen.x * half, screen.y * half * height / width, 1};
    sample.spread = 2 * half / width;
    if (mFNumber > 0) {
      // The focal length over twice the f-number. A sensor 36 wide with a half width of 1 means a
      // focal length of 18, and f/2 gives a radius of 4.5.
      float radius = mSensorWidth / (2 * half) / (2 * mFNumber);
      Vector2 lens = drawLensPoint(screen, {shot.x, shot.y});
      Dir point{lens.x * radius, lens.y * radius, 0};
      // Aims from the lens point at the place in focus, which all lens points share. The division
      // afterwards brings z back to 1, which the clip scale relies on.
      direction = direction * view.focusDistance - point;
      direction = direction * (1 / view.focusDistance);
      ray.origin = ray.origin + vectorCast<Pos>(view.toWorld(point.x, point.y, 0));
    }
    // Clip distances are depths along the view, but the ray counts its own length. Towards (1, 0,
    // 1) it needs 1.41 for each unit of depth. This must be taken before the direction is made a
    // unit.
    clipScale = getLength(direction);
    ray.direction = toUnit(view.toWorld(direction.x, direction.y, direction.z));
  } else {
    Dir direction = getPanoramaDirection(screen);
    if (direction == Dir()) return false;
    ray.direction = toUnit(view.toWorld(direction.x, direction.y, direction.z));
    if (mType == CameraType::Cylindrical)
      ray.origin = ray.origin + vectorCast<Pos>(view.up * (screen.y * mCylinderHeight / 2));
    sample.spread = 2 * HALF_TURN / width;
    if (mStereo) shiftEye(ray, view, isLeftEye);
  }
  // What the camera lies on does not cover its view, as a lamp that follows it.
  float const extent = std::max({std::abs(ray.origin.x), std::abs(ray.origin.y), std::abs(ray.origin.z), 1.f});
  ray.minDistance = std::max(mNearClip * clipScale, extent * Hit::ROUNDING);
  ray.maxDistance = mFarClip * clipScale;
  return true;
}

bool CameraModel::createSharpRay(Vector2 place, Ray& ray) const {
  constexpr float MIDDLE = 0.5f;
  CameraModel sharp = *this;
  sharp.mFNumber = 0;
  sharp.mDrawsTime = false;
  // A single view at the middle, together with the two switches above, leaves createSample nothing
  // to draw, so the empty sampler below is not asked.
  if (mDrawsTime) sharp.mViews = {getView(MIDDLE)};
  Sampler sampler(0, 0, {}, 0);
  CameraSample sample;
  if (!sharp.createSample(place, sampler, sample)) return false;
  ray = sample.ray;
  // createSample has set the time to 0 because the copy draws none; the ray must meet the moving
  // scene at the time of its view.
  if (mDrawsTime) ray.time = MIDDLE;
  return true;
}

Vector2 CameraModel::project(Pos const& point, float time) const {
  View view = getView(time);
  Dir offset = vectorCast<Dir>(point - view.position);
  float x = dot(offset, view.right), y = dot(offset, view.up), z = dot(offset, view.forward);
  float width = float(mImageSize.x), height = float(mImageSize.y);
  Vector2 screen;
  if (mType == CameraType::Orthographic)
    screen = {x * 2 / view.width, y * 2 / view.width * width / height};
  else if (mType == CameraType::Perspective) {
    // Half of what is visible at this depth. The lower bound keeps points beside or behind the
    // camera from dividing by zero or changing sides.
    float half = view.halfWidth * std::max(z, 1e-6f);
    screen = {x / half, y / half * width / height};
  } else
    screen = {std::atan2(x, z) / HALF_TURN, std::atan2(y, std::hypot(x, z)) * 2 / HALF_TURN};
  // Undoes the window of createSample step by step; y is turned back at the end, as the window
  // counts from the top and pixels from the bottom.
  float windowX = ((screen.x + 1) / 2 - mWindowStart.x) / (mWindowEnd.x - mWindowStart.x);
  float windowY = ((1 - screen.y) / 2 - mWindowStart.y) / (mWindowEnd.y - mWindowStart.y);
  return {windowX * width, (1 - windowY) * height};
}

float CameraModel::getPixelWidth(Pos const& point) const {
  View view = getView(0.5f);
  float width = float(std::max(mImageSize.x, 1));
  if (mType == CameraType::Orthographic) return view.width / width;
  Dir offset = vectorCast<Dir>(point - view.position);
  // With a half width of 1 and 1000 pixels, a pixel is 1 wide at a depth of 500. Depth counts, not
  // distance, because the image is flat; the panoramas below use the distance.
  if (mType == CameraType::Perspective) return 2 * view.halfWidth / width * std::abs(dot(offset, view.forward));
  return 2 * HALF_TURN / width * getLength(offset);
}

float CameraModel::getDepth(Pos const& point) const {
  if (mType == CameraType::Orthographic || mType == CameraType::Perspective)
    return mWorldToCamera.transformPoint(point).z;
  return getLength(point - getView(0.5f).position);
}

}
