// Render settings, video posts, multipass entries.
#include "cinema/RenderData.h"
#include "cinema/src/nodes/ParameterTable.h"

namespace {
constexpr Parameter renderParameters[] = {
    Table::I(5008, 1280, "Width"),
    Table::I(5009, 720, "Height"),
    Table::I(5016, 1, "Frame Range", "Manual|Current Frame"),
    Table::P(5017, Parameter::Time, "From"),
    Table::P(5018, Parameter::Time, "To"),
    Table::R(5020, 30, "Frame Rate"),
    Table::I(5081, 1, "Frame Step"),
    Table::B(5021, false, "Render Only Selected Objects"),
    Table::B(5036, false, "Alpha Channel"),
    Table::B(5038, false, "Straight Alpha"),
    Table::B(5039, false, "Separate Alpha"),
    Table::B(5076, false, "Save Image"),
    Table::P(5041, Parameter::File, "Image File").Absent(),
    Table::I(5033, 1102, "Format"),
    Table::I(5077, 0, "Depth", "8 Bit|16 Bit|32 Bit"),
    Table::B(5202, false, "Multi-Pass"),
    Table::B(5200, false, "Save Multi-Pass Image"),
    Table::P(5206, Parameter::File, "Multi-Pass File").Absent(),
    Table::I(5203, 1106, "Multi-Pass Format"),
    Table::I(5207, 0, "Multi-Pass Depth", "8 Bit|16 Bit|32 Bit"),
    Table::B(5201, false, "Multi-Layer File"),
    Table::B(5210, false, "Layer Name as Suffix"),
    Table::I(RDATA_RENDERENGINE, 0, "Renderer"),
    Table::B(7004, false, "Render Region"),
    Table::I(7005, 0, "Left"),
    Table::I(7006, 0, "Top"),
    Table::I(7007, 0, "Right"),
    Table::I(7008, 0, "Bottom"),
    Table::P(28507, Parameter::Profile, "Image Colour Profile").Absent(),
};
constexpr Parameter multipassParameters[] = {Table::I(1000, 0, "Type", "1=Image|12=Post Effects")};
}

void RegisterRenderSettings() {
  RegisterHostNode({.type = NodeType::RenderData,
                    .base = NodeType::ListNode,
                    .name = "Render Setting",
                    .parameters = renderParameters,
                    .create = Create<RenderData>});
  RegisterHostNode(
      {.type = NodeType::VideoPost, .base = NodeType::ListNode, .name = "Video Post", .create = Create<BaseVideoPost>});
  RegisterHostNode({.type = NodeType::MultipassEntry,
                    .base = NodeType::ListNode,
                    .name = "Multi-Pass",
                    .parameters = multipassParameters,
                    .create = Create<MultipassEntry>});
  RegisterHostNode({.type = NodeType::HairVideoPost, .base = NodeType::VideoPost, .name = "Hair Render"});
}
