// Documents shown by the plug-in, beside the same scenes built by hand from the documents' numbers.
#include "PictureTest.h"

namespace Kestal::Nubrix {

namespace {
constexpr float PI = std::numbers::pi_v<float>;
constexpr float WIDE_VIEW = 0.927295218f;  // of a new camera
Pos const DOWN(0, -PI / 2, 0);             // turns what looks along z downwards
}

// Rotated, stretched, mirrored and instanced objects before a tilted camera with a shifted film.
TEST_F(PictureTest, Placement) {
  open("placement.json");
  expectSame(
      renderDocument(),
      [](IRenderingCore& core) {
        look(core, place({100, 60, -500}, {0.2f, -0.15f, 0.25f}), 2 * std::atan(36.f / 2 / 45));
        core.getScene().getCameraData().screenWindowStart = Vector2(0.1f, 0.05f);
        core.getScene().getCameraData().screenWindowEnd = Vector2(1.1f, 1.05f);
        auto const red = makeGlow({0.9f, 0.2f, 0.1f}), green = makeGlow({0.3f, 1.2f, 0.15f});
        Pos const box(100, 60, 40), flag(45, 40, 0);
        addBox(core, box, red, place({-90, 30, 30}, {0.6f, 0.3f, -0.4f}, {1.5f, 0.5f, 2}));
        addBox(core, box, red, place({110, 70, 80}, {-0.5f, 0.9f, 0.2f}, {1, 1.8f, 0.7f}));
        addPanel(core, flag, 45, 40, green,
                 place({40, -50, 0}, {0, 0, 0.3f}, {-1, 1, 1}) * place({20, 0, 0}, {}, {1, 0.5f, 1}));
        addPanel(core, flag, 45, 40, green, place({60, -110, 0}, {0, 0, -0.2f}));
      },
      64);
}

// A panel for each way in which the general material meets light, and for each mix of a colour with a texture.
TEST_F(PictureTest, Materials) {
  open("materials.json");
  expectSame(
      renderDocument(ColorProfile::GetDefaultSRGB()),
      [](IRenderingCore& core) {
        look(core, place({0, 0, -300}), WIDE_VIEW);
        core.getScene().setEnvironment(ColorOrMap(toLinear(Rgb(0.8f, 0.7f, 0.6f))), OpaqueHandle());
        addPanel(core, {-75, 0, 30}, 70, 30, makeGlow(toLinear(Rgb(0.1f, 0.8f, 0.9f))));

        int count = 0;
        auto addNext = [&](EntityHolder<IMaterialHandle> const& material) {
          addPanel(core, {(float(count % 4) - 1.5f) * 75, float(1 - count / 4) * 66, 0}, 30, 26, material);
          ++count;
        };
        auto addNative = [&](auto const& fill) {
          auto material = makeEntity<NativeMtlHandle>();
          fill(material->data);
          addNext(material);
        };
        auto getColor = [](float r, float g, float b) { return MaterialMapSlot(toLinear(Rgb(r, g, b))); };
        addNext(makeDiffuse(toLinear(Rgb(0.8f, 0.4f, 0.2f))));
        addNative([&](NativeMtlData& mirror) {
          mirror.reflect = getColor(0.9f, 0.8f, 0.5f);
          mirror.fresnelIor = 999.f;
        });
        addNative([&](NativeMtlData& glossy) {
          glossy.diffuse = getColor(0.2f, 0.3f, 0.7f);
          glossy.reflect = MaterialMapSlot(Rgb(0.8f, 0.8f, 0.8f));
          glossy.reflectGlossiness = 0.6f;
          glossy.fresnelIor = 1.8f;
        });
        addNative([&](NativeMtlData& translucent) {
          translucent.diffuse = getColor(0.5f, 0.5f, 0.5f);
          translucent.translucency = getColor(0.9f, 0.3f, 0.3f);
          translucent.translucencyFraction = 0.75f;
        });
        addNative([&](NativeMtlData& glass) {
          glass.refract = getColor(0.9f, 0.9f, 0.5f);
          glass.glassMode = GlassMode::ThinWalled;
        });
        addNative([&](NativeMtlData& veil) {
          veil.diffuse = getColor(0.8f, 0.8f, 0.2f);
          CommonMtlData common;
          common.opacity = 0.4f;
          veil.common = common;
        });
        addNext(makeGlow(toLinear(Rgb(0.5f, 0.7f, 0.2f)) * 1.7f));

        Rgb const c = toLinear(Rgb(0.9f, 0.6f, 0.4f)), t = toLinear(Rgb(0.3f, 0.5f, 0.8f));
        for (Rgb const& mixed :
             {c * 0.7f + t * 0.3f, c + t * 0.5f, t - c * 0.25f, c * t * 0.8f, c * 0.4f + c * t * 0.6f})
          addNext(makeGlow(Rgb(std::max(mixed.r, 0.f), mixed.g, mixed.b) * 1.2f));
      },
      64);
}

// Pictures on meshes: tiled, shifted, single, turned, and limited to some polygons.
TEST_F(PictureTest, Textures) {
  open("textures.json");
  expectSame(
      renderDocument(),
      [](IRenderingCore& core) {
        look(core, place({0, 0, -300}), WIDE_VIEW);
        auto getColor = [](int r, int g, int b) {
          return makeGlow(toLinear(Rgb(float(r) / 255, float(g) / 255, float(b) / 255)));
        };
        auto const topLeft = getColor(200, 40, 40), topRight = getColor(40, 180, 60), lowLeft = getColor(50, 70, 210),
                   lowRight = getColor(220, 200, 60), plain = makeGlow(toLinear(Rgb(0.4f, 0.6f, 0.4f)));
        // left, low, right, top
        auto addPart = [&](float x0, float y0, float x1, float y1, EntityHolder<IMaterialHandle> const& material) {
          addPanel(core, {(x0 + x1) / 2, (y0 + y1) / 2, 0}, (x1 - x0) / 2, (y1 - y0) / 2, material);
        };
        for (int i = 0; i < 4; ++i) {  // half a picture, a whole one, half a picture
          float const x = -140 + 32.5f * float(i);
          addPart(x, 0, x + 32.5f, 90, i % 2 ? topLeft : topRight);
          addPart(x, -90, x + 32.5f, 0, i % 2 ? lowLeft : lowRight);
        }
        // The picture lies in the lower middle, the rest shows what is below.
        addPart(10, 47.5f, 140, 90, plain);
        addPart(10, 5, 42.5f, 47.5f, plain);
        addPart(107.5f, 5, 140, 47.5f, plain);
        addPart(42.5f, 26.25f, 75, 47.5f, topLeft);
        addPart(75, 26.25f, 107.5f, 47.5f, topRight);
        addPart(42.5f, 5, 75, 26.25f, lowLeft);
        addPart(75, 5, 107.5f, 26.25f, lowRight);
        // Turned by a quarter: u runs upwards, v to the right.
        addPart(10, -90, 40, -47.5f, topLeft);
        addPart(10, -47.5f, 40, -5, topRight);
        addPart(40, -90, 70, -47.5f, lowLeft);
        addPart(40, -47.5f, 70, -5, lowRight);
        auto const even = makeGlow(toLinear(Rgb(0.9f, 0.5f, 0.2f))), odd = makeGlow(toLinear(Rgb(0.2f, 0.3f, 0.6f)));
        addPart(80, -47.5f, 95, -5, even);
        addPart(95, -47.5f, 110, -5, odd);
        addPart(80, -90, 95, -47.5f, odd);
        addPart(95, -90, 110, -47.5f, even);
        addPart(110, -90, 140, -5, plain);
      },
      64);
}

namespace {

EntityHolder<IGeometryObject> makeMesh(std::initializer_list<CompressedPos> points, std::initializer_list<Dir> normals,
                                       std::initializer_list<TriangleObject::Triangle> triangles) {
  auto mesh = makeEntity<TriangleObject>();
  TriangleObject::MbSnapshot snapshot;
  for (CompressedPos const& point : points) snapshot.vertices.appendItem(point);
  for (Dir const& normal : normals) snapshot.normals.appendItem(CompressedNormal(getNormalized(normal)));
  mesh->data.mbSnapshots.appendItem(snapshot);
  for (TriangleObject::Triangle const& triangle : triangles) mesh->data.triangles.appendItem(triangle);
  return mesh;
}

// A shape that 30 steps around the z axis make of points (radius, z); its front is on the left of the way along them.
EntityHolder<IGeometryObject> revolve(std::vector<Vector2> const& outline) {
  constexpr int STEPS = 30;
  auto mesh = makeEntity<TriangleObject>();
  TriangleObject::MbSnapshot snapshot;
  int const count = int(outline.size());
  for (int step = 0; step < STEPS; ++step)
    for (Vector2 const& point : outline) {
      float const angle = 2 * PI * float(step) / STEPS;
      snapshot.vertices.appendItem({point.x * std::cos(angle), point.x * std::sin(angle), point.y});
    }
  mesh->data.mbSnapshots.appendItem(snapshot);
  for (int step = 0; step < STEPS; ++step)
    for (int i = 0; i + 1 < count; ++i) {
      int const a = step * count + i, b = (step + 1) % STEPS * count + i;
      mesh->data.triangles.appendItem({{a, b, a + 1}});
      mesh->data.triangles.appendItem({{b, b + 1, a + 1}});
    }
  return mesh;
}

// Lights the scene, and is not seen by the camera itself.
EntityHolder<IMaterialHandle> makeLamp(Rgb const& radiance, float directionality = 0) {
  auto light = makeEntity<NativeMtlHandle>();
  EmissionData emission;
  emission.color = MaterialMapSlot(radiance);
  emission.directionality = directionality;
  light->data.emission = emission;
  auto lamp = makeEntity<RaySwitcherMtlHandle>();
  lamp->data.normalMaterial = EntityHolder<IMaterialHandle>(light);
  lamp->data.directVisible = false;
  return lamp;
}

}

// The renderer's light object in its six shapes, with intensities in several units, over a floor and a smooth fold.
TEST_F(PictureTest, Lights) {
  open("lights.json");
  expectSame(
      renderDocument(),
      [](IRenderingCore& core) {
        look(core, place({0, 400, 0}, DOWN), WIDE_VIEW);
        auto const grey = makeDiffuse(toLinear(Rgb(0.8f, 0.8f, 0.8f)));
        add(core, makeQuad({}, {0, 0, 250}, {350, 0, 0}), grey);

        // Two slopes that share their upper normals.
        auto const roof =
            makeMesh({{-60, 0, -20}, {-60, 20, 0}, {60, 20, 0}, {60, 0, -20}, {-60, 0, 20}, {60, 0, 20}},
                     {{0, 1, -1}, {0, 1, 0}, {0, 1, 1}},
                     {{{0, 1, 2}, {0, 1, 1}}, {{0, 2, 3}, {0, 1, 0}}, {{1, 4, 5}, {1, 2, 2}}, {{1, 5, 2}, {1, 2, 1}}});
        add(core, roof, grey, place({0, 20, -110}));

        Rgb const white(1, 1, 1);
        constexpr float CANDELA = 683, LUMEN = 683 * PI, SQUARE_METRE = 10000;
        add(core, makeQuad({}, {30, 0, 0}, {0, 20, 0}), makeLamp(toLinear(Rgb(1, 0.5f, 0.3f)) * 6),
            place({-120, 60, 60}, DOWN));
        float const disc = PI * 25 * 25 / SQUARE_METRE, tube = 2 * PI * 8 * 80 / SQUARE_METRE;
        add(core, revolve({{25, 0}, {0, 0}}), makeLamp(white * (1000 / CANDELA / disc), 0.5f),
            place({0, 60, 60}, DOWN));
        add(core, makeEntity<SphereObject>(), makeLight({4, 4, 4}), place({120, 60, 60}, {}, {15, 15, 15}));
        addBox(core, {30, 20, 40}, makeLamp(white * 3), place({-120, 60, -60}, {0.4f, 0, 0}));
        add(core, revolve({{8, -40}, {8, 40}}), makeLamp(white * (2000 / LUMEN / tube)),
            place({0, 60, -60}, {PI / 2, 0, 0}));
        std::vector<Vector2> cap;
        for (int i = 8; i >= 0; --i) {
          float const angle = PI / 4 * float(i) / 8;  // from the axis
          cap.emplace_back(25 * std::sin(angle), 25 * std::cos(angle));
        }
        add(core, revolve(cap), makeLamp(toLinear(Rgb(0.4f, 0.7f, 1)) * 6), place({120, 60, -60}, DOWN));
      },
      64);
}

namespace {

// The picture of four colours around the scene, turned about the y axis. Its middle is behind the camera: there its
// left half is on the left.
struct QuarteredSky : EntityClass<QuarteredSky, IMap> {
  Rgb topLeft, topRight, lowLeft, lowRight;
  float heading = 0;
  RgbAlpha evalColorImpl(IShadeContext const& context, MapCache*) const override {
    auto const direction = context.getRay().direction;
    bool const isLeft = direction.x * std::cos(heading) + direction.z * std::sin(heading) > 0;
    return {direction.y > 0 ? isLeft ? topLeft : topRight : isLeft ? lowLeft : lowRight, 1};
  }
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override { return {}; }
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override { return {}; }
  void prepareForRendering() const override {}
};

// A cone of light downwards: full inside the inner half angle, none outside the outer one.
struct SpotAbove : ILightShader {
  Pos position;
  float inner = 0, outer = 0;
  BsdfComponents getIllumination(IShadeContext const& context, WideRGB& transport) const override {
    WorldPos const target(position.x, position.y, position.z);
    Dir const way = vectorCast<Dir>(target - context.getWorldPosition());
    float const angle = std::acos(way.y / getLength(way));
    float const share = std::clamp((outer - angle) / (outer - inner), 0.f, 1.f);
    BsdfComponents light = context.forwardBsdfCos(getNormalized(way));
    WideRGB const white = lightToWide({1, 1, 1});
    for (WideRGB& component : light.component)
      for (int i = 0; i < 4; ++i) component.v[i] *= white.v[i] * PI * share * share * (3 - 2 * share);
    Float4 const passed = context.shadowTransmission(target, 1);
    std::copy_n(passed.v, 4, transport.v);
    return light;
  }
};

}

// Lights of the host under a sky with a picture. At its nominal distance a light of the host makes a white surface as
// bright as its own colour, so lamps of the same effect are spheres of the right radiance.
TEST_F(PictureTest, HostLights) {
  open("hostlights.json");
  expectSame(
      renderDocument(),
      [](IRenderingCore& core) {
        look(core, place({0, 250, -420}, {0, -0.35f, 0}), 2 * std::atan(36.f / 2 / 20));
        auto sky = makeEntity<QuarteredSky>();
        auto getColor = [](int r, int g, int b) {
          return toLinear(Rgb(float(r) / 255, float(g) / 255, float(b) / 255)) * 0.3f;
        };
        sky->topLeft = getColor(200, 40, 40), sky->topRight = getColor(40, 180, 60);
        sky->lowLeft = getColor(50, 70, 210), sky->lowRight = getColor(220, 200, 60);
        sky->heading = 0.5f;
        core.getScene().setEnvironment(ColorOrMap(EntityHolder<IMap>(sky)), OpaqueHandle());

        add(core, makeQuad({}, {0, 0, 250}, {250, 0, 0}), makeDiffuse(toLinear(Rgb(0.8f, 0.8f, 0.8f))));
        auto brushed = makeEntity<NativeMtlHandle>();
        brushed->data.reflect = MaterialMapSlot(toLinear(Rgb(0.9f, 0.9f, 0.9f)));
        brushed->data.reflectGlossiness = 0.6f;
        brushed->data.fresnelIor = 999.f;
        addPanel(core, {-130, 80, 200}, 100, 80, brushed);
        // Heights that rise to the right lean the normals to the left.
        auto const slope = makeMesh({{60, 2, -200}, {60, 2, -100}, {180, 2, -100}, {180, 2, -200}}, {{-0.6f, 1, 0}},
                                    {{{0, 1, 2}, {0, 0, 0}}, {{0, 2, 3}, {0, 0, 0}}});
        add(core, slope, makeDiffuse(toLinear(Rgb(0.8f, 0.8f, 0.8f))));
        addBox(core, {60, 60, 60}, makeDiffuse(toLinear(Rgb(0.9f, 0.4f, 0.3f))), place({0, 30, 60}));

        auto addSphere = [&](Pos const& at, float radius, float nominalDistance, Rgb const& color) {
          float const ratio = nominalDistance / radius;
          add(core, makeEntity<SphereObject>(), makeLamp(color * (ratio * ratio)),
              place(at, {}, {radius, radius, radius}));
        };
        addSphere({-150, 60, 0}, 2, 80, toLinear(Rgb(1, 0.6f, 0.3f)) * 0.8f);
        AffineTm const distant = place({}, {0.8f, -0.9f, 0});
        addSphere(distant.transformPoint({0, 0, -20000}), 200, 20000, toLinear(Rgb(0.3f, 0.5f, 1)));
        auto spot = makeAutoPtr<SpotAbove>();
        spot->position = {150, 120, 40};
        spot->inner = 0.1f, spot->outer = 0.45f;
        core.getScene().addLightShader(std::move(spot));
        // It lights as strongly as the falloff distance says, mirrors show its colour, and the camera nothing.
        auto const makeArea = [](float radiance) {
          auto material = makeEntity<NativeMtlHandle>();
          EmissionData emission;
          emission.color = MaterialMapSlot(Rgb(radiance, radiance, radiance));
          emission.twoSided = true;
          material->data.emission = emission;
          return material;
        };
        auto const area = makeEntity<RaySwitcherMtlHandle>();
        area->data.normalMaterial = makeArea(0.7f * 100 * 100 / (50 * 30) / 2);
        area->data.reflectedMaterial = makeArea(1);
        area->data.directVisible = false;
        add(core, makeQuad({0, 80, -120}, {25, 0, 0}, {0, 0, 15}), area);
      },
      64);
}

}
