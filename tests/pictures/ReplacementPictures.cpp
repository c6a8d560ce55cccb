// Shaders of the host look the same whether the host evaluates them or a map of the core stands in for them.
#include <atomic>
#include <thread>

#include "PictureTest.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseShader.h"
#include "cinema/HyperFile.h"
#include "cinema/NodeTypes.h"
#include "materials/maps/AbstractCinemaMap.h"
#include "materials/replacements/ShaderReplacements.h"
#include "renderer/MaterialPool.h"
#include "tintora/testing/FixedShadeContext.h"

namespace Kestal::Nubrix {

namespace {

// What a layer shader holds, the top layer first.
struct TestLayer {
  enum Kind : Int32 { Folder = 1, Texture = 2 };
  // The tests fill these fields by position, as in {Folder, 3, 0.7, 0, {...}}, so a new field
  // belongs at the end, where it shifts none of them.
  Kind kind;
  Int32 mode = 1;
  double opacity = 1;
  int texture = 0;  // 0 to 2: `a` to `c`; -1: none
  std::vector<TestLayer> children;
  bool isActive = true;
};

struct Specimen {
  // Each @ in the text becomes the index of the specimen, so "a@" names the texture that belongs
  // to this very card.
  std::string shader;  // on its card; `a` and `b` are textures
  std::vector<TestLayer> layers;
  bool isTurned = false;  // shows its back
};

// Cards side by side, each glowing with its shader; backs do not glow but are lit.
class ReplacementPictures : public PictureTest {
 protected:
  // Each specimen gets one block of the picture, row by row from the upper left.
  static constexpr int COLUMNS = WIDTH / BLOCK, ROWS = HEIGHT / BLOCK;

  // Builds one document with a material and a card for each specimen, in their order. Layer lists
  // are put in afterwards, since the JSON text does not carry them. A failed assertion leaves just
  // this method, so a caller that goes on to use the document has to ask HasFatalFailure.
  void show(std::vector<Specimen> const& specimens) {
    ASSERT_LE(specimens.size(), size_t(COLUMNS * ROWS));
    std::string materials, cards;
    for (int i = 0; i < int(specimens.size()); ++i) {
      materials += makeMaterial(i, specimens[i]);
      cards += makeCard(i, specimens[i].isTurned);
    }
    std::string const json = R"({ "cinema": 1, "settings": {"2101": 0}, "materials": [)" + materials +
                             R"(], "objects": [)" + cards +
                             R"({"type": 1032104, "pos": [0, 0, -400], "params": {"6032": 200, "6033": 200}},
            {"id": "cam", "type": 5103, "pos": [0, 0, -300]}], "camera": "cam", "render": [{"active": true,
            "params": {"5300": 1030480}, "videoPosts": [{"type": 1030480, "params": {"2501": 2}}]}]})";
    ::String error;
    document = ParseDocument(json.c_str(), &error);
    ASSERT_TRUE(document) << error.ToUtf8();
    // Materials and specimens are walked in step, which works because the text lists the materials
    // in the order of the specimens.
    BaseMaterial* material = document->GetFirstMaterial();
    for (Specimen const& specimen : specimens) {
      if (!specimen.layers.empty()) setLayers(*material->GetFirstShader(), specimen.layers);
      material = material->GetNext();
    }
  }

  using Replacements = std::vector<BaseNubrixShaderReplacement*>;
  // The list of replacements is shared by the whole program. What it held is returned, so that the
  // caller can put it back with a second call; otherwise later tests would run with the wrong
  // ones. Just pointers change hands, so the replacements in use have to outlive their stay in the
  // list.
  static Replacements exchangeReplacements(Replacements const& used) {
    auto& replacements = BaseNubrixShaderReplacement::replacements;
    Replacements const registered(replacements.begin(), replacements.end());
    replacements.clear();
    for (BaseNubrixShaderReplacement* replacement : used) replacements.push_back(replacement);
    return registered;
  }
  // With an empty list nothing stands in for the shaders, and the host evaluates them itself.
  Picture renderWith(Replacements const& used) {
    Replacements const registered = exchangeReplacements(used);
    Picture const picture = renderDocument();
    exchangeReplacements(registered);
    return picture;
  }

  // Renders the same document twice, first without replacements and then with the given one alone,
  // and compares the two block by block. Each card is judged on its own, so a failure names the
  // specimen.
  void expectSameWith(BaseNubrixShaderReplacement& replacement, std::vector<Specimen> const& specimens) {
    show(specimens);
    // An assertion in show returns from show alone; without this line the test would go on with a
    // document that may be null.
    if (HasFatalFailure()) return;
    document->SetTime(BaseTime(1));  // also what could move stands still
    Picture const expected = renderWith({}), shown = renderWith({&replacement});
    if (std::getenv("PICTURE_FOLDER")) save(shown, "shown"), save(expected, "expected");
    for (int i = 0; i < int(specimens.size()); ++i) {
      float largest = 0, brightest = 0;
      for (int y = 1; y < BLOCK - 1; ++y)  // edges show a little of the next card
        for (int x = 1; x < BLOCK - 1; ++x)
          for (int c = 0; c < 3; ++c) {
            // The block of a card follows from its index: card COLUMNS + 2 is the third one in the
            // second row. This has to fit the places that makeCard gives.
            int const column = i % COLUMNS * BLOCK + x, row = i / COLUMNS * BLOCK + y;
            float const value = expected.at(column, row)[c];
            largest = std::max(largest, std::abs(shown.at(column, row)[c] - value));
            brightest = std::max(brightest, value);
          }
      // This is the largest difference of a single channel at a single pixel, not a mean, so a
      // small spot that is wrong fails too.
      EXPECT_LT(largest, 1e-3f) << i << ": " << specimens[i].shader;
      // Two black cards would agree perfectly, so a card also has to show something.
      EXPECT_GT(brightest, 0.01f) << i << " shows nothing";
    }
  }

 private:
  // Gives each material its own shaders, with the index in their ids, as links are resolved by id
  // across the document. The textures `a`, `b` and `c` are children of the tested shader in this
  // order, on which link relies. A turned card takes the shader under "4301" instead of as glow,
  // because its back is seen by lamplight.
  static std::string makeMaterial(int index, Specimen const& specimen) {
    std::string const number = std::to_string(index);
    std::string shader = specimen.shader;
    // The number holds no @ itself, so each round removes one and the loop ends.
    for (size_t at; (at = shader.find('@')) != std::string::npos;) shader.replace(at, 1, number);
    return R"({"id": "m)" + number + R"(", "type": 1032100, "params": {)" +
           (specimen.isTurned ? R"("4301")" : R"("4101": false, "4105": true, "4702")") + R"(: {"link": "s)" + number +
           R"("}}, "shaders": [{"id": "s)" + number + "\", " + shader + R"(, "shaders": [
             {"id": "a)" +
           number + R"(", "type": 1011116, "params":
               {"1001": 2021, "1022": 2099, "1002": 2, "1009": [1, 0.4, 0], "1010": [0, 0.5, 0.9]}},
             {"id": "b)" +
           number + R"(", "type": 1011116, "params":
               {"1001": 2013, "1022": 2099, "1002": 5, "1009": [0.3, 0.9, 0.6], "1010": [0.7, 0.2, 0.4]}},
             {"id": "c)" +
           number + R"(", "type": 1011107, "params": {"1001": [0.5, 0.5, 0.5]}}]}]}, )";
  }
  // With two vertex maps, one of which lacks the last point.
  static std::string makeCard(int index, bool isTurned) {
    constexpr int SIZE = 25;
    // A card is 10 wide and scaled by 2.5, which gives 25, so neighbours touch without a gap.
    // Columns count from the left and rows from the top: in row 0 the lower edge is at (ROWS / 2 -
    // 1) * 25 and the upper one at ROWS / 2 * 25.
    int const left = (index % COLUMNS - COLUMNS / 2) * SIZE, bottom = (ROWS / 2 - 1 - index / COLUMNS) * SIZE;
    std::string const number = std::to_string(index);
    // The reversed order of points flips the normal of the polygon, while its place and outline
    // stay the same.
    return R"({"type": 5100, "pos": [)" + std::to_string(left) + ", " + std::to_string(bottom) +
           R"(, 0], "scale": [2.5, 2.5, 1], "points": [[0, 0, 0], [0, 10, 0], [10, 10, 0], [10, 0, 0]], "polygons": [)" +
           (isTurned ? "[3, 2, 1, 0]" : "[0, 1, 2, 3]") +
           R"(], "tags": [{"type": 5671, "uvw": [[[0, 1, 0], [0, 0, 0], [1, 0, 0], [1, 1, 0]]]},
                          {"type": 9000021, "id": "v)" +
           number + R"(", "weights": [0.1, 0.9, 0.4, 0.7]},
                          {"type": 9000021, "id": "w)" +
           number + R"(", "weights": [0.1, 0.9, 0.4]},
                          {"type": 5616, "params": {"1004": 6}, "material": "m)" +
           number + "\"}]}, ";
  }

  // A layer list can only be read from a file.
  static void setLayers(BaseShader& shader, std::vector<TestLayer> const& layers) {
    // Writes the list to a file in memory, reads it back as the custom data type and stores it in
    // the shader. The texture links come last, since the written list holds null links.
    constexpr Int32 LAYERS = 1001, LAYER_LIST = 1011131;
    MemoryFileStruct* memory = MemoryFileStruct::Alloc();
    Filename name;
    name.SetMemoryWrite(memory);
    AutoAlloc<HyperFile> file;
    file->Open(1, name, FILEOPEN::Write);
    write(*file, layers);
    // The file has to be closed before it is opened again for reading, and both times with the
    // same identifier, 1, as a HyperFile checks it.
    ASSERT_TRUE(file->Close() && file->Open(1, name, FILEOPEN::Read));
    GeData list = GeData::MakeDefault(LAYER_LIST);
    ASSERT_TRUE(FindCustomDataType(LAYER_LIST)->ReadData(list.GetCustomData(LAYER_LIST), file, 2));
    // The name merely refers to this memory, so it is released after the last read.
    MemoryFileStruct::Free(memory);
    shader.GetDataInstance()->SetData(LAYERS, list);
    // The links go into the shader's own list, which is why this follows SetData; GetFirstShader
    // gives `a`, from which the other textures are counted.
    link(static_cast<LayerShader&>(shader).GetFirstLayer(), layers, *static_cast<BaseShader*>(shader.GetFirstShader()));
  }
  // The order and the types of these values are the format that ReadData expects: leaving one out
  // or swapping two would shift whatever follows. The number of layers comes first, at each depth
  // of folders.
  static void write(HyperFile& file, std::vector<TestLayer> const& layers) {
    file.WriteInt32(Int32(layers.size()));
    file.WriteInt32(3);
    for (TestLayer const& layer : layers) {
      file.WriteInt32(layer.kind);
      file.WriteBool(false);
      file.WriteString("Layer");
      file.WriteInt32(0);
      file.WriteInt32(0);
      file.WriteInt32(layer.mode);
      file.WriteFloat(layer.opacity);
      // Here the two kinds part: a folder goes on with a flag and its own nested list, a texture
      // with a link.
      if (layer.kind == TestLayer::Folder) {
        file.WriteBool(true);
        write(file, layer.children);
      } else {
        file.WriteLink(nullptr);
      }
      file.WriteBool(layer.isActive);
    }
  }
  // Walks the layers of the shader and those of the test in step, so both need the same order and
  // nesting. `first` goes down unchanged, because the textures are children of the shader and not
  // of the folders.
  static void link(LayerShaderLayer* target, std::vector<TestLayer> const& layers, BaseShader& first) {
    constexpr Int32 TEXTURE = 2002;
    for (TestLayer const& layer : layers) {
      // For an empty folder the inner loop has no round, so it does not matter what GetFirstChild
      // returns.
      if (layer.kind == TestLayer::Folder) link(target->GetFirstChild(), layer.children, first);
      if (layer.kind == TestLayer::Texture && layer.texture >= 0) {
        BaseList2D* texture = &first;
        // Counts on from `a`: texture 0 takes no step, texture 2 takes two and arrives at `c`. A
        // texture of -1 is left out above and keeps its null link.
        for (int i = 0; i < layer.texture; ++i) texture = texture->GetNext();
        target->SetParameter(TEXTURE, GeData(texture));
      }
      target = target->GetNext();
    }
  }
};

}

TEST_F(ReplacementPictures, NormalDirection) {
  std::string const colors = R"("type": 1011107, "params": {"1001": [0.9, 0.3, 0.1], "1002": [0.1, 0.4, 0.8]})";
  // an amount is no colour for the eye
  std::string const amount = R"("type": 1057236, "params": {"23011": [0.9, 0.1, 0.5], "23021": [0.1, 0.5, 0.2],
                                                            "23003": 1, "23004": {"link": "c@"}})";
  NormalDirectionShaderReplacement replacement;
  // Four cards: the colours from the front, the same from behind, the shader with its defaults,
  // and the amounts with `c` linked.
  expectSameWith(replacement, {{colors}, {colors, {}, true}, {R"("type": 1011107)"}, {amount}});
}

TEST_F(ReplacementPictures, Filter) {
  // Each text is added to the parameters of a filter over `a`; what it does not mention keeps its
  // default. The value 6.283185307179586 is a full turn, 2 pi, where a wrong wrap of the hue would
  // show.
  char const* const CHANGES[] = {
      R"("1005": false)", R"("1002": 1.2)",
      R"("1002": -0.8)",  // below red the circle of hues goes on
      R"("1002": 6.283185307179586, "1003": 0.1)", R"("1003": 0.5, "1004": -0.2)", R"("1003": -0.5, "1004": 0.3)",
      R"("1002": 2.0, "1003": 0.7, "1005": true)", R"("1006": 0.2)", R"("1007": 0.4, "1006": 0.3)", R"("1007": -0.6)",
      R"("1007": -1)", R"("1011": 2.2)", R"("1010": true, "1008": 0.2, "1009": 0.6)",
      R"("1010": false, "1008": 0.2, "1009": 0.6, "1004": 0.1)",
      R"("10003": {"custom": 1009060, "data": [[0, 0.2], [0.3, 0.9], [1, 0.4]]})",
      R"("10002": {"custom": 1009060, "data": [[0, 1], [1, 0]]}, "10005": {"custom": 1009060, "data": [[0, 0.5], [1, 1]]})",
      // steep at its end
      R"("10004": {"custom": 1009060, "data": [[0, 0, [0, 0, 0], [0, 0.9, 0], 0], [1, 1, [-0.5, -0.5, 0], [0, 0, 0], 0]]})",
      R"("10004": {"custom": 1009060, "data": [[0, 1], [1, 0]]}, "10006": false, "1002": 0.3)",
      R"("1002": 0.5, "1010": true, "1009": 0.8, "1006": 0.1, "1011": 0.5, "10002": {"custom": 1009060, "data": [[0, 0.1], [0.5, 0.3], [1, 1]]})"};
  std::vector<Specimen> specimens;
  for (char const* change : CHANGES)
    specimens.push_back({R"("type": 1011128, "params": {"1001": {"link": "a@"}, )" + std::string(change) + "}"});
  FilterShaderReplacement replacement;
  expectSameWith(replacement, specimens);
}

TEST_F(ReplacementPictures, Layers) {
  using enum TestLayer::Kind;
  // Modes 0 to 19 blend a layer with what lies below and are run through in the loop. Mode 20 is
  // kept out of it and tried in the lists further down.
  constexpr Int32 MASK = 20;
  std::string const shader = R"("type": 1011123)";
  std::vector<Specimen> specimens;
  // Each mode is tried with `b` over `a`, once at full opacity and once at 0.4, as a blend can be
  // right at 1 and still be mixed wrongly in between. That makes 40 cards, and the 9 lists bring
  // them to 49, which have to fit into one picture.
  for (Int32 mode = 0; mode < MASK; ++mode) {
    specimens.push_back({shader, {{Texture, mode, 1, 1}, {Texture}}});
    specimens.push_back({shader, {{Texture, mode, 0.4, 1}, {Texture}}});
  }
  TestLayer const a{Texture}, b{Texture, 1, 1, 1}, hidden{Texture, 11, 1, 1, {}, false}, mask{Texture, MASK, 1, 1};
  // Top layer first. These lists combine what the loop above tries singly: hidden layers, missing
  // textures, folders that are empty or nested, and masks between layers, inside a folder or as a
  // folder.
  std::vector<TestLayer> const LISTS[] = {
      {hidden, a},
      {{Texture, 1, 0.3, -1}, a},                         // black without a texture
      {{Texture, 2, 1, 1}, mask, {Texture, 11, 0.5}, a},  // a mask acts on what lies above
      {{Folder, 3, 0.7, 0, {{Texture, 2, 1, 0}, b}}, a},
      {{Folder, 1, 0.5, 0, {{Texture, 12, 0.5}, b}}, a},  // folders are opaque whatever lies in them
      {{Folder, 1, 0.5, 0, {}}, a},
      {{Folder, 1, 1, 0, {b}}, mask, a},
      {b, {Folder, MASK, 1, 0, {{Texture, 2, 1, 0}, b}}, a},
      {{Texture, 2, 1, 1}, {Folder, 1, 0.6, 0, {b, mask, {Folder, 13, 1, 0, {a, b}}, b}}, a}};
  for (std::vector<TestLayer> const& layers : LISTS) specimens.push_back({shader, layers});
  LayerShaderReplacement replacement;
  expectSameWith(replacement, specimens);
}

// Shaders of the host know no alpha, so these values are worked out by hand.
TEST_F(ReplacementPictures, LayersAndMasksCoverAsMuchAsTheirAlphaSays) {
  using enum TestLayer::Kind;
  // A constant map of value 0.8 and alpha 0.5. The two numbers differ, so a result shows whether
  // the alpha was applied, left out or applied twice.
  struct HalfCovered final : EntityClass<HalfCovered, AbstractCinemaMap> {
    RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override { return {{0.8f, 0.8f, 0.8f}, 0.5f}; }
    MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override { return {0.8f, 0.5f}; }
  };
  struct : BaseNubrixShaderReplacement {
    // Accepts whichever shader it is asked about, so the textures below the layer shader turn into
    // the half covered map.
    bool canReplace(BaseShader*, MapProperties) const override { return true; }
    EntityHolder<IMap> buildMap(BaseNubrixShader::BuildShaderData const&, BaseShader*) const override {
      return makeEntity<HalfCovered>();
    }
  } halfCovered;
  TestLayer const layer{Texture}, faint{Texture, 1, 0.5}, mask{Texture, 20};
  // Worked out over black: one layer gives 0.8 * 0.5 = 0.4, at opacity 0.5 it gives 0.2. The mask
  // counts as 0.8 * 0.5 = 0.4 too, which leaves 0.4 * 0.4 = 0.16 of the layer. A folder in mode 1
  // at full opacity changes nothing.
  struct {
    std::vector<TestLayer> layers;
    float expected;
  } const CASES[] = {{{layer}, 0.4f}, {{faint}, 0.2f}, {{layer, mask}, 0.16f}, {{{Folder, 1, 1, 0, {layer}}}, 0.4f}};

  // Just the half covered one is registered. The replacement for layers is called directly below,
  // so it does not have to be in the list.
  Replacements const registered = exchangeReplacements({&halfCovered});
  for (auto const& test : CASES) {
    show({{R"("type": 1011123)", test.layers}});
    MaterialPool pool;
    // The pool is set up for the current document before a map is built with it, and anew for each
    // case, because show makes another document.
    pool.initialize(document, MaterialPool::Flag::NoHostShading);
    LayerShaderReplacement const layers;
    BaseNubrixShaderReplacement const& replacement = layers;
    EntityHolder<IMap> const map =
        replacement.buildMap({document, &pool}, document->GetFirstMaterial()->GetFirstShader());
    RgbAlpha const color = map->evalColorImpl(FixedShadeContext(), nullptr);
    EXPECT_NEAR(color.r, test.expected, 1e-6) << "case " << &test - CASES;
    // What no layer covers is black and not transparent, so the result as a whole is opaque.
    EXPECT_EQ(color.a, 1);
    pool.finalize();
  }
  exchangeReplacements(registered);
}

// Neighbours in time see other sides of the surface, at any depth of folders.
TEST_F(ReplacementPictures, AnyNumberOfThreadsBlendsLayersAtOnce) {
  using enum TestLayer::Kind;
  // Texture 2 is `c`, whose colour depends on the side that is seen.
  TestLayer const side{Texture, 11, 0.5, 2};
  // The same layer occurs outside, in a folder and in a folder within that one, so a value kept
  // between calls at one of these depths would be caught.
  show({{R"("type": 1011123)", {side, {Folder, 11, 0.5, 0, {side, {Folder, 1, 0.5, 0, {side}}}}, side}}});
  MaterialPool pool;
  pool.initialize(document, MaterialPool::Flag::NoHostShading);
  LayerShaderReplacement const layers;
  BaseNubrixShaderReplacement const& replacement = layers;
  EntityHolder<IMap> const map =
      replacement.buildMap({document, &pool}, document->GetFirstMaterial()->GetFirstShader());
  // Each call has its own context, so the map is what the threads share.
  auto const evaluate = [&](bool isBack) {
    FixedShadeContext context;
    context.backsideHit = isBack;
    return map->evalColorImpl(context, nullptr).r;
  };
  // Worked out on one thread before the others start, as the values to compare with.
  float const expected[] = {evaluate(false), evaluate(true)};
  // If both sides looked the same, a mix-up between threads could not be seen.
  EXPECT_NE(expected[0], expected[1]);

  constexpr int THREADS = 24, POINTS = 2000;
  std::atomic<int> wrong = 0;
  std::vector<std::jthread> threads;
  for (int t = 0; t < THREADS; ++t)
    threads.emplace_back([&, t] {
      // Thread 0 begins with the front and thread 1 with the back, and each changes sides at every
      // point. The comparison is exact, since the same input has to give the same bits on each
      // thread.
      for (int i = 0; i < POINTS; ++i) wrong += evaluate((t + i) % 2) != expected[(t + i) % 2];
    });
  // Destroying a jthread joins it, so after this line the count is final, and the pool and the
  // locals that the threads refer to are no longer in use by them.
  threads.clear();
  EXPECT_EQ(wrong, 0);
  pool.finalize();
}

TEST_F(ReplacementPictures, Noise) {
  char const* const KINDS[] = {R"("1022": 2099)",
                               R"("1022": 2100)",
                               R"("1022": 2101, "1002": 0.3)",
                               R"("1022": 2102)",
                               R"("1022": 2103, "1002": 60)",
                               R"("1022": 2104)",
                               R"("1022": 2105, "1003": [0.5, 1, 1])",
                               R"("1001": 2021, "1007": 2.5)",
                               R"("1001": 2021, "1011": true, "1024": 7)",
                               R"("1001": 2027, "3000": true)",
                               R"("1001": 2029, "1012": 1.5)",
                               R"("1013": 0.4, "1014": 0.6)",
                               R"("1013": 0.5, "1014": 0.5)",
                               R"("1015": 0.1, "1016": -0.5)",
                               R"("1016": 0.3, "1015": 0.3)",
                               R"("1022": 2099, "1002": 0.5, "1005": 2, "1023": 2.5)"};
  std::vector<Specimen> specimens;
  // The two colours differ in each channel, by 0.7, 0.3 and 0.7, so a wrong share between them
  // shows in all three.
  for (char const* kind : KINDS)
    specimens.push_back({R"("type": 1011116, "params": {"1009": [0.9, 0.3, 0.1], "1010": [0.2, 0.6, 0.8], )" +
                         std::string(kind) + "}"});
  NoiseShaderReplacement replacement;
  expectSameWith(replacement, specimens);
}

TEST_F(ReplacementPictures, VertexMap) {
  VertexMapShaderReplacement replacement;
  // In turn: a complete map from the front and from behind, the map with three weights for four
  // points, and no map at all.
  expectSameWith(replacement, {{R"("type": 1011137, "params": {"1001": {"link": "v@"}})"},
                               {R"("type": 1011137, "params": {"1001": {"link": "v@"}})", {}, true},
                               {R"("type": 1011137, "params": {"1001": {"link": "w@"}})"},
                               {R"("type": 1011137)"}});
}

}
