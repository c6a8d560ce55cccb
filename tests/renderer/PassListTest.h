/*
 * Builds documents from JSON text whose scene hook holds a list of render passes, and turns that
 * list into text or pictures that tests can compare. A test first calls open, or parse for content
 * of its own, which replaces the fixture's document. From then on describe gives the order,
 * nesting and state of the passes as one string, renderLayers evaluates and renders the document
 * and returns the host's layers, and save writes it to the test's folder. These helpers work on
 * the one shared document, so a new call of open invalidates node pointers taken before.
 */
#pragma once

#include "RenderTest.h"
#include "cinema/ColorProfile.h"
#include "cinema/Description.h"
#include "cinema/HyperFile.h"
#include "cinema/NodeMessages.h"
#include "gui/multipass/passes/BasePassInterface.h"

namespace Kestal::Nubrix::Multipass {

// Documents with a list of render passes.
class PassListTest : public RenderTest {
 protected:
  static constexpr Int32 BINARY = DocumentFormat::Binary, READABLE = DocumentFormat::Json;
  static constexpr char HOST_ENTRIES[] = R"({ "params": { "1000": 1 } }, { "params": { "1000": 12 } })";
  static constexpr int WIDTH = 32, HEIGHT = 24;

  // The arguments are the inside of JSON lists and objects, without their brackets, and several
  // passes are parted by commas. The default for the hook switches the list on.
  void open(std::string const& passes, std::string const& hostEntries = HOST_ENTRIES,
            std::string const& hookParameters = R"("10000": true)") {
    parse(R"("hooks": [{ "type": 1037467, "params": { )" + hookParameters + R"( }, "lists": { "CMultipass": [)" +
          passes + R"(] } }], "render": [{ "params": { "5300": 1030480 }, "multipass": [)" + hostEntries +
          R"(], "videoPosts": [{ "type": 1030480, "params": { "2501": 1 } }] }])");
  }
  static constexpr char OBJECTS[] = R"({ "type": 5103, "id": "cam", "pos": [0, 0, -300] }, { "type": 5160 },
      { "type": 1032104, "pos": [-200, 300, -500], "rot": [-0.38, -0.5, 0], "params": { "6125": 30 } })";
  // The frame around the content names "cam" as its camera, so other objects given here should
  // include one with this id.
  void parse(std::string const& content, std::string const& objects = OBJECTS) {
    BaseDocument::Free(document);
    ::String error;
    document = ParseDocument(
        (R"({ "cinema": 1, "camera": "cam", "objects": [)" + objects + "], " + content + " }").c_str(), &error);
    // Stops the test with the parser's message, since the helpers below use the document without a
    // check.
    if (!document) throw std::runtime_error(error.ToUtf8());
  }

  static BaseList2D* getHook(BaseDocument const& from) { return from.FindSceneHook(NubrixMultipassHook::PLUGIN_ID); }
  // The list is asked for by a message and stays with the hook; callers may change it but must not
  // free it.
  static GeListHead* getPasses(BaseDocument const& from) {
    RetrievePrivateData answer;
    EXPECT_TRUE(getHook(from)->Message(NodeMessage::PrivateData, &answer));
    return static_cast<GeListHead*>(answer.data);
  }
  // "Direct:1 Folder:999( -Depth:12 )"; what is off has a minus.
  static std::string describe(GeListNode const* first) {
    std::string text;
    for (; first; first = first->GetNext()) {
      // Writes one node, then its children in brackets by calling itself, then goes on to the
      // next. The cast is valid because the nodes of this list are BaseList2D; const is removed
      // only to read.
      auto& node = static_cast<BaseList2D&>(const_cast<GeListNode&>(*first));
      text += (text.empty() ? "" : " ") + std::string(node.HasBits(NodeBit::Disabled) ? "-" : "") +
              node.GetName().ToUtf8() + ":" + std::to_string(node.GetDataInstance()->GetInt32(PassParameter::Type));
      if (node.GetDown()) text += "( " + describe(node.GetDown()) + " )";
    }
    return text;
  }
  static std::string describe(BaseDocument const& from) {
    return (getHook(from)->GetDataInstance()->GetBool(PassListParameter::Enabled) ? "on: " : "off: ") +
           describe(getPasses(from)->GetFirst());
  }

  // The host's layers after a render, the first that was made first.
  using Layers = std::vector<std::pair<std::string, std::vector<Float32>>>;
  Layers renderLayers() {
    document->ExecutePasses(nullptr, true, true, true, BUILDFLAGS(0));
    AutoAlloc<MultipassBitmap> bitmap(WIDTH, HEIGHT, ColourMode::RgbFloat);
    // Linear, so that the values are compared as light and not as encoded for a screen.
    bitmap->SetProfile(ColorProfile::GetDefaultLinearRGB());
    EXPECT_EQ(render(bitmap), RenderResult::Ok);
    Layers layers;
    // The host keeps its newest layer at the front, so counting down gives the order in which they
    // were made.
    for (Int32 i = bitmap->GetLayerCount() - 1; i >= 0; --i) {
      constexpr Int32 NAME = 1006;
      std::vector<Float32> values(3 * WIDTH * HEIGHT);
      // Row y starts at 3 * WIDTH * y, three floats for each pixel: row 1 at 96 of 2304 values.
      for (int y = 0; y < HEIGHT; ++y) bitmap->GetLayer(i)->GetLine(0, y, WIDTH, &values[3 * WIDTH * y]);
      layers.emplace_back(bitmap->GetLayer(i)->GetParameter(NAME).GetString().ToUtf8(), values);
    }
    return layers;
  }

  std::string save(char const* name, Int32 format) {
    std::string const file = (folder / name).string();
    EXPECT_TRUE(SaveDocument(document, file.c_str(), 0, format));
    return file;
  }
};

}
