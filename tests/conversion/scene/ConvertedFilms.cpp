// Random scenes of other renderers look the same once they are converted: at their first and at their last frame, as a
// picture and taken apart by its lamps. NUBRIX_STORM=1000 tries so many scenes, NUBRIX_SEED=7 begins with the seventh,
// NUBRIX_KEEP=FOLDER keeps the scenes that failed.
#include <cstdlib>

#include "cinema/ColorProfile.h"
#include "cinema/MultipassBitmap.h"
#include "cinema/RenderData.h"
#include "cinema/RenderDocument.h"
#include "conversion/scene/ConversionTest.h"
#include "fuzz/storm/Dice.h"
#include "renderer/RenderParameters.h"

namespace {

// The picture is cut into 6 columns by 4 rows, 24 blocks. WIDTH and HEIGHT have to stay multiples
// of BLOCK, or getBlocks() would count pixels into the next row or beyond the end. LAST_FRAME is
// written out again as 24 in the JSON texts of Scene, so both change together.
constexpr int WIDTH = 48, HEIGHT = 32, BLOCK = 8, LAST_FRAME = 24;

std::string toJson(Float value) { return std::to_string(value); }
std::string toJson(Vector const& v) { return "[" + toJson(v.x) + ", " + toJson(v.y) + ", " + toJson(v.z) + "]"; }
std::string quote(std::string const& text) { return "\"" + text + "\""; }

// The members of a JSON object.
struct Members {
  std::string text;
  void add(std::string const& name, std::string const& value) {
    text += (text.empty() ? "" : ", ") + quote(name) + ": " + value;
  }
};

// A document as text. Whatever can be converted may move: its values have keys at both frames.
class Scene {
 public:
  // Objects wear the materials 1 to 3, and addObjects() replaces mObjects, so it runs before the
  // lamps append to it. The parts share one row of draws: a draw added or moved changes what a
  // seed gives from there on, and a seed noted from a failure then means another scene.
  explicit Scene(UInt64 seed) : mDice(seed) {
    for (int i = 0; i < 3; ++i) addMaterial();
    addObjects();
    for (int count = 1 + mDice.roll(4); count > 0; --count) addLamp();
    if (mDice.chance(0.3))
      mObjects += R"(, { "type": 5105, "params": { "907": 2, "908": )" + toJson(makeColor()) + " } }";
  }

  std::string getText(int samples) const {
    std::string passes = R"({ "type": 1033780, "name": "light",
                              "params": { "10101": 30, "10921": false, "10922": false } })";
    // Each lamp gets a light pass whose list holds that lamp alone, found by its id. So light that
    // moves from one lamp to another shows even where the sum in the picture stays the same.
    for (std::string const& lamp : mLamps)
      passes += R"(, { "type": 1033780, "name": )" + quote(lamp) +
                R"(, "params": { "10101": 24, "10910": { "custom": 1009290, "data": [[)" + quote(lamp) + ", 0]] } } }";
    return R"("settings": { "2101": 1 }, "range": [0, 24], "camera": "camera",
      "layers": [{ "id": "shown", "params": { "990004": true } }, { "id": "hidden", "params": { "990004": false } }],
      "materials": [)" +
           mMaterials + R"(], "objects": [)" + mObjects + R"(],
      "hooks": [{ "type": 1037467, "params": { "10000": true }, "lists": { "CMultipass": [)" +
           passes + R"(] } }],
      "render": [{ "params": { "5300": 1030480 },
        "multipass": [{ "params": { "1000": 1 } }, { "params": { "1000": 12 } }],
        "videoPosts": [{ "type": 1030480, "params": { "2153": 0.0, "2918": 0.0, "2501": )" +
           std::to_string(samples) + " } }] }]";
  }

 private:
  struct Values {
    Members fixed, keys;
    std::string getText() const { return R"("params": { )" + fixed.text + R"( }, "keys": { )" + keys.text + " }"; }
  };
  // The first value is both the fixed one and the key at frame 0, so keys leave the first frame as
  // it was. With 0.4 and 0.9 the fixed value is 0.4 and the keys are [[0, 0.4], [24, 0.9]].
  template<class V> void add(Values& to, int id, V const& first, V const& last) {
    std::string const name = std::to_string(id);
    to.fixed.add(name, toJson(first));
    if (mDice.chance(0.3)) to.keys.add(name, "[[0, " + toJson(first) + "], [24, " + toJson(last) + "]]");
  }
  void addNumber(Values& to, int id, Float low, Float high) {
    add(to, id, mDice.between(low, high), mDice.between(low, high));
  }
  void addColor(Values& to, int id) { add(to, id, makeColor(), makeColor()); }
  Vector makeColor() { return {mDice.between(0.1, 0.9), mDice.between(0.1, 0.9), mDice.between(0.1, 0.9)}; }

  void addMaterial() {
    std::string const id = std::to_string(++mMaterialCount), link = R"({ "link": "checks )" + id + "\" }";
    Values values, checks;
    int type = 0, shader = 0;
    switch (mDice.roll(4)) {
      case 0:  // the host's
        type = 5703;
        addColor(values, 2100);
        if (mDice.chance(0.3)) values.fixed.add("2004", "true");
        // Leaving here keeps `shader` at 0, and the material is then written without a list of
        // shaders.
        if (mDice.chance(0.5)) break;
        shader = 5800;
        values.fixed.add("8000", link);
        addColor(checks, 1000), addColor(checks, 1001);
        break;
      case 1:  // Tarv's standard material, and one of its own shaders
        type = 1038954;
        addColor(values, 2091);
        if (mDice.chance(0.5)) break;
        shader = 1026701;
        values.fixed.add("2092", link), values.fixed.add("2093", "1.0");
        checks.fixed.add("1000", "47");
        addColor(checks, 245515359), addColor(checks, 245515360);
        break;
      case 2:  // its advanced one
        type = 1020295;
        addColor(values, 3000), addNumber(values, 3001, 0.3, 1);
        break;
      case 3:  // the renderer's own
        type = 1032100;
        addColor(values, 4300);
        break;
    }
    mMaterials += (mMaterials.empty() ? "" : ", ") + std::string(R"({ "id": "material )") + id +
                  "\", \"type\": " + std::to_string(type) + ", " + values.getText();
    if (shader)
      mMaterials += R"(, "shaders": [{ "id": "checks )" + id + "\", \"type\": " + std::to_string(shader) + ", " +
                    checks.getText() + " }]";
    mMaterials += " }";
  }

  void addObjects() {
    // Closes what it is put after: the text ends the tag, the list of tags and the object, so the
    // objects below are left open.
    auto const wear = [](char const* material) {
      return R"(, "tags": [{ "type": 5616, "material": "material )" + std::string(material) + "\" }] }";
    };
    mObjects = R"({ "type": 5103, "id": "camera", "pos": [0, 150, -500], "rot": [0, -0.25, 0] },
      { "type": 5168, "params": { "1230": 1200.0, "1231": 1200.0 })" +
               wear("1") + R"(,
      { "type": 5160, "pos": [-90, 60, 0], "params": { "1110": 60.0 })" +
               wear("2") + R"(,
      { "type": 5159, "pos": [90, 50, 40], "rot": [0.5, 0, 0], "params": { "1100": [100, 100, 100] })" +
               wear("3");
  }

  void addLamp() {
    std::string const name = "lamp " + std::to_string(mLamps.size() + 1);
    mLamps.push_back(name);
    Values light;
    Vector const place(mDice.between(-200, 200), mDice.between(150, 300), mDice.between(-250, 50));
    std::string const turned = toJson(Vector(mDice.between(-1, 1), mDice.between(-1.5, -0.7), 0));
    if (mDice.chance(0.1)) light.fixed.add("906", "false");
    if (mDice.chance(0.2))
      light.keys.add("903", "[[0, " + toJson(place) + "], [24, " + toJson(place + Vector(100, 0, 0)) + "]]");
    addColor(light, 90000), addNumber(light, 90001, 0.2, 0.7);
    // makeHostKind() also adds to `light`, so it has to run before the text of `light` is taken.
    std::string const tag = mDice.chance(0.4) ? makeHostKind(light) : makeTarvTag();

    std::string text = R"(, { "type": 5102, "id": )" + quote(name) + ", \"name\": " + quote(name);
    if (mDice.chance(0.2)) text += R"(, "layer": )" + quote(mDice.chance(0.7) ? "shown" : "hidden");
    mObjects += text + R"(, "pos": )" + toJson(place) + R"(, "rot": )" + turned + ", " + light.getText() +
                R"(, "tags": [)" + tag + "] }";
    if (mDice.chance(0.2))
      mObjects += R"(, { "type": 5126, "pos": )" + toJson(place + Vector(-150, 0, 0)) + R"(, "rot": )" + turned +
                  R"(, "params": { "1001": { "link": )" + quote(name) + " } } }";
  }

  std::string makeHostKind(Values& light) {
    constexpr int OMNI = 0, SPOT = 1, INFINITE = 3, AREA = 8, KINDS[] = {OMNI, SPOT, INFINITE, AREA};
    if (mDice.chance(0.2)) return R"({ "type": 5678 })";  // a sun
    light.fixed.add("90002", std::to_string(mDice.pick(KINDS)));
    light.fixed.add("100015", std::to_string(mDice.roll(3)));
    return "";
  }

  std::string makeTarvTag() {
    // The numbers go into the JSON as 1095, so their order is a part of the format: Infinity has
    // to stay 2 and Area 3, as in ConvertedLights.cpp.
    enum { Omni, Spot, Infinity, Area };
    constexpr struct {
      int kind, shape;
    } TAGS[] = {{Omni, 0}, {Spot, 0}, {Infinity, 0}, {Area, 0}, {Area, 1}, {Area, 2}};
    auto const [kind, shape] = mDice.pick(TAGS);
    Values tag;
    tag.fixed.add("1095", std::to_string(kind)), tag.fixed.add("1009", std::to_string(shape));
    tag.fixed.add("1035", "true"), tag.fixed.add("1036", "1");
    addColor(tag, 1067);
    if (kind == Infinity) addNumber(tag, 1026, 0.2, 0.6), addNumber(tag, 1038, 0.01, 0.03);
    if (kind == Infinity && mDice.chance(0.5)) tag.fixed.add("1019", "false");
    bool const isDome = kind == Area && shape == 2;
    if (kind == Area) addNumber(tag, 1061, isDome ? 0.2 : 5, isDome ? 0.6 : 15);
    // The ranges do not meet, so 1024 stays below 1022 at both frames whatever is drawn.
    addNumber(tag, 1022, 50, 100), addNumber(tag, 1024, 20, 40);
    for (char const* const seen : {"1097", "1098"})
      if (mDice.chance(0.2)) tag.fixed.add(seen, "false");
    return R"({ "type": 1020441, )" + tag.getText() + " }";
  }

  Dice mDice;
  int mMaterialCount = 0;
  std::string mMaterials, mObjects;
  std::vector<std::string> mLamps;
};

// Renders a scene twice as it was and once after the change, with three noise seeds. The first two
// pictures tell what to expect and how noisy it is; the third is judged by them. A picture is kept
// as means of blocks of 8 by 8 pixels, one list for each layer, which evens out much of the noise.
class ConvertedFilms : public ConversionTest {
 protected:
  // Means of blocks, and what the layer shows.
  using Layer = std::pair<std::string, std::vector<Vector>>;
  using Picture = std::vector<Layer>;

  // The passes run after the time is set, so that the animation is evaluated for this frame. The
  // document itself is rendered, not a clone, and it stays at `frame` with this noise seed;
  // callers that need another state afterwards have to set it.
  Picture render(int frame, int seed) {
    document->SetTime(BaseTime(frame, document->GetFps()));
    document->ExecutePasses(nullptr, true, true, true, BUILDFLAGS(0));
    getRenderer()->SetInt32(Kestal::Nubrix::RenderParameters::NewNoisePerFrame, seed);
    return render(document->GetActiveRenderData()->GetData(), RENDERFLAGS::NoDocumentClone);
  }

  // The last frame of the whole film.
  Picture renderFilm(int seed) {
    // With a range from 0 to 24 and a step of 24, two frames are rendered into the same bitmap, 0
    // and then 24. What was set up for the first frame thus has to be brought up to date for the
    // last.
    constexpr Int32 RANGE = 5016, FIRST = 5017, LAST = 5018, STEP = 5081, AS_GIVEN = 0;
    getRenderer()->SetInt32(Kestal::Nubrix::RenderParameters::NewNoisePerFrame, seed);
    BaseContainer settings = document->GetActiveRenderData()->GetData();
    settings.SetInt32(RANGE, AS_GIVEN);
    settings.SetTime(FIRST, BaseTime(0, document->GetFps()));
    settings.SetTime(LAST, BaseTime(LAST_FRAME, document->GetFps()));
    settings.SetInt32(STEP, LAST_FRAME);
    return render(settings, RENDERFLAGS(0));
  }

  Picture render(BaseContainer const& settings, RENDERFLAGS flags) {
    AutoAlloc<MultipassBitmap> bitmap(WIDTH, HEIGHT, ColourMode::RgbFloat);
    bitmap->SetProfile(ColorProfile::GetDefaultLinearRGB());
    // Expects rather than asserts, as ASSERT_EQ cannot leave a function that returns a value;
    // after a failure the picture is still built.
    EXPECT_EQ(
        RenderDocument(document, settings, nullptr, nullptr, bitmap, RENDERFLAGS::ExternalRender | flags, nullptr),
        RenderResult::Ok);
    Picture picture;
    // Runs from the last layer to the first; compare() pairs layers by this position, not by name.
    for (Int32 i = bitmap->GetLayerCount() - 1; i >= 0; --i) {
      constexpr Int32 NAME = 1006;
      MultipassBitmap const& layer = *bitmap->GetLayer(i);
      picture.emplace_back(layer.GetParameter(NAME).GetString().ToUtf8(), getBlocks(layer));
    }
    return picture;
  }

  BaseContainer* getRenderer() const { return document->GetActiveRenderData()->GetFirstVideoPost()->GetDataInstance(); }

  static std::vector<Vector> getBlocks(MultipassBitmap const& bitmap) {
    constexpr int COLUMNS = WIDTH / BLOCK;
    std::vector<Vector> blocks(COLUMNS * HEIGHT / BLOCK);
    Float32 line[3 * WIDTH];
    for (int y = 0; y < HEIGHT; ++y) {
      bitmap.GetLine(0, y, WIDTH, line);
      // The pixel at x = 17, y = 9 lies in row 1, column 2, thus in block 1 * 6 + 2 = 8. Dividing
      // by 64 while adding turns the sums into means.
      for (int x = 0; x < WIDTH; ++x)
        blocks[y / BLOCK * COLUMNS + x / BLOCK] +=
            Vector(line[3 * x], line[3 * x + 1], line[3 * x + 2]) / (BLOCK * BLOCK);
    }
    return blocks;
  }

  static Float getLargest(Vector const& v) { return std::max({std::abs(v.x), std::abs(v.y), std::abs(v.z)}); }

  // By how much more than noise the pictures differ, in parts of what is tolerated; the noise is that of `before`.
  static std::string compare(Picture const& before, Picture const& other, Picture const& after) {
    // `before` and `other` come from the same scene, so `other` is taken to have as many layers
    // and is not checked.
    if (before.size() != after.size()) return "other layers";
    std::string differences;
    for (size_t i = 0; i < before.size(); ++i) {
      Float squares = 0, mean = 0, worst = 0, brightness = 0, brightnessAfter = 0;
      auto const &a = before[i].second, &b = other[i].second, &c = after[i].second;
      for (size_t k = 0; k < a.size(); ++k) {
        Float const difference = getLargest(a[k] - b[k]);
        squares += difference * difference / a.size();
        mean += getLargest(a[k]) / a.size();
        brightnessAfter += getLargest(c[k]) / a.size();
      }
      Float const noise = std::sqrt(squares);
      for (size_t k = 0; k < a.size(); ++k) {
        // The mean of both pictures is the best guess at the picture without noise. For a block of
        // 0.4 in a layer of mean 0.3 and noise 0.002, 0.02 + 0.01 + 0.003 + 0.0001 = 0.0331 is
        // tolerated; a converted block of 0.45 gives 0.05 / 0.0331, about 1.5, and is reported.
        // The 1e-4 keeps the divisor above zero in black layers.
        Vector const expected = (a[k] + b[k]) / 2;
        Float const tolerated = 0.05 * getLargest(expected) + 5 * noise + 0.01 * mean + 1e-4;
        worst = std::max(worst, getLargest(c[k] - expected) / tolerated);
        brightness += getLargest(expected) / a.size();
      }
      if (worst > 1)
        differences += "\n  \"" + before[i].first + "\" differs " + std::to_string(worst) +
                       " times as much as it may: " + std::to_string(brightness) + " has become " +
                       std::to_string(brightnessAfter);
    }
    return differences;
  }
};

}

TEST_F(ConvertedFilms, StayWhatTheyWere) {
  auto const read = [](char const* variable, int preset) {
    char const* const text = std::getenv(variable);
    return text ? std::atoi(text) : preset;
  };
  // NUBRIX_SEED=7 with NUBRIX_STORM=3 runs the seeds 7, 8 and 9; without them 1 to 4 are tried.
  int const first = read("NUBRIX_SEED", 1), count = read("NUBRIX_STORM", 4);
  for (int seed = first; seed < first + count; ++seed) {
    Scene const scene(seed);
    open(scene.getText(16));
    std::string const before = save(Json);
    Picture const start = render(0, 1), otherStart = render(0, 2), end = render(LAST_FRAME, 1),
                  otherEnd = render(LAST_FRAME, 2);
    // Goes back to frame 0, where the conversion is to begin; the picture is not needed. Then the
    // lines gathered so far are dropped, so that `report` holds those of the conversion alone.
    render(0, 1);
    takeLines();
    SceneConverter::convertScene(*document, Kestal::Flags(Type::Objects) | Type::Materials, {}, true);
    std::vector<std::string> const report = takeLines();
    std::string differences = compare(start, otherStart, render(0, 3));
    if (std::string const atEnd = compare(end, otherEnd, render(LAST_FRAME, 3)); !atEnd.empty())
      differences += "\n at the end:" + atEnd;
    if (differences.empty()) continue;
    std::string named = "\n report:";
    for (std::string const& line : report) named += "\n  " + line;
    ADD_FAILURE() << "seed " << seed << differences << named;
    // The folder has to exist, as std::ofstream does not make it. Seed 7 leaves 7.json and
    // 7.converted.json there, the latter with the document as it stands at the last frame.
    if (char const* const folder = std::getenv("NUBRIX_KEEP")) {
      std::string const name = std::string(folder) + "/" + std::to_string(seed);
      std::ofstream(name + ".json") << before;
      std::ofstream(name + ".converted.json") << save(Json);
    }
  }
}

// Calls no convertScene(): what changes between the expected pictures and the film is that
// ConvertForeignNodes is turned off. The film starts at frame 0 and is judged at 24, so a value
// that keeps its first state shows up here. The seeds 1 to 3 are fixed, whatever the environment
// says.
TEST_F(ConvertedFilms, MoveAlsoWhenTheyAreConvertedFirst) {
  for (int seed = 1; seed < 4; ++seed) {
    open(Scene(seed).getText(16));
    Picture const end = render(LAST_FRAME, 1), otherEnd = render(LAST_FRAME, 2);
    render(0, 1);
    getRenderer()->SetBool(Kestal::Nubrix::RenderParameters::ConvertForeignNodes, false);
    EXPECT_EQ(compare(end, otherEnd, renderFilm(3)), "") << "seed " << seed;
  }
}
