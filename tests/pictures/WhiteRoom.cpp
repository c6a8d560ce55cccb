// Spheres before an even white sky: what gives back all light cannot be seen, and nothing may be brighter.
#include "PictureTest.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseObject.h"
#include "cinema/BaseTag.h"
#include "cinema/NodeTypes.h"
#include "materials/NubrixMaterialParameters.h"
#include "materials/PhysicalMaterialParameters.h"
#include "plugin/PluginIds.h"
#include "utils/Defaults.h"

namespace Kestal::Nubrix {

namespace {

constexpr ::Vector WHITE{1, 1, 1};

// One sphere of a picture: its parameters are laid over those common to all spheres, and its name
// appears in the message when a check fails. RoughGoldIsDeeper uses the least value differently,
// as the blue light expected within 0.01.
struct Look {
  char const* name;
  double least;  // of the white light that must come back
  std::vector<Default> parameters;
};

// Renders a grid of spheres, one for each look, with a glowing white sky as the only light. A
// sphere that returns all light has the sky's brightness of 1, so the middle of its cell shows
// directly what share comes back. Tests call expectNoLightIsInvented for limits on both sides, or
// renderSpheres and getMiddle for checks of their own.
class WhiteRoom : public PictureTest {
 protected:
  // A cell is 16 pixels wide here and 50 units wide in renderSpheres. The two have to agree for
  // the camera at a distance of 300, or getMiddle would look beside the spheres.
  static constexpr int CELL = 16, COLUMNS = WIDTH / CELL, ROWS = HEIGHT / CELL;

  void expectNoLightIsInvented(
      Int32 type, std::vector<Default> const& common, std::vector<Look> const& looks,
      std::function<void(BaseMaterial&)> const& complete = [](BaseMaterial&) {}) {
    // The optional function gets each material after its parameters are set and it has joined the
    // document. LayersInventNoLight uses it to link the parts of a layered material.
    Picture const picture = renderSpheres(type, common, looks, complete);
    for (size_t i = 0; i < looks.size(); ++i) {
      // Looks fill the grid row by row from the top left, in the same order in which renderSpheres
      // places them.
      float const light = getMiddle(picture, int(i) % COLUMNS, int(i) / COLUMNS).getMean();
      // The sky has a brightness of 1, so the last hundredth only leaves room for noise and
      // rounding. The lower limit belongs to the look, as some of them may lose more light than
      // others.
      EXPECT_LE(light, 1.01f) << looks[i].name;
      EXPECT_GE(light, looks[i].least) << looks[i].name;
    }
  }

  Picture renderSpheres(
      Int32 type, std::vector<Default> const& common, std::vector<Look> const& looks,
      std::function<void(BaseMaterial&)> const& complete = [](BaseMaterial&) {}) {
    // More looks than cells would put spheres outside the grid that getMiddle can read.
    EXPECT_LE(looks.size(), size_t(COLUMNS * ROWS));
    document = ParseDocument(R"({ "cinema": 1,
      "materials": [ {"id": "sky", "type": 1032100, "params": {"4101": false, "4105": true, "4701": [1, 1, 1]}} ],
      "objects": [ {"type": 5105, "tags": [ {"type": 5616, "material": "sky"} ]},
                   {"id": "camera", "type": 5103, "pos": [0, 0, -300]} ],
      "render": [ {"active": true, "params": {"5300": 1030480},
                   "videoPosts": [ {"type": 1030480, "params": {"2501": 128}} ]} ],
      "camera": "camera" })");
    constexpr Int32 SPHERE = 5160, RADIUS = 1110;
    constexpr double SIZE = 50;  // of a cell
    for (size_t i = 0; i < looks.size(); ++i) {
      BaseMaterial* const material = BaseMaterial::Alloc(type);
      setDefaults(*material->GetDataInstance(), common);
      // Set after the common parameters, so that a look can override them.
      setDefaults(*material->GetDataInstance(), looks[i].parameters);
      // The document owns the material from here on, as it does the sphere inserted below, so
      // neither is freed here.
      document->InsertMaterial(material);
      complete(*material);
      BaseObject* const sphere = BaseObject::Alloc(SPHERE);
      // A radius of 22 in a cell of 50 leaves 3 units on each side. In pixels it is about 22 / 50
      // * 16 = 7, which is why getMiddle stays within 6 of the centre.
      sphere->GetDataInstance()->SetFloat(RADIUS, 22);
      // Centres the grid on the camera's axis. With 6 columns the first sphere would stand at x =
      // -2.5 * 50 = -125 and the last of its row at 125. y falls as the row grows, since rows are
      // counted from the top.
      sphere->SetRelPos(
          {(int(i) % COLUMNS - (COLUMNS - 1) / 2.0) * SIZE, ((ROWS - 1) / 2.0 - int(i) / COLUMNS) * SIZE, 0});
      static_cast<TextureTag*>(sphere->MakeTag(5616))->SetMaterial(material);
      document->InsertObject(sphere, nullptr, nullptr);
    }

    Picture const picture = renderDocument();
    if (std::getenv("PICTURE_FOLDER")) save(picture, "shown");
    return picture;
  }

  // Averages the pixels inside a circle around the middle of a cell, which keeps the sphere's
  // outline and the sky beside it out of the result.
  static Rgb getMiddle(Picture const& picture, int column, int row) {
    Rgb sum;
    int count = 0;
    for (int y = -CELL / 2; y < CELL / 2; ++y)
      for (int x = -CELL / 2; x < CELL / 2; ++x) {
        // Distances are measured to pixel centres. The pixel at (5, 1) is 5.7 away and counts, the
        // one at (5, 2) is 6.04 away and does not.
        if (std::hypot(x + 0.5, y + 0.5) > 6) continue;
        float const* const pixel = picture.at(column * CELL + CELL / 2 + x, row * CELL + CELL / 2 + y);
        sum = sum + Rgb(pixel[0], pixel[1], pixel[2]);
        ++count;
      }
    return sum * (1.f / float(count));
  }
};

// Balls on a white floor, seen from far above. Materials are given as in documents, without their ids.
class WhiteFloor : public PictureTest {
 protected:
  // IsNowhereBrighterThanTheSky finds a ball from a block of the picture by halving the block's
  // row and column, so each cell has to cover 2 by 2 blocks.
  static constexpr int COLUMNS = 6, ROWS = 4;

  // Each entry holds the members of a material's JSON object; the id that its ball refers to is
  // added here. The grid has room for COLUMNS * ROWS balls, so callers split longer lists. The
  // current document is replaced, and callers free the former one first.
  Picture renderBalls(std::vector<std::string> const& balls) {
    constexpr double SIZE = 300, DISTANCE = 60000;  // of a cell; of the camera
    std::string materials, objects;
    for (size_t i = 0; i < balls.size(); ++i) {
      // The quotes are part of the id, since it is pasted into the JSON as a value in two places.
      std::string const id = "\"ball " + std::to_string(i) + '"';
      // The camera looks down at 45 degrees, which shortens distances along z by the square root
      // of 2. Rows are therefore 424 units apart on the floor and appear 300 apart, as the columns
      // do. The first row lies farthest away and so at the top of the picture.
      double const x = (int(i) % COLUMNS - (COLUMNS - 1) / 2.0) * SIZE,
                   z = ((ROWS - 1) / 2.0 - int(i) / COLUMNS) * SIZE * std::numbers::sqrt2;
      materials += "{\"id\": " + id + ", " + balls[i] + "}, ";
      objects += R"({"type": 5160, "tags": [{"type": 5616, "material": )" + id + "}], \"pos\": [" + std::to_string(x) +
                 ", 101, " + std::to_string(z) + "]}, ";
    }
    // Going up and back by 60000 / 1.414 = 42426 each puts the camera 60000 from the origin, which
    // the pitch of 45 degrees aims at. The focal length follows from similar triangles with a film
    // width of 36: 36 * 60000 / 1800 = 1200, so that six cells fill the width. From so far away
    // the view is almost parallel and the cells look alike.
    std::string const aside = std::to_string(DISTANCE / std::numbers::sqrt2),
                      focalLength = std::to_string(36 * DISTANCE / (COLUMNS * SIZE));
    // No path ends by chance, so that white light has no noise.
    document = ParseDocument((R"({ "cinema": 1, "materials": [ )" + materials + R"(
        {"id": "chalk", "type": 1032100, "params": {"4300": [1, 1, 1]}},
        {"id": "sky", "type": 1032100, "params": {"4101": false, "4105": true, "4701": [1, 1, 1]}} ],
      "objects": [ )" + objects +
                              R"(
        {"type": 5168, "params": {"1230": 20000, "1231": 20000}, "tags": [{"type": 5616, "material": "chalk"}]},
        {"type": 5105, "tags": [{"type": 5616, "material": "sky"}]},
        {"id": "camera", "type": 5103, "rot": [0, -0.785398, 0], "set": {"500": )" +
                              focalLength + R"(}, "pos": [0, )" + aside + ", -" + aside + R"(]} ],
      "render": [ {"params": {"5300": 1030480},
                   "videoPosts": [{"type": 1030480, "params": {"2501": 64, "2511": true, "2912": 100}}]} ],
      "camera": "camera" })")
                                 .c_str());
    Picture const picture = renderDocument();
    if (std::getenv("PICTURE_FOLDER")) save(picture, std::to_string(balls.size()));
    return picture;
  }
};

}

// Light that bounces between a ball and the floor meets the material repeatedly, so even a small
// gain would add up. Twelve material types with their default parameters, 35 presets and 3 rough
// glasses make 50 balls, rendered in batches of 24, 24 and 2.
TEST_F(WhiteFloor, IsNowhereBrighterThanTheSky) {
  std::vector<std::string> balls;
  for (Int32 type : {MaterialType::General, MaterialType::Portal, MaterialType::Layered, MaterialType::External,
                     MaterialType::Volume, MaterialType::RaySwitch, MaterialType::ShadowCatcher, MaterialType::Hair,
                     MaterialType::Skin, MaterialType::Select, MaterialType::Physical, NodeType::StandardMaterial})
    balls.push_back("\"type\": " + std::to_string(type));
  // The presets are taken to have consecutive numbers from FirstPreset on. One added at the end is
  // tested only once this count grows.
  constexpr int PRESETS = 35;
  for (int preset = 0; preset < PRESETS; ++preset)
    balls.push_back(R"("type": 1056306, "set": {"20104": )" +
                    std::to_string(PhysicalMaterialParameter::FirstPreset + preset) + '}');
  for (char const* roughness : {"0.3", "0.5", "0.7"})  // glass
    balls.push_back(R"("type": 1056306, "params": {"20102": 1, "20003": true, "20208": )" + std::string(roughness) +
                    '}');

  constexpr size_t MOST = COLUMNS * ROWS;
  for (size_t first = 0; first < balls.size(); first += MOST) {
    // renderBalls overwrites the pointer, so the document of the batch before has to be freed
    // here.
    BaseList2D::Free(document);
    // The last batch may be shorter, so its end is held to the end of the list.
    Picture const picture = renderBalls({balls.begin() + first, balls.begin() + std::min(first + MOST, balls.size())});
    for (int row = 0; row < HEIGHT / BLOCK; ++row)
      for (int column = 0; column < WIDTH / BLOCK; ++column) {
        Rgb const light = picture.getBlock(column, row);
        // The brightest channel is checked rather than the mean, so a gain in one colour cannot
        // hide behind a loss in another. For the message, the block in row 3 and column 5 leads to
        // ball 1 * 6 + 2 = 8 of the batch.
        EXPECT_LE(std::max({light.r, light.g, light.b}), 1.01f) << balls[first + row / 2 * COLUMNS + column / 2];
      }
  }

  // Fog that absorbs nothing cannot be seen.
  BaseList2D::Free(document);
  // This time the light is limited from both sides and over the whole picture: a fog that
  // swallowed light would darken its own blocks or the floor around it.
  Picture const fog = renderBalls({R"("type": 1035373, "params": {"15120": 100, "15210": [1, 1, 1]})",
                                   R"("type": 1035373, "params": {"15120": 5, "15210": [1, 1, 1]})"});
  for (int row = 0; row < HEIGHT / BLOCK; ++row)
    for (int column = 0; column < WIDTH / BLOCK; ++column)
      EXPECT_NEAR(fog.getBlock(column, row).getMean(), 1, 0.01f) << "fog, block " << column << ", " << row;
}

// The 24 looks share one picture, and renderSpheres demands that they fit the grid, so a further
// look may need more room.
TEST_F(WhiteRoom, PhysicalMaterialsInventNoLight) {
  using namespace PhysicalMaterialParameter;
  // Building blocks that the looks below combine. A parameter that neither a look nor the common
  // list names keeps the material's own default.
  Default const metal{MetalMode, Int32(IsMetal)}, glass{RefractionOn, true}, traced{GlassTraced, true},
      thin{ThinWalled, true}, sheen{SheenOn, true}, coating{CoatingOn, true}, subsurface{SubsurfaceOn, true};
  auto const rough = [](double value) { return Default{BaseRoughness.value, value}; };
  ::Vector const silverN(0.05, 0.05, 0.05), silverK(4, 4, 4), half(0.5, 0.5, 0.5);
  // All colours are white, so a loss comes from the way light is scattered, not from a tint. The
  // look brighter than white asks for three times the light and must still stay below the limit.
  // Silver is not quite lossless: n = 0.05 and k = 4 reflect 16.90 / 17.10 = 0.988 of the light
  // head-on, within its lower limit of 0.9.
  expectNoLightIsInvented(
      MaterialType::Physical,
      {{BaseColor.color, WHITE},
       {EdgeColor.color, WHITE},
       {SheenColor.color, WHITE},
       {SubsurfaceColor.color, WHITE},
       {TranslucencyColor.color, WHITE},
       {Scattering.color, WHITE}},
      {{"white plastic", 0.95, {rough(0.3)}},
       {"chalk", 0.95, {rough(1)}},
       {"other modes",
        0.95,
        {{RoughnessMode, Int32(AsGlossiness)}, {IorMode, Int32(AsSpecular)}, {BaseIor.value, 1.0}}},
       {"brighter than white", 0.9, {{BaseColor.level, 3.0}, rough(0.5)}},
       {"polished metal", 0.95, {metal, rough(0)}},
       {"rough metal", 0.95, {metal, rough(1)}},
       {"brushed metal", 0.9, {metal, rough(0.5), {Anisotropy.value, 0.9}}},
       {"silver", 0.9, {metal, {ComplexIorOn, true}, {ComplexIorN, silverN}, {ComplexIorK, silverK}, rough(0.2)}},
       {"clear glass", 0.95, {glass, rough(0)}},
       {"traced glass", 0.95, {glass, traced, rough(0)}},
       {"prism", 0.95, {glass, traced, {DispersionOn, true}, {AbbeNumber, 10.0}, rough(0)}},
       {"frosted glass", 0.9, {glass, rough(0.5)}},
       {"frosted traced glass", 0.9, {glass, traced, rough(0.5)}},
       {"bubble", 0.95, {glass, thin, rough(0)}},
       {"rough bubble", 0.85, {glass, thin, rough(1)}},
       {"paper", 0.95, {thin, {TranslucencyOn, true}, {TranslucencyFraction.value, 0.5}}},
       {"varnish", 0.95, {coating, {CoatingRoughness.value, 0.3}}},
       {"varnished metal", 0.95, {metal, rough(0.6), coating, {CoatingIor.value, 2.5}}},
       {"velvet", 0.95, {sheen, {SheenRoughness.value, 0.1}}},
       {"metal cloth", 0.95, {metal, sheen, {SheenRoughness.value, 1.0}}},
       {"wax", 0.95, {subsurface, {SubsurfaceRadius.value, 5.0}}},
       {"milk", 0.95, {glass, rough(0.3), {VolumeOn, true}, {AbsorptionDistance, 20.0}}},
       {"all at once",
        0.9,
        {glass, {RefractionAmount.value, 0.5}, coating, sheen, subsurface, {SubsurfaceAmount.value, 0.5}}},
       {"veil", 0.95, {{OpacityOn, true}, {Opacity.color, half}}}});
}

// Between the facets light takes on the colour each time.
TEST_F(WhiteRoom, RoughGoldIsDeeper) {
  using namespace PhysicalMaterialParameter;
  ::Vector const gold(0.9547, 0.7977, 0.4845);  // 0.9, 0.6 and 0.2 as light
  // These are expected blue values, not lower limits. One bounce returns 0.2 of the blue light and
  // a second only 0.2 * 0.2 = 0.04, so the rougher the metal and the more often light bounces, the
  // darker the blue. Without that extra colouring, the values would not fall this way.
  std::vector<Look> const looks = {{"satin", 0.174, {{BaseRoughness.value, 0.4}}},
                                   {"rough", 0.155, {{BaseRoughness.value, 0.6}}},
                                   {"dull", 0.090, {{BaseRoughness.value, 1.0}}}};
  Picture const picture =
      renderSpheres(MaterialType::Physical, {{MetalMode, Int32(IsMetal)}, {BaseColor.color, gold}}, looks);
  // Reads only the first row of the grid, so there may be no more looks than columns.
  for (size_t i = 0; i < looks.size(); ++i)
    EXPECT_NEAR(getMiddle(picture, int(i), 0).b, looks[i].least, 0.01) << looks[i].name;
}

TEST_F(WhiteRoom, GeneralMaterialsInventNoLight) {
  using namespace GeneralMaterial;
  // An index of 999 makes a nearly perfect mirror: (998 / 1000) squared is 0.996 head-on. Black
  // turns the diffuse part off, so that only reflection and refraction can return light.
  Default const black{DiffuseOn, false}, reflects{ReflectionOn, true}, mirror{FresnelIor.value, 999.0},
      glass{RefractionOn, true}, traced{GlassTraced, true}, thin{GlassThin, true}, volume{VolumeOn, true};
  // Glossiness runs against the roughness of the physical material: 0 is the roughest here.
  // Reflection and refraction have separate values, so a look can be polished outside and frosted
  // within.
  auto const glossy = [](double value) { return Default{ReflectionGlossiness.value, value}; };
  auto const clear = [](double value) { return Default{RefractionGlossiness.value, value}; };
  ::Vector const half(0.5, 0.5, 0.5);
  // Two looks ask for more than they may give: one has its energy conservation switched off, the
  // other has levels of 3 and 2. Both must stay below the same limit as the rest.
  expectNoLightIsInvented(
      MaterialType::General,
      {{Diffuse.color, WHITE}, {Translucency.color, WHITE}, {Subsurface.color, WHITE}, {Scattering.color, WHITE}},
      {{"chalk", 0.95, {}},
       {"white plastic", 0.95, {reflects, glossy(0.8)}},
       {"rough plastic", 0.95, {reflects, glossy(0), {FresnelIor.value, 3.0}}},
       {"as in old files", 0.9, {reflects, glossy(0.5), {ConserveEnergy, false}}},
       {"brighter than white", 0.9, {{Diffuse.level, 3.0}, reflects, {Reflection.level, 2.0}, glossy(0.5)}},
       {"polished metal", 0.95, {black, reflects, mirror}},
       {"rough metal", 0.95, {black, reflects, mirror, glossy(0)}},
       {"brushed metal", 0.9, {black, reflects, mirror, glossy(0.5), {Anisotropy.value, 0.9}}},
       {"clear glass", 0.95, {black, reflects, glass}},
       {"traced glass", 0.95, {black, reflects, glass, traced}},
       {"prism", 0.95, {black, reflects, glass, traced, {DispersionOn, true}, {AbbeNumber, 10.0}}},
       {"frosted glass", 0.9, {black, reflects, glass, glossy(0.5), clear(0.5)}},
       {"frosted traced glass", 0.9, {black, reflects, glass, traced, glossy(0.5), clear(0.5)}},
       {"polished frosted glass", 0.9, {black, reflects, glass, clear(0.5)}},
       {"bubble", 0.95, {black, reflects, glass, thin}},
       {"rough bubble", 0.8, {black, reflects, glass, thin, glossy(0), clear(0)}},
       {"paper", 0.9, {reflects, glossy(0), {TranslucencyOn, true}, {TranslucencyFraction.value, 0.5}}},
       {"wax", 0.9, {volume, {VolumeMode, VolumeIsSubsurface}, {SubsurfaceFraction.value, 1.0}}},
       {"milk", 0.9, {black, reflects, glass, volume, {Absorption.color, half}, {AbsorptionDistance, 20.0}}},
       {"veil", 0.9, {{OpacityOn, true}, {Opacity.color, half}}}});
}

TEST_F(WhiteRoom, LayersInventNoLight) {
  // Links are numbered one by one and amounts in steps of ten: the third layer's amount, with
  // index 2, is parameter 12150 + 20 = 12170.
  constexpr Int32 BASE = 12100, AMOUNT = 12150;  // the layers follow the base
  auto const amount = [](int layer, double value) { return Default{AMOUNT + 10 * layer, value}; };
  // Chalk below, then polished metal, clear glass, and chalk again.
  auto const linkLayers = [&](BaseMaterial& layered) {
    using namespace GeneralMaterial;
    std::vector<Default> const chalk = {{Diffuse.color, WHITE}},
                               metal = {{DiffuseOn, false}, {ReflectionOn, true}, {FresnelIor.value, 999.0}},
                               glass = {{DiffuseOn, false}, {ReflectionOn, true}, {RefractionOn, true}};
    // The base takes 12100 and the three layers 12101 to 12103, so the order of the list below is
    // the order of the stack.
    Int32 link = BASE;
    for (auto const& parameters : {chalk, metal, glass, chalk}) {
      BaseMaterial* const part = BaseMaterial::Alloc(MaterialType::General);
      setDefaults(*part->GetDataInstance(), parameters);
      // The parts belong to the document, and the layered material only links to them. Each look
      // gets four parts of its own.
      document->InsertMaterial(part);
      layered.GetDataInstance()->SetLink(link++, part);
    }
  };
  // Every part returns nearly all light by itself, so any mixture of them has to do the same.
  // Amounts of 3 and 7 check that layers which claim more than everything add no light.
  expectNoLightIsInvented(MaterialType::Layered, {},
                          {{"one of them", 0.95, {amount(0, 0.5)}},
                           {"covered", 0.95, {amount(0, 1)}},
                           {"more than all", 0.95, {amount(0, 3), amount(1, 7)}},
                           {"thin layers", 0.95, {amount(0, 0.3), amount(1, 0.3), amount(2, 0.3)}}},
                          linkLayers);
}

}
