/*
 * Groups the camera values of a render into four plain structs: geometry, sensor, depth of field
 * and motion blur. Geometry is filled on construction, the others start from defaults and are
 * filled by `load`. `MotionBlurProperties::load` takes the sensor values as input, so those have
 * to be loaded first.
 */
#pragma once

#include <limits>

#include "cinema/BaseDocument.h"
#include "nubrixcore/Settings.h"
#include "nubrixcore/Types.h"
#include "renderer/utils/RenderRegionDescription.h"
#include "utils/ContainerWrapper.h"

// What the camera handler reads of the render settings, the host camera and the renderer's camera tag.
namespace Kestal::Nubrix {

struct CameraGeometryProperties {
  CameraGeometryProperties(RenderRegionDescription const&, BaseObject& camera);

  BaseObject* camera;
  Matrix matrix;
  CameraType projection = CameraType::Perspective;
  bool stereo = false;
  float eyeDistance = 0, eyeNeckDistance = 0, convergence = 0;
  double filmOffsetX = 0, filmOffsetY = 0, filmOffsetZ = 0;
  double fieldOfView = 0;  // horizontal, radians
  double orthographicWidth = 0;
  // With infinity as the default, no distance lies beyond the far plane until a finite one is set.
  float nearClip = 0, farClip = std::numeric_limits<float>::infinity();

 private:
  bool parseProjectionOverride();
};

struct CameraSensorProperties {
  double sensorWidth = 35;
  double fNumber = 16, iso = 200, shutter = 50;
  void reset();
  void load(ConstContainerWrapper settings, BaseObject* camera);
  void load(ISettings const&);  // back from where they were stored
  void store(ISettings&) const;
  // Compares exactly, without tolerance, and takes in a field added later by itself.
  bool operator==(CameraSensorProperties const&) const = default;
};

struct CameraDofProperties {
  bool enabled = false;
  double focusDistance = 100;
  int bladeCount = 0;  // not 0: polygonal aperture
  double bladeRotation = 0, centerBias = 0, vignetting = 0, anisotropy = 0;
  BaseShader* bokehShader = nullptr;  // custom aperture
  // Assigning a fresh value restores the initialisers above; the shader pointer is merely dropped,
  // not freed.
  void reset() { *this = {}; }
  void load(BaseDocument&, ConstContainerWrapper settings, BaseObject* camera, bool isEditorCamera);
};

struct MotionBlurProperties {
  double frameOffset = 0;
  // The default of 50 means 1/50 s, or 0.02 s; a larger number is a shorter exposure.
  double shutter = 50;  // denominator of a second
  int segments = 0, geometrySegments = 0;
  bool cameraBlur = false, geometryBlur = false;
  void reset();
  void load(ConstContainerWrapper settings, CameraSensorProperties const&);
  static bool isEnabled(ConstContainerWrapper settings);
  bool operator==(MotionBlurProperties const&) const = default;
};

}
