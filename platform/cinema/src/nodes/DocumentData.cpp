// The document's own settings, layers.
#include "cinema/BaseDocument.h"
#include "cinema/BaseDraw.h"
#include "cinema/src/nodes/ParameterTable.h"

namespace {
// The tables have static storage, so a registration may refer to them for as long as the program
// runs. Frames names only the value 1; its default 0 has no label.
constexpr Parameter documentParameters[] = {
    Table::I(2101, 0, "Colour Profile", "sRGB|Linear|By Linear Workflow"),
    Table::B(2102, true, "Linear Workflow"),
    Table::C(2112, 0.35, 0.38, 0.41, "Default Object Colour"),
    Table::P(2117, Parameter::Unit, "Scale"),
    Table::I(5016, 0, "Frames", "1=Current Frame").Absent(),
    Table::P(50012, Parameter::File, "Asset Folder").Absent(),
};
// View and Render start on and Solo off, so a fresh layer hides nothing.
constexpr Parameter layerParameters[] = {
    Table::C(990001, 1, "Colour"),
    Table::B(990002, false, "Solo"),
    Table::B(990003, true, "View"),
    Table::B(990004, true, "Render"),
};

constexpr Parameter viewParameters[] = {Table::I(1068, 0, "Enhanced Materials")};
}

// All four types rest on ListNode. Document and View also name the class to create, BaseDocument
// and BaseDraw; the other two leave that member at its default.
void RegisterDocumentTypes() {
  RegisterHostNode({.type = NodeType::Document,
                    .base = NodeType::ListNode,
                    .name = "Document",
                    .parameters = documentParameters,
                    .create = Create<BaseDocument>});
  // The scene hook has no settings, hence no table.
  RegisterHostNode({.type = NodeType::SceneHook, .base = NodeType::ListNode, .name = "Scene Hook"});
  RegisterHostNode(
      {.type = NodeType::Layer, .base = NodeType::ListNode, .name = "Layer", .parameters = layerParameters});
  RegisterHostNode({.type = NodeType::View,
                    .base = NodeType::ListNode,
                    .name = "View",
                    .parameters = viewParameters,
                    .create = Create<BaseDraw>});
}
