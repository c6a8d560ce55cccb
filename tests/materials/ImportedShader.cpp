// Maps that no shader of the host can stand for live on in a shader that keeps them.
#include "materials/shaders/ImportedShader.h"

#include "cinema/BaseMaterial.h"
#include "cinema/DocumentFile.h"
#include "cinema/HyperFile.h"
#include "cinema/NodeTypes.h"
#include "materials/HostSample.h"
#include "support/RunningPlugin.h"
#include "tintora/MultiMap.h"
#include "tintora/TextMap.h"
#include "tintora/TextureMap.h"

using namespace Kestal;
using namespace Kestal::Nubrix;

namespace {

// Checks that a map kept by an ImportedShader survives copying, saving and opening, in binary and
// in readable documents, and that a damaged file loses no more than the map. The fixture builds a
// document with the keeping shader first and a shader named "next" behind it. Tests put a map in
// with keep(), save to one file in memory, and read it back with load() and getMap(). Each load()
// frees the document loaded before, so shaders and nodes from an earlier one must not be used
// afterwards.
constexpr Int32 BINARY = DocumentFormat::Binary, READABLE = DocumentFormat::Json;

class KeptMaps : public RunningPlugin {
 protected:
  void SetUp() override {
    RunningPlugin::SetUp();
    document = BaseDocument::Alloc();
    shader = BaseShader::Alloc(ImportedShader::PLUGIN_ID);
    document->InsertShader(shader);
    // A neighbour behind the keeper: if reading a damaged map ran past its end or stopped short,
    // this shader would be lost or changed.
    BaseShader* const next = BaseShader::Alloc(NodeType::ColourShader);
    next->SetName("next");
    document->InsertShader(next, shader);
  }
  // The documents own their shaders and go first, while the plugin that registered the keeper's
  // type is still running.
  void TearDown() override {
    BaseDocument::Free(document);
    BaseDocument::Free(loaded);
    RunningPlugin::TearDown();
  }
  void keep(EntityHolder<IMap> const& map) { shader->GetNodeData<ImportedShader>()->setMap(map); }
  // Empty when the shader keeps no map and also when it keeps one of another class.
  template<class Map = IMap> static EntityHolder<Map> getMap(BaseShader* keeper) {
    return dynamicPointerCast<Map>(keeper->GetNodeData<ImportedShader>()->getMap());
  }
  // The shader of the document in the file.
  BaseShader* load() {
    // The shader returned belongs to the loaded document; it is null if the file doesn't open or
    // has no shaders.
    BaseDocument::Free(loaded);
    loaded = LoadDocument(file, {});
    return loaded ? loaded->GetFirstShader() : nullptr;
  }

  Filename const file{"mfs://kept"};
  BaseDocument *document = nullptr, *loaded = nullptr;
  BaseShader* shader = nullptr;
};

}

TEST_F(KeptMaps, SurviveSavingOpeningAndCopying) {
  // An image of 10 MB inside another map, and the same map twice
  Stack<uint8_t> bytes;
  // The product alone would repeat every 256 bytes; the shifted part adds 1 per block, so byte 0
  // is 0 and byte 256 is 1. Blocks lost or swapped on the way would therefore show.
  for (int i = 0; i < 10'000'000; ++i) bytes.push_back(uint8_t(i * 7 + (i >> 8)));
  auto const image = makeEntity<TextureMap>();
  image->data.dataSource = makeEntity<MemoryDataSource>(bytes, Optional<StringView>());
  auto const text = makeEntity<TextMap>();
  text->data.text = "Kept";
  text->data.color = Rgb(0.1f, 0.2f, 0.3f);
  auto const map = makeEntity<MultiMap>();
  for (EntityHolder<IMap> const& entry :
       {EntityHolder<IMap>(image), EntityHolder<IMap>(text), EntityHolder<IMap>(text)})
    map->data.entries.appendItem({ColorOrMap(entry), 2});
  keep(map);

  BaseShader* copy = shader->GetClone(COPYFLAGS::None);
  // A clone refers to the same map and doesn't copy it.
  EXPECT_EQ(getMap(copy), getMap(shader));
  BaseShader::Free(copy);

  ASSERT_TRUE(SaveDocument(document, file, 0, BINARY));
  BaseShader* const opened = load();
  ASSERT_TRUE(opened);
  auto const result = getMap<MultiMap>(opened);
  ASSERT_TRUE(result);
  auto const entries = result->data.entries.get();
  ASSERT_EQ(entries.size(), 3);
  EXPECT_EQ(entries[0].frequency, 2);
  // The text used twice must come back as one shared map, not as two equal ones.
  EXPECT_EQ(entries[1].value.map, entries[2].value.map);
  auto const openedText = dynamicPointerCast<TextMap>(entries[1].value.map);
  ASSERT_TRUE(openedText);
  EXPECT_EQ(openedText->data.text.get(), Kestal::String("Kept"));
  EXPECT_EQ(openedText->data.color.get(), Rgb(0.1f, 0.2f, 0.3f));
  auto const openedImage = dynamicPointerCast<TextureMap>(entries[0].value.map);
  ASSERT_TRUE(openedImage);
  Stack<uint8_t> read;
  // The reader fills memory that is already there, so the room has to be made first.
  read.resize(bytes.size());
  EXPECT_EQ(openedImage->data.dataSource.get()->openForReading()->read(read.data(), read.size()), bytes.size());
  EXPECT_TRUE(std::ranges::equal(read, bytes));
}

TEST_F(KeptMaps, SurviveInReadableDocuments) {
  auto const text = makeEntity<TextMap>();
  text->data.text = "Kept";
  keep(text);
  BaseMaterial* const material = BaseMaterial::Alloc(NodeType::StandardMaterial);
  document->InsertMaterial(material);
  // A node sits in one list at a time, so it has to leave the document before the material can
  // take it.
  shader->Remove();
  material->InsertShader(shader);
  ASSERT_TRUE(SaveDocument(document, file, 0, READABLE));
  ClearConsole();
  // The result is of no use here, since load() looks among the document's own shaders and the
  // keeper now hangs on the material.
  load();
  ASSERT_TRUE(loaded && loaded->GetFirstMaterial() && loaded->GetFirstMaterial()->GetFirstShader());
  auto const opened = getMap<TextMap>(loaded->GetFirstMaterial()->GetFirstShader());
  ASSERT_TRUE(opened);
  EXPECT_EQ(opened->data.text.get(), Kestal::String("Kept"));
  EXPECT_TRUE(takeLines().empty());
}

// A damaged map costs one message, and everything else is there.
TEST_F(KeptMaps, DamageCostsNothingElse) {
  auto const text = makeEntity<TextMap>();
  text->data.text = "Find me in the file";
  keep(text);
  ASSERT_TRUE(SaveDocument(document, file, 0, BINARY));
  std::vector<UChar> whole;
  ASSERT_TRUE(ReadWholeFile(file, whole));
  std::string_view const view(reinterpret_cast<char const*>(whole.data()), whole.size());
  // Looks backwards from the content for the name of its member, which shows that the names stand
  // in the file as plain text and can be searched for.
  size_t const place = view.find("Find me"), record = view.rfind("text", place);
  ASSERT_NE(record, view.npos);

  // From the class name to the text, each byte in turn
  size_t const start = view.rfind("entity", place);
  int lost = 0;
  for (size_t i = start; i < place; ++i) {
    // Starts from the intact file each time, so exactly one byte is wrong.
    std::vector<UChar> damaged = whole;
    // Flips four of the eight bits, so the byte differs whatever it was.
    damaged[i] ^= 0x55;
    ASSERT_TRUE(WriteWholeFile(file, damaged.data(), Int64(damaged.size())));
    ClearConsole();
    BaseShader* const opened = load();
    ASSERT_TRUE(opened) << i - start;
    ASSERT_TRUE(opened->GetNext()) << i - start;
    EXPECT_EQ(opened->GetNext()->GetName(), "next");
    // Some bytes can change without losing the map. The rule is one message when it is lost and
    // none when it is still there.
    bool const isLost = !getMap<TextMap>(opened);
    EXPECT_EQ(takeLines().size(), size_t(isLost)) << i - start;
    lost += isLost;
  }
  // Without this the loop would also pass if the damage never reached the map.
  EXPECT_GT(lost, 10);
}

TEST_F(KeptMaps, AnEmptyShaderIsBlackAndStaysSilent) {
  // No map was kept, so the shader is written and read back with nothing in it.
  ASSERT_TRUE(SaveDocument(document, file, 0, BINARY));
  ClearConsole();
  BaseShader* const opened = load();
  ASSERT_TRUE(opened);
  expectNear(HostSample(opened, loaded).at({}), {});
  EXPECT_TRUE(takeLines().empty());
}
