/*
 * Describes Tarv's camera tag as two sections: one with the camera's values, partly as members and
 * partly in a table, and one for sampling that consists of a table alone. Ids are plain numbers,
 * and no id occurs twice in the two sections.
 */
#pragma once

#include "cinema/NodeTypes.h"
#include "conversion/scene/definitions/Definitions.h"

namespace Conversion::Tags::Tarv {

struct CameraTag : TagDefinition<CameraTag> {
  static constexpr Int32 TYPE = NodeType::TarvCameraTag;
  using Definition::Definition;

  struct Camera : Section<Camera> {
    Fields::Bool isPhysical{this, 1099, true};  // all else counts only then
    CReal zoom{this, 1002, 1};
    Fields::Int whiteBalance{this, 1024, 2};  // by temperature, or by the colour
    // The point after 255 makes these divisions real ones, about 0.78 and 0.92. With whole numbers
    // 199 / 255 would be 0 and the default a pure blue.
    Fields::Color whiteBalanceColor{this, 1017, {199 / 255., 235 / 255., 1}};
    Fields::Bool hasExposure{this, 1015, true};
    CReal iso{this, 1010, 100}, fNumber{this, 1004, 8}, shutter{this, 1005, 200};  // in 1/s
    static constexpr Row REST[] = {Whole(1100, 0), Whole(1031, 0), Real(1003, 0),       Real(1009, 0),
                                   Real(1030, 0),  Real(1016, 1),  Switch(1023, false), Switch(1028, false),
                                   Whole(1027, 1), Whole(1026, 1), Real(1006, 0.5),     Real(1007, 0),
                                   Real(1008, 0)};
    Carried rest{this, REST};
  } camera;

  struct Sampling : Section<Sampling> {
    // The last row is a link and therefore gives an id without a default.
    static constexpr Row REST[] = {Switch(1013, false), Switch(1011, true),  Whole(1014, 6),   Switch(1018, true),
                                   Whole(1019, 5),      Real(1020, 0),       Real(1021, 1),    Real(1022, 0),
                                   Real(1204, 0),       Switch(1200, false), Whole(1201, 512), Switch(1202, true),
                                   Linked(1203)};
    Carried rest{this, REST};
  } sampling;

  static auto sections(auto& d) { return std::tie(d.camera, d.sampling); }
};

}
