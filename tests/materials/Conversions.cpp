// Materials that become others at the buttons of their panel.
#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseObject.h"
#include "cinema/BaseTag.h"
#include "cinema/DocumentFile.h"
#include "cinema/HyperFile.h"
#include "cinema/NodeMessages.h"
#include "cinema/NodeTypes.h"
#include "conversion/PhysicalConversion.h"
#include "kestal/MainThread.h"
#include "materials/LightMaterialParameters.h"
#include "plugin/MaterialParameters.h"
#include "plugin/MaterialPlugin.h"
#include "plugin/PluginIds.h"
#include "support/RunningPlugin.h"

using namespace Kestal::Nubrix;

namespace {

// A general material with a texture that changes another one, on an object; its reflections are hidden.
constexpr char DOCUMENT[] = R"({ "cinema": 1,
  "materials": [
    {"id": "other", "name": "Other", "type": 1032100},
    {"id": "sign", "name": "Sign", "type": 1032100,
     "params": {"4105": true, "4701": [0.9, 0.3, 0.1], "4702": {"link": "stripes"}, "4220": 7, "4202": false},
     "shaders": [ {"id": "stripes", "type": 1011128, "params": {"1001": {"link": "noise"}}},
                  {"id": "noise", "type": 1011116} ]},
    {"id": "last", "name": "Last", "type": 1032100} ],
  "objects": [ {"type": 5159, "tags": [ {"type": 5616, "material": "sign"} ]} ] })";

class Conversions : public RunningPlugin {
 protected:
  void SetUp() override {
    RunningPlugin::SetUp();
    document = ParseDocument(DOCUMENT);
    ASSERT_TRUE(document);
  }
  void TearDown() override {
    // The document goes first, while the plugin that its materials belong to is still running.
    BaseDocument::Free(document);
    RunningPlugin::TearDown();
  }

  // Gives the first material of that name, or null. Tests call it again after a conversion, since
  // a pointer taken before may belong to a replaced material.
  BaseMaterial* find(char const* name) const {
    BaseMaterial* material = document->GetFirstMaterial();
    while (material && material->GetName() != String(name)) material = material->GetNext();
    return material;
  }
  // Writes the whole document as JSON to a file in memory. Two equal texts mean that nothing that
  // is saved differs.
  std::string getText() const {
    constexpr Int32 JSON = DocumentFormat::Json;
    Filename const file("mfs://conversion");
    std::vector<UChar> bytes;
    EXPECT_TRUE(SaveDocument(document, file, 0, JSON) && ReadWholeFile(file, bytes));
    return {bytes.begin(), bytes.end()};
  }
  // The parameter holds the position in the list of options, which is looked up by name. If no
  // option has the name, the former choice stays.
  void choose(BaseMaterial& material, char const* kind) {
    auto const options = BaseNubrixMaterial::nubrixMaterialCast(&material)->getConversionOptions();
    for (int i = 0; i < options.size(); ++i)
      if (options[i].name == Kestal::String::fromAscii(kind))
        material.GetDataInstance()->SetInt32(CommonMaterial::ConversionChoice, i);
  }
  void press(BaseMaterial& material, Int32 button) {
    DescriptionCommand command{DescID(button)};
    material.Message(NodeMessage::Command, &command);
    // Part of the work may be queued for the main thread, so the result can be relied on after
    // this call.
    Kestal::processMainThreadTasks();
  }

  BaseDocument* document = nullptr;
};

}

TEST_F(Conversions, OneUndoBringsTheDocumentBack) {
  for (char const* kind : {"Light material", "Physical material"})
    for (Int32 const button : {CommonMaterial::Convert, CommonMaterial::ConvertAndReplace}) {
      SCOPED_TRACE(testing::Message() << kind << ", " << button);
      choose(*find("Sign"), kind);
      // Taken after the choice is made, so that the choice itself does not count as a difference
      // after undo.
      std::string const before = getText();
      press(*find("Sign"), button);
      EXPECT_NE(getText(), before);
      // One step has to cover everything the button did. It also restores the document for the
      // next round.
      EXPECT_TRUE(document->Undo());
      EXPECT_EQ(getText(), before);
    }
}

TEST_F(Conversions, TakeOverTexturesAndObjects) {
  choose(*find("Sign"), "Light material");
  press(*find("Sign"), CommonMaterial::ConvertAndReplace);
  // The new material has taken over the name, so the same search now finds the converted one.
  BaseMaterial* const lamp = find("Sign");
  ASSERT_TRUE(lamp && lamp->GetType() == MaterialType::Light);
  EXPECT_EQ(static_cast<TextureTag*>(document->GetFirstObject()->GetTag(NodeType::TextureTag))->GetMaterial(), lamp);
  BaseContainer const& c = *lamp->GetDataInstance();
  BaseList2D* const texture = c.GetLink(LightMaterialParameter::Emission.texture, document);
  // The texture has to belong to the new material, because a link to a shader of the replaced one
  // would not last.
  ASSERT_TRUE(texture && texture->GetMain() == lamp);
  constexpr Int32 INPUT = 1001;
  // The stripes are fed by the noise through this parameter, so the link between two textures has
  // to be carried over as well.
  EXPECT_TRUE(texture->GetDataInstance()->GetLink(INPUT, document));
  // The id 7 and the hidden reflections are settings common to both kinds of material and come
  // from the document text above.
  EXPECT_EQ(c.GetInt32(CommonMaterial::MaterialId), 7);
  EXPECT_FALSE(c.GetBool(CommonMaterial::VisibleInReflections));
}

TEST_F(Conversions, NameWhatNeedsALook) {
  ConversionReport report;
  for (char const* name : {"Ring", "Coin", "Bottle"}) {
    auto const material = Kestal::makeEntity<NativeMtlHandle>();
    CommonMtlData common;
    common.name = Kestal::String::fromAscii(name);
    material->data.common = common;
    material->data.fresnelIor = 20.f;
    material->data.reflect = Kestal::Rgb(1, 0.8f, 0.5f);
    // Bottle also refracts, which sets it apart from the other two in the report. The comparison
    // is of the text, not of pointers.
    if (name == std::string("Bottle")) material->data.refract = Kestal::Rgb(0.5f, 1, 0.5f);
    convertLegacyMaterialToPhysical(material, &report);
  }
  // Clears older output, so that the lines counted below are those of the report.
  ClearConsole();
  report.showInErrorWindow();
  std::vector<std::string> const lines = takeLines();
  // Three materials give two lines: Ring and Coin share a remark and are joined in the order of
  // conversion, while Bottle has its own.
  ASSERT_EQ(lines.size(), 2u);
  EXPECT_TRUE(lines[0].ends_with(": Ring, Coin")) << lines[0];
  EXPECT_TRUE(lines[1].ends_with(": Bottle")) << lines[1];
}
