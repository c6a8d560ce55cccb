/*
 * Tests the light object inside a running plugin, from its parameters to the geometry and shading
 * made of them. The fixture puts one light into a fresh document and creates a rendering core.
 * Tests then set parameters through the host's object, and read the outcome from its container,
 * from the light's node data or from the geometry group built for the core's scene. Further tests
 * cover what happens around a light: generators and copies that colour it, files of older levels,
 * profile paths, and a host light turned into a shader.
 */
#include <numbers>

#include "../nubrixcore/CoreFixture.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseObject.h"
#include "cinema/DocumentFile.h"
#include "cinema/NodeMessages.h"
#include "lights/LightParameters.h"
#include "lights/NubrixLight.h"
#include "lights/shaders/LightShaderFactory.h"
#include "renderer/MaterialPool.h"
#include "support/RunningPlugin.h"
#include "tintora/testing/FixedShadeContext.h"

using namespace Kestal;
using namespace Kestal::Nubrix;
using namespace LightParameter;

class Lights : public RunningPlugin {
 protected:
  // The base class goes first, since the light can be allocated by its id once its plugin is
  // registered. Inserting the object hands it to the document, and light points to the node data
  // inside that object, so neither is freed on its own.
  void SetUp() override {
    RunningPlugin::SetUp();
    document = BaseDocument::Alloc();
    object = BaseObject::Alloc(NubrixLight::PLUGIN_ID);
    document->InsertObject(object, nullptr, nullptr);
    light = object->GetNodeData<NubrixLight>();
    core = Core::createInstance(makeSharedPtr<MemorySettings>(), makeSharedPtr<TestLogger>(), "lights");
  }
  // Undoes SetUp backwards: the core goes before the document, and the plugin stays up until the
  // light in the document is gone.
  void TearDown() override {
    core = {};
    BaseDocument::Free(document);
    RunningPlugin::TearDown();
  }

  // Relies on the order of ShapeCode: everything from Sphere on is solid, Cap is the one sector
  // and the rest are flat. The kind is set first, then the shape in the parameter of that kind;
  // Cap, for example, sets Kind to Sector and SectorShape to Cap.
  void choose(ShapeCode shape) {
    Int32 const kind = shape >= Sphere ? Solid : shape == Cap ? Sector : Flat;
    object->SetParameter(Kind, kind);
    object->SetParameter(kind == Solid ? SolidShape : kind == Sector ? SectorShape : FlatShape, Int32(shape));
  }
  // Reads the stored value directly, without asking the node through GetParameter.
  double get(Int32 id) const { return object->GetDataInstance()->GetFloat(id); }

  BaseDocument* document = nullptr;
  BaseObject* object = nullptr;
  NubrixLight* light = nullptr;
  SharedPtr<IRenderingCore> core;
};

// Area of an emitter, and the share of its triangles whose normal points out of it.
struct Surface {
  double area = 0;
  int vertices = 0, triangles = 0;
  // A single corner whose normal is at right angles to the outward direction, or points inwards,
  // makes this false.
  bool pointsOut = true;
};
// Sums up the first motion blur snapshot of a mesh, in the mesh's own units. isFlat chooses what
// counts as outwards: -z for a flat emitter, away from the origin for the others, which holds for
// convex shapes around the origin.
static Surface measure(TriangleObject const& mesh, bool isFlat) {
  TriangleObject::MbSnapshot const snapshot = *mesh.data.mbSnapshots.get().begin();
  auto const points = snapshot.vertices.get();
  auto const normals = snapshot.normals.get();
  auto const triangles = mesh.data.triangles.get();
  Surface surface{0, int(points.size()), int(triangles.size()), true};
  for (TriangleObject::Triangle const& triangle : triangles) {
    Dir corner[3];
    for (int i = 0; i < 3; ++i) corner[i] = vectorCast<Dir>(points.begin()[triangle.vertex[i]]);
    // The cross product of two edges is twice as long as the triangle is large, hence the half
    // below.
    Dir const across = cross(corner[1] - corner[0], corner[2] - corner[0]);
    surface.area += getLength(across) / 2;
    // The sum of the corners points the same way as their centre. Only the sign of the dot product
    // counts, so there is no need to divide by 3.
    Dir const outwards = isFlat ? Dir(0, 0, -1) : corner[0] + corner[1] + corner[2];
    // Normals have indices of their own, so corners that share a vertex may still differ in their
    // normals, as a cube with 8 vertices requires.
    for (int const normal : triangle.normal)
      if (dot(normals.begin()[normal].toDir(), outwards) <= 0) surface.pointsOut = false;
  }
  return surface;
}

TEST_F(Lights, MakesEmittersOfItsShapes) {
  // The counts follow from 30 segments. A disc is a fan of 30 triangles around a centre, with 31
  // vertices. A sphere has 28 bands of quads and a fan at each pole, 30 * (2 * 28 + 2) = 1740
  // triangles. A cylinder is open at its ends: two rings of 30 vertices and 60 triangles.
  struct {
    ShapeCode shape;
    int vertices, triangles;
  } const CASES[] = {{Rectangle, 4, 2},   {Disc, 31, 30}, {Cap, 249, 450},
                     {Sphere, 901, 1740}, {Cube, 8, 12},  {Cylinder, 60, 60}};
  object->SetMl(MatrixScale({1, 1, 1.001}));  // an uneven sphere is a mesh
  for (auto const& c : CASES) {
    SCOPED_TRACE(c.shape);
    choose(c.shape);
    IGeometryGroup* const group = light->buildGeometryGroup(core->getScene());
    ASSERT_TRUE(group);
    auto const mesh = dynamicPointerCast<TriangleObject>(group->getObject());
    ASSERT_TRUE(mesh);
    Surface const surface = measure(*mesh, c.shape < Cap);
    EXPECT_EQ(surface.vertices, c.vertices);
    EXPECT_EQ(surface.triangles, c.triangles);
    EXPECT_TRUE(surface.pointsOut);
    // The mesh is in centimetres and getSurfaceArea() in square metres, hence 1e4. Facets lose a
    // little: a disc of 30 triangles has 99.3 % of the circle's area, within the 2 % allowed.
    EXPECT_NEAR(surface.area / (light->getSurfaceArea() * 1e4), 1, 0.02);  // centimetres, facets
  }
}

// Some bytes of a document must not ask for an endless mesh.
TEST_F(Lights, KeepsToTheLimitsOfItsDescription) {
  choose(Cap);
  object->SetParameter(Segments, 100000);
  object->SetParameter(Opening, 0.01);
  // Builds the geometry anew at each call, so that it sees the parameters just set.
  auto const countTriangles = [&] {
    IGeometryGroup* const group = light->buildGeometryGroup(core->getScene());
    return measure(*dynamicPointerCast<TriangleObject>(group->getObject()), false).triangles;
  };
  EXPECT_LT(countTriangles(), 10000);
  // Back to an ordinary number of segments, so that the opening alone is out of range. The bound
  // of 1800 is two triangles for each cell of a 30 by 30 grid.
  object->SetParameter(Segments, 30);
  object->SetParameter(Opening, 1e6);
  EXPECT_LT(countTriangles(), 30 * 2 * 30);
}

TEST_F(Lights, LeavesOutEmittersWithoutSurface) {
  choose(Cap);
  object->SetParameter(Opening, 0.0);
  EXPECT_FALSE(light->buildGeometryGroup(core->getScene()));
  object->GetDataInstance()->SetInt32(SectorShape, 99);
  EXPECT_FALSE(light->buildGeometryGroup(core->getScene()));
}

TEST_F(Lights, KeepsNormalsWithoutSize) {
  // The uneven scale makes the sphere a mesh too; otherwise it would be a SphereObject without
  // normals to look at.
  object->SetMl(MatrixScale({1, 1, 2}));
  for (ShapeCode const shape : {Cap, Sphere, Cylinder}) {
    choose(shape);
    // With radius 0 all these vertices may coincide, so a normal derived from positions or edges
    // would have no length. The normals must have unit length all the same.
    object->SetParameter(Radius, 0.0);
    IGeometryGroup* const group = light->buildGeometryGroup(core->getScene());
    ASSERT_TRUE(group);
    auto const mesh = dynamicPointerCast<TriangleObject>(group->getObject());
    TriangleObject::MbSnapshot const snapshot = *mesh->data.mbSnapshots.get().begin();
    for (CompressedNormal const& normal : snapshot.normals.get()) EXPECT_NEAR(getLength(normal.toDir()), 1, 1e-4);
  }
}

TEST_F(Lights, PlacesTheCoresSphereWithItsRadius) {
  choose(Sphere);
  IGeometryGroup* const group = light->buildGeometryGroup(core->getScene());
  ASSERT_TRUE(group && dynamicPointerCast<SphereObject>(group->getObject()));
  // The sphere has no mesh to carry its size, so the matrix scales it to the radius of 25. The
  // minus sign belongs to a mirrored z axis.
  EXPECT_FLOAT_EQ(light->getTrianglesMl().m[0][0], 25);
  EXPECT_FLOAT_EQ(light->getTrianglesMl().m[2][2], -25);
}

TEST_F(Lights, KeepsTheIntensityInTheChosenUnit) {
  // Turns radiance into lumens per square metre: 683 lumens per watt, times pi for a surface that
  // shines evenly into its hemisphere.
  constexpr double LUMENS = 683 * std::numbers::pi;
  object->SetParameter(Unit, 1);
  // The 0.25 is the area in square metres, 50 by 50 centimetres.
  EXPECT_NEAR(get(UnitIntensity), 50 * LUMENS * 0.25, 0.01);
  object->SetParameter(SizeX, 100.0);  // twice the surface, the same lumens
  EXPECT_NEAR(get(UnitIntensity), 50 * LUMENS * 0.25, 0.01);
  // The intensity halves as the area doubles: 50 * 0.25 = 25 * 0.5.
  EXPECT_NEAR(get(Intensity), 25, 1e-6);
  // Without a surface no intensity could give these lumens, so the last one stays instead of a
  // division by zero.
  object->SetParameter(SizeX, 0.0);
  EXPECT_NEAR(get(Intensity), 25, 1e-6);
}

TEST_F(Lights, IsEitherColouredOrHot) {
  object->SetParameter(UseTemperature, true);
  EXPECT_FALSE(object->GetDataInstance()->GetBool(UseRgb));
  Rgb const warm = light->getColor();
  // The colour of a temperature is scaled so that its largest component is 1.
  EXPECT_FLOAT_EQ(warm.r, 1);
  EXPECT_GT(warm.g, warm.b);
  object->SetParameter(UseRgb, true);
  EXPECT_FALSE(object->GetDataInstance()->GetBool(UseTemperature));

  // One component of the colour; the display colour follows.
  constexpr Int32 GREEN = 1001;
  // The id has two levels, the vector and its component, as when the user edits one field of the
  // colour. The other components stay at 1.
  object->SetParameter(DescID({Color, DataType::Vector, 0}, {GREEN, DataType::Real, 0}), 0.5);
  ObjectColorProperties display;
  object->GetColorProperties(&display);
  EXPECT_EQ(display.colour, ::Vector(1, 0.5, 1));
  EXPECT_NEAR(light->getColor().g, 0.2140, 1e-3);  // linear
}

// Makes one light and colours it.
class PaintingGenerator : public NubrixNodePlugin<PaintingGenerator, ObjectData, 1099005> {
 public:
  // Hands back the cache until the host reports a change. The light gets both a colour parameter
  // and a display colour, and the test below expects their product.
  BaseObject* GetVirtualObjects(BaseObject* object, HierarchyHelp* help) override {
    if (!object->NeedsNewCache(help)) return object->GetCache(help);
    BaseObject* const made = BaseObject::Alloc(NubrixLight::PLUGIN_ID);
    made->GetDataInstance()->SetVector(Color, {0.5, 1, 1});
    ObjectColorProperties const display{1, {0.5, 0.5, 1}, false};
    made->SetColorProperties(&display);
    return made;
  }
};

TEST_F(Lights, TakeTheColourOfTheirGeneratorOnce) {
  constexpr Int32 PROFILE = 2101, LINEAR = 1, EXPRESSIONS = 3000;
  // In a linear document the colours are used as stored, so getColor() can be compared without
  // decoding sRGB.
  document->GetDataInstance()->SetInt32(PROFILE, LINEAR);
  PaintingGenerator::registerPlugin("", 0, PluginInfo::Object::Generator);
  BaseObject* const generator = BaseObject::Alloc(PaintingGenerator::PLUGIN_ID);
  document->InsertObject(generator, nullptr, nullptr);
  ASSERT_TRUE(document->ExecutePasses(nullptr, true, true, true, {}));
  BaseObject* const made = generator->GetCache();
  ASSERT_TRUE(made);
  auto* const painted = made->GetNodeData<NubrixLight>();
  EXPECT_EQ(painted->getColor(), Rgb(0.25f, 0.5f, 1));
  // The product is (0.5, 1, 1) * (0.5, 0.5, 1) = (0.25, 0.5, 1). The passes have applied it
  // already; multiplying again would give (0.125, 0.25, 1).
  for (int i = 0; i < 2; ++i) {
    painted->Execute(made, document, nullptr, EXPRESSIONS, {});
    EXPECT_EQ(made->GetDataInstance()->GetVector(Color), ::Vector(0.25, 0.5, 1));
    EXPECT_EQ(painted->getColor(), Rgb(0.25f, 0.5f, 1));
  }
}

// In old documents, which the render settings say.
TEST_F(Lights, ShoneInTheColourOfWhatCopiesThem) {
  ::Vector const red(1, 0, 0), blue(0, 0, 1), white(1, 1, 1);
  // Every light stores red. In an old document the blue of the instance or array replaces it,
  // while the cloner yields white although its own colour is blue. In a new one red stays
  // everywhere.
  struct {
    char const* name;
    ::Vector former;
  } const CASES[] = {{"lamp", red}, {"instance", blue}, {"array", blue}, {"cloner", white}};
  for (bool const isOld : {false, true}) {
    // This also frees the light made by SetUp, so object and light must not be used from here on.
    // TearDown frees the last document parsed.
    BaseDocument::Free(document);
    ::String error;
    document = ParseDocument((R"({"cinema": 1, "objects": [
        {"name": "lamp", "id": "lamp", "type": 1032104, "set": {"6111": [1, 0, 0]}},
        {"name": "instance", "type": 5126, "params": {"908": [0, 0, 1], "1001": {"link": "lamp"}}},
        {"name": "array", "type": 5150, "params": {"908": [0, 0, 1]},
         "children": [{"type": 1032104, "set": {"6111": [1, 0, 0]}}]},
        {"name": "cloner", "type": 1018544, "params": {"908": [0, 0, 1]},
         "children": [{"type": 1032104, "set": {"6111": [1, 0, 0]}}]}],
      "render": [{"active": true, "videoPosts": [{"type": 1030480, "params": {"2928": )" +
                              std::string(isOld ? "true" : "false") + "}}]}]}")
                                 .c_str(),
                             &error);
    ASSERT_TRUE(document) << error.ToUtf8();
    ASSERT_TRUE(document->ExecutePasses(nullptr, true, true, true, {}));
    for (auto const& [name, former] : CASES) {
      BaseObject* shown = document->FindObject(name);
      // Goes down to the light that is really shown: into the cache where there is one, otherwise
      // to the first child.
      while (shown && shown->GetType() != NubrixLight::PLUGIN_ID)
        shown = shown->GetCache() ? shown->GetCache() : shown->GetDown();
      ASSERT_TRUE(shown) << name;
      GeData color;
      shown->GetParameter(Color, color);
      EXPECT_EQ(color.GetVector(), isOld ? former : red) << name << isOld;
    }
  }
}

TEST_F(Lights, KeepTheColoursOfOldFiles) {
  ::Vector const stored{1, 0, 0}, display{0, 1, 0};
  // What becomes of a red parameter, a green display colour and EvenSurface switched on. Levels 0
  // and 1 copy the parameter to the display colour, level 2 copies the other way, and level 3
  // keeps both. Level 0 also switches EvenSurface off.
  struct {
    Int32 level;
    bool evenSurface;
    ::Vector color, display;
  } const CASES[] = {
      {0, false, stored, stored}, {1, true, stored, stored}, {2, true, display, display}, {3, true, stored, display}};
  for (auto const& c : CASES) {
    SCOPED_TRACE(c.level);
    // The values are set again in each round, since loading the previous level may have changed
    // them.
    BaseContainer& parameters = *object->GetDataInstance();
    parameters.SetVector(Color, stored);
    parameters.SetBool(EvenSurface, true);
    ObjectColorProperties properties{1, display, false};
    object->SetColorProperties(&properties);
    // Read learns the level and the Loaded message follows, as when a file is opened; the results
    // are checked after both.
    EXPECT_TRUE(light->Read(object, nullptr, c.level));
    DocumentInfoData loaded{DocumentEvent::Loaded, document};
    object->Message(NodeMessage::DocumentInfo, &loaded);
    EXPECT_EQ(parameters.GetVector(Color), c.color);
    object->GetColorProperties(&properties);
    EXPECT_EQ(properties.colour, c.display);
    EXPECT_EQ(parameters.GetBool(EvenSurface), c.evenSurface);
    EXPECT_EQ(light->v3LegacyCheck(), c.level == 2);
  }
}

TEST_F(Lights, StoresProfilesRelativeToTheDocument) {
  struct {
    // A file below the document's folder is stored relative to it. The folder scene2 merely begins
    // with the same letters as scene, so comparing text without the separator would cut its path
    // wrongly.
    char const *file, *stored;
  } const CASES[] = {{"/project/scene/ies/lamp.ies", "ies/lamp.ies"},
                     {"/project/scene2/lamp.ies", "/project/scene2/lamp.ies"},
                     {"lamp.ies", "lamp.ies"}};
  object->SetParameter(ProfileFile, Filename(CASES[0].file));
  EXPECT_EQ(object->GetDataInstance()->GetFilename(ProfileFile), Filename(CASES[0].file));  // not saved yet
  document->SetDocumentPath("/project/scene");
  for (auto const& c : CASES) {
    object->SetParameter(ProfileFile, Filename(c.file));
    EXPECT_EQ(object->GetDataInstance()->GetFilename(ProfileFile), Filename(c.stored));
  }
  // The root already ends with its separator. Skipping another character, as behind
  // /project/scene, would leave "amp.ies".
  document->SetDocumentPath("/");
  object->SetParameter(ProfileFile, Filename("/lamp.ies"));
  EXPECT_EQ(object->GetDataInstance()->GetFilename(ProfileFile), Filename("lamp.ies"));
}

TEST_F(Lights, NamesItsProfileToTheHost) {
  document->SetDocumentPath("/project");
  object->SetParameter(ProfileFile, Filename("ies/lamp.ies"));
  AssetData assets;
  object->Message(NodeMessage::CollectAssets, &assets);
  ASSERT_EQ(assets.entries.size(), 1u);
  // The host gets the full path although the parameter holds a relative one.
  EXPECT_EQ(assets.entries[0].name, Filename("/project/ies/lamp.ies"));

  // The old name is a full path as well, so it has to be compared with the resolved file. The new
  // one lies outside the project and is therefore stored in full.
  RenameTextureMessage rename{"/project/ies/lamp.ies", "/server/lamps/lamp.ies"};
  object->Message(NodeMessage::RenameAsset, &rename);
  EXPECT_EQ(rename.changes, 1);
  EXPECT_EQ(object->GetDataInstance()->GetFilename(ProfileFile), rename.newName);
  object->Message(NodeMessage::ClearSuggestedFolders);
  EXPECT_EQ(object->GetDataInstance()->GetFilename(ProfileFile), Filename("lamp.ies"));
}

TEST_F(Lights, LightsDistantSurfacesWithoutTheHost) {
  MaterialPool pool;
  BaseObject* const host = BaseObject::Alloc(5102);
  document->InsertObject(host, nullptr, nullptr);
  RayLight* sun = AllocRayLight(document, host);
  ASSERT_TRUE(sun);
  sun->type = 4;  // parallel, along +z
  sun->colour = {1, 1, 1};
  sun->noSpecular = true;
  sun->shadowType = 2;
  sun->shadow = {0.5, {0, 0, 0}, 1, 1, 0, 0};

  FixedShadeContext point;
  // With a BSDF of 1 in every component, the result is just the light's colour times pi.
  for (WideRGB& component : point.bsdfCos.component) component = {{1, 1, 1, 1}};
  point.transmission = {{0, 0, 0, 0}};
  AutoPtr<ILightShader> const shader = LightShaderFactory::createC4DLightShader(pool, *sun);
  WideRGB transport;
  point.worldPosition = {0, 0, 100};
  BsdfComponents const before = shader->getIllumination(point, transport);
  EXPECT_NEAR(before.component[int(BsdfComp::diffuse)].v[0], lightToWide({1, 1, 1}).v[0] * std::numbers::pi, 1e-4);
  EXPECT_EQ(before.component[int(BsdfComp::reflect)].v[0], 0);
  // The transmission of 0 means the point is fully blocked, but a shadow of 0.5 lets half through.
  // This goes into transport; the illumination above is not reduced by it.
  EXPECT_FLOAT_EQ(transport.v[0], 0.5);  // half a shadow
  // Behind the light's origin, against its direction, nothing is lit.
  point.worldPosition = {0, 0, -100};
  EXPECT_EQ(shader->getIllumination(point, transport).component[int(BsdfComp::diffuse)].v[0], 0);
  FreeRayLight(sun);
}
