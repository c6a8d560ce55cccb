// Host shaders inside the core: the maps are asked while a render of the host stands, as the core's workers ask them.
#include <cmath>
#include <thread>

#include "cinema/BaseBitmap.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseObject.h"
#include "cinema/BaseShader.h"
#include "cinema/DocumentFile.h"
#include "cinema/NodeTypes.h"
#include "cinema/RenderData.h"
#include "cinema/RenderDocument.h"
#include "conversion/GeometryMaterialAssignmentsConverter.h"
#include "materials/maps/C4DUvwAttachingMap.h"
#include "materials/maps/MaterialStackMaps.h"
#include "materials/maps/ShaderMapper.h"
#include "nubrix/utils/InstanceData.h"
#include "renderer/MaterialPool.h"
#include "renderer/RenderFrameData.h"
#include "renderer/RenderSession.h"
#include "renderer/RenderVP.h"
#include "renderer/materials/SpecialMaterials.h"
#include "support/RunningPlugin.h"
#include "tintora/testing/FixedShadeContext.h"

using namespace Kestal;
using namespace Kestal::Nubrix;

namespace {

// Renders a document of a few pixels and lets the test look around once the scene is prepared.
class HostShading : public RunningPlugin {
 protected:
  // The content is a piece of JSON with materials and objects; settings are further parameters of
  // the renderer and begin with a comma. The look runs inside the render, so the session and the
  // host's records it sees are good for that call alone.
  void render(std::string const& content, std::function<void(RenderSession&)> look, std::string const& settings = "") {
    std::string const json = R"({ "cinema": 1, "settings": { "2101": 1 }, )" + content + R"(,
      "render": [ { "active": true, "params": { "5300": 1030480, "5008": 8, "5009": 8)" +
                             frames + R"( },
                    "videoPosts": [ { "type": 1030480, "params": { "2501": 1)" +
                             settings + "} } ] } ] }";
    ::String error;
    BaseDocument* document = ParseDocument(json.c_str(), &error);
    ASSERT_TRUE(document) << error.ToUtf8();
    RenderData* const renderData = document->GetActiveRenderData();
    auto const& session = renderData->GetFirstVideoPost()->GetNodeData<RenderVP>()->getSession();
    // Without this flag a render that doesn't get as far as the prepared scene would pass with no
    // check made.
    bool isAsked = false;
    auto const callback =
        session->addRenderCallback([&](RenderSession& rendering, float, RenderSession::RenderCallbackPhase phase) {
          if (phase != RenderSession::RenderCallbackPhase::ScenePrepared) return;
          isAsked = true;
          look(rendering);
        });
    BaseBitmap* bitmap = BaseBitmap::Alloc();
    bitmap->Init(8, 8);
    // The document must not be cloned: the callback is registered with the session of this
    // document's video post, and a clone would render with one of its own.
    EXPECT_EQ(RenderDocument(document, renderData->GetData(), nullptr, nullptr, bitmap,
                             RENDERFLAGS::ExternalRender | RENDERFLAGS::NoDocumentClone, nullptr),
              RenderResult::Ok);
    EXPECT_TRUE(isAsked);
    BaseBitmap::Free(bitmap);
    BaseList2D::Free(document);
  }

  // A quadrangle whose texture lies in the middle half of it, with the shaders of its material.
  void renderQuad(std::string const& shaders, std::function<void(RenderSession&)> look) {
    // A surface coordinate u becomes (u - 0.25) / 0.5 on the texture, so 0.25 to 0.75 of the
    // quadrangle holds it once, and it isn't tiled. The tests below compute their expected values
    // from this.
    render(R"("materials": [ { "id": "m", "type": 1032100, "shaders": [)" + shaders + R"(] } ],
      "objects": [ { "type": 5100, "points": [[0,0,0],[100,0,0],[100,100,0],[0,100,0]], "polygons": [[0,1,2,3]],
        "tags": [ { "type": 5616, "material": "m",
                    "params": { "1000": 0.25, "1001": 0.25, "1002": 0.5, "1003": 0.5, "1004": 6, "1007": false } },
                  { "type": 5671, "uvw": [[[0,0,0],[1,0,0],[1,1,0],[0,1,0]]] } ] } ])",
           std::move(look));
  }

  // Goes into the parameters of the render settings as it stands, so it has to begin with a comma.
  std::string frames;  // none: the current one
};

// Takes the shader from the document being rendered. Further shaders of the material follow
// through GetNext, in the order of the JSON.
BaseShader* getFirstShader(RenderSession& session) {
  return session.frameData.videoPostStruct->document->GetFirstMaterial()->GetFirstShader();
}
EntityHolder<IMap> getMap(RenderSession& session, BaseShader* shader) {
  return session.materialPool.getShader(shader, nullptr, ShaderFlag::InitializeShader, {});
}

// A point on the first mesh of the render, seen from the side.
struct Hit : FixedShadeContext {
  explicit Hit(RenderSession& session) : object(session.frameData.getRayObject({0})) {
    // The ray starts 5 units away, the length of (3, 0, 4), and its direction has length 1, so it
    // meets the surface at the origin.
    ray = {{3, 0, 4}, {-0.6f, 0, -0.8f}};
    VolumeData& vd = *session.frameData.videoPostStruct->vd;
    GeometryMaterialAssignmentsConverter const assignments(vd, object);
    data =
        makeSharedPtr<InstanceData>(vd, object, assignments, *session.materialPool.getDefaultTexData(0).getTexData());
  }
  // Maps find the host's data of the object under this key. What they get is the address of the
  // shared pointer, not of the data, and null for other keys.
  void const* getUserPropertyImpl(int, uint64_t key) const override {
    return key == InstanceData::KEY ? &data : nullptr;
  }
  // Belongs to the render, so a Hit must not outlive it.
  ManualRayObject const& object;
  SharedPtr<InstanceData> data;
};

// What the rays see of a sky object's environment, or of the common one: all other rays, reflected, refracted, camera.
std::string getSkyColors(RenderSession& session, BaseObject* sky) {
  // An empty handle asks for the environment that is common to the scene.
  OpaqueHandle const key = sky ? OpaqueHandle(sky) : OpaqueHandle();
  // A scene without such an environment is read as a default value, which shows as dots.
  ColorOrMap::Evaluator const environment(session.core->getScene().getEnvironment(key).value_or(ColorOrMap()));
  std::string colors;
  for (int type = 0; type < 4; ++type) {
    FixedShadeContext context;
    context.hitType = HitType::Environment;
    context.rayType = RayType(type);
    RgbAlpha const color = environment.evalColor(context, nullptr);
    // One letter per kind of ray: the first channel above 0.5 wins, which is enough for the pure
    // colours used here.
    colors += color.r > 0.5f ? 'R' : color.g > 0.5f ? 'G' : color.b > 0.5f ? 'B' : '.';
  }
  return colors;
}

void expectColor(RgbAlpha const& color, ::Vector const& expected, std::string const& name) {
  EXPECT_LT((::Vector(color.r, color.g, color.b) - expected).GetLength(), 1e-5)
      << name << ": " << color.r << ' ' << color.g << ' ' << color.b;
}

}

TEST_F(HostShading, ShadersSeeThePointAsTheHostShowsIt) {
  struct {
    // The expected values follow from the ray of Hit and the normal (0, 0, 1): the ray (-0.6, 0,
    // -0.8) mirrored at the surface is (-0.6, 0, 0.8), and 5 is the distance it has travelled.
    int type;  // answers one value of the host's record
    ::Vector expected;
  } const probes[] = {
      {5823, {0, 0, 0}}, {5825, {-0.6, 0, 0.8}}, {5827, {0, 0, 1}}, {5828, {-0.6, 0, -0.8}}, {5830, {5, 5, 5}}};
  // Has to stay the first shader, since the probes are reached from it one after another.
  std::string shaders = R"({ "type": 5800, "params": { "1002": 2.0, "1003": 2.0 } })";
  for (auto const& probe : probes) shaders += R"(, { "type": )" + std::to_string(probe.type) + "}";

  // Declared outside the render so that the map can be asked once more when the frame is over.
  EntityHolder<IMap> kept;
  renderQuad(shaders, [&](RenderSession& session) {
    Hit hit(session);
    BaseShader* shader = getFirstShader(session);
    kept = getMap(session, shader);
    // The first value lies beside the texture: (0.05 - 0.25) / 0.5 = -0.4. The others lie on it,
    // at 0.1, 0.4 and 0.9.
    for (float u : {0.05f, 0.3f, 0.45f, 0.7f}) {
      hit.uvw = {u, 0.3f, 0};
      ChannelData channel{};
      // The reference is the shader itself, sampled at coordinates worked out by hand instead of
      // by the map.
      channel.position = {(u - 0.25) / 0.5, (0.3 - 0.25) / 0.5, 0};
      expectColor(kept->evalColorImpl(hit, nullptr), shader->Sample(&channel), "u " + std::to_string(u));
    }
    for (auto const& probe : probes) {
      shader = static_cast<BaseShader*>(shader->GetNext());
      ASSERT_EQ(shader->GetType(), probe.type);
      expectColor(getMap(session, shader)->evalColorImpl(hit, nullptr), probe.expected, std::to_string(probe.type));
    }
  });
  // Whoever keeps a map after the frame gets the colour of a missing shader, and nothing of the host is touched.
  expectColor(kept->evalColorImpl(FixedShadeContext(), nullptr), {1, 1, 0}, "after the frame");
}

// The shader answers with the position it is asked about, so a thread that got the record of
// another one would see a foreign number in red or green.
TEST_F(HostShading, AnyNumberOfThreadsShadesAtOnce) {
  renderQuad(R"({ "type": 5823 })", [](RenderSession& session) {
    EntityHolder<IMap> const map = getMap(session, getFirstShader(session));
    constexpr int THREADS = 24, POINTS = 2000;  // more than there are render threads
    std::atomic<int> wrong = 0;
    std::vector<std::jthread> threads;
    for (int t = 0; t < THREADS; ++t)
      threads.emplace_back([&, t] {
        // Belongs to this thread, as the loop changes it; the map is shared between them.
        Hit hit(session);
        for (int i = 0; i < POINTS; ++i) {
          hit.worldPosition = {double(t), double(i), 1};
          RgbAlpha const color = map->evalColorImpl(hit, nullptr);
          // Exact comparison is right here: whole numbers up to 2000 have an exact float.
          wrong += color.r != float(t) || color.g != float(i);
        }
      });
    // Destroying the threads joins them. This has to come before the count is read and while the
    // map and the session still exist.
    threads.clear();
    EXPECT_EQ(wrong, 0);
  });
}

// Mappers nest like the shaders that ask for them. An inner one may share the record of the point
// or fill it anew, and when it goes out of scope the outer one must find its own values again.
TEST_F(HostShading, APointInsideAnotherOneLeavesItAsItWas) {
  renderQuad("", [](RenderSession& session) {
    Hit outer(session), inner(session);
    outer.uvw = {0.5f, 0.25f, 0};
    inner.uvw = {0.25f, 0.5f, 0};
    ShaderMapper mapper(session.materialPool, outer, nullptr);
    // By the tag's mapping, (0.5 - 0.25) / 0.5 = 0.5 and (0.25 - 0.25) / 0.5 = 0.
    EXPECT_EQ(mapper.resolveTextureMapping(outer), Pos(0.5f, 0, 0));
    {
      // the same point, asked by a shader inside the shader
      ShaderMapper nested(session.materialPool, inner, nullptr);
      // At the same place the mapping already found is kept. The coordinates of inner itself would
      // have given (0, 0.5).
      EXPECT_EQ(nested.resolveTextureMapping(inner), Pos(0.5f, 0, 0));
    }
    // Another position and normal make it a different point, which has to be mapped afresh.
    inner.worldPosition = {0, 0, 7};
    inner.normal = {0, 1, 0};
    {
      // what a ray met that the shader has sent out
      ShaderMapper other(session.materialPool, inner, nullptr);
      EXPECT_EQ(other.resolveTextureMapping(inner), Pos(0, 0.5f, 0));
      EXPECT_EQ(other.getChannelData().normal, ::Vector(0, 1, 0));
    }
    // Both inner mappers are gone, and neither the (0, 0.5) nor the other normal has stayed
    // behind.
    EXPECT_EQ(mapper.getChannelData().position, ::Vector(0.5, 0, 0));
    EXPECT_EQ(mapper.getChannelData().normal, ::Vector(0, 0, 1));
  });
}

TEST_F(HostShading, MapsOfTheCoreCanTakeTheCoordinatesOfTheTag) {
  renderQuad(R"({ "type": 5800, "params": { "1002": 1.0, "1003": 1.0 } })", [](RenderSession& session) {
    // Answers with the coordinates it is given, which makes the mapping visible as a colour.
    struct UvwMap : EntityClass<UvwMap, IInternalMap> {
      RgbAlpha evalColorImpl(IShadeContext const& context, MapCache*) const override {
        Pos const uvw = context.getUvw(0);
        return {Rgb(uvw.x, uvw.y, uvw.z), 1};
      }
      MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override { return {}; }
      Dir evalBumpImpl(IShadeContext const&, MapCache*) const override { return {}; }
      void prepareForRendering() const override {}
    };
    Hit hit(session);
    hit.uvw = {0.5f, 0.375f, 0};
    // The wrapped map should see the tag's coordinates: 0.375 becomes (0.375 - 0.25) / 0.5 = 0.25,
    // while 0.5 stays 0.5. An environment has no such tag, so there the coordinates pass through
    // unchanged.
    C4DUvwAttachingMap const map(session.materialPool, makeEntity<UvwMap>());
    expectColor(map.evalColorImpl(hit, nullptr), {0.5, 0.25, 0}, "surface");
    hit.hitType = HitType::Environment;
    expectColor(map.evalColorImpl(hit, nullptr), {0.5, 0.375, 0}, "sky");
  });
}

TEST_F(HostShading, BumpFollowsTheBrightnessOfTheTexture) {
  renderQuad(R"({ "type": 5800, "params": { "1002": 0.5, "1003": 0.5 } })", [](RenderSession& session) {
    Hit hit(session);
    // The bump needs the corners and their coordinates to relate a step on the texture to a step
    // on the surface.
    hit.triangleVertices = StaticArray<Pos, 3>{{{0, 0, 0}, {100, 0, 0}, {100, 100, 0}}};
    hit.triangleUvws = StaticArray<Pos, 3>{{{0, 0, 0}, {1, 0, 0}, {1, 1, 0}}};
    EntityHolder<IMap> const map = getMap(session, getFirstShader(session));
    hit.uvw = {0.5f, 0.5f, 0};  // inside a field
    // Neighbouring samples are equally bright here, so there is no slope.
    EXPECT_EQ(map->evalBumpImpl(hit, nullptr), Dir());
    // A pixel before the edge to the black field: a hundredth of the quadrangle, two hundredths of the texture.
    hit.uvw = {0.745f, 0.5f, 0};
    // The texture is asked at (0.745 - 0.25) / 0.5 = 0.99, and a step of 0.02 leads to 1.01,
    // across the edge. The brightness changes along u alone, hence the 0 in y.
    Dir const bump = map->evalBumpImpl(hit, nullptr);
    EXPECT_NEAR(bump.x, 0.01f / 0.02f, 1e-4f);
    EXPECT_EQ(bump.y, 0);
    // Without the corners' coordinates no slope can be worked out, and the answer is no bump.
    hit.triangleUvws.reset();
    EXPECT_EQ(map->evalBumpImpl(hit, nullptr), Dir());
  });
}

// Frames 0, 1 and 2 are rendered in one go, so what the pool and the maps keep from one frame must
// not spoil the next.
TEST_F(HostShading, EveryFrameIsShadedLikeTheFirst) {
  frames = R"(, "5016": 0, "5017": { "time": [0, 25] }, "5018": { "time": [2, 25] })";
  int count = 0;
  renderQuad(R"({ "type": 5832, "params": { "1000": [0.5, 0.25, 1.0] } })", [&](RenderSession& session) {
    ++count;
    Hit const hit(session);
    expectColor(getMap(session, getFirstShader(session))->evalColorImpl(hit, nullptr), {0.5, 0.25, 1},
                std::to_string(count));
    // The surface beside all texture tags stays visible.
    auto const bare = dynamicPointerCast<NativeMtlHandle>(session.materialPool.getSpecialMaterial(
        Kestal::Nubrix::Detail::MaterialPoolSpecialMaterial::ExitOpacity, {}, MaterialFlag::Default, {}));
    MaterialMapSlot const opacity = bare->data.common.get().opacity.get();
    EXPECT_EQ(MaterialMapSlot::Evaluator(opacity).evalMono(hit, nullptr), 1) << count;
  });
  // The look has to run once per frame; otherwise later frames would go unchecked without notice.
  EXPECT_EQ(count, 3);
}

// A point beside the texture is covered only when the tag tiles, and side 1 leaves out the back
// while side 2 leaves out the front, tiled or not. With a repeat of 2, u = 0.8 gives 1.1 on the
// texture, which lies in the second copy and is covered.
TEST_F(HostShading, TextureTagsCoverWhatTheyReach) {
  renderQuad("", [](RenderSession& session) {
    MaterialPool& pool = session.materialPool;
    Hit hit(session);
    // A copy, which the cases may change without touching the scene.
    TexData texData = *VolumeData::GetTexData(hit.object.getRayObject(), 0);
    MaterialStackExitOpacityMap const exit(pool);
    struct {
      float u;
      uint8_t side, flags;
      double repeat;
      bool isBackside;
      float coverage;
    } const cases[] = {{0.5f, 0, 0, 0, false, 1}, {0.8f, 0, 0, 0, false, 0}, {0.1f, 0, 0, 0, false, 0},
                       {0.8f, 0, 1, 0, false, 1}, {0.8f, 0, 1, 2, false, 1}, {0.5f, 1, 0, 0, true, 0},
                       {0.5f, 2, 0, 0, true, 1},  {0.5f, 2, 1, 0, false, 0}};
    for (auto const& c : cases) {
      texData.side = c.side;
      texData.flags = c.flags;
      texData.repeatU = texData.repeatV = c.repeat;
      hit.uvw = {c.u, 0.5f, 0};
      hit.backsideHit = c.isBackside;
      // Evaluating this map also leaves the coverage of the point for the exit map, which knows
      // nothing of the changed tag data. It has to be asked first, and the exit map then gives the
      // rest to 1.
      MaterialStackBlendMap const map({&pool, {}}, texData, 0, 0, true,
                                      MaterialMapSlot::Evaluator(MaterialMapSlot(Rgb(1, 1, 1))));
      int const number = int(&c - cases);
      EXPECT_EQ(map.evalMonoImpl(hit, nullptr).value, c.coverage) << number;
      EXPECT_EQ(exit.evalMonoImpl(hit, nullptr).value, 1 - c.coverage) << number;
    }
  });
}

// While a shader of one point is being evaluated, a ray it sent may meet another point with tags
// of its own. Coverage and coordinates of the two must stay apart, for both tags and with tiling
// on or off.
TEST_F(HostShading, TextureTagsThatARayMeetsKeepTheirMapping) {
  auto tag = [](std::string const& offset) {
    return R"({ "type": 5616, "material": "m", "params": { "1000": )" + offset +
           R"(, "1002": 1.0, "1003": 1.0, "1004": 6 } })";
  };
  render(R"("materials": [ { "id": "m", "type": 1032100, "shaders": [
      { "type": 5800, "params": { "1002": 1.0, "1003": 1.0 } } ] } ],
      "objects": [ { "type": 5100, "points": [[0,0,0],[100,0,0],[100,100,0],[0,100,0]], "polygons": [[0,1,2,3]],
        "tags": [ )" +
             tag("0.0") + "," + tag("0.5") + R"(, { "type": 5671, "uvw": [[[0,0,0],[1,0,0],[1,1,0],[0,1,0]]] } ] } ])",
         [](RenderSession& session) {
           MaterialPool& pool = session.materialPool;
           EntityHolder<IMap> const shader = getMap(session, getFirstShader(session));
           MaterialMapSlot::Evaluator const opacity(MaterialMapSlot(Rgb(), shader));
           MaterialStackExitOpacityMap const exit(pool);
           Hit outer(session), met(session);
           outer.uvw = met.uvw = {0.75f, 0.25f, 0};
           // Shares its coordinates with the outer point, so the position alone tells the two
           // apart.
           met.worldPosition = {0, 0, 7};
           float values[2];
           for (int texture : {0, 1})
             for (bool isTiled : {false, true}) {
               SCOPED_TRACE(testing::Message() << "texture " << texture << ", tiled " << isTiled);
               TexData texData = *VolumeData::GetTexData(met.object.getRayObject(), texture);
               texData.flags = isTiled;
               MaterialStackBlendMap const coverage({&pool, {}}, texData, 0, texture, true, opacity);
               // The value without another point in the way, as a reference for the nested one.
               values[texture] = coverage.evalMonoImpl(met, nullptr).value;

               // The same from inside a shader of another point, which no tag covers.
               texData.side = 2;
               // Side 2 takes the back alone, so the outer point, hit from the front, is left
               // uncovered.
               MaterialStackBlendMap({&pool, {}}, texData, 0, texture, true, opacity).evalMonoImpl(outer, nullptr);
               // Stays alive through the checks below, as it would while the outer point's shader
               // is running.
               ShaderMapper mapper(pool, outer, nullptr);
               mapper.resolveTextureMapping(outer);
               EXPECT_EQ(coverage.evalMonoImpl(met, nullptr).value, values[texture]);
               // The outer point was evaluated last and is uncovered, yet the point met still
               // counts as covered.
               EXPECT_EQ(exit.evalMonoImpl(met, nullptr).value, 0);
               EXPECT_EQ(exit.evalMonoImpl(outer, nullptr).value, 1);
             }
           // The tags lead to u = 0.75 and u = 0.25 on the texture. If both gave the same value,
           // mixing them up would go unnoticed above.
           EXPECT_NE(values[0], values[1]);
         });
}

TEST_F(HostShading, EveryKindOfRaySeesItsSky) {
  std::string const materials = R"("materials": [ { "id": "red", "type": 1032100, "params": { "4300": [1, 0, 0] } },
    { "id": "green", "type": 1032100, "params": { "4300": [0, 1, 0] } },
    { "id": "blue", "type": 1032100, "params": { "4300": [0, 0, 1] } } ], "objects": [)";
  // Makes an object with one texture tag; further tags are added with a leading comma.
  auto object = [](int type, char const* material, std::string const& more = "") {
    return R"({ "type": )" + std::to_string(type) + R"(, "tags": [ { "type": 5616, "material": ")" + material + "\" }" +
           more + "] }";
  };
  std::string const sky = object(5105, "red"), background = object(5122, "green");
  std::string const unmirroredSky = object(5105, "red", R"(, { "type": 5637, "params": { "1128": false } })");
  std::string const shadowlessSky = object(5105, "red", R"(, { "type": 5637, "params": { "1000": false } })");
  // A sky hides the background, which by itself is seen by refracted and camera rays alone. Taking
  // the sky out of reflections leaves them black and doesn't let the background in. Environments
  // of the settings go before the sky: the general one serves all kinds of rays, and a special one
  // replaces it for its own kind, as the green one does for the camera in "both".
  struct {
    char const* name;
    std::string objects, settings;
    char const* colors;  // all other rays, reflected, refracted, camera; a dot is black
  } const cases[] = {
      {"none", "", "", "...."},
      {"sky", sky, "", "RRRR"},
      {"background", background, "", "..GG"},
      {"sky not reflected", unmirroredSky + "," + background, "", "R.RR"},
      {"sky without shadows", shadowlessSky, "", "RRRR"},
      {"reflection of the settings", sky, R"(, "2196": true, "2197": { "link": "blue" })", "RBRR"},
      {"general of the settings", sky, R"(, "2192": true, "2193": { "link": "blue" })", "BBBB"},
      {"both", "", R"(, "2192": true, "2193": { "link": "blue" }, "2194": true, "2195": { "link": "green" })", "BBBG"},
  };
  // Every case is a render of its own, because the environment is put together while the scene is
  // prepared.
  for (auto const& c : cases) {
    auto look = [&](RenderSession& session) { EXPECT_EQ(getSkyColors(session, nullptr), c.colors) << c.name; };
    render(materials + c.objects + "]", look, c.settings);
  }
}

TEST_F(HostShading, SkyObjectsOfTheRendererStandBesideTheCommonEnvironment) {
  std::string const document = R"("materials": [ { "id": "red", "type": 1032100, "params": { "4300": [1, 0, 0] } },
      { "id": "blue", "type": 1032100, "params": { "4300": [0, 0, 1] } } ],
      "objects": [ { "type": 1053478, "tags": [ { "type": 5616, "material": "red" },
        { "type": 5637, "params": { "1129": false } } ] } ])";
  render(
      document,
      [](RenderSession& session) {
        BaseObject* const sky = session.frameData.videoPostStruct->document->GetFirstObject();
        // This sky answers under its own key. Its tag takes it out of reflected and refracted
        // rays, and the blue of the settings doesn't fill the gap.
        EXPECT_EQ(getSkyColors(session, sky), "R..R");
        // The common environment holds the reflection of the settings and nothing of the red sky.
        EXPECT_EQ(getSkyColors(session, nullptr), ".B..") << "once, however many skies there are";
      },
      R"(, "2196": true, "2197": { "link": "blue" })");
}
