// How close the render core comes to bare Embree: a table of ratios. Rays are compared in many short rounds, the rest
// is the best of five runs.
#include "nubrixcore/Core.h"

#include <embree3/rtcore.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <numbers>
#include <thread>

#include "dataobjects/MaterialHandles.h"
#include "nubrixcore/MemorySettings.h"
#include "nubrixcore/MeshFile.h"
#include "nubrixcore/VolumeGridMediumParams.h"

using namespace Kestal;
using namespace Kestal::Nubrix;

namespace {

// Both sides trace the same picture size, so a pass means the same number of camera samples for
// the core and for the bare loop.
constexpr int WIDTH = 640, HEIGHT = 360, RUNS = 5, ALL_THREADS = 8;
constexpr float PI = std::numbers::pi_v<float>;

using Clock = std::chrono::steady_clock;
// Returns the wall time of one call in seconds. The clock is steady, so an adjustment of the
// system time cannot distort a result.
template<class Work> double measure(Work const& work) {
  auto start = Clock::now();
  work();
  return std::chrono::duration<double>(Clock::now() - start).count();
}

// Hills of 100 x 100 units, as a caller holds them.
struct Terrain {
  std::vector<CompressedPos> vertices;
  std::vector<TriangleObject::Triangle> triangles;

  // The count is rounded down to a square grid of two triangles per cell: 5,000,000 gives side
  // 1581 and thus 4,999,122 triangles, 10,000,000 gives side 2236 and 9,999,392.
  explicit Terrain(int triangleCount) {
    int side = int(std::sqrt(triangleCount / 2.0));
    vertices.reserve(size_t(side + 1) * (side + 1) + 1);  // Embree reads a little beyond the last one
    for (int z = 0; z <= side; ++z)
      for (int x = 0; x <= side; ++x) {
        float px = float(x) * 100 / float(side), pz = float(z) * 100 / float(side);
        float height = 3 * std::sin(px * 0.7f) * std::cos(pz * 0.5f) + 0.3f * std::sin(px * 9) * std::sin(pz * 8);
        vertices.push_back({px, height, pz});
      }
    triangles.reserve(size_t(side) * side * 2);
    for (int z = 0; z < side; ++z)
      for (int x = 0; x < side; ++x) {
        // Index of the cell's first corner. A row holds side + 1 vertices, so i + side + 1 is the
        // same corner one row further in z. The two triangles share the diagonal between i + 1 and
        // i + side + 1 and have the same winding.
        int i = z * (side + 1) + x;
        triangles.push_back({{i, i + side + 1, i + 1}});
        triangles.push_back({{i + 1, i + side + 1, i + side + 2}});
      }
  }
};

// fillScene() and tracePath() both read these values. They have to stay shared, or the two sides
// would trace different paths and their ray rates could not be compared.
constexpr Pos CAMERA{50, 40, -20}, TARGET{50, 0, 50}, LIGHT{50, 60, 50};
constexpr float LIGHT_HALF = 10, FIELD_OF_VIEW = 1.2f, ALBEDO = 0.5f;

// Copies the items byte by byte, so Item must be trivially copyable. The list gets its full size
// first, as memcpy needs the room to be there.
template<class Item> void fillList(auto& property, std::vector<Item> const& items) {
  ListPropertyValue<Item> list;
  list.resize(int64_t(items.size()));
  std::memcpy(static_cast<void*>(list.getMutableItems()), items.data(), items.size() * sizeof(Item));
  property = std::move(list);
}

// Builds a mesh that stands still, with a single snapshot of its vertices. Both lists are copied,
// so the vectors of the caller may go away afterwards; in compareStart() this copying is part of
// the core's time.
EntityHolder<IGeometryObject> makeMesh(std::vector<CompressedPos> const& vertices,
                                       std::vector<TriangleObject::Triangle> const& triangles) {
  auto mesh = makeEntity<TriangleObject>();
  TriangleObject::MbSnapshot snapshot;
  fillList(snapshot.vertices, vertices);
  mesh->data.mbSnapshots.appendItem(snapshot);
  fillList(mesh->data.triangles, triangles);
  return mesh;
}

void addMesh(IScene& scene, EntityHolder<IGeometryObject> mesh, EntityHolder<IMaterialHandle> material) {
  IGeometryGroup* group = scene.createGeometryGroup();
  group->addObject(std::move(mesh));
  group->addInstance(AffineTm(), NO_SOURCE)->addMaterial(std::move(material));
}

// Each call gives a core with its own settings and an empty scene, so a benchmark that needs the
// tree built again simply asks for a new one. Callers may still change the settings before they
// render.
SharedPtr<IRenderingCore> createCore(int passes) {
  auto settings = makeSharedPtr<MemorySettings>();
  settings->set(Setting::PassLimit, passes);
  settings->set(Setting::RefreshInterval, 0);
  auto core = Core::createInstance(settings, {}, "IRenderingCore");
  core->getFrameBuffer().setSizeAndRegion({WIDTH, HEIGHT}, {{0, 0}, {WIDTH, HEIGHT}});
  return core;
}

// Puts the terrain and a square lamp into the scene. The lamp spans x and z from 40 to 60 at
// height 60, which is the area from which tracePath() picks the ends of its shadow rays.
void fillScene(IRenderingCore& core, Terrain const& terrain) {
  IScene& scene = core.getScene();
  scene.getCameraData().createPerspective(CAMERA, TARGET, Dir(0, 1, 0), FIELD_OF_VIEW, Handedness::Left);
  auto ground = makeEntity<NativeMtlHandle>();
  ground->data.diffuse = MaterialMapSlot(Rgb(ALBEDO, ALBEDO, ALBEDO));
  addMesh(scene, makeMesh(terrain.vertices, terrain.triangles), ground);

  auto lamp = makeEntity<EmissiveMtlHandle>();
  EmissionData emission;
  emission.color = MaterialMapSlot(Rgb(50, 50, 50));
  lamp->data.emission = emission;
  float x = LIGHT.x, y = LIGHT.y, z = LIGHT.z, h = LIGHT_HALF;
  addMesh(scene,
          makeMesh({{x - h, y, z - h}, {x + h, y, z - h}, {x + h, y, z + h}, {x - h, y, z + h}},
                   {{{0, 1, 2}}, {{0, 2, 3}}}),
          lamp);
}

// ---- bare Embree: the same paths without any shading

struct BareScene {
  // The device is declared before the scene because members are initialised in this order and the
  // scene is made from the device.
  RTCDevice device = rtcNewDevice(nullptr);
  RTCScene scene = rtcNewScene(device);

  explicit BareScene(Terrain const& terrain) {
    RTCGeometry mesh = rtcNewGeometry(device, RTC_GEOMETRY_TYPE_TRIANGLE);
    // The buffers are shared, not copied: Embree goes on reading the terrain's own memory, so the
    // Terrain must outlive this object and its vectors must not reallocate. The stride of 12 bytes
    // is three packed floats.
    rtcSetSharedGeometryBuffer(mesh, RTC_BUFFER_TYPE_VERTEX, 0, RTC_FORMAT_FLOAT3, terrain.vertices.data(), 0, 12,
                               terrain.vertices.size());
    rtcSetSharedGeometryBuffer(mesh, RTC_BUFFER_TYPE_INDEX, 0, RTC_FORMAT_UINT3, terrain.triangles.data(), 0,
                               sizeof(TriangleObject::Triangle), terrain.triangles.size());
    rtcCommitGeometry(mesh);
    rtcAttachGeometry(scene, mesh);
    // The scene holds its own reference since the attach, so ours can go and the geometry lives as
    // long as the scene.
    rtcReleaseGeometry(mesh);
    rtcSetSceneFlags(scene, RTC_SCENE_FLAG_ROBUST);  // as the core: no ray slips through between two triangles
    // Builds the tree. It comes last because the geometry and the flags take effect with the
    // commit.
    rtcCommitScene(scene);
  }
  // This object owns both handles, so hand it on by reference, as getBareRate() takes it.
  ~BareScene() {
    rtcReleaseScene(scene);
    rtcReleaseDevice(device);
  }
};

// A xorshift generator with 32 bits of state. The state must not be 0, since shifts and xors of 0
// give 0 again and every number would be the same.
struct Random {
  uint32_t state;
  float operator()() {
    state ^= state << 13;
    state ^= state >> 17;
    state ^= state << 5;
    // The upper 24 bits fit a float exactly, so the result lies in [0, 1): the largest is (2^24 -
    // 1) / 2^24 and rounding never makes it 1.
    return float(state >> 8) * 0x1p-24f;
  }
};

// The vector must not have length zero, or the division gives infinity and the product NaN.
Dir unit(Dir const& d) { return d * (1 / std::sqrt(dot(d, d))); }

// Fills RTCRay in the order of its fields: origin, near end, direction, time, far end, mask, id,
// flags. The near end of 0.001 keeps a ray that starts on a surface from hitting that same surface
// at once.
RTCRay makeRay(Pos const& origin, Dir const& direction, float length) {
  return {origin.x, origin.y, origin.z, 0.001f, direction.x, direction.y, direction.z, 0, length, ~0u, 0, 0};
}

// One camera sample: hit, two shadow rays, bounce, as long as the light that is left is worth it.
int64_t tracePath(RTCScene scene, int x, int y, Random& random) {
  RTCIntersectContext context;
  rtcInitIntersectContext(&context);
  Dir ahead = unit(vectorCast<Dir>(TARGET - CAMERA)), right = unit(cross(Dir(0, 1, 0), ahead)),
      up = cross(ahead, right);
  float half = std::tan(FIELD_OF_VIEW / 2);
  // A random point within the pixel, from -1 to 1 across the width. Both axes are divided by
  // WIDTH, so pixels are square and the field of view is the horizontal one: sy runs from -360 /
  // 640 = -0.5625 to 0.5625.
  float sx = (float(x) + random()) / WIDTH * 2 - 1, sy = ((float(y) + random()) * 2 - HEIGHT) / WIDTH;
  Pos origin = CAMERA;
  Dir direction = unit(ahead + right * (sx * half) + up * (sy * half));
  int64_t rays = 0;
  // At most 25 rays along the path and two shadow rays at each hit, so one camera sample never
  // counts more than 75 rays.
  for (int depth = 0; depth < 25; ++depth) {
    RTCRayHit query;
    query.ray = makeRay(origin, direction, 1e30f);
    // Embree writes the hit only if there is one, so the id has to be invalid beforehand for the
    // test below to recognise a miss.
    query.hit.geomID = RTC_INVALID_GEOMETRY_ID;
    rtcIntersect1(scene, &context, &query);
    ++rays;
    if (query.hit.geomID == RTC_INVALID_GEOMETRY_ID) break;
    // After a hit tfar holds the distance to it, in units of the direction, which has length 1
    // here.
    origin = origin + vectorCast<Pos>(direction * query.ray.tfar);
    Dir normal = unit({query.hit.Ng_x, query.hit.Ng_y, query.hit.Ng_z});
    // Turned to the side the ray came from, because the test for the light and the bounce both
    // take the normal as pointing away from the surface on that side.
    if (dot(normal, direction) > 0) normal = -normal;
    for (int light = 0; light < 2; ++light) {
      Pos place = LIGHT + Pos((random() * 2 - 1) * LIGHT_HALF, 0, (random() * 2 - 1) * LIGHT_HALF);
      Dir towards = vectorCast<Dir>(place - origin);
      float distance = std::sqrt(dot(towards, towards));
      // The light is behind the surface, so no ray is traced and none is counted. The random
      // numbers for its place are used up all the same.
      if (dot(towards, normal) <= 0) continue;
      RTCRay shadow = makeRay(origin, towards * (1 / distance), distance * 0.999f);
      rtcOccluded1(scene, &context, &shadow);
      ++rays;
    }
    // From the fifth hit on a path survives with probability ALBEDO, so about half of them end at
    // each further hit.
    if (depth >= 4 && random() > ALBEDO) break;
    // Picks a direction about the normal with a density proportional to the cosine. The squares of
    // side and lift add up to 1: height 0.25 gives side 0.5 and lift 0.866.
    float angle = 2 * PI * random(), height = random(), side = std::sqrt(height), lift = std::sqrt(1 - height);
    // The axis is swapped when the normal is nearly parallel to y, since the cross product would
    // then be close to zero and unit() could not scale it.
    Dir tangent = unit(cross(std::abs(normal.y) < 0.9f ? Dir(0, 1, 0) : Dir(1, 0, 0), normal));
    Dir other = cross(normal, tangent);
    direction = unit(tangent * (side * std::cos(angle)) + other * (side * std::sin(angle)) + normal * lift);
  }
  return rays;
}

// Returns rays per second. The passes are laid end to end as HEIGHT * passes rows, and each thread
// takes the next free row, so none sits idle while rows are left. The time includes starting and
// joining the threads.
double getBareRate(BareScene const& bare, int threads, int passes) {
  std::atomic<int64_t> rays{0};
  std::atomic<int> nextRow{0};
  double seconds = measure([&] {
    std::vector<std::thread> workers;
    for (int i = 0; i < threads; ++i)
      workers.emplace_back([&] {
        // Counted locally and added once at the end, so the threads do not contend for the shared
        // counter with every ray.
        int64_t own = 0;
        for (int row; (row = nextRow++) < HEIGHT * passes;) {
          // The seed depends on the row alone, so the paths are the same whichever thread gets the
          // row, while passes differ: rows 5 and 365 are the same line of the picture with other
          // random numbers. The + 1 keeps row 0 from starting at state 0.
          Random random{uint32_t(row) * 747796405u + 1};
          for (int x = 0; x < WIDTH; ++x) own += tracePath(bare.scene, x, row % HEIGHT, random);
        }
        rays += own;
      });
    // The count is complete only once the threads have joined, so this must stay ahead of the
    // division below.
    for (std::thread& worker : workers) worker.join();
  });
  return double(rays) / seconds;
}

// Returns rays per second, from the core's own count and its time in milliseconds. The scene has
// to be filled and the pass limit set before; compareRates() also renders once beforehand, so that
// building the tree is not part of it.
double getCoreRate(IRenderingCore& core, int threads) {
  core.getSettings().set(Setting::ThreadCount, threads);
  core.render();
  return double(core.getStats().getValue(StatId::Rays)) / double(core.getStats().getValue(StatId::RenderTimeMs)) * 1000;
}

// The ratio is handed in and not worked out here, because its meaning varies: for rates the core
// is divided by bare Embree and more is better, for times a smaller one is. The flush shows each
// row as soon as it is measured.
void printRow(char const* what, double measured, char const* unit, double reference, double ratio, char const* goal) {
  std::printf("%-44s %9.2f %9.2f %-7s %7.2f   %s\n", what, measured, reference, unit, ratio, goal);
  std::fflush(stdout);
}

struct Comparison {
  double core, bare;
  double getRatio() const { return core / bare; }
};

// The clock of the machine changes all the time: only what was measured side by side can be compared.
Comparison getMiddle(std::vector<Comparison> rounds) {
  // Taken by value because nth_element reorders the rounds; there must be at least one. Of 21
  // rounds the one at index 10 is returned, whole, so the two numbers in a printed row come from
  // the same round and fit its ratio.
  auto const middle = rounds.begin() + std::ptrdiff_t(rounds.size() / 2);
  std::ranges::nth_element(rounds, middle, {}, &Comparison::getRatio);
  return *middle;
}

void compareRates() {
  constexpr int ROUNDS = 21;
  Terrain terrain(5000000);
  BareScene bare(terrain);
  auto core = createCore(1);
  fillScene(*core, terrain);
  core->render();  // builds the tree
  auto const compare = [&](int threads, int passes) {
    core->getSettings().set(Setting::PassLimit, passes);
    // Bare Embree runs before and after the core and the mean of both counts, so that a steady
    // drift of the clock cancels out: rates of 100 and then 90 give 95, about what the machine
    // could do while the core ran.
    double const before = getBareRate(bare, threads, passes), own = getCoreRate(*core, threads);
    return Comparison{own, (before + getBareRate(bare, threads, passes)) / 2};
  };
  std::vector<Comparison> all, one, gains;
  for (int round = 0; round < ROUNDS; ++round) {
    all.push_back(compare(ALL_THREADS, 4));
    one.push_back(compare(1, 1));
    // Here the two fields are speedups, not rates. If the core gains 6 times from the threads and
    // bare Embree 7.5 times, the ratio is 0.8.
    gains.push_back({all.back().core / one.back().core, all.back().bare / one.back().bare});
  }
  auto const print = [](char const* what, Comparison const& middle, double scale, char const* unit, char const* goal) {
    printRow(what, middle.core / scale, unit, middle.bare / scale, middle.getRatio(), goal);
  };
  print("rays, 5 million triangles, 8 threads", getMiddle(all), 1e6, "M/s", "at least 0.68");
  print("rays, 5 million triangles, 1 thread", getMiddle(one), 1e6, "M/s", "");
  print("gain of 8 threads over 1", getMiddle(gains), 1, "x", "at least 0.95");
}

void compareStart() {
  Terrain terrain(10000000);
  // Larger than any real time, so the first run replaces it.
  double own = 1e9, bare = 1e9;
  for (int run = 0; run < RUNS; ++run) {
    bare = std::min(bare, measure([&] {
                      // The copy is timed on purpose: the core copies the mesh too, when
                      // fillScene() hands it over.
                      Terrain copy = terrain;
                      // A copied vector need not keep the spare capacity of its source, so the
                      // room beyond the last vertex is asked for again. This has to happen before
                      // the scene takes the address of the vertices.
                      copy.vertices.reserve(copy.vertices.size() + 1);
                      BareScene scene(copy);
                    }));
    // A new core for every run, made outside the measured time, so that each run builds the tree
    // from nothing.
    auto core = createCore(1);
    core->getSettings().set(Setting::ThreadCount, ALL_THREADS);
    own = std::min(own, measure([&] {
                     fillScene(*core, terrain);
                     core->render();
                   }));
  }
  printRow("10 million triangles to the first pass", own, "s", bare, own / bare, "at most 1.5");
}

// The terrain as an exporter gives it: a normal and a coordinate for every corner.
struct TerrainSource : Nubrix::Io::IMesh {
  Terrain terrain{10000000};
  int64_t getAnimationTimeStart() const override { return 0; }
  int64_t getTimePerAnimationSnapshot() const override { return 0; }
  int getAnimationSnapshotCount() const override { return 1; }
  BoundingBox<Pos> getAnimationSnapshotBBox(int) const override { return {}; }
  bool getPointCloud(int, Stack<Pos>&, float) const override { return false; }
  String getObjectName() const override { return {}; }
  String getMaterialName() const override { return {}; }
  float getScale() const override { return 1; }
  bool hasChangingTopology() const override { return true; }
  bool getAnimationSnapshot(int, Nubrix::Io::IMeshSnapshot& snapshot) const override {
    int const count = int(terrain.triangles.size());
    auto vertices = snapshot.specifyVertices(int(terrain.vertices.size()));
    std::copy(terrain.vertices.begin(), terrain.vertices.end(), &vertices[0]);
    // Normals and coordinates are not shared between triangles: there are three per triangle, in
    // the order of the corners.
    auto normals = snapshot.specifyNormals(3 * count);
    auto triangles = snapshot.specifyTriangles(count);
    auto uvws = snapshot.specifyUvwCoords(0, 3 * count);
    // One loop over the corners of all triangles: corner 7 is corner 1 of triangle 2.
    for (int corner = 0; corner < 3 * count; ++corner) {
      Nubrix::Io::Triangle& triangle = triangles[corner / 3];
      int const vertex = terrain.triangles[size_t(corner / 3)].vertex[corner % 3];
      CompressedPos const& place = terrain.vertices[size_t(vertex)];
      // The indices are appended once per triangle, at its first corner, and cover all three:
      // triangle 2 gets 6, 7 and 8.
      if (corner % 3 == 0) triangle.uvw.push_back({{corner, corner + 1, corner + 2}});
      triangle.materialId = 0;
      triangle.vertex[corner % 3] = vertex;
      triangle.normal[corner % 3] = corner;
      // The 4 keeps the vector away from zero length, so unit() can scale it, and makes the
      // normals differ without turning any of them downwards.
      normals[corner] = vectorCast<CompressedPos>(unit(Dir(std::cos(place.x), 4, std::sin(place.z))));
      uvws[corner] = {place.x, place.z, 0};
    }
    return true;
  }
};

// A mesh file becomes an object, beside reading its bytes into fresh memory.
void compareMeshFile() {
  // The process id keeps two benchmarks that run at the same time from using the same file.
  std::string const name = std::filesystem::temp_directory_path() / ("bench_" + std::to_string(getpid()) + ".nbgeo");
  Kestal::Io::Path const path(String::fromUtf8(name));
  bool const isWritten = Nubrix::Io::IMeshFile::create(path)->write(TerrainSource());
  std::vector<EntityHolder<IGeometryObject>> loaded;  // kept, so that every run gets fresh memory
  double own = 1e9, bare = 1e9;
  for (int run = 0; run < RUNS && isWritten; ++run) {
    bare = std::min(bare, measure([&] {
                      size_t const size = std::filesystem::file_size(name);
                      // Plain new leaves the bytes uninitialised. std::make_unique would set them
                      // to zero first and add that to the time of the read.
                      std::unique_ptr<char[]> const memory(new char[size]);
                      std::ifstream(name, std::ios::binary).read(memory.get(), std::streamsize(size));
                    }));
    own = std::min(own, measure([&] {
                     IMeshToIGeometryGroupLoader loader(1);
                     // A mesh that does not load would leave a time that means nothing, so the
                     // whole benchmark stops.
                     if (!loader.loadTimeStep(*Nubrix::Io::IMeshFile::create(path), 0, 0, 1)) std::abort();
                     loaded.push_back(loader.outputIntoObject());
                   }));
  }
  std::filesystem::remove(name);
  printRow("mesh file of 10 million triangles", own * 1000, "ms", bare * 1000, own / bare, "at most 2");
}

// Processor time until a box that scatters light shows less noise than this, before a white sky.
double getTimeToNoise(EntityHolder<IMediumParams> medium, double noise) {
  std::vector<CompressedPos> corners;
  // The bits of the index choose the sides: bit 0 is x, bit 1 is y, bit 2 is z, so corner 5 is (1,
  // -1, 1).
  for (int i = 0; i < 8; ++i) corners.push_back({i & 1 ? 1.f : -1.f, i & 2 ? 1.f : -1.f, i & 4 ? 1.f : -1.f});
  // Two triangles for each side of the box, wound so that their normals point outwards.
  std::vector<TriangleObject::Triangle> const sides{{{0, 2, 1}}, {{1, 2, 3}}, {{4, 5, 6}}, {{5, 7, 6}},
                                                    {{0, 1, 4}}, {{1, 5, 4}}, {{2, 6, 3}}, {{3, 6, 7}},
                                                    {{0, 4, 2}}, {{2, 4, 6}}, {{1, 3, 5}}, {{3, 7, 5}}};
  auto const material = makeEntity<NativeMtlHandle>();
  material->data.diffuse = MaterialMapSlot(Rgb());
  material->data.common.edit()->opacity = MaterialMapSlot(0.f);
  material->data.medium = std::move(medium);

  constexpr int PASSES = 8;
  std::vector<BitmapImpl<Rgb, false>> images;
  double time = 0;
  // Two renders that differ only in their seed. Their difference is pure noise, so no clean
  // reference picture is needed.
  for (int seed : {1, 2}) {
    auto const core = createCore(1);
    core->getSettings().set(Setting::RandomSeed, seed);
    core->getScene().getCameraData().createPerspective(Pos(3, 2, -4), Pos(), Dir(0, 1, 0), 0.6f, Handedness::Left);
    core->getScene().setEnvironment(ColorOrMap(Rgb(1, 1, 1)), OpaqueHandle());
    addMesh(core->getScene(), makeMesh(corners, sides), material);
    // The first render, with one pass, stays outside the measured time; the pass limit is raised
    // only afterwards.
    core->render();  // loads the file
    core->getSettings().set(Setting::PassLimit, PASSES);
    // std::clock() adds up the processor time of all threads, so the result does not depend on how
    // well the work is spread over them.
    std::clock_t const start = std::clock();
    core->render();
    // Halved, so that the sum over both seeds is the mean time of one render.
    time += double(std::clock() - start) / CLOCKS_PER_SEC / 2;
    images.push_back(core->getFrameBuffer().getImage(-1, {{0, 0}, {WIDTH, HEIGHT}},
                                                     ReadFlag::Weighted | ReadFlag::Alpha | ReadFlag::Linear));
  }
  // The difference of two independent values has twice the variance of one, hence the / 2. The
  // green channel stands for the picture, averaged over its pixels.
  double variance = 0;
  for (int i = 0; i < WIDTH * HEIGHT; ++i)
    variance += std::pow(images[0].data()[i].g - images[1].data()[i].g, 2) / 2 / (WIDTH * HEIGHT);
  // Variance falls in proportion to the time spent, so the time for the wanted noise follows
  // without rendering that long: 2 seconds with a noise of 0.02 make 2 * 0.0004 / 0.0001 = 8
  // seconds for 0.01.
  return time * variance / (noise * noise);
}

// A broken cloud beside an even one that takes as much light.
void compareCloud() {
  std::string const name = std::filesystem::temp_directory_path() / ("bench_" + std::to_string(getpid()) + ".vdb");
  if (std::system(("/usr/bin/python3 bench/write-cloud.py " + name + " > /dev/null").c_str()) != 0) {
    std::puts("no cloud: it needs the package python3-openvdb, and this folder as the current one");
    return;
  }
  auto const cloud = makeEntity<VolumeGridMediumParams>();
  SampleInterpolationWithPaths file;
  file.firstSamplePath = Kestal::Io::Path(String::fromUtf8(name));
  cloud->data.sampleInterpolation = file;
  VolumeGridMediumParams::DataMapping mapping;
  mapping.enabled = true;
  cloud->data.scattering = mapping;
  // Changed only after scattering has been assigned, so the named grid applies to absorption
  // alone.
  mapping.grid = {1, String(L"density")};
  cloud->data.absorption = mapping;

  auto const even = makeEntity<SimpleMediumParams>();
  constexpr float MEAN_DENSITY = 1.01f;
  // The share of light left after a distance of 1 at this density: exp(-1.01) is about 0.364. It
  // belongs to the attenuationDist of 1 below, so the two must change together.
  float const passed = std::exp(-MEAN_DENSITY);
  even->data.attenuationColor = MaterialMapSlot(Rgb(passed, passed, passed));
  even->data.attenuationDist = 1;
  even->data.scatteringAlbedo = MaterialMapSlot(Rgb(1, 1, 1));

  // Sets the scale of the printed times only; it divides both sides alike and cancels out of the
  // ratio.
  constexpr double NOISE = 0.01;
  double own = 1e9, bare = 1e9;
  for (int run = 0; run < RUNS; ++run) {
    own = std::min(own, getTimeToNoise(cloud, NOISE));
    bare = std::min(bare, getTimeToNoise(even, NOISE));
  }
  std::filesystem::remove(name);
  printRow("clean cloud of 256^3 voxels, by an even one", own, "cpu s", bare, own / bare, "at most 10");
}

// One of many instances moves in an interactive session: a render of some pixels, beside one commit of a tree over as
// many instances.
void compareMove(int count) {
  // Places instance i on a square grid with a spacing of 3. For 1000 instances side is 31, so
  // number 32 stands at x = 3, z = 3. The fourth column holds the translation.
  auto place = [count](int i, float height) {
    int const side = int(std::sqrt(count));
    AffineTm transform;
    transform.m[0][3] = float(i % side) * 3;
    transform.m[1][3] = height;
    transform.m[2][3] = float(i / side) * 3;
    return transform;
  };
  // The fourth corner belongs to no triangle. It is there because Embree reads a little beyond the
  // third, the last one it is told of.
  std::vector<CompressedPos> const corners{{0, 0, 0}, {1, 0, 0}, {0, 0, 1}, {0, 0, 0}};
  std::vector<TriangleObject::Triangle> const triangles{{{0, 1, 2}}};

  auto core = createCore(1);
  IFrameBuffer& frame = core->getFrameBuffer();
  // Only 64 pixels, so that updating the scene and not tracing rays makes up most of the time.
  frame.setSizeAndRegion({8, 8}, {{0, 0}, {8, 8}});
  core->getSettings().set(Setting::Interactive, true);
  core->getSettings().set(Setting::InteractiveScale, 0);
  core->prepareInteractive();
  auto const material = makeEntity<NativeMtlHandle>();
  std::vector<IInstance*> instances;
  for (int i = 0; i < count; ++i) {
    IGeometryGroup* group = core->getScene().createGeometryGroup();
    group->addObject(makeMesh(corners, triangles));
    instances.push_back(group->addInstance(place(i, 0), NO_SOURCE));
    instances.back()->addMaterial(material);
  }
  // Brings the core up to date with all instances before the timing starts, so the runs below
  // measure a single move.
  core->render();

  RTCDevice const device = rtcNewDevice(nullptr);
  RTCScene const mesh = rtcNewScene(device), tree = rtcNewScene(device);
  RTCGeometry const triangle = rtcNewGeometry(device, RTC_GEOMETRY_TYPE_TRIANGLE);
  rtcSetSharedGeometryBuffer(triangle, RTC_BUFFER_TYPE_VERTEX, 0, RTC_FORMAT_FLOAT3, corners.data(), 0, 12, 3);
  rtcSetSharedGeometryBuffer(triangle, RTC_BUFFER_TYPE_INDEX, 0, RTC_FORMAT_UINT3, triangles.data(), 0,
                             sizeof(TriangleObject::Triangle), 1);
  rtcCommitGeometry(triangle);
  rtcAttachGeometry(mesh, triangle);
  rtcReleaseGeometry(triangle);
  // The instanced scene has to be committed before the tree that refers to it.
  rtcCommitScene(mesh);
  // Used for the setup and for the timed moves. A new transform counts only after the geometry is
  // committed, and the tree must be committed after that.
  auto move = [&](RTCGeometry geometry, int i, float height) {
    rtcSetGeometryTransform(geometry, 0, RTC_FORMAT_FLOAT3X4_ROW_MAJOR, place(i, height).m);
    rtcCommitGeometry(geometry);
  };
  for (int i = 0; i < count; ++i) {
    RTCGeometry const instance = rtcNewGeometry(device, RTC_GEOMETRY_TYPE_INSTANCE);
    rtcSetGeometryInstancedScene(instance, mesh);
    move(instance, i, 0);
    // The geometry gets the number of the instance as its id, which is how the timed part finds it
    // again with rtcGetGeometry(). That call adds no reference, so nothing is released there.
    rtcAttachGeometryByID(tree, instance, unsigned(i));
    rtcReleaseGeometry(instance);
  }
  rtcCommitScene(tree);

  double own = 1e9, bare = 1e9;
  for (int run = 1; run <= 4 * RUNS; ++run) {
    // The step of 37 picks instances that lie apart, from 37 up to 740, a different one in each of
    // the 20 runs for both counts in main(). The height is the run's number, which starts at 1, so
    // every move really changes the transform.
    int const moved = run * 37 % count;
    own = std::min(own, measure([&] {
                     instances[size_t(moved)]->setTransform(place(moved, float(run)));
                     core->render();
                   }));
    bare = std::min(bare, measure([&] {
                      move(rtcGetGeometry(tree, unsigned(moved)), moved, float(run));
                      rtcCommitScene(tree);
                    }));
  }
  rtcReleaseScene(tree);
  rtcReleaseScene(mesh);
  rtcReleaseDevice(device);
  std::string const what = "one of " + std::to_string(count) + " instances moves";
  printRow(what.c_str(), own * 1000, "ms", bare * 1000, own / bare, count > 10000 ? "at most 1.5" : "");
}

// Time from cancel() until render() has returned, at several moments of a render.
void measureCancel() {
  Terrain terrain(10000000);
  // The delay alone decides which phase a cancel falls into. The numbers belong to this size of
  // terrain, so check them when it changes.
  for (auto [what, delays] : {std::pair("cancel while the tree is built", std::vector{10, 60, 120, 200, 300}),
                              std::pair("cancel while rendering", std::vector{1500, 1600, 1700, 1800, 1900})}) {
    double worst = 0;
    for (int delay : delays) {
      // So many passes that the render does not end by itself before the cancel, and a new core
      // each time, so that the tree has to be built again.
      auto core = createCore(1000000);
      fillScene(*core, terrain);
      Clock::time_point end;
      std::thread renderer([&] {
        core->render();
        // Taken in the rendering thread right after render() returns, so the end of the thread is
        // not counted. It may be read below because join() comes first.
        end = Clock::now();
      });
      std::this_thread::sleep_for(std::chrono::milliseconds(delay));
      auto start = Clock::now();
      core->cancel();
      renderer.join();
      // The slowest case counts here, not the best, since the goal is a limit for every cancel.
      // The 50 ms in the row are that limit: a worst case of 40 ms gives 0.80.
      worst = std::max(worst, std::chrono::duration<double, std::milli>(end - start).count());
    }
    printRow(what, worst, "ms", 50, worst / 50, "at most 1");
  }
}

}

int main() {
  // The widths repeat those of the format in printRow(), so change both together.
  std::printf("%-44s %9s %9s %-7s %7s   %s\n", "", "core", "bare", "", "ratio", "goal");
  compareMove(1000);
  compareMove(100000);
  compareRates();
  compareStart();
  compareMeshFile();
  compareCloud();
  measureCancel();
}
