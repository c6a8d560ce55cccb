// Materials whose values have keys: converted, they are at each key what a conversion at that time makes of them.
#include "cinema/BaseShader.h"
#include "cinema/NodeTypes.h"
#include "conversion/scene/ConversionTest.h"
#include "materials/PhysicalMaterialParameters.h"

namespace {

// Compares a converted animation with conversions of single moments. The document is converted
// once at frame 0 and then moved to several frames. For each of them the same text is opened
// again, moved there first and only then converted, and the numbers of both materials have to
// agree. The member document is handed back and forth between the two, as the helpers of the
// fixture work on it.
class MovingMaterials : public ConversionTest {
 protected:
  // Setting the time alone does not move anything: the passes evaluate the keys and write their
  // values into the nodes, where getValues reads them.
  void setFrame(Int32 frame) {
    document->SetTime(BaseTime(frame, document->GetFps()));
    document->ExecutePasses(nullptr, true, true, true, BUILDFLAGS(0));
  }

  // All numbers and colours of the material and its shaders.
  static std::vector<std::pair<Int32, Vector>> getValues(BaseList2D& node) {
    std::vector<std::pair<Int32, Vector>> values;
    BaseContainer const& parameters = *node.GetDataInstance();
    // DataAt gives null behind the last entry, which ends the loop.
    for (Int32 i = 0; GeData const* value = parameters.DataAt(i); ++i) {
      if (value->GetType() == DataType::Vector) values.emplace_back(parameters.IdAt(i), value->GetVector());
      // A single number goes into x with zeros beside it, so that numbers and colours can be
      // compared by the same length of a difference.
      if (value->GetType() == DataType::Real || value->GetType() == DataType::Integer)
        values.emplace_back(parameters.IdAt(i), Vector(value->GetFloat(), 0, 0));
    }
    // Shaders follow their owner, in the order of its list and with their own shaders inside. Two
    // materials compare equal only if these orders agree as well.
    for (BaseShader* shader = node.GetFirstShader(); shader; shader = shader->GetNext())
      for (auto const& value : getValues(*shader)) values.push_back(value);
    return values;
  }
  static void expectSame(BaseMaterial& shown, BaseMaterial& expected) {
    ASSERT_EQ(shown.GetType(), expected.GetType());
    auto const a = getValues(shown), b = getValues(expected);
    // The loop below reads both lists with one index, so they must be equally long. A failure here
    // leaves only this function, and the caller still frees its document.
    ASSERT_EQ(a.size(), b.size());
    for (size_t i = 0; i < a.size(); ++i) {
      EXPECT_EQ(a[i].first, b[i].first);
      if (a[i].first == Kestal::Nubrix::PhysicalMaterialParameter::Preset) continue;  // there is none for what moves
      EXPECT_LT((a[i].second - b[i].second).GetLength(), 1e-6)
          << a[i].first << ": " << a[i].second.x << ", not " << b[i].second.x;
    }
  }
};

// A shader whose colour goes from red at frame 0 to green at frame 24. It is the tail of a
// material's text: the test closes the object behind it, and the case links to it by the id
// "checks".
constexpr char CHECKS[] = R"("shaders": [{ "type": 1026701, "id": "checks", "params": { "1000": 47 },
    "keys": { "245515359": [[0, [1, 0, 0]], [24, [0, 1, 0]]] } }])";

}

TEST_F(MovingMaterials, MoveAsBefore) {
  // Cases name only what departs from the usual, which is a conversion of Materials that loses
  // nothing. The losses are counted in reported lines, so two tracks of which one is lost give 1.
  struct {
    char const* what;
    std::string material;
    Kestal::Flags<Type> types = Type::Materials;
    size_t losses = 0;
  } const CASES[] = {
      {"a colour", R"("type": 5703, "keys": { "2100": [[0, [1, 0, 0]], [24, [0, 0, 1]]] })"},
      {"what counts from a threshold",
       R"("type": 5703, "params": { "2002": true }, "keys": { "2301": [[0, 0.1], [12, 0.2], [24, 1]] })"},
      {"one gloss of two layers", R"("type": 1020295, "params": { "2005": true, "2006": true },
                                     "keys": { "3611": [[0, 0], [24, 1]], "3711": [[12, 0.5], [24, 0]] })"},
      {"a single channel of a colour", R"("type": 5703, "keys": { "2100.1000": [[0, 0.0], [24, 1.0]] })"},
      {"a shader of Tarv's",
       R"("type": 1038954, "params": { "2092": { "link": "checks" }, "2093": 1.0 }, )" + std::string(CHECKS)},
      {"a switch", R"("type": 5703, "params": { "2301": 0.7 }, "keys": { "2002": [[0, false], [12, true]] })"},
      {"what no material here has", R"("type": 5703, "keys": { "2700": [[0, [1, 0, 0]], [24, [0, 0, 1]]] })",
       Type::Materials, 1},
      {"that beside a colour",
       R"("type": 5703, "keys": { "2100": [[0, [1, 0, 0]], [24, [0, 0, 1]]], "2700": [[0, [1, 0, 0]], [24, [0, 0, 1]]] })",
       Type::Materials, 1},
      {"what never changes", R"("type": 5703, "params": { "2700": [1, 0, 0] }, "keys": { "2700": [[0, [1, 0, 0]]] })"},
      {"a general material that becomes physical",
       R"("type": 1032100, "keys": { "4300": [[0, [1, 0, 0]], [24, [0, 0, 1]]], "4302": [[0, 1], [12, 0.5]] })",
       Type::LegacyMaterials},
      {"a foreign one that becomes physical", R"("type": 5703, "keys": { "2100": [[0, [1, 0, 0]], [24, [0, 0, 1]]] })",
       Kestal::Flags(Type::Materials) | Type::LegacyMaterials},
  };
  for (auto const& test : CASES) {
    SCOPED_TRACE(test.what);
    // Each case is the inside of one material object, to which the name is added, since both
    // documents are searched for "paint".
    std::string const text = R"("settings": { "2101": 1 }, "materials": [{ "name": "paint", )" + test.material + " }]";
    open(text);
    // The conversion happens at the first key. Whatever is right at 12 and 24 must then come from
    // converted keys, not from values that happened to be current.
    setFrame(0);
    takeLines();
    convert(test.types);
    std::vector<std::string> const lines = takeLines();
    EXPECT_EQ(lines.size(), test.losses) << (lines.empty() ? "" : lines[0]);
    // Keys at 0 and 24 leave frame 12 to interpolation, and cases with a key at 12 have it hit
    // exactly.
    for (Int32 const frame : {0, 12, 24}) {
      SCOPED_TRACE(frame);
      setFrame(frame);
      // Sets the converted document aside and leaves the member empty, so that open can put the
      // second one there.
      BaseDocument* converted = std::exchange(document, nullptr);
      open(text);
      // Before the conversion here, unlike above: this one turns the values of that moment into
      // plain ones to compare with.
      setFrame(frame);
      SceneConverter::convertScene(*document, test.types, {}, true);
      // What the second conversion reports was counted for the first already.
      takeLines();
      // Looked up before the swap, while its document is still the member. The reference stays
      // valid, as only the pointers change places.
      BaseMaterial& expected = *findMaterial("paint");
      std::swap(document, converted);
      expectSame(*findMaterial("paint"), expected);
      // By now this is the second document. The converted one is the member again and serves the
      // next frame.
      BaseDocument::Free(converted);
    }
  }
}
