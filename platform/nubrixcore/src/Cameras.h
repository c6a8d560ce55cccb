#pragma once

#include "nubrixcore/CameraData.h"
#include "nubrixcore/src/Hit.h"
#include "nubrixcore/src/Sampler.h"

namespace Kestal::Nubrix {

// The scene's camera, read from its parameter group once per render. Const and free of locks afterwards.
class CameraModel {
 public:
  CameraModel() = default;
  CameraModel(CameraData const&, Pixel imageSize);

  // Ray through the place (pixels, y from the bottom) of the image; draws lens position and time. False: the camera
  // sees nothing there (outside a fisheye's circle).
  bool createSample(Vector2 imagePosition, Sampler&, CameraSample&) const;

  Pixel getImageSize() const { return mImageSize; }
  Pos getPosition(float time = 0) const;
  AffineTm const& getWorldToCamera() const { return mWorldToCamera; }  // at the middle of the shutter
  AffineTm const& getCameraToWorld() const { return mCameraToWorld; }
  Vector2 project(Pos const& worldPosition, float time) const;  // pixels, y from the bottom
  float getPixelWidth(Pos const& worldPosition) const;          // world size of a pixel there

 private:
  Pixel mImageSize;
  AffineTm mWorldToCamera, mCameraToWorld;
};

}
