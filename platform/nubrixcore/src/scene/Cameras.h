#pragma once

#include "nubrixcore/CameraData.h"
#include "nubrixcore/src/basics/Hit.h"
#include "nubrixcore/src/basics/Sampler.h"

namespace Kestal::Nubrix {

// Samples of what moves while the shutter is open; a single one of what rests, however many say so.
template<class T> int getMovingSampleCount(AnimatedType<T> const& animated) {
  auto const& samples = animated.samples;
  bool const moves = std::any_of(samples.begin(), samples.end(), [&](T const& s) { return !(s == samples[0]); });
  return moves ? samples.size() : 1;
}

// The scene's camera, read from its parameter group once per render. Const and free of locks afterwards.
class CameraModel {
 public:
  CameraModel() = default;
  CameraModel(CameraData const&, Pixel imageSize);

  // Ray through the place (pixels, y from the bottom) of the image; draws the lens position, and the time when
  // something moves. False: the camera sees nothing there (outside a fisheye's circle).
  bool createSample(Vector2 imagePosition, Sampler const&, CameraSample&) const;
  // The same without lens and motion blur, at the middle of the shutter.
  bool createSharpRay(Vector2 imagePosition, Ray&) const;
  void setSceneMoves() { mDrawsTime = true; }
  bool drawsTimeOrLens() const { return mDrawsTime || mFNumber > 0; }  // a pixel's samples see different things
  bool operator==(CameraModel const&) const = default;

  Pixel getImageSize() const { return mImageSize; }
  Pos getPosition(float time = 0.5f) const { return getView(time).position; }
  AffineTm const& getWorldToCamera() const { return mWorldToCamera; }  // at the middle of the shutter; z looks ahead
  AffineTm const& getCameraToWorld() const { return mCameraToWorld; }
  Vector2 project(Pos const& worldPosition, float time = 0.5f) const;  // pixels, y from the bottom
  float getPixelWidth(Pos const& worldPosition) const;                 // world size of a pixel there
  float getDepth(Pos const& worldPosition) const;  // along the view; from the eye where the camera looks all around

 private:
  // Where the camera stands and looks at one time of the shutter.
  struct View {
    Pos position;
    Dir right, up, forward;
    float fieldOfView = 1, width = 1024, focusDistance = 100;
    float halfWidth = 0;  // of what the field of view shows at a distance of 1
    bool operator==(View const&) const = default;
    Dir toWorld(float x, float y, float z) const { return right * x + up * y + forward * z; }
  };
  View readView(CameraData const&, float time) const;
  View getView(float time) const;
  void readLens(CameraData const&);
  Vector2 drawLensPoint(Vector2 screen, Vector2 random) const;  // on the unit disc
  Dir getPanoramaDirection(Vector2 screen) const;               // camera space; zero: nothing there
  void shiftEye(Ray&, View const&, bool isLeft) const;

  Pixel mImageSize;
  CameraType mType = CameraType::Perspective;
  Handedness mHandedness = Handedness::Right;
  Stack<View> mViews;  // one, or the samples of the shutter
  AffineTm mWorldToCamera, mCameraToWorld;
  Vector2 mWindowStart, mWindowEnd{1, 1};
  float mNearClip = 0, mFarClip = Ray::infinity, mCylinderHeight = 100;
  bool mDrawsTime = false;

  bool mStereo = false;
  float mEyeDistance = 0, mEyeNeckDistance = 0, mConvergence = Ray::infinity;

  // thin lens
  float mSensorWidth = 0, mFNumber = 0;  // 0: everything is sharp
  int mBlades = 0;                       // 0 round
  float mBladeRotation = 0, mCenterBias = 0, mVignetting = 0, mAnisotropy = 0;
  Pixel mBokehSize;
  Stack<float> mBokehSums;  // running sum of the aperture image's brightness

  // fisheye
  float mFisheyeFov = 0, mFisheyeMapping = 0, mFisheyeScale = 1;  // scale: distance shown on half of the image width
  bool mFisheyeCrop = true;
};

}
