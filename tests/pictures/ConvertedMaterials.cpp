// General materials keep their look when they become physical ones.
#include "PictureTest.h"
#include "cinema/BaseMaterial.h"
#include "cinema/NodeMessages.h"
#include "kestal/MainThread.h"
#include "plugin/MaterialParameters.h"
#include "plugin/MaterialPlugin.h"
#include "plugin/PluginIds.h"

namespace Kestal::Nubrix {

namespace {

// What a material sets; "cloth" is a picture, "ramp" a grey one.
constexpr struct {
  // `parameters` is the inside of a JSON object without its braces, which open() pastes into the
  // material called "Look". `name` labels failures and saved pictures.
  char const *name, *parameters;
} LOOKS[] = {{"matte", R"("4300": [0.2, 0.3, 0.6])"},
             {"plastic", R"("4300": [0.8, 0.3, 0.2], "4103": true, "4511": 0.8)"},
             {"weak reflection", R"("4300": [0.3, 0.3, 0.2], "4103": true, "4502": 0.4, "4511": 0.9)"},
             {"lacquer", R"("4300": [0.3, 0.4, 0.8], "4103": true, "4502": 0.1, "4541": 999.0)"},
             {"textured plastic", R"("4301": {"link": "cloth"}, "4103": true, "4501": {"link": "ramp"}, "4511": 0.9)"},
             {"uneven gloss", R"("4300": [0.2, 0.2, 0.2], "4103": true, "4541": 2.9, "4512": {"link": "ramp"})"},
             {"gold", R"("4103": true, "4500": [1, 0.85, 0.5], "4511": 0.75, "4541": 999.0)"},
             {"steel", R"("4103": true, "4502": 0.8, "4511": 0.6, "4541": 20.0)"},
             {"painted metal", R"("4101": false, "4103": true, "4501": {"link": "cloth"}, "4511": 0.6, "4541": 999.0)"},
             {"glass", R"("4101": false, "4103": true, "4104": true)"},
             {"frosted glass", R"("4101": false, "4103": true, "4511": 0.7, "4104": true, "4611": 0.7, "4641": true)"},
             {"bottle", R"("4101": false, "4103": true, "4104": true, "4600": [0.8, 1, 0.8], "4110": true,
                  "4630": [0.3, 0.8, 0.4], "4639": 80.0)"},
             {"wax", R"("4301": {"link": "cloth"}, "4110": true, "4653": 1, "4692": 0.7, "4695": 20.0)"},
             {"leaf", R"("4300": [0.4, 0.7, 0.3], "4102": true, "4401": {"link": "cloth"}, "4405": 0.6)"},
             {"cut-out sign",
              R"("4105": true, "4701": [0.2, 0.1, 0], "4108": true, "4850": 5.0, "4851": {"link": "ramp"}, "4109": true,
                     "4751": {"link": "cloth"}, "4759": true, "4106": true, "4801": 8.0, "4802": {"link": "ramp"})"},
             {"window", R"("4101": false, "4103": true, "4104": true, "4600": [0.8, 0.9, 1], "4642": true)"}};

// Holds the scene of one look at a time. open() builds it and makePhysical() converts the material
// inside it, so the pictures before and after come from the same document.
class ConvertedMaterials : public PictureTest {
 protected:
  // Builds the scene around the given look and makes it the fixture's document. The shaders
  // "cloth" and "ramp" are written into the material for every look, so an entry of LOOKS can link
  // to them by id without declaring them.
  void open(char const* parameters) {
    std::string const json = R"({ "cinema": 1, "settings": {"2101": 0}, "materials": [
        {"id": "look", "type": 1032100, "name": "Look", "params": {)" +
                             std::string(parameters) + R"(}, "shaders": [
          {"id": "cloth", "type": 5833, "params": {"1000": {"file": ")" SOURCE_DIR R"(/examples/cloth.png"}}},
          {"id": "ramp", "type": 5833, "params": {"1000": {"file": ")" FIXTURES R"(/ramp.png"}}} ]},
        {"id": "grey", "type": 1032100, "name": "Grey", "params": {"4300": [0.7, 0.7, 0.7]}},
        {"id": "sky", "type": 1032100, "name": "Sky", "params":
          {"4101": false, "4105": true, "4702": {"link": "image"}, "4703": 0.9}, "shaders":
          [{"id": "image", "type": 5833, "params": {"1000": {"file": ")" FIXTURES R"(/quarters.png"}}}]} ],
      "objects": [
        {"type": 5168, "pos": [0, -50, 0], "params": {"1230": 600.0, "1231": 600.0}, "tags": [{"type": 5616, "material": "grey"}]},
        {"type": 5160, "params": {"1110": 50.0}, "tags": [{"type": 5616, "material": "look"}, {"type": 5612}]},
        {"type": 5105, "tags": [{"type": 5616, "material": "sky"}]},
        {"id": "cam", "type": 5103, "pos": [0, 50, -190], "rot": [0, -0.26, 0]} ],
      "render": [ {"active": true, "params": {"5300": 1030480},
                   "videoPosts": [{"type": 1030480, "params": {"2501": 16}}]} ], "camera": "cam" })";
    // The test opens one document after another, so the previous one has to be freed before its
    // pointer is overwritten.
    BaseList2D::Free(document);
    ::String error;
    document = ParseDocument(json.c_str(), &error);
    ASSERT_TRUE(document) << error.ToUtf8();
  }

  // Asks the document each time instead of keeping a pointer, because the conversion puts another
  // material in place of the old one. This relies on the new material bearing the same name;
  // without a match the result is null.
  BaseMaterial* findLook() const {
    BaseMaterial* material = document->GetFirstMaterial();
    while (material && material->GetName() != ::String("Look")) material = material->GetNext();
    return material;
  }

  // At the button, as the user does.
  void makePhysical() {
    // Not to be used after the command below, which may remove this material from the document.
    BaseMaterial* const material = findLook();
    auto const options = BaseNubrixMaterial::nubrixMaterialCast(material)->getConversionOptions();
    // The choice is stored as an index into the options offered for this very material, so it is
    // looked up by name and does not depend on their order.
    for (int i = 0; i < options.size(); ++i)
      if (options[i].name == String("Physical material"))
        material->GetDataInstance()->SetInt32(CommonMaterial::ConversionChoice, i);
    DescriptionCommand command{DescID(CommonMaterial::ConvertAndReplace)};
    material->Message(NodeMessage::Command, &command);
    // Work that the command leaves to the main thread has to be done before the document is asked
    // for the new material.
    processMainThreadTasks();
    ASSERT_EQ(findLook()->GetType(), MaterialType::Physical);
  }
};

}

// Renders each look, converts it, renders again and compares the two pictures block by block.
TEST_F(ConvertedMaterials, LookTheSame) {
  for (auto const& [name, parameters] : LOOKS) {
    SCOPED_TRACE(name);
    open(parameters);
    // Has to be rendered before makePhysical(), which changes the document itself.
    Picture const before = renderDocument();
    makePhysical();
    Picture const after = renderDocument();
    // Saved ahead of the comparison, so the pictures are there whether it passes or not.
    if (std::getenv("PICTURE_FOLDER"))
      save(before, name + std::string(".before")), save(after, name + std::string(".after"));

    float worst = 0;
    for (int row = 0; row < HEIGHT / BLOCK; ++row)
      for (int column = 0; column < WIDTH / BLOCK; ++column) {
        Rgb const a = before.getBlock(column, row), b = after.getBlock(column, row);
        // Differences are measured against the brightest channel of the block, so that a dark
        // channel does not count too much. If 0.8, 0.3, 0.2 becomes 0.8, 0.33, 0.2, the difference
        // is 0.03 / 0.8 = 0.0375 and passes; against its own channel it would be 0.1.
        float const light = std::max({a.r, a.g, a.b});
        worst =
            std::max({worst, std::abs(a.r - b.r) / light, std::abs(a.g - b.g) / light, std::abs(a.b - b.b) / light});
      }
    // The limit holds for the worst channel of the worst block of this look; `worst` starts again
    // at zero for the next one.
    EXPECT_LT(worst, 0.05f);
  }
}

}
