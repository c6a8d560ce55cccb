#pragma once

#include <fstream>
#include <set>
#include <sstream>

#include "cinema/BaseDocument.h"
#include "cinema/DocumentFile.h"
#include "cinema/NodeMessages.h"
#include "conversion/scene/Conversion.h"
#include "conversion/scene/SceneConverter.h"
#include "conversion/scene/definitions/Document.h"
#include "conversion/scene/definitions/Keeper.h"
#include "plugin/MaterialPlugin.h"
#include "plugin/PluginIds.h"
#include "renderer/MaterialPool.h"
#include "support/RunningPlugin.h"
#include "support/SameLook.h"
#include "utils/NodeUtils.h"

// Small documents, converted for good or for a render.
class ConversionTest : public RunningPlugin {
 protected:
  enum Format : Int32 { Binary = DocumentFormat::Binary, Json = DocumentFormat::Json };

  void TearDown() override {
    BaseDocument::Free(document);
    RunningPlugin::TearDown();
  }

  // The members of a document beside its version, as in "materials": […], "objects": […]
  void open(std::string const& content) {
    BaseDocument::Free(document);
    String error;
    document = ParseDocument(("{ \"cinema\": 1, " + content + " }").c_str(), &error);
    if (!document) throw std::runtime_error(error.ToUtf8());
    document->ExecutePasses(nullptr, true, true, true, BUILDFLAGS(0));
  }

  std::string save(Format format) const {
    std::filesystem::path const path = folder / "document";
    EXPECT_TRUE(SaveDocument(document, Filename(path.c_str()), 0, format));
    std::ifstream file(path, std::ios::binary);
    return (std::stringstream() << file.rdbuf()).str();
  }

  // Converts the document. One undo brings it back as it was, and redo converts it again.
  using Type = SceneConverter::ConversionType;
  void convert(Kestal::Flags<Type> types = Kestal::Flags(Type::Objects) | Type::Materials) {
    std::string const binary = save(Binary), json = save(Json);
    SceneConverter::convertScene(*document, types, {}, true);
    catchUp();
    std::string const converted = save(Json);
    ASSERT_TRUE(document->Undo());
    EXPECT_EQ(save(Json), json);
    EXPECT_TRUE(save(Binary) == binary);
    ASSERT_TRUE(document->Redo());
    EXPECT_EQ(save(Json), converted);
  }

  // Objects look at what they link to, as after a user's edit.
  void catchUp() {
    for (Kestal::Nubrix::Detail::C4DNodeIterator<BaseObject> each(document->GetFirstObject()); each; ++each)
      (*each)->Message(NodeMessage::Changed);
  }

  BaseObject* findObject(char const* name) const { return document->FindObject(name); }
  BaseMaterial* findMaterial(char const* name) const {
    for (BaseMaterial* each = document->GetFirstMaterial(); each; each = each->GetNext())
      if (each->GetName() == name) return each;
    return nullptr;
  }

  // What a layer shader lays over each other, from the top.
  struct Layer {
    std::string name;  // of its shader
    Int32 mode;
    Float opacity;
    bool operator==(Layer const&) const = default;
  };
  static std::vector<Layer> getLayers(BaseShader* shader) {
    std::vector<Layer> layers;
    for (auto const* each = static_cast<LayerShader*>(shader)->GetFirstLayer(); each; each = each->GetNext()) {
      GeData mode, opacity, input;
      each->GetParameter(2000, mode), each->GetParameter(2001, opacity), each->GetParameter(2002, input);
      BaseList2D const* const linked = input.GetLink(nullptr);
      layers.push_back({linked ? linked->GetName().ToUtf8() : "", mode.GetInt32(), opacity.GetFloat()});
    }
    return layers;
  }

  // What a definition, or the task that converts a material, writes for a render; `check` gets the data.
  template<class Writer, class Check> void renderAs(Writer const& write, Check const& check) {
    Kestal::Nubrix::MaterialPool pool;
    pool.initialize(document, Kestal::Nubrix::MaterialPool::Flag::NoHostShading);
    Kestal::Nubrix::RawMaterialData raw;
    Kestal::Nubrix::DisplacementMaterialData displacement;
    Conversion::Keeper keeper{pool, nullptr, raw, displacement};
    write(keeper);
    check(keeper);
    pool.finalize();
  }

  // A material definition, written for a render at once, gives what its node in the document gives.
  template<class Definition> void expectSameOnBothRoads(void (*fill)(Definition&)) {
    Conversion::Document conversion(*document, false);
    Definition inDocument(conversion), inRender;
    fill(inDocument);
    fill(inRender);
    inDocument.save();
    conversion.insert(inDocument);
    auto const write = [&](Conversion::Keeper& keeper) { inRender.save(keeper); };
    renderAs(write, [&](Conversion::Keeper& keeper) { expectLook(keeper, inDocument.getNode()); });
  }

  // What was written for a render looks like this node of the renderer's own.
  static void expectLook(Conversion::Keeper& keeper, BaseMaterial* node) {
    Kestal::Nubrix::RawMaterialData const expected = build(node, keeper.pool);
    SameLook().expect(*keeper.raw.createMaterial()->getDataObject(), *expected.createMaterial()->getDataObject());
    SameLook().expect(Kestal::asGeneric(keeper.displacement),
                      Kestal::asGeneric(getOwn(node).buildDisplacement(node, &keeper.pool, nullptr)));
    EXPECT_EQ(keeper.raw.emits, expected.emits);
  }
  void expectLook(BaseMaterial* converted, BaseMaterial* expected) {
    auto const write = [&](Conversion::Keeper& keeper) {
      keeper.raw = build(converted, keeper.pool);
      keeper.displacement = getOwn(converted).buildDisplacement(converted, &keeper.pool, nullptr);
    };
    renderAs(write, [&](Conversion::Keeper& keeper) { expectLook(keeper, expected); });
  }

  // A foreign material becomes what a general one with these parameters is, in documents and in renders. The word
  // ORANGE in the JSON of both stands for a texture.
  void expectGeneral(Int32 type, std::string const& foreign, std::string const& general) {
    auto const describe = [](std::string const& name, Int32 type, std::string content) {
      for (size_t at; (at = content.find("ORANGE")) != content.npos;)
        content.replace(at, 6, "{\"link\": \"" + name + " shader\"}");
      return "{\"name\": \"" + name + "\", \"type\": " + std::to_string(type) + ", " + content +
             R"(, "shaders": [{"type": 1011107, "params": {"1001": [1, 0.5, 0.25]}, "id": ")" + name + " shader\"}]}";
    };
    constexpr Int32 GENERAL = Kestal::Nubrix::MaterialType::General;
    open(R"("settings": {"2101": 1}, "materials": [)" + describe("foreign", type, foreign) + ", " +
         describe("general", GENERAL, "\"params\": {" + general + "}") + "]");
    auto const write = [&](Conversion::Keeper& keeper) {
      Conversion::Factory::createImplicitTask(*findMaterial("foreign"), &keeper.pool, nullptr)->convert(keeper);
    };
    renderAs(write, [&](Conversion::Keeper& keeper) { expectLook(keeper, findMaterial("general")); });

    convert();
    ASSERT_EQ(findMaterial("foreign")->GetType(), GENERAL);
    expectLook(findMaterial("foreign"), findMaterial("general"));
  }

  // The parameters that a new node has otherwise than its definition. What conversions set to the definition's value is
  // not written, so these need `markChanged`. Switches of sections that a new node has off are among them, too.
  template<class Definition> static std::set<Int32> getDifferences() {
    using Node = std::remove_pointer_t<decltype(std::declval<Definition const&>().getNode())>;
    AutoAlloc<Node> const expected(Definition::TYPE), written(Definition::TYPE);
    std::set<Int32> differences;
    Definition definition(*written);
    auto const check = [&](Conversion::Fields::Field& field) {
      field.markChanged();
      if (auto const* const carried = dynamic_cast<Conversion::Carried*>(&field))
        for (Conversion::Row const& row : carried->rows())
          if (!isAsExpected(*expected, row)) differences.insert(row.id);
    };
    std::apply([&](auto&... section) { (section.forEachField(check), ...); }, Definition::sections(definition));
    definition.save();
    BaseContainer const &before = *expected->GetDataInstance(), &after = *written->GetDataInstance();
    for (Int32 i = 0; GeData const* value = after.DataAt(i); ++i)
      if (!isSame(*value, before.GetData(after.IdAt(i)))) differences.insert(after.IdAt(i));
    return differences;
  }

  BaseDocument* document = nullptr;

 private:
  static BaseNubrixMaterial const& getOwn(BaseMaterial* node) { return *BaseNubrixMaterial::nubrixMaterialCast(node); }
  // Without name and visibility, which conversions do not write for renders.
  static Kestal::Nubrix::RawMaterialData build(BaseMaterial* node, Kestal::Nubrix::MaterialPool& pool) {
    Kestal::Nubrix::RawMaterialData result = getOwn(node).buildMaterial(node, &pool, nullptr);
    result.visibility = {};
    if (auto common = result.getMaterialCommonData()) {
      common->name = Kestal::String();
      result.setMaterialCommonData(*common);
    }
    return result;
  }
  static bool isSame(GeData const& written, GeData const& expected) {
    bool const isMissing = expected.GetType() == DataType::None;  // means 0
    return isMissing ? written.GetFloat() == 0 : written == expected;
  }
  static bool isAsExpected(BaseList2D& node, Conversion::Row const& row) {
    GeData value;
    if (row.type == DataType::Link) return true;  // a new node has none, or an empty one
    if (!node.GetParameter(row.id, value)) return row.preset == 0;
    if (value.GetType() != row.type) return false;
    if (row.type == DataType::Vector) return value.GetVector() == Vector(row.preset, row.preset, row.preset);
    return value.GetFloat() == row.preset;
  }
};
