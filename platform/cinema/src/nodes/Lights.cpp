// Parameters of the light; what it sends out is computed from them while rendering.
#include <numbers>

#include "cinema/src/nodes/ParameterTable.h"

namespace {
using namespace Table;
using std::numbers::pi;

// A row without a name keeps its value but is not shown. In a choice list a given number restarts
// the count, so Type runs 0 Omni, 1 Spot, 3 Infinite, 4 Parallel, 8 Area, and 2 and 5 to 7 have no
// entry. Angles are in radians: pi / 6 is shown as 30 degrees. A single number for a colour fills
// its three channels, so 1 is white and 0 is black. The headings between the rows group them for
// the reader of the source; no row makes a group in the description.
constexpr Parameter lightParameters[] = {
    // General
    C(90000, 1, "Colour"),
    R(90001, 1, "Intensity"),
    I(90002, 0, "Type", "Omni|Spot|3=Infinite|Parallel|8=Area"),
    I(90003, 0, "Shadow", "None|Shadow Maps (Soft)|Raytraced (Hard)|Area"),
    I(90004, 0),
    B(90009, false),
    B(90006, true, "Illumination"),
    B(90015, false),
    B(90007, true, "Diffuse"),
    B(100018, true),
    B(90008, true, "Specular"),
    B(100019, true),
    B(90033, false),
    B(90034, true),
    B(100030, true),
    // Details
    B(90018, true),
    Angle(90010, 0, "Inner Angle"),
    Angle(90011, pi / 6, "Outer Angle"),
    R(90022, 1),
    R(90021, 0),
    B(100020, false),
    I(90014, 0, "Falloff", "None|Inverse Square"),
    R(90024, 0),
    Length(90025, 500, "Radius/Decay"),
    B(90020, false),
    B(100007, false, "Z Direction Only"),
    B(90027, false),
    R(90029, 0),
    R(90030, 10),
    B(90028, false),
    R(90031, 90),
    R(90032, 100),
    // Area
    I(100015, 1, "Area Shape",
      "Disc|Rectangle|Sphere|Cylinder|Cube|Hemisphere|Object/Spline|Line|Cylinder (Perpendicular)"),
    L(100014, NodeType::Object, "Object"),
    Length(100010, 100, "Size X"),
    Length(100011, 100, "Size Y"),
    Length(100012, 100, "Size Z"),
    R(100023, pi / 2),
    I(100016, 40),
    B(100017, false),
    B(100021, false, "Show in Render"),
    B(100022, true, "Show in Reflection"),
    B(100032, true, "Show in Specular"),
    R(100028, 1, "Visibility Multiplier"),
    Angle(990001, 0, "Infinite Angle"),
    // Visible light
    B(70001, true),
    R(70004, 1),
    B(70002, true),
    R(70005, 0.5),
    B(70003, false),
    R(70009, 0),
    R(70027, 500),
    C(70028, 1),
    R(70020, 25),
    R(70019, 1),
    R(70021, 0),
    R(70006, 0),
    B(70022, false),
    B(70023, true),
    // Shadow
    I(100027, 0),
    R(50001, 1, "Shadow Density"),
    C(50013, 0, "Shadow Colour"),
    B(50008, true),
    B(50015, false),
    I(1002, 0),
    I(50005, 250, "Shadow Map Resolution X"),
    I(50006, 250, "Shadow Map Resolution Y"),
    I(50007, 3, "Sample Radius"),
    B(50009, true),
    R(50000, 0.01),
    R(50016, 2),
    Length(50002, 500, "Parallel Width"),
    B(50010, false),
    B(50011, false),
    R(50003, pi / 2),
    B(50012, true),
};
}

void RegisterLights() {
  // Neither alloc nor create is given, so the light adds just its name and table here. HostNode
  // refers to the table through a span, which copies nothing; the array has static storage and
  // outlives the call.
  RegisterHostNode({.type = Olight, .base = NodeType::Object, .name = "Light", .parameters = lightParameters});
}
