// Shaders that choose one of the textures in their table, and the tables.
#include <numeric>

#include "cinema/BaseContainer.h"
#include "cinema/Description.h"
#include "cinema/NodeTypes.h"
#include "kestal/FileDialogs.h"
#include "materials/HostSample.h"
#include "materials/NodesInDocument.h"
#include "materials/shaders/BitmapParameters.h"
#include "materials/shaders/MultiShader.h"
#include "materials/utils/DynamicTableController.h"
#include "materials/utils/SlotImport.h"
#include "plugin/PluginIds.h"
#include "renderer/MaterialPool.h"
#include "tintora/testing/FixedShadeContext.h"

namespace Kestal::Nubrix {

namespace {

namespace Select {
// Row r, counted from 0, has its switch at FirstSwitch + r * STEP and its texture one above it, so
// the two columns interleave.
constexpr Int32 Rows = 24020, Shown = 24040, FirstSwitch = 24100, FirstTexture = 24101;
}
namespace Multi {
constexpr Int32 DiffersBy = 25010, Rows = 25011, LoadImages = 25017;
// The three columns interleave in the same way. The ids may overlap with those of Select, because
// the two sets belong to shaders of different types.
constexpr Int32 FirstColor = 25100, FirstFrequency = 25101, FirstTexture = 25102;
}
// The distance between neighbouring rows of one column. The texture of the fifth Select row is at
// 24101 + 4 * 10 = 24141.
constexpr Int32 STEP = 10;

// Documents hold raw values in the container of a shader, while users change them through
// SetParameter. The tests use both ways on purpose, since odd values in a container must be
// survived as well as corrected input.
class ChoosingShaders : public NodesInDocument {
 protected:
  // A host colour, linked in a row; nothing depends on how the document shows colours.
  static void linkColor(BaseShader* shader, Int32 link, ::Vector const& color) {
    BaseShader* const texture = BaseShader::Alloc(NodeType::ColourShader);
    texture->GetDataInstance()->SetVector(1000, color);
    linkShader(*shader, link, texture);
  }
  // Translates the shader in a pool of its own, so that parameters changed since the last call
  // count. The holder that is returned keeps the map readable after the pool is finalized and
  // gone.
  EntityHolder<IMap> build(BaseShader* shader) {
    MaterialPool pool;
    pool.initialize(document, MaterialPool::Flag::NoHostShading);
    EntityHolder<IMap> const map = pool.getShader(shader, nullptr, ShaderFlag::InitializeShader, {});
    pool.finalize();
    return map;
  }
  // The names of the rows that the user sees.
  static std::string getRows(BaseShader* shader, Int32 first, DESCFLAGS_DESC flags = {}) {
    AutoAlloc<Description> description;
    EXPECT_TRUE(shader->GetDescription(description, flags));
    std::string names;
    // The loop covers 100 rows whatever the count is. Rows beyond the count must still have a
    // description and be hidden, which is why a cell that is absent fails here while a hidden one
    // is just left out of the names.
    for (int row = 0; row < 100; ++row) {
      BaseContainer const* const cell = description->GetParameterI(first + row * STEP);
      EXPECT_TRUE(cell) << row;
      if (cell && !cell->GetBool(DESC_HIDE)) names += cell->GetString(DescKey::Name).ToUtf8() + "|";
    }
    return names;
  }
};

}

TEST_F(ChoosingShaders, TablesHaveTheRowsThatTheNodeAsksFor) {
  BaseShader* const shader = insertShader(ShaderType::Select);
  BaseContainer& c = *shader->GetDataInstance();
  // A new shader starts with two rows. Numbers of one digit are padded with a blank to the width
  // of two, as the step to 11 rows below shows.
  EXPECT_EQ(getRows(shader, Select::FirstSwitch), "1 |2 |");
  EXPECT_EQ(getRows(shader, Select::FirstTexture, DESCFLAGS_DESC::NodeEditor), "Texture 1|Texture 2|");
  c.SetInt32(Select::Rows, 11);
  EXPECT_EQ(getRows(shader, Select::FirstSwitch), "1 |2 |3 |4 |5 |6 |7 |8 |9 |10|11|");
  // A negative count, which a damaged document may hold, hides the whole table.
  c.SetInt32(Select::Rows, -1);
  EXPECT_EQ(getRows(shader, Select::FirstSwitch), "");

  // One parameter, as when a document is read
  Description single;
  // The count is still -1 here, so this also shows that a row that is hidden can be described when
  // it is asked for by its id.
  single.SetSingleId(Select::FirstTexture + 4 * STEP);
  ASSERT_TRUE(shader->GetDescription(&single));
  BaseContainer const* const cell = single.GetParameterI(Select::FirstTexture + 4 * STEP);
  ASSERT_TRUE(cell);
  EXPECT_TRUE(cell->GetBool(DescKey::TakesShaders));
  // Symbols count rows from 1: the row at offset 4 ends in 5.
  EXPECT_EQ(cell->GetString(DescKey::Symbol), "NUBRIX_SELECT_SHADER_LAYER_TEXTURE_5");
}

// In the node editor a table may end after the first row without a link; other columns do not count.
TEST_F(ChoosingShaders, TablesMayGrowWithTheirLinks) {
  // The table under test has columns of its own with 8 rows. The Select shader merely lends its
  // type and its container, from which the controller reads the count and the links.
  static constexpr DescGeneratedIdGroup COLUMNS[] = {{Select::FirstSwitch, STEP, 8, DataType::Switch, "ON_", "On "},
                                                     {Select::FirstTexture, STEP, 8, DataType::Link, "MASK_", "Mask "}};
  BaseShader* const shader = insertShader(ShaderType::Select);
  DynamicTableController const table(COLUMNS, {.parameter = Select::Rows}, {.fixed = 8}, 24030,
                                     NodeSystemDisplayMode::Used);
  shader->GetDataInstance()->SetInt32(Select::Rows, 1'000'000'000);  // there are no more than the columns have
  auto const countShown = [&](DESCFLAGS_DESC flags) {
    Description description;
    description.LoadDescription(shader->GetType());
    table.handleGetDDescription(shader, &description, flags);
    int count = 0;
    // Counting stops at the first row that is hidden or has no description, so a gap in the table
    // would show up as too small a count.
    while (BaseContainer const* cell = description.GetParameterI(Select::FirstTexture + count * STEP)) {
      if (cell->GetBool(DESC_HIDE)) break;
      ++count;
    }
    return count;
  };
  // Without the flag of the node editor, links play no part and the full 8 rows are shown.
  EXPECT_EQ(countShown({}), 8);
  // Two rows remain even though nothing is linked yet.
  EXPECT_EQ(countShown(DESCFLAGS_DESC::NodeEditor), 2);
  linkColor(shader, Select::FirstTexture, {});
  linkColor(shader, Select::FirstTexture + 3 * STEP, {});
  // Rows 1 and 4 are linked now. The table ends one free row after the last link, 4 + 1 = 5, and
  // the unlinked rows 2 and 3 in between do not end it early.
  EXPECT_EQ(countShown(DESCFLAGS_DESC::NodeEditor), 5);
  EXPECT_EQ(countShown({}), 8);
}

TEST_F(ChoosingShaders, OneSwitchOfATableIsOn) {
  BaseShader* const shader = insertShader(ShaderType::Select);
  // Reads through the shader and not from its container, because the switches and the number shown
  // are compared as the user meets them.
  auto const get = [&](Int32 id) {
    GeData value;
    EXPECT_TRUE(shader->GetParameter(id, value));
    return value.GetInt32();
  };
  // The steps build on each other. With 6 rows, the switch at offset 5 makes the sixth row the
  // shown one; cutting the table to 3 rows pulls that back to 3. A switch at offset 7 lies outside
  // those 3 rows, so the last row stays chosen. Numbers out of range go to the nearest end: 0
  // becomes 1, and 150 becomes 3.
  constexpr struct {
    Int32 id, value;
    int rows, shown;  // as the user sees them
  } STEPS[] = {{Select::Rows, 6, 6, 1},     {Select::FirstSwitch + 5 * STEP, 1, 6, 6},
               {Select::Rows, 3, 3, 3},     {Select::FirstSwitch + 7 * STEP, 1, 3, 3},
               {Select::Shown, 0, 3, 1},    {Select::Shown, 2, 3, 2},
               {Select::Shown, 150, 3, 3},  {Select::Shown, INT32_MIN, 3, 1},
               {Select::Rows, 150, 100, 1}, {Select::Rows, -5, 0, 1}};
  for (auto const& step : STEPS) {
    SCOPED_TRACE(std::to_string(step.id) + " = " + std::to_string(step.value));
    EXPECT_TRUE(shader->SetParameter(step.id, step.value));
    EXPECT_EQ(get(Select::Rows), step.rows);
    EXPECT_EQ(get(Select::Shown), step.shown);
    // Eight switches are read even if the table is shorter, so one that was pressed outside it
    // must read as off. With 0 rows the shown number is still 1, and the first switch reads as on.
    for (int row = 0; row < 8; ++row) EXPECT_EQ(get(Select::FirstSwitch + row * STEP), row == step.shown - 1) << row;
  }
}

TEST_F(ChoosingShaders, SelectShowsTheChosenTexture) {
  // The third row, counted from 0, which gets no texture below and therefore shows black.
  constexpr int NOTHING = 2;
  BaseShader* const shader = insertShader(ShaderType::Select);
  BaseContainer& c = *shader->GetDataInstance();
  linkColor(shader, Select::FirstTexture, {1, 0, 0});
  linkColor(shader, Select::FirstTexture + STEP, {0, 1, 0});
  // The container counts the shown row from 0, whereas GetParameter in the test above counts from
  // 1. A choice past the end takes the last row, as 7 of 2 rows gives the second colour; a
  // negative one takes the first. Without any valid rows, as with a count of -1, the first texture
  // shows.
  constexpr struct {
    int rows, shown;  // as a document holds them
    Rgb color;
  } CASES[] = {{2, 0, {1, 0, 0}},  {2, 1, {0, 1, 0}},         {2, 7, {0, 1, 0}},        {3, NOTHING, {}},
               {-1, 5, {1, 0, 0}}, {2, INT32_MIN, {1, 0, 0}}, {INT32_MIN, 1, {1, 0, 0}}};
  for (auto const& test : CASES) {
    SCOPED_TRACE(std::to_string(test.rows) + ", " + std::to_string(test.shown));
    c.SetInt32(Select::Rows, test.rows);
    c.SetInt32(Select::Shown, test.shown);
    expectNear(HostSample(shader, document).at({}), test.color);
  }
}

TEST_F(ChoosingShaders, MultiHandsItsTableToTheCore) {
  BaseShader* const shader = insertShader(ShaderType::Multi);
  BaseContainer& c = *shader->GetDataInstance();
  // The frequencies 1 to 100 serve as labels of the rows, so that the order of the entries in the
  // core can be read from them.
  for (int row = 0; row < 100; ++row) c.SetFloat(Multi::FirstFrequency + row * STEP, row + 1);
  std::vector<float> all(100);
  std::iota(all.begin(), all.end(), 1.f);
  using Mode = Randomizer::Mode;
  // The core takes the id of a material as the index of an entry, as
  // NestedChoicesAreByTheSameMaterial shows, but users number from 1. For ids the last row
  // therefore moves to the front: with 3 rows the entries are 3, 1, 2, and material 1 finds row 1
  // at index 1. This must also work for an empty table. Counts beyond the table end at 100 rows.
  struct {
    Mode mode;
    int rows;
    std::vector<float> expected;
  } const CASES[] = {{Mode::Object, 3, {1, 2, 3}},     {Mode::SubMaterial, 3, {1, 2, 3}},
                     {Mode::MaterialId, 3, {3, 1, 2}},  // the first material has the number 1
                     {Mode::ObjectId, 2, {2, 1}},      {Mode::Object, -1, {}},
                     {Mode::MaterialId, 0, {}},        {Mode::Object, 1'000'000'000, all}};
  for (auto const& test : CASES) {
    SCOPED_TRACE(std::to_string(int(test.mode)) + ", " + std::to_string(test.rows));
    c.SetInt32(Multi::DiffersBy, int(test.mode));
    c.SetInt32(Multi::Rows, test.rows);
    auto const map = dynamicPointerCast<MultiMap>(build(shader));
    ASSERT_TRUE(map);
    EXPECT_EQ(map->data.mode.get(), test.mode);
    std::vector<float> frequencies;
    for (MultiMap::MapSlot const& entry : map->data.entries.get()) frequencies.push_back(entry.frequency);
    EXPECT_EQ(frequencies, test.expected);
  }
  // A mode that does not exist falls back to Object instead of reaching the core.
  c.SetInt32(Multi::DiffersBy, 77);
  EXPECT_EQ(dynamicPointerCast<MultiMap>(build(shader))->data.mode.get(), Randomizer::Mode::Object);
}

TEST_F(ChoosingShaders, PreviewsShowTheMostFrequentRow) {
  BaseShader* const shader = insertShader(ShaderType::Multi);
  BaseContainer& c = *shader->GetDataInstance();
  for (int row = 0; row < 3; ++row) {
    c.SetVector(Multi::FirstColor + row * STEP, {double(row == 0), double(row == 1), double(row == 2)});
    // The second and third rows are equally frequent. The earlier of them wins, so green is
    // expected and not blue.
    c.SetFloat(Multi::FirstFrequency + row * STEP, row ? 3 : 1);
  }
  c.SetInt32(Multi::Rows, 3);
  expectNear(HostSample(shader, document).at({}), {0, 1, 0});
  // A texture takes the place of the colour in its row: red and green instead of green alone.
  linkColor(shader, Multi::FirstTexture + STEP, {1, 1, 0});
  expectNear(HostSample(shader, document).at({}), {1, 1, 0});
  // Rows beyond the count do not compete, though the second is more frequent than the first.
  c.SetInt32(Multi::Rows, 1);
  expectNear(HostSample(shader, document).at({}), {1, 0, 0});
  c.SetInt32(Multi::Rows, -1);
  expectNear(HostSample(shader, document).at({}), {});
}

// A multi map below another one, and other maps there, ask for the material of the surface and not for what the outer
// map chose by.
TEST_F(ChoosingShaders, NestedChoicesAreByTheSameMaterial) {
  // Builds a core map whose entries are equally frequent and wraps it in the host's kind of map,
  // which is the one under test.
  auto const choose = [](Randomizer::Mode mode, std::vector<ColorOrMap> const& entries) {
    auto const map = makeEntity<MultiMap>();
    map->data.mode = mode;
    for (ColorOrMap const& entry : entries) map->data.entries.appendItem({entry, 1});
    return ColorOrMap(makeEntity<C4DMultiMap>(map));
  };
  // Both entries of the outer map are this inner one, so whichever the outer map takes, the colour
  // tells what the inner one was asked for. Id 2 is past the two outer entries and must still
  // arrive inside as 2, giving blue.
  ColorOrMap const inner = choose(Randomizer::Mode::MaterialId, {Rgb(1, 0, 0), Rgb(0, 1, 0), Rgb(0, 0, 1)});
  FixedShadeContext context;
  for (auto const mode : {Randomizer::Mode::MaterialId, Randomizer::Mode::SubMaterial})
    for (int id = 0; id < 3; ++id) {
      context.materialGBufferId = id;
      Rgb const color = ColorOrMap::Evaluator(choose(mode, {inner, inner})).evalColor(context, nullptr).getRgb();
      expectNear(color, {float(id == 0), float(id == 1), float(id == 2)});
    }
}

TEST_F(ChoosingShaders, ImagesAreLoadedIntoRows) {
  BaseShader* const shader = insertShader(ShaderType::Multi);
  BaseContainer& c = *shader->GetDataInstance();
  // A colour in the first row lets the test tell later whether undo has restored the former link.
  linkColor(shader, Multi::FirstTexture, {});
  // Gives an empty text for a row without a bitmap, also if another type of shader is linked
  // there, since GetLink filters by type.
  auto const getFile = [&](int row) {
    auto* const image =
        static_cast<BaseShader*>(c.GetLink(Multi::FirstTexture + row * STEP, document, NodeType::BitmapShader));
    return image ? image->GetDataInstance()->GetFilename(HostBitmapParameter::File).GetString().ToUtf8() : "";
  };
  auto const press = [&](int count) {
    Stack<Io::Path> images;
    for (int i = 0; i < count; ++i) {
      Io::Path image;
      Converter::convertPath(Filename(("/" + std::to_string(i) + ".png").c_str()), image);
      images.push_back(image);
    }
    // The answer has to be set before the button is pressed, because the dialog is asked while the
    // press is handled. An empty list stands for a cancelled dialog.
    Wx::FileDialogScript::get().answer(images);
    return document->UserPressButton(shader, Multi::LoadImages);
  };
  EXPECT_FALSE(press(0));  // cancelled
  // Six is the count of a new shader; cancelling must not change it.
  EXPECT_EQ(c.GetInt32(Multi::Rows), 6);

  EXPECT_TRUE(press(3));
  // The count follows the number of images, so the table shrinks from 6 rows to 3, and the colour
  // in the first row is replaced.
  EXPECT_EQ(c.GetInt32(Multi::Rows), 3);
  for (int row = 0; row < 3; ++row) EXPECT_EQ(getFile(row), "/" + std::to_string(row) + ".png");
  // A single undo has to bring back the count and the links together.
  EXPECT_TRUE(document->Undo());
  EXPECT_EQ(c.GetInt32(Multi::Rows), 6);
  BaseList2D const* const former = c.GetLink(Multi::FirstTexture, document);
  EXPECT_TRUE(former && former->GetType() == NodeType::ColourShader);
  EXPECT_FALSE(c.GetLink(Multi::FirstTexture + STEP, document));

  // The table has room for 100 rows. Of 120 images the first 100 are taken, the last being number
  // 99.
  EXPECT_TRUE(press(120));
  EXPECT_EQ(c.GetInt32(Multi::Rows), 100);
  EXPECT_EQ(getFile(99), "/99.png");
}

}
