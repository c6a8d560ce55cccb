/*
 * Checks the text that dumpContainer() and dumpDocument() write for nodes and documents. The tests
 * build a few nodes, let the dump write into a Logger and compare the whole console text, so a
 * change in indentation, order or wording shows up here.
 */
#include "utils/debugging/NodeDump.h"

#include <regex>

#include "cinema/BaseMaterial.h"
#include "cinema/BaseObject.h"
#include "cinema/NodeTypes.h"
#include "plugin/PluginIds.h"
#include "support/RunningPlugin.h"

using namespace Kestal;
using namespace Kestal::Nubrix;

class NodeDumps : public RunningPlugin {
 protected:
  // What the console shows, without the nodes' addresses.
  template<class Dump> static std::string print(Dump dump) {
    {
      // The logger sends its text when it is destroyed, so this scope has to end before the lines
      // are taken.
      Logger logger(Logger::Kind::Info);
      dump(logger);
    }
    std::string text;
    for (std::string const& line : takeLines()) text += line + "\n";
    // Addresses differ from run to run; "@0x" and its digits shrink to "@" to make the text
    // comparable.
    return std::regex_replace(text, std::regex("@0x[0-9a-f]+"), "@");
  }
  static BaseList2D* make(Int32 type, char const* name) {
    BaseList2D* const node = BaseList2D::Alloc(type);
    node->SetName(name);
    // The expected text lists just the values a test sets itself, so the node has to start without
    // others.
    node->SetData({});
    return node;
  }
};

TEST_F(NodeDumps, ShowNamedParametersAndLinkedNodes) {
  BaseList2D *first = make(ShaderType::ColorMix, "first"), *second = make(ShaderType::ColorMix, "second");
  BaseContainer& data = *first->GetDataInstance();
  data.SetVector(11701, Vector(1, 0.5, 0));
  data.SetLink(11702, second);
  data.SetFloat(11703, 0.25);
  data.SetInt32(5, 5);  // not in the description
  data.SetInt32(11705, 3);
  // 2 to the power of 40 does not fit into 32 bits and must appear in full, as a long64.
  data.SetInt64(11709, 1LL << 40);
  // The link back closes a circle. The dump has to notice that it has already shown the first node
  // and print "(see above)" instead of descending without end.
  second->GetDataInstance()->SetLink(11702, first);
  // The second node stores other types under the same ids. Names come from the description, but
  // the type shown is that of the stored value, so "Brightness" can be a string here and a real
  // above.
  second->GetDataInstance()->SetString(11703, "text");
  second->GetDataInstance()->SetFilename(11704, Filename("/a.png"));
  second->GetDataInstance()->SetLink(11705, nullptr);
  // A type the dump cannot print is reported by its number, and the dump carries on.
  second->GetDataInstance()->SetTime(11709, {});

  EXPECT_EQ(print([&](Logger& logger) { dumpContainer(*first, logger); }), R"(==================================
"Nubrix Colour Mix" "first" @
  11701: "Colour" real = 1/0.5/0
  11702: "Texture" link:
    "Nubrix Colour Mix" "second" @
      11702: "Texture" link:
        "Nubrix Colour Mix" "first" @ (see above)
      11703: "Brightness" string = "text"
      11704: "Mix amount" filename = "/a.png"
      11705: "Mix mode" link:
        nullptr
      11709: "Invert" = unsupported type 22
  11703: "Brightness" real = 0.25
  11705: "Mix mode" long = 3
  11709: "Invert" long64 = 1099511627776
==================================

)");
  // These nodes were not inserted into a document, so the test frees them itself.
  BaseList2D::Free(first);
  BaseList2D::Free(second);
}

TEST_F(NodeDumps, ShowAllObjectsAndMaterials) {
  BaseDocument* document = BaseDocument::Alloc();
  auto* const parent = static_cast<BaseObject*>(make(Onull, "parent"));
  auto* const last = static_cast<BaseObject*>(make(Onull, "last"));
  document->InsertObject(parent, nullptr, nullptr);
  make(Onull, "child")->InsertUnder(parent);
  last->InsertAfter(parent);
  document->InsertMaterial(static_cast<BaseMaterial*>(make(MaterialType::General, "material")), nullptr);

  // Children follow their parent before its next sibling, and the list is flat: "child" is not
  // indented below "parent".
  EXPECT_EQ(print([&](Logger& logger) { dumpDocument(document, logger); }), R"(
##### Document @ #####
  ## Objects ##
    "Null" "parent" @
    "Null" "child" @
    "Null" "last" @
  ## Materials ##
    "Nubrix Material" "material" @

)");
  // Frees the inserted objects and the material too.
  BaseDocument::Free(document);
}
