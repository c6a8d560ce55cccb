/*
 * Builds small scenes on a real rendering core for the tests that include it. The constructor
 * makes a core with memory-only settings, fixed size and camera; the helpers then make geometry
 * and materials, and add() joins them to an instance in the scene. After render(), read() returns
 * the picture or one of its elements. Settings given in createCore() can be changed by a test
 * before it renders.
 */
#pragma once

#include <gtest/gtest.h>

#include <map>

#include "dataobjects/MaterialHandles.h"
#include "nubrixcore/Core.h"
#include "nubrixcore/MemorySettings.h"

namespace Kestal::Nubrix {

// Keeps the messages for a test to look at; errors and phase changes are dropped.
class TestLogger : public BaseLogger<ILogger> {
 public:
  void logMsg(LogMsg const& message) override {
    // A render has several threads, which may log at the same time.
    std::lock_guard guard(mLock);
    messages.push_back(message);
  }
  void logErrorMsg(ErrorMsg const&) override {}
  void renderPhaseChange(RenderPhase) override {}
  // Public and read without the lock, so look at it only when nothing logs any more.
  Stack<LogMsg> messages;

 private:
  SimpleLock mLock;
};

// A white sky that does not say that it is even: shadow rays have to ask for it.
class MappedSky : public EntityClass<MappedSky, IMap> {
 public:
  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override { return {Rgb(1, 1, 1), 1}; }
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override { return {1, 1}; }
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override { return {}; }
  void prepareForRendering() const override {}
};

// A grey floor of 10 x 10 units at y = 0 under a square light of side 2 at y = 4; the camera looks down at it.
// No tone mapping, no clamping, 4 passes.
class CoreTest : public testing::Test {
 protected:
  CoreTest() { core = createCore(); }

  // Each call gives an independent core with settings of its own, so a test can compare two of
  // them. The size must be set here, as the frame buffer is created before the test adds anything.
  SharedPtr<IRenderingCore> createCore(int width = 48, int height = 32) {
    auto settings = makeSharedPtr<MemorySettings>();
    for (auto const& [id, value] : std::map<int, Property>{{Setting::ToneMapping, false},
                                                           {Setting::MaxSampleIntensity, 0.f},
                                                           {Setting::ClampDirect, 0.f},
                                                           {Setting::PassLimit, 4},
                                                           {Setting::ThreadCount, 2}})
      settings->set(id, value);
    auto created = Core::createInstance(settings, makeSharedPtr<TestLogger>(), "IRenderingCore");
    created->getFrameBuffer().setSizeAndRegion({width, height}, {{0, 0}, {width, height}});
    created->getScene().getCameraData().createPerspective(Pos(0, 6, -8), Pos(0, 0, 0), Dir(0, 1, 0), 0.9f,
                                                          Handedness::Left);
    return created;
  }

  // A rectangle around `centre`, spanned by two half sides; its front is where their cross product points.
  static EntityHolder<IGeometryObject> makeQuad(Pos const& centre, Pos const& a, Pos const& b) {
    auto quad = makeEntity<TriangleObject>();
    TriangleObject::MbSnapshot snapshot;
    // In this order the triangles 0 1 2 and 0 2 3 both turn from a to b. With a along z and b
    // along x the front is up, as for the floor; swapping the two turns it down, as for the light.
    Pos const corners[] = {centre - a - b, centre + a - b, centre + a + b, centre - a + b};
    for (Pos const& corner : corners) snapshot.vertices.appendItem(vectorCast<CompressedPos>(corner));
    quad->data.mbSnapshots.appendItem(snapshot);
    quad->data.triangles.setItems({{{0, 1, 2}}, {{0, 2, 3}}});
    TriangleObject::MappingChannel uvs;
    // One corner of the texture for each corner of the quad, with the same indices as the
    // triangles.
    uvs.vertices.setItems({{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}});
    uvs.indices.setItems({{{0, 1, 2}}, {{0, 2, 3}}});
    quad->data.mappingChannels.appendItem(uvs);
    return quad;
  }
  static EntityHolder<IGeometryObject> makeBox(Pos const& min, Pos const& max) {
    auto box = makeEntity<TriangleObject>();
    TriangleObject::MbSnapshot snapshot;
    // The bits of the index choose the side: 1 for x, 2 for y, 4 for z. Corner 5 is thus max.x,
    // min.y, max.z.
    for (int i = 0; i < 8; ++i)
      snapshot.vertices.appendItem({i & 1 ? max.x : min.x, i & 2 ? max.y : min.y, i & 4 ? max.z : min.z});
    box->data.mbSnapshots.appendItem(snapshot);
    // The corners of each side are ordered so that its cross product points out of the box: 0 4 6
    // 2 goes along z, then y, and faces towards negative x.
    int const sides[6][4] = {{0, 4, 6, 2}, {1, 3, 7, 5}, {0, 1, 5, 4}, {2, 6, 7, 3}, {0, 2, 3, 1}, {4, 5, 7, 6}};
    Stack<TriangleObject::Triangle> triangles;
    for (auto const& [a, b, c, d] : sides) {
      triangles.push_back({{a, b, c}});
      triangles.push_back({{a, c, d}});
    }
    box->data.triangles.setItems(triangles);
    return box;
  }
  static EntityHolder<IMaterialHandle> makeDiffuse(Rgb const& color) {
    auto material = makeEntity<NativeMtlHandle>();
    material->data.diffuse = MaterialMapSlot(color);
    return material;
  }
  static EntityHolder<IMaterialHandle> makeLight(Rgb const& radiance) {
    auto material = makeEntity<EmissiveMtlHandle>();
    EmissionData emission;
    emission.color = MaterialMapSlot(radiance);
    material->data.emission = emission;
    return material;
  }
  // Puts the object into a group of its own with a single instance. The source is the node that
  // masks, light selections and pick() know the instance by; tests that use none of these leave it
  // out.
  static IInstance* add(IRenderingCore& target, EntityHolder<IGeometryObject> object,
                        EntityHolder<IMaterialHandle> material, AnimatedType<AffineTm> const& transform = AffineTm(),
                        OpaqueHandle source = NO_SOURCE) {
    IGeometryGroup* group = target.getScene().createGeometryGroup();
    group->addObject(std::move(object));
    IInstance* instance = group->addInstance(transform, source);
    instance->addMaterial(std::move(material));
    return instance;
  }
  static void addFloorAndLight(IRenderingCore& target) {
    add(target, makeQuad({}, {0, 0, 5}, {5, 0, 0}), makeDiffuse({0.5f, 0.5f, 0.5f}));
    add(target, makeQuad({0, 4, 0}, {1, 0, 0}, {0, 0, 1}), makeLight({10, 10, 10}));
  }

  // Pass -1 is the picture, 0 the first render element. The values are linear and without
  // exposure, so they can be compared with the light in the scene.
  static BitmapImpl<Rgb, false> read(IRenderingCore& target, int pass = -1) {
    Pixel size = target.getFrameBuffer().getSize();
    return target.getFrameBuffer().getImage(pass, {{0, 0}, size},
                                            ReadFlag::Weighted | ReadFlag::Alpha | ReadFlag::Linear);
  }
  static Rgb getMean(BitmapImpl<Rgb, false> const& image) {
    Rgb sum;
    int count = image.getSize().x * image.getSize().y;
    // Each pixel is scaled before it is added, which keeps the sum in the range of the pixels.
    for (int i = 0; i < count; ++i) sum = sum + image.data()[i] * (1.f / float(count));
    return sum;
  }

  // GoogleTest makes a new fixture for each test, so no scene or setting passes from one to the
  // next.
  SharedPtr<IRenderingCore> core;
};

}
