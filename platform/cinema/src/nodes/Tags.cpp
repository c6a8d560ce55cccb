// The tag types of the host: their parameters, and the tags that act at every evaluation.
#include <algorithm>
#include <cmath>
#include <numbers>

#include "cinema/BaseObject.h"
#include "cinema/BaseTag.h"
#include "cinema/CustomData.h"
#include "cinema/Registration.h"
#include "cinema/TagData.h"
#include "cinema/src/nodes/ParameterTable.h"

namespace {
using namespace Table;

constexpr Parameter phongParameters[] = {B(1001, true, "Angle Limit"), Angle(1002, 0.7, "Phong Angle")};
constexpr Parameter displayParameters[] = {B(1007, false, "Use"), I(1000, 0, "Shading Mode")};
constexpr Parameter textureParameters[] = {
    L(TextureTag::MaterialLink, NodeType::Material, "Material"),
    I(1004, 0, "Projection",
      "Spherical|Cylindrical|Flat|Cubic|Frontal|Spatial|UVW Mapping|Shrink Wrapping|Camera Mapping"),
    I(1005, 0, "Side", "Both|Front|Back"),
    B(1009, false, "Mix Textures"),
    B(1200, true, "Use UVW for Bump"),
    B(1007, true, "Tile"),
    B(1008, false, "Seamless"),
    R(1000, 0, "Offset U"),
    R(1002, 1, "Length U"),
    I(1014, 1, "Tiles U"),
    I(1201, 0, "Repetitions U"),
    R(1001, 0, "Offset V"),
    R(1003, 1, "Length V"),
    I(1015, 1, "Tiles V"),
    I(1202, 0, "Repetitions V"),
    P(1006, Parameter::Text, "Selection"),
    L(1017, NodeType::Object, "Camera"),
    R(1018, 1, "Film Aspect"),
    R(1020, 1, "Film Height"),
};
constexpr Parameter compositingParameters[] = {
    B(1000, true, "Cast Shadows"),
    B(1017, true, "Seen by GI"),
    B(1001, true, "Receive Shadows"),
    B(1126, true, "Self Shadowing"),
    B(1002, true, "Seen by Camera"),
    B(1003, true, "Seen by Rays"),
    B(1127, true, "Seen by Transparency"),
    B(1129, true, "Seen by Refraction"),
    B(1128, true, "Seen by Reflection"),
    B(1142, true, "Seen by AO"),
    B(1004, false, "Compositing Background"),
    B(1145, false, "Background for HDR Maps"),
    B(1005, true),
    I(1006, 0),
    I(1007, 2),
    R(1016, 0.1),
    B(1143, false, "Matte Object"),
    C(1144, 0, "Colour"),
    B(1010, false, "Enable Object Buffer 1"),
    B(1011, false, "Enable Object Buffer 2"),
    B(1012, false, "Enable Object Buffer 3"),
    B(1013, false, "Enable Object Buffer 4"),
    B(1014, false, "Enable Object Buffer 5"),
    B(1015, false, "Enable Object Buffer 6"),
    B(1136, false, "Enable Object Buffer 7"),
    B(1137, false, "Enable Object Buffer 8"),
    B(1138, false, "Enable Object Buffer 9"),
    B(1139, false, "Enable Object Buffer 10"),
    B(1140, false, "Enable Object Buffer 11"),
    B(1141, false, "Enable Object Buffer 12"),
    I(1110, 0, "Object Buffer 1"),
    I(1111, 0, "Object Buffer 2"),
    I(1112, 0, "Object Buffer 3"),
    I(1113, 0, "Object Buffer 4"),
    I(1114, 0, "Object Buffer 5"),
    I(1115, 0, "Object Buffer 6"),
    I(1120, 0, "Object Buffer 7"),
    I(1121, 0, "Object Buffer 8"),
    I(1122, 0, "Object Buffer 9"),
    I(1123, 0, "Object Buffer 10"),
    I(1124, 0, "Object Buffer 11"),
    I(1125, 0, "Object Buffer 12"),
};
constexpr Parameter targetParameters[] = {L(1001, NodeType::Object, "Target Object"),
                                          L(1002, NodeType::Object, "Up Vector"), B(1003, true, "Pitch")};
// Ids shared by the table below and the code that reads the tag, so the two cannot drift apart.
constexpr Int32 sunByPlace = 1001, sunLatitude = 1002, sunLongitude = 1003, sunMonth = 1004, sunDay = 1005,
                sunHour = 1006, sunTimeRuns = 1008, sunEnabled = 1000999;
// Angles are kept in radians: the default latitude of 0.87 is about 50 degrees. The defaults
// describe noon on 21 June, but they turn the light only once By Place and Time is on.
constexpr Parameter sunParameters[] = {B(sunByPlace, false, "By Place and Time"),
                                       Angle(sunLatitude, 0.87, "Latitude"),
                                       Angle(sunLongitude, 0, "Longitude"),
                                       I(sunMonth, 6, "Month"),
                                       I(sunDay, 21, "Day"),
                                       R(sunHour, 12, "Hour (UTC)"),
                                       I(sunTimeRuns, 0, "Time Animation"),
                                       B(sunEnabled, true, "Enable"),
                                       P(1000998, Parameter::Priority, "Priority")};
constexpr Parameter hairMaterialTagParameters[] = {L(1000, NodeType::Material, "Material")};

// Heading and pitch of a light that shines as the sun does there and then; north is +z, east +x.
Vector TurnLikeSun(BaseContainer const& tag) {
  constexpr Float pi = std::numbers::pi, degree = pi / 180, year = 365;
  // Days before each month in a year of 365 days; leap days are not counted.
  constexpr Int32 daysBefore[] = {0, 31, 59, 90, 120, 151, 181, 212, 243, 273, 304, 334};
  // Clamping keeps the index into daysBefore within 0 to 11.
  Int32 const month = std::clamp(tag.GetInt32(sunMonth), 1, 12);
  Int32 const day = std::clamp(tag.GetInt32(sunDay), 1, 31);
  // 21 June at 12 hours gives 151 + 21 + 0.5 - 1 = 171.5. A day beyond the end of its month runs
  // on into the next: 31 April equals 1 May.
  Float const sinceNewYear = daysBefore[month - 1] + day + tag.GetFloat(sunHour) / 24 - 1;

  // How high it stands above the equator, and how far its noon is from the clock's. The earth is faster in winter.
  Float const sinceSpring = 2 * pi * (sinceNewYear - 80) / year;
  // The correction is about 0 in spring, because sin(1.34) is close to 0.97, so the two angles
  // start the year's round together.
  Float const alongOrbit = sinceSpring + 0.0334 * (std::sin(sinceSpring + 1.34) - 0.97);
  // The factor is the sine of the tilt of the earth's axis, about 23.44 degrees. On 21 June the
  // orbit's sine is almost 1, so the declination comes close to that full tilt.
  Float const declination = std::asin(0.39779 * std::sin(alongOrbit));
  // The equation of time in minutes, positive when the sun runs ahead of the clock. For 21 June it
  // is about -1.5.
  Float const minutesEarly =
      9.87 * std::sin(2 * sinceSpring) - 7.53 * std::cos(sinceSpring) - 1.5 * std::sin(sinceSpring);
  // The sky turns 15 degrees an hour, and eastern longitudes, which are positive, have their noon
  // earlier. At longitude 0, 18 hours UTC gives about 90 degrees.
  Float const sinceNoon = 15 * degree * (tag.GetFloat(sunHour) + minutesEarly / 60 - 12) + tag.GetFloat(sunLongitude);

  Float const latitude = tag.GetFloat(sunLatitude), across = std::cos(declination);
  // These three form a unit vector towards the sun. After noon sinceNoon is positive, which makes
  // east negative: the sun stands in the west.
  Float const up = std::sin(latitude) * std::sin(declination) + std::cos(latitude) * across * std::cos(sinceNoon);
  Float const north = std::cos(latitude) * std::sin(declination) - std::sin(latitude) * across * std::cos(sinceNoon);
  Float const east = -across * std::sin(sinceNoon);
  // The light shines away from the sun, hence the reversed signs. A noon sun in the south gives
  // heading 0, towards north; at latitude 0.87 on 21 June the pitch is about -1.11, or 64 degrees
  // downwards. The clamp catches rounding past 1, for which asin has no value.
  return {std::atan2(east, -north), -std::asin(std::clamp(up, -1.0, 1.0)), 0};
}

// While its time runs the light counts as changed at every evaluation.
class SunTagData : public TagData {
 public:
  EXECUTIONRESULT Execute(BaseTag* tag, BaseDocument*, BaseObject* object, BaseThread*, Int32,
                          EXECUTIONFLAGS) override {
    BaseContainer const& settings = *tag->GetDataInstance();
    // Without an object, or when switched off, the tag leaves everything as it is and still
    // reports Ok.
    if (!object || !settings.GetBool(sunEnabled)) return EXECUTIONRESULT::Ok;
    if (settings.GetBool(sunByPlace)) object->SetAbsRot(TurnLikeSun(settings));
    // Independent of the place setting: the object is marked even if its rotation came out the
    // same.
    if (settings.GetInt32(sunTimeRuns) != 0) object->SetDirty(Dirty::Data);
    return EXECUTIONRESULT::Ok;
  }
};
// Marks its object's data and matrix as changed at each evaluation, without any setting to stop
// it, so whatever depends on those marks is worked out anew.
class RestlessTagData : public TagData {
 public:
  EXECUTIONRESULT Execute(BaseTag*, BaseDocument*, BaseObject* object, BaseThread*, Int32, EXECUTIONFLAGS) override {
    if (object) object->SetDirty(Dirty::Data | Dirty::Matrix);
    return EXECUTIONRESULT::Ok;
  }
};
}

void RegisterTags() {
  constexpr Int32 visible = PluginInfo::Tag::Visible | PluginInfo::Tag::Multiple;
  // Types with an alloc entry act through Execute, here the sun and simulation tags. The point,
  // polygon and segment data are given no flags, so they are not marked visible.
  HostNode const nodes[] = {
      {.type = NodeType::PointData, .name = "Point", .create = Create<DataTag>},
      {.type = NodeType::PolygonData, .name = "Polygon", .create = Create<DataTag>},
      {.type = NodeType::SegmentData, .name = "Segment", .create = Create<DataTag>},
      {.type = NodeType::PhongTag, .name = "Phong", .info = visible, .parameters = phongParameters},
      {.type = NodeType::DisplayTag, .name = "Display", .info = visible, .parameters = displayParameters},
      {.type = NodeType::TextureTag,
       .name = "Texture",
       .info = visible,
       .parameters = textureParameters,
       .create = Create<TextureTag>},
      {.type = NodeType::CompositingTag, .name = "Compositing", .info = visible, .parameters = compositingParameters},
      {.type = NodeType::UvwTag, .name = "UVW", .info = visible, .create = Create<UVWTag>},
      {.type = NodeType::SelectionTag, .name = "Polygon Selection", .info = visible, .create = Create<SelectionTag>},
      {.type = NodeType::TargetTag, .name = "Target", .info = visible, .parameters = targetParameters},
      {.type = NodeType::SunTag,
       .name = "Sun",
       .info = visible,
       .parameters = sunParameters,
       .alloc = Make<SunTagData>},
      {.type = NodeType::NormalTag, .name = "Normal", .info = visible, .create = Create<NormalTag>},
      {.type = NodeType::VertexMapTag, .name = "Vertex Map", .info = visible, .create = Create<VertexMapTag>},
      {.type = NodeType::TransientTag, .name = "Transient", .info = PluginInfo::Tag::Transient},
      {.type = NodeType::HairMaterialTag,
       .name = "Hair Material",
       .info = visible,
       .parameters = hairMaterialTagParameters},
      {.type = 1021001, .name = "Simulation", .info = visible, .alloc = Make<RestlessTagData>},
  };
  // The loop works on copies because the table is const; the base type is the same for all and is
  // set here.
  for (HostNode node : nodes) {
    node.base = NodeType::Tag;
    RegisterHostNode(node);
  }
}
