/*
 * Describes a camera for the renderer as named properties with defaults, from projection and
 * clipping to stereo, blur and fisheye. Values of an AnimatedType can change over time, while the
 * others hold a single value. Bare numbers in the comments count the properties from 0 in the
 * order of their declaration, so inserting one shifts the numbers of those after it.
 */
#pragma once

#include <numbers>

#include "dataobjects/DataObject.h"
#include "kestal/AnimatedType.h"
#include "kestal/Bitmap.h"
#include "nubrixcore/Types.h"

namespace Kestal::Nubrix {

// angles in radians, lengths in document units
struct CameraData : DataObject<CameraData> {
  static constexpr float infinity = std::numeric_limits<float>::infinity();
  Property<AnimatedType<Pos>> position{"position"};
  Property<AnimatedType<Pos>> target{"target"};
  Property<AnimatedType<Dir>> up{"up"};
  Property<CameraType> type{"type", CameraType::Perspective};
  // A shift of 0.25 in x gives a window from (0.25, 0) to (1.25, 1); its size stays 1 by 1.
  Property<Vector2> screenWindowStart{"screenWindowStart", Vector2()};  // a shift moves start and end
  Property<Vector2> screenWindowEnd{"screenWindowEnd", Vector2(1, 1)};
  // The default range from 0 to infinity cuts nothing off.
  Property<float> nearClip{"nearClip", 0};
  Property<float> farClip{"farClip", infinity};
  Property<Handedness> handedness{"handedness", Handedness::Right};
  Property<AnimatedType<float>> fieldOfView{"fieldOfView"};                      // horizontal
  Property<AnimatedType<float>> orthographicWidth{"orthographicWidth", 1024.f};  // 10
  // this and the next: the perspective camera's two inner axes, written by createPerspective and per motion sample
  Property<AnimatedType<Dir>> axisX{"axisX"};
  Property<AnimatedType<Dir>> axisY{"axisY"};
  Property<float> projectionHeight{"projectionHeight", 100};  // cylinder height
  Property<bool> stereo{"stereo", false};
  Property<float> eyeDistance{"eyeDistance", 6.3f};
  Property<float> eyeNeckDistance{"eyeNeckDistance", 0};
  Property<float> convergence{"convergence", infinity};  // infinity: parallel
  Property<bool> depthOfField{"depthOfField", false};
  Property<float> sensorWidth{"sensorWidth", 36};
  Property<AnimatedType<float>> focusDistance{"focusDistance", 100.f};  // 20
  Property<float> fNumber{"fNumber", 16};
  Property<ApertureShape> apertureShape{"apertureShape", ApertureShape::Circular};
  Property<BitmapImpl<Rgb, true>> bokehImage{"bokehImage"};
  Property<int> bladeCount{"bladeCount", 6};
  Property<float> bladeRotation{"bladeRotation", 0};
  Property<float> bokehCenterBias{"bokehCenterBias", 0};
  Property<float> bokehVignetting{"bokehVignetting", 0};
  Property<float> bokehAnisotropy{"bokehAnisotropy", 0};
  // Pi radians are a half circle, 180 degrees.
  Property<AnimatedType<float>> fisheyeFov{"fisheyeFov", std::numbers::pi_v<float>};
  Property<AnimatedType<float>> fisheyeSensorWidth{"fisheyeSensorWidth", 35.f};  // 30
  Property<float> fisheyeMapping{"fisheyeMapping", 0};
  Property<FisheyeLensFormat> fisheyeFormat{"fisheyeFormat", FisheyeLensFormat::Circular};
  Property<bool> fisheyeCrop{"fisheyeCrop", true};
  Property<AnimatedType<float>> fisheyeFocalLength{"fisheyeFocalLength", 7.64f};

  // The parameters fill position, target, up, handedness and fieldOfView, and the type becomes
  // perspective. The two axes are derived values: whoever changes the view later has to renew them
  // as well.
  void createPerspective(AnimatedType<Pos> const& position, AnimatedType<Pos> const& target,
                         AnimatedType<Dir> const& up, AnimatedType<float> const& fieldOfView,
                         Handedness);  // sets 0 to 3, 8, 9 and computes 11, 12
};

}
