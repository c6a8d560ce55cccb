// Render settings, video posts, multipass entries.
#include <set>
#include <string>

#include "cinema/BaseDocument.h"
#include "cinema/Description.h"
#include "cinema/PanelKeys.h"
#include "cinema/Registration.h"
#include "cinema/RenderData.h"
#include "cinema/src/nodes/ParameterTable.h"
#include "cinema/src/render/ImageFile.h"

namespace {
// Named because the code below asks for them again.
constexpr Int32 formatId = 5033, passesFormatId = 5203, frameRateId = 5020;
// Choices count from 0 here as well: the 1 of Frame Range is Current Frame, the 0 of Depth is 8
// Bit.
constexpr Parameter renderParameters[] = {
    Table::I(5008, 1280, "Width").In("px"),
    Table::I(5009, 720, "Height").In("px"),
    Table::I(5016, 1, "Frame Range", "Manual|Current Frame"),
    Table::P(5017, Parameter::Time, "From"),
    Table::P(5018, Parameter::Time, "To"),
    Table::R(frameRateId, 30, "Frame Rate").Absent(),  // then that of the document
    Table::I(5081, 1, "Frame Step"),
    Table::B(5021, false, "Render Only Selected Objects"),
    Table::B(5036, false, "Alpha Channel"),
    Table::B(5038, false, "Straight Alpha"),
    Table::B(5039, false, "Separate Alpha"),
    Table::B(5076, false, "Save Image"),
    Table::P(5041, Parameter::File, "Image File").Absent(),
    Table::I(formatId, 1102, "Format"),
    Table::I(5077, 0, "Depth", "8 Bit|16 Bit|32 Bit"),
    Table::B(5202, false, "Multi-Pass"),
    Table::B(5200, false, "Save Multi-Pass Image"),
    Table::P(5206, Parameter::File, "Multi-Pass File").Absent(),
    Table::I(passesFormatId, 1106, "Multi-Pass Format"),
    Table::I(5207, 0, "Multi-Pass Depth", "8 Bit|16 Bit|32 Bit"),
    Table::B(5201, false, "Multi-Layer File"),
    Table::B(5210, false, "Layer Name as Suffix"),
    Table::I(RDATA_RENDERENGINE, 0, "Renderer"),
    Table::B(7004, false, "Render Region"),
    Table::I(7005, 0, "Left").In("px"),
    Table::I(7006, 0, "Top").In("px"),
    Table::I(7007, 0, "Right").In("px"),
    Table::I(7008, 0, "Bottom").In("px"),
    Table::P(28507, Parameter::Profile, "Image Colour Profile").Absent(),
};
// The labels bring their own numbers, so the menu holds 1 and 12 instead of 0 and 1.
constexpr Parameter multipassParameters[] = {Table::I(1000, 0, "Type", "1=Image|12=Post Effects")};

// Several ids may stand for one kind of file: the menu offers the first of them.
void OfferFormats(BaseContainer& entry) {
  Int32 count = 0;
  ImageFormat const* const formats = GetImageFormats(count);
  // Choices take every format, so that a setting with one of the later ids still finds its label;
  // former takes those that repeat a suffix.
  BaseContainer choices, former;
  std::set<std::string> offered;
  for (Int32 i = 0; i < count; ++i) {
    choices.SetString(formats[i].id, formats[i].name);
    // The insert fails when the suffix was met before. Of two formats with the same suffix the
    // first is only in choices, the second in both containers, so the order of GetImageFormats
    // decides which one is offered.
    if (!offered.insert(formats[i].suffix).second) former.SetString(formats[i].id, formats[i].name);
  }
  entry.SetContainer(DescKey::Choices, choices);
  entry.SetContainer(PanelKey::FormerChoices, former);
}

// The renderers that the settings have, and the one that they name.
void OfferRenderers(BaseContainer& entry, RenderData& settings) {
  BaseContainer choices;
  // Zero is the default in the table above, so it needs a label even when there is no renderer at
  // all.
  choices.SetString(0, "None");
  for (BaseVideoPost* post = settings.GetFirstVideoPost(); post; post = post->GetNext())
    if (post->GetInfo() & PluginInfo::VideoPost::RenderEngine) choices.SetString(post->GetType(), post->GetTypeName());
  Int32 const chosen = settings.GetDataInstance()->GetInt32(RDATA_RENDERENGINE);
  NodeTypeInfo const* const type = FindNodeType(chosen);
  // A chosen renderer without a video post in these settings is added all the same, or the menu
  // would have no label for the stored value. Its type's name is used if the type is registered,
  // else the number: "12345 (missing)".
  if (choices.GetType(chosen) == DataType::None)
    choices.SetString(chosen, (type ? type->name : IntToString(chosen)) + " (missing)");
  entry.SetContainer(DescKey::Choices, choices);
}

// Adds what a fixed table can't know: menus that depend on the image formats and on this node's
// video posts, and a frame rate that follows the document.
class RenderSettingsData : public NodeData {
 public:
  // The registered description must be loaded first, since the menus are put into its entries. An
  // entry that isn't found is passed over.
  Bool GetDDescription(GeListNode* node, Description* description, DESCFLAGS_DESC& flags) override {
    if (!description->LoadDescription(NodeType::RenderData)) return false;
    for (Int32 const id : {formatId, passesFormatId})
      if (BaseContainer* const entry = description->GetParameterI(DescID(id))) OfferFormats(*entry);
    if (BaseContainer* const entry = description->GetParameterI(DescID(RDATA_RENDERENGINE)))
      OfferRenderers(*entry, *static_cast<RenderData*>(node));
    // Tells the caller that the description is filled.
    flags |= DESCFLAGS_DESC::Loaded;
    return true;
  }
  Bool GetDParameter(GeListNode* node, DescID const& id, GeData& value, DESCFLAGS_GET& flags) override {
    BaseDocument const* const document = node->GetDocument();
    // A container gives the type None for an id that it doesn't hold, so this tells a frame rate
    // that somebody set from one that is absent.
    bool const isStored = static_cast<RenderData*>(node)->GetDataInstance()->GetType(frameRateId) != DataType::None;
    // Everything but an absent frame rate in a document takes the usual way.
    if (id[0].id != frameRateId || isStored || !document) return NodeData::GetDParameter(node, id, value, flags);
    // A Float, as the parameter is a Real. In a document with 25 frames per second this gives 25,
    // not the 30 of the table.
    value = Float(document->GetFps());
    flags |= DESCFLAGS_GET::Got;
    return true;
  }
};
}

// Only the render settings have a data class, through alloc; the next two types bring just a
// create.
void RegisterRenderSettings() {
  RegisterHostNode({.type = NodeType::RenderData,
                    .base = NodeType::ListNode,
                    .name = "Render Setting",
                    .parameters = renderParameters,
                    .alloc = Make<RenderSettingsData>,
                    .create = Create<RenderData>});
  RegisterHostNode(
      {.type = NodeType::VideoPost, .base = NodeType::ListNode, .name = "Video Post", .create = Create<BaseVideoPost>});
  RegisterHostNode({.type = NodeType::MultipassEntry,
                    .base = NodeType::ListNode,
                    .name = "Multi-Pass",
                    .parameters = multipassParameters,
                    .create = Create<MultipassEntry>});
  // Based on the VideoPost registered above, with neither parameters nor functions of its own.
  RegisterHostNode({.type = NodeType::HairVideoPost, .base = NodeType::VideoPost, .name = "Hair Render"});
}
