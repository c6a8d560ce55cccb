/*
 * Describes the camera's lens parameters in one section, with named fields for what converters
 * address and a table for the rest.
 */
#pragma once

#include "cinema/NodeTypes.h"
#include "conversion/scene/definitions/Definitions.h"
#include "tags/CameraParameters.h"

namespace Conversion::Objects::Cinema {

namespace Host = Kestal::Nubrix::HostCamera;

// The host's camera.
struct Camera : ObjectDefinition<Camera> {
  static constexpr Int32 TYPE = Ocamera;
  using Definition::Definition;

  // Other numbers are valid though unnamed; compare with Perspective to decide whether focalLength
  // or zoom sets the framing.
  enum class Projection : Int32 { Perspective };  // the others are parallel
  enum class FocalLengthPreset : Int32 { Own = 0 };
  struct Lens : Section<Lens> {
    Enum<Projection> projection{this, Host::Projection};
    // Equal to the sensor width of 36 in the table below, which makes a horizontal angle of 2 *
    // atan(36 / 72), about 53 degrees.
    CReal focalLength{this, Host::FocalLength, 36};
    // Starts at the unnamed preset 4 and not at Own, which is 0; the cast is valid because the
    // underlying type is fixed.
    Enum<FocalLengthPreset> focalLengthPreset{this, 1132, FocalLengthPreset(4)};
    CReal zoom{this, Host::Zoom, 1};  // of parallel projections
    CReal whiteBalance{this, Host::WhiteBalance, 6500};
    static constexpr Row REST[] = {Real(Host::SensorWidth, 36),
                                   Real(4600, 31.417),
                                   Real(Host::FilmOffsetX, 0),
                                   Real(Host::FilmOffsetY, 0),
                                   Real(Host::FocusDistance, 2000),
                                   Switch(1009, false),
                                   Linked(Host::FocusObject),
                                   Switch(1312, false),
                                   Switch(1344, true)};
    Carried rest{this, REST};
  } lens;

  static auto sections(auto& d) { return std::tie(d.lens); }
};

}
