/*
 * Turns geometry objects into Embree trees on two levels: one tree for each group of objects and
 * one over the instances that show the groups. makeView first flattens an object into plain arrays
 * with a key. build then makes the missing group trees before the tree of instances, since an
 * instance refers to its group's scene and bounds. Both steps start from the scene's list of moved
 * instances, which is emptied only at the very end, so a build cancelled on the way finds it again
 * next time. Groups and scenes hold the Embree device through a shared pointer, and its memory is
 * counted.
 */
#include "nubrixcore/src/scene/GeometryBuilder.h"

#include <embree3/rtcore.h>
#include <tbb/blocked_range.h>
#include <tbb/global_control.h>
#include <tbb/parallel_for.h>
#include <tbb/task_arena.h>

#include <memory>
#include <string_view>
#include <thread>

#include "kestal/SystemMemory.h"
#include "kestal/Thread.h"
#include "nubrixcore/src/materials/MaterialCompile.h"

namespace Kestal::Nubrix {

namespace {

// Keeps lists alive for an ObjectView. A list that someone else holds is copied before it is written, so what the
// views point at never changes.
struct ViewOwner : Polymorphic {
  Stack<SharedPtr<DataObjects::BackingStore>> stores;
  // Made here and not taken from the caller. The view points into it, so it must not grow once the
  // view has been set.
  Stack<Pixel> segments;
  // Takes addresses and lengths, not contents, which is cheap even for huge meshes. It works
  // because the stores are held: a changed list has to live at another address than the one kept
  // here.
  HashBuilder key;

  template<class T> ArrayView<T const> keep(ListPropertyValue<T> const& list) {
    // An empty list leaves no trace in the key and holds no store.
    if (list.empty()) return {};
    stores.push_back(list.getStore());
    key.add(uint64_t(uintptr_t(list.begin()))).add(uint64_t(list.size()));
    return {list.begin(), size_t(list.size())};
  }
};

// Needs view.primitiveCount to be set already: a list with fewer ids than primitives is dropped,
// and the single id serves for all. With 10 ids for 12 triangles none of the 10 is used.
void readMaterialIds(MaterialIds const& ids, ObjectView& view, ViewOwner& owner) {
  view.singleMaterialId = ids.single.get();
  view.materialIds = owner.keep(ids.perPrimitive.get());
  if (int64_t(view.materialIds.size()) < view.primitiveCount) view.materialIds = {};
  owner.key.add(uint64_t(view.singleMaterialId));
}

void viewTriangles(TriangleObject const& object, ObjectView& view, ViewOwner& owner) {
  auto snapshots = object.data.mbSnapshots.get();
  for (int64_t i = 0; i < snapshots.size(); ++i) {
    auto snapshot = snapshots[i];
    auto positions = owner.keep(snapshot.vertices.get());
    // All steps share one list of triangles, so the first odd step ends the motion: with 8, 8, 6
    // and 8 vertices two steps remain.
    if (i > 0 && positions.size() != view.positions[0].size()) break;  // steps that don't fit the first one
    view.positions.push_back(positions);
    view.normals.push_back(owner.keep(snapshot.normals.get()));
  }
  // Normals move only if every step has as many as the first; otherwise the first step's serve for
  // the whole motion. The break is needed, as the resize ends what the loop walks over.
  for (auto const& normals : view.normals)
    if (normals.size() != view.normals[0].size()) {
      view.normals.resize(1);
      break;
    }
  auto mappings = object.data.mappingChannels.get();
  for (int64_t i = 0; i < mappings.size(); ++i) {
    auto channel = mappings[i];
    // Channels keep their place even when their lists are empty, so that a channel's number stays
    // its index here.
    view.mappings.push_back({owner.keep(channel.vertices.get()), owner.keep(channel.indices.get()), {}});
  }
  view.triangles = owner.keep(object.data.triangles.get());
  view.edges = owner.keep(object.data.edgeVisibility.get());
  view.primitiveCount = int(view.triangles.size());
  readMaterialIds(object.data.materialIds.get(), view, owner);
}

ArrayView<Float4 const> asFloat4(auto points) {
  // The points are read in place, without a copy. Only the size is checked here; the order must be
  // position, then radius, as Embree's FLOAT4 vertices have it.
  static_assert(sizeof(*points.data()) == sizeof(Float4));
  return {reinterpret_cast<Float4 const*>(points.data()), points.size()};
}

void viewHair(HairObject const& object, ObjectView& view, ViewOwner& owner) {
  auto snapshots = object.data.mbSnapshots.get();
  for (int64_t i = 0; i < snapshots.size(); ++i) {
    auto points = asFloat4(owner.keep(snapshots[i].vertices.get()));
    if (i > 0 && points.size() != view.spheres[0].size()) break;
    view.spheres.push_back(points);
  }
  int64_t pointCount = view.spheres.empty() ? 0 : view.spheres[0].size();
  view.strands = owner.keep(object.data.strands.get());
  for (int strand = 0; strand < int(view.strands.size()); ++strand) {
    auto [first, count] = view.strands[strand];
    // A strand that reaches outside the points is left out whole. The sum is made in 64 bits, so a
    // large first index can't wrap around and pass.
    if (first < 0 || int64_t(first) + count > pointCount) continue;
    // A strand of n points gives n - 1 segments: strand 2 with first point 10 and 4 points becomes
    // {2, 10}, {2, 11}, {2, 12}. One with a single point gives none.
    for (int i = 0; i + 1 < count; ++i) owner.segments.push_back({strand, first + i});
  }
  view.segments = owner.segments;
  view.primitiveCount = int(view.segments.size());
  auto mappings = object.data.mappingChannels.get();
  for (int64_t i = 0; i < mappings.size(); ++i) {
    auto channel = mappings[i];
    view.mappings.push_back({owner.keep(channel.vertices.get()), {}, owner.keep(channel.firstVertexIndices.get())});
  }
  view.shape = object.data.planeOnly.get();
  MaterialIds ids = object.data.materialIds.get();
  view.singleMaterialId = ids.single.get();
  view.materialIds = owner.keep(ids.perPrimitive.get());  // per strand
  // Measured against strands and not segments, which is why readMaterialIds does not fit: 3
  // strands of 4 points are 9 primitives but need only 3 ids.
  if (view.materialIds.size() < view.strands.size()) view.materialIds = {};
  // The shape takes the lowest bit and the id those above it: id 5 on flat hair adds 11.
  owner.key.add(uint64_t(view.singleMaterialId) << 1 | uint64_t(view.shape));
}

void viewParticles(ParticleObject const& object, ObjectView& view, ViewOwner& owner) {
  auto snapshots = object.data.mbSnapshots.get();
  for (int64_t i = 0; i < snapshots.size(); ++i) {
    auto particles = asFloat4(owner.keep(snapshots[i].particles.get()));
    if (i > 0 && particles.size() != view.spheres[0].size()) break;
    view.spheres.push_back(particles);
  }
  view.primitiveCount = view.spheres.empty() ? 0 : int(view.spheres[0].size());
  view.shape = int(object.data.shadingMode.get());
  owner.key.add(uint64_t(view.shape));
  readMaterialIds(object.data.materialIds.get(), view, owner);
}

// Lives as long as the process, so a view may point at it without an owner.
constexpr Float4 UNIT_SPHERE[1] = {{{0, 0, 0, 1}}};

}

// The owner collects key and stores while the lists are read, and the key is copied out last. An
// object of no known type becomes a fractal with no primitives, which gets no Embree geometry. The
// view's entity is a plain pointer that keeps nothing alive.
ObjectView GeometryBuilder::makeView(IGeometryObject const& object) {
  ObjectView view;
  view.entity = &object;
  auto owner = makeSharedPtr<ViewOwner>();
  // With the address of the object in it, two objects that share all their lists still have
  // different keys.
  owner->key.add(uint64_t(uintptr_t(&object)));
  if (auto* triangles = dynamic_cast<TriangleObject const*>(&object)) {
    view.kind = PrimitiveKind::Triangle;
    view.components = makeSharedPtr<MeshComponents>();
    viewTriangles(*triangles, view, *owner);
  } else if (auto* hair = dynamic_cast<HairObject const*>(&object)) {
    view.kind = PrimitiveKind::Hair;
    viewHair(*hair, view, *owner);
  } else if (auto* particles = dynamic_cast<ParticleObject const*>(&object)) {
    view.kind = PrimitiveKind::Particle;
    viewParticles(*particles, view, *owner);
  } else if (dynamic_cast<SphereObject const*>(&object)) {
    view.kind = PrimitiveKind::Sphere;
    view.spheres.push_back(UNIT_SPHERE);
    view.primitiveCount = 1;
  } else
    view.kind = PrimitiveKind::Fractal;
  view.key = owner->key.value;
  view.owner = owner;
  return view;
}

namespace {

// Embree reads 16 bytes for every vertex of 12, so 4 bytes after the last one must be mapped: they are unless the list
// ends with its memory page.
bool canShareVertices(ArrayView<CompressedPos const> positions) {
  constexpr uintptr_t PAGE = 4096;
  // Vertices are made of 4-byte floats, so the end is a multiple of 4. Any remainder but 0 leaves
  // at least 4 bytes on the page: an end at 4092 just fits, one at 4096 does not.
  return uintptr_t(positions.data() + positions.size()) % PAGE != 0;
}

void setVertices(RTCGeometry geometry, unsigned step, ArrayView<CompressedPos const> positions, bool copies) {
  if (!copies && canShareVertices(positions)) {
    rtcSetSharedGeometryBuffer(geometry, RTC_BUFFER_TYPE_VERTEX, step, RTC_FORMAT_FLOAT3, positions.data(), 0,
                               sizeof(CompressedPos), positions.size());
    return;
  }
  // Embree pads the buffers that it allocates itself, so its wide reads are no concern here.
  void* copy = rtcSetNewGeometryBuffer(geometry, RTC_BUFFER_TYPE_VERTEX, step, RTC_FORMAT_FLOAT3, sizeof(CompressedPos),
                                       positions.size());
  // Null when memory ran out. The error stays with the device until checkDevice turns it into an
  // exception.
  if (copy) std::copy(positions.begin(), positions.end(), static_cast<CompressedPos*>(copy));
}

bool hasValidVertices(TriangleObject::Triangle const& triangle, uint32_t vertexCount) {
  // The cast tests both ends at once: -1 becomes 4294967295, which is no less than any vertex
  // count.
  return uint32_t(triangle.vertex[0]) < vertexCount && uint32_t(triangle.vertex[1]) < vertexCount &&
         uint32_t(triangle.vertex[2]) < vertexCount;
}

// False: a triangle names a vertex that is not there.
bool checkIndices(ObjectView const& view, std::atomic<bool> const& cancelled) {
  std::atomic<bool> isValid{true};
  uint32_t vertexCount = uint32_t(view.positions[0].size());
  tbb::parallel_for(tbb::blocked_range<int>(0, view.primitiveCount, 100000), [&](auto const& range) {
    // Chunks skipped here count as valid, so the result means nothing after a cancellation.
    // buildGroup therefore asks the flag again before it builds the tree.
    if (cancelled) return;
    // Gathered per chunk, so that threads don't touch the shared flag for each triangle.
    bool areValid = true;
    for (int i = range.begin(); i < range.end(); ++i) areValid &= hasValidVertices(view.triangles[i], vertexCount);
    if (!areValid) isValid = false;
  });
  return isValid;
}

// The geometry may outlive the caller's lists when it has copies.
RTCGeometry createMesh(RTCDevice device, ObjectView const& view, bool copies, std::atomic<bool> const& cancelled) {
  // Null tells buildGroup to leave this object out. The lines below may then rely on a first step
  // with vertices.
  if (view.positions.empty() || view.positions[0].empty() || view.triangles.empty()) return nullptr;
  RTCGeometry geometry = rtcNewGeometry(device, RTC_GEOMETRY_TYPE_TRIANGLE);
  unsigned steps = unsigned(std::min(view.positions.size(), RTC_MAX_TIME_STEP_COUNT));
  rtcSetGeometryTimeStepCount(geometry, steps);
  for (unsigned step = 0; step < steps; ++step) setVertices(geometry, step, view.positions[step], copies);

  // With copies the check is not needed, as the loop below tests each triangle while it copies.
  if (!copies && checkIndices(view, cancelled)) {
    rtcSetSharedGeometryBuffer(geometry, RTC_BUFFER_TYPE_INDEX, 0, RTC_FORMAT_UINT3, view.triangles.data(), 0,
                               sizeof(TriangleObject::Triangle), view.triangles.size());
    return geometry;
  }
  // Triangles without their vertices keep their place and become points, which no ray hits.
  auto* indices = static_cast<StaticArray<int, 3>*>(rtcSetNewGeometryBuffer(
      geometry, RTC_BUFFER_TYPE_INDEX, 0, RTC_FORMAT_UINT3, sizeof(StaticArray<int, 3>), view.triangles.size()));
  for (TriangleObject::Triangle const& triangle : view.triangles) {
    // Null when the allocation failed; checkDevice reports it later.
    if (!indices) break;
    bool isValid = hasValidVertices(triangle, uint32_t(view.positions[0].size()));
    *indices++ = isValid ? StaticArray<int, 3>{{triangle.vertex[0], triangle.vertex[1], triangle.vertex[2]}}
                         : StaticArray<int, 3>{};
  }
  return geometry;
}

// Its material shades a strand as one thin fibre: what enters it is through, so that no ray meets it from inside.
void refuseInside(RTCFilterFunctionNArguments const* query) {
  // Reads a single ray, so it suits queries for one ray at a time. Clearing valid[0] makes Embree
  // go on as if there were no hit.
  auto const& ray = *reinterpret_cast<RTCRay const*>(query->ray);
  auto const& hit = *reinterpret_cast<RTCHit const*>(query->hit);
  // The normal points outwards, so a positive product means that the ray leaves. For a ray along
  // +x the near side gives -1 and stays, the far side gives +1 and is refused.
  if (ray.dir_x * hit.Ng_x + ray.dir_y * hit.Ng_y + ray.dir_z * hit.Ng_z > 0) query->valid[0] = 0;
}

// Its lists are read in place whether the tree is shared or not, unlike those of meshes. That is
// why getShape compares round objects by the address of their lists.
RTCGeometry createRoundObject(RTCDevice device, ObjectView const& view) {
  if (view.primitiveCount == 0) return nullptr;
  RTCGeometryType type = RTC_GEOMETRY_TYPE_SPHERE_POINT;
  if (view.kind == PrimitiveKind::Hair)
    type = view.shape ? RTC_GEOMETRY_TYPE_FLAT_LINEAR_CURVE : RTC_GEOMETRY_TYPE_ROUND_LINEAR_CURVE;
  else if (view.kind == PrimitiveKind::Particle && view.shape != int(ParticleObject::ShadingMode::sphere))
    type = RTC_GEOMETRY_TYPE_DISC_POINT;

  RTCGeometry geometry = rtcNewGeometry(device, type);
  unsigned steps = unsigned(std::min(view.spheres.size(), RTC_MAX_TIME_STEP_COUNT));
  rtcSetGeometryTimeStepCount(geometry, steps);
  for (unsigned step = 0; step < steps; ++step)
    rtcSetSharedGeometryBuffer(geometry, RTC_BUFFER_TYPE_VERTEX, step, RTC_FORMAT_FLOAT4, view.spheres[step].data(), 0,
                               sizeof(Float4), view.spheres[step].size());
  // The index is the y of each pair, its first point, and the stride steps over the strand number.
  // Embree joins that point with the next one in the list: {2, 10} spans points 10 and 11.
  if (view.kind == PrimitiveKind::Hair)
    rtcSetSharedGeometryBuffer(geometry, RTC_BUFFER_TYPE_INDEX, 0, RTC_FORMAT_UINT, &view.segments[0].y, 0,
                               sizeof(Pixel), view.segments.size());
  // Flat curves turn towards the ray and have no inside to refuse.
  if (type == RTC_GEOMETRY_TYPE_ROUND_LINEAR_CURVE) {
    rtcSetGeometryIntersectFilterFunction(geometry, refuseInside);
    rtcSetGeometryOccludedFilterFunction(geometry, refuseInside);
  }
  return geometry;
}

void checkDevice(RTCDevice device) {
  // Asking also clears the error, and Embree keeps one for each thread, so this has to run on the
  // thread that made the calls.
  if (rtcGetDeviceError(device) == RTC_ERROR_OUT_OF_MEMORY) throw OutOfMemoryException();
}

// A tree once begun is finished: Embree ends a cancelled one with an exception through its TBB tasks, which now and
// then crashes inside TBB. Nobody waits for it, the work runs in the background.
void commit(RTCDevice device, RTCScene scene, int quality) {
  // Low quality is built faster but makes rays slower.
  rtcSetSceneBuildQuality(scene, quality == 0 ? RTC_BUILD_QUALITY_LOW : RTC_BUILD_QUALITY_MEDIUM);
  rtcCommitScene(scene);
  checkDevice(device);
}

// Compact trees take a third of the memory while they are built and half of it then, but cost a sixth of the rays.
bool needsCompactTree(GroupGeometry const& group) {
  constexpr int64_t WORTH_A_LOOK = 50000, BYTES_PER_PRIMITIVE = 100;  // a usual tree at its birth
  // Small groups never ask the system for its free memory. 10 million primitives count as 1 GB, so
  // they get a compact tree when less than 4 GB are free.
  return group.primitiveCount >= WORTH_A_LOOK && group.primitiveCount * BYTES_PER_PRIMITIVE > getFreeMemory() / 4;
}

BoundingBox<Pos> getSceneBounds(RTCScene scene) {
  RTCBounds bounds;
  rtcGetSceneBounds(scene, &bounds);
  BoundingBox<Pos> result;
  // Embree reports an empty scene with the lower bounds above the upper ones; the box then stays
  // as constructed.
  if (bounds.lower_x > bounds.upper_x) return result;
  result.min = {bounds.lower_x, bounds.lower_y, bounds.lower_z};
  result.max = {bounds.upper_x, bounds.upper_y, bounds.upper_z};
  return result;
}

}

// Owns the Embree device and counts what it allocates. Whoever holds a tree holds this too, so the
// device outlives its trees.
struct GeometryBuilder::Device : Polymorphic, Noncopyable {
  // Threads that build many small structures allocate all the time, so each counts for itself.
  struct alignas(64) Counter {
    // May be negative, as one thread can free what another allocated. Only the sum over all
    // counters has a meaning.
    std::atomic<int64_t> bytes{0};
  };
  RTCDevice handle = rtcNewDevice(nullptr);
  StaticArray<Counter, 16> counters;

  Device() {
    if (!handle) throw OutOfMemoryException();
    auto countMemory = [](void* device, ssize_t bytes, bool) {
      static std::atomic<int> threadCount;
      // Numbered across the process at a thread's first allocation. From the 17th on they share:
      // number 16 uses counter 0 again, so the addition must be atomic.
      thread_local int const thread = threadCount++;
      auto& counters = static_cast<Device*>(device)->counters;
      counters[thread % counters.size()].bytes.fetch_add(bytes, std::memory_order_relaxed);
      // False would make Embree give up the allocation.
      return true;
    };
    rtcSetDeviceMemoryMonitorFunction(handle, countMemory, this);
  }
  ~Device() override {
    // Comes first, so that Embree no longer calls back into this object while it is taken down.
    rtcSetDeviceMemoryMonitorFunction(handle, nullptr, nullptr);
    rtcReleaseDevice(handle);
  }
};

// How many more threads the system allows at the moment, up to `wanted`.
static int countFreeThreads(int wanted) {
  // Declared before the threads, since they still look at it while the vector's destructor joins
  // them.
  std::atomic<bool> isOver{false};
  std::vector<std::jthread> threads;
  try {
    while (int(threads.size()) < wanted) threads.emplace_back([&] { isOver.wait(false); });
  } catch (std::exception const&) {}
  // Ends the wait of those that sleep; a thread that gets to run only now sees true and does not
  // wait at all.
  isOver = true;
  isOver.notify_all();
  return int(threads.size());
}

// The threads start one after the other, which costs the first render some milliseconds unless they are called before
// there is work for them. TBB ends the process when one does not start, so where they are rationed it gets fewer.
static void startThreads() {
  constexpr int LEFT_FOR_OTHERS = 12;
  tbb::task_arena arena;
  int const wanted = arena.max_concurrency() - 1;
  // On 16 cores 15 workers are wanted and 27 threads are tried. If the system grants 20, 8 remain
  // for TBB, and the limit below becomes 9 with the calling thread.
  int const granted = std::max(countFreeThreads(wanted + LEFT_FOR_OTHERS) - LEFT_FOR_OTHERS, 0);
  if (granted < wanted)  // holds until the process ends
    new tbb::global_control(tbb::global_control::max_allowed_parallelism, size_t(granted) + 1);
  if (granted == 0) return;
  // The sleep keeps a worker busy, so that the next task calls another one instead of being taken
  // by the same.
  for (int i = 0; i < arena.max_concurrency(); ++i) arena.enqueue([] { sleep(1); });
}

GeometryBuilder::GeometryBuilder() : mDevice(makeSharedPtr<Device>()) {
  static std::once_flag areThreadsStarted;
  std::call_once(areThreadsStarted, startThreads);
}

int64_t GeometryBuilder::getMemory() const {
  int64_t bytes = 0;
  // Read one after the other, so the sum is only approximate while other threads build.
  for (Device::Counter const& counter : mDevice->counters) bytes += counter.bytes;
  return bytes;
}

GroupGeometry::~GroupGeometry() {
  // Gives back one reference. A tree shared by several groups lives until the last of them is
  // gone, and the member `device` goes only after this body.
  if (scene) rtcReleaseScene(scene);
}

// Fills the group only once the tree is finished. If it is cancelled or throws before that,
// group.scene stays null and buildGroups takes the group up again. isShared asks for copies of the
// mesh lists, because the tree may then outlive this group.
void GeometryBuilder::buildGroup(GroupGeometry& group, int quality, bool isShared,
                                 std::atomic<bool> const& cancelled) const {
  RTCDevice device = mDevice->handle;
  RTCScene scene = rtcNewScene(device);
  // Releases the unfinished scene on an early return or an exception.
  struct Release {
    RTCScene scene;
    ~Release() {
      if (scene) rtcReleaseScene(scene);
    }
  } guard{scene};

  for (int i = 0; i < group.objects.size(); ++i) {
    ObjectView const& view = group.objects[i];
    RTCGeometry geometry = view.kind == PrimitiveKind::Triangle ? createMesh(device, view, isShared, cancelled)
                                                                : createRoundObject(device, view);
    if (!geometry) continue;
    // Lets all rays in; they are sorted by the mask of the instance instead.
    rtcSetGeometryMask(geometry, ~0u);
    rtcCommitGeometry(geometry);
    // The id is the object's index, so a hit names its object directly even when empty objects
    // before it were left out.
    rtcAttachGeometryByID(scene, geometry, i);
    // The scene holds its own reference from here on.
    rtcReleaseGeometry(geometry);
  }
  checkDevice(device);
  if (cancelled) return;  // the indices may be unchecked
  // Faster ones let a ray in some ten thousand through between two triangles: light leaks into closed rooms.
  int const flags = RTC_SCENE_FLAG_ROBUST | RTC_SCENE_FLAG_CONTEXT_FILTER_FUNCTION;
  rtcSetSceneFlags(scene, RTCSceneFlags(flags | (needsCompactTree(group) ? RTC_SCENE_FLAG_COMPACT : 0)));
  commit(device, scene, quality);
  group.bounds = getSceneBounds(scene);
  group.device = mDevice;
  // Takes the scene away from the guard, which would otherwise release it.
  group.scene = std::exchange(guard.scene, nullptr);
}

namespace {

struct Release {
  void operator()(RTCGeometry geometry) const { rtcReleaseGeometry(geometry); }
};
using EmbreeGeometry = std::unique_ptr<RTCGeometryTy, Release>;

// Null: nothing is in it.
EmbreeGeometry createInstance(RTCDevice device, SceneInstance const& instance) {
  // A group without a tree or with nothing in it has no finite bounds, so the scene below is never
  // null for that reason.
  if (!instance.geometry->bounds.isFinite()) return {};
  EmbreeGeometry geometry(rtcNewGeometry(device, RTC_GEOMETRY_TYPE_INSTANCE));
  rtcSetGeometryInstancedScene(geometry.get(), instance.geometry->scene);
  unsigned steps = unsigned(std::clamp(instance.motion.size(), 1, RTC_MAX_TIME_STEP_COUNT));
  rtcSetGeometryTimeStepCount(geometry.get(), steps);
  for (unsigned step = 0; step < steps; ++step) {
    // Spreads the steps evenly from 0 to 1: three steps lie at 0, 0.5 and 1. The 2 keeps a single
    // step from dividing by zero and puts it at 0.
    AffineTm const objectToWorld = instance.getObjectToWorld(float(step) / float(std::max(steps, 2u) - 1));
    rtcSetGeometryTransform(geometry.get(), step, RTC_FORMAT_FLOAT3X4_ROW_MAJOR, objectToWorld.m);
  }
  rtcSetGeometryMask(geometry.get(), uint32_t(instance.mask));
  rtcCommitGeometry(geometry.get());
  return geometry;
}

// The largest factor by which a single coordinate grows on the way into object space: 100 for an
// object scaled down to a hundredth. The translation is left out.
float findEnlargement(AffineTm const& worldToObject) {
  float enlargement = 0;
  for (auto const& row : worldToObject.m)
    enlargement = std::max({enlargement, std::abs(row[0]), std::abs(row[1]), std::abs(row[2])});
  return enlargement;
}

}

// Updates the tree in two phases: threads create the new Embree instances without touching the
// tree, then one thread exchanges them. A cancellation is only heeded between the two, so the tree
// and its placements stay in step.
void GeometryBuilder::buildInstances(FrozenScene& scene, std::atomic<bool> const& cancelled) const {
  Geometry& geometry = scene.geometry;
  std::vector<int>& moved = scene.movedInstances;
  if (!geometry.mTopScene) {
    geometry.mDevice = mDevice;
    geometry.mTopScene = rtcNewScene(mDevice->handle);
    // A new tree goes on even when nothing moved, since it has to be committed once before rays
    // can ask it.
    rtcSetSceneFlags(geometry.mTopScene, RTC_SCENE_FLAG_CONTEXT_FILTER_FUNCTION);
  } else if (moved.empty())
    return;

  std::sort(moved.begin(), moved.end());
  // A place listed twice would be written by two threads at once and attached twice.
  moved.erase(std::unique(moved.begin(), moved.end()), moved.end());
  geometry.mPlacements.resize(size_t(scene.instances.size()));
  std::vector<EmbreeGeometry> shown(moved.size());
  tbb::parallel_for(tbb::blocked_range<size_t>(0, moved.size(), 256), [&](auto const& range) {
    for (size_t i = range.begin(); i < range.end() && !cancelled; ++i) {
      SceneInstance const& instance = scene.instances[moved[i]];
      shown[i] = createInstance(mDevice->handle, instance);
      Geometry::Placement& placement = geometry.mPlacements[moved[i]];
      // An instance that shows nothing gets values that change neither the reach nor the flags
      // gathered below.
      placement.enlargement = shown[i] ? findEnlargement(instance.worldToObject) : 0;
      placement.mask = shown[i] ? instance.mask : RayMask::Opaque;
    }
    checkDevice(mDevice->handle);  // each thread only learns of its own errors
  });
  if (cancelled) return;

  // One after the other: threads would wait for each other here, and Embree keeps a list of every place left out.
  for (size_t i = 0; i < moved.size(); ++i) {
    bool& isInTree = geometry.mPlacements[moved[i]].isInTree;
    // The old instance has to leave before another can take the same id.
    if (isInTree) rtcDetachGeometry(geometry.mTopScene, moved[i]);
    // The id is the index in scene.instances, so a hit leads straight back to its instance.
    if (shown[i]) rtcAttachGeometryByID(geometry.mTopScene, shown[i].get(), moved[i]);
    isInTree = bool(shown[i]);
  }
  shown.clear();
  checkDevice(mDevice->handle);

  // Embree refuses rays with numbers beyond 1.8e18, also in an object's own space.
  float enlargement = 1;
  // Gathered anew from all instances, not only the moved ones, because the last transparent or the
  // smallest one may just have gone.
  geometry.mHasTransparent = geometry.mHasCutOuts = false;
  for (Geometry::Placement const& placement : geometry.mPlacements) {
    enlargement = std::max(enlargement, placement.enlargement);
    geometry.mHasTransparent |= placement.mask == RayMask::Transparent;
    geometry.mHasCutOuts |= placement.mask == RayMask::CutOut;
  }
  // With an enlargement of 1000 rays may start up to 3e14 away, which becomes 3e17 in object
  // space. That leaves a factor of 6 to the limit, enough for a row that adds up three such
  // products. Starting at 1 keeps the world itself within it.
  geometry.mReach = 3e17f / enlargement;
  commit(mDevice->handle, geometry.mTopScene, 1);
  geometry.mBounds = getSceneBounds(geometry.mTopScene);
  geometry.boxInstances();
  moved.clear();
}

namespace {

// All that the tree over a group is made of, as bytes. Round objects are alike only where they share their lists, which
// the tree reads in place.
std::vector<std::string_view> getShape(GroupGeometry const& group) {
  // The parts point into the group and its lists and must not outlive them.
  std::vector<std::string_view> parts;
  auto const add = [&](auto const& items, size_t count) {
    parts.emplace_back(reinterpret_cast<char const*>(items), count * sizeof *items);
  };
  for (ObjectView const& view : group.objects) {
    add(&view.kind, 1);
    add(&view.shape, 1);
    add(view.triangles.data(), view.triangles.size());
    for (auto const& positions : view.positions) add(positions.data(), positions.size());
    // Adds the bytes of the view itself, its address and length, where the line above adds the
    // vertices.
    for (auto const& spheres : view.spheres) add(&spheres, 1);
    if (!view.segments.empty()) add(&view.segments, 1);
  }
  return parts;
}

struct UnbuiltGroup {
  GroupGeometry* group;
  size_t shape = 0;  // equal ones probably have the same
  size_t model = 0;  // the first of them, by its place in the list

  int64_t getSize() const { return group->primitiveCount; }
  bool isLike(UnbuiltGroup const& other) const { return getSize() == other.getSize() && shape == other.shape; }
};

// The largest first, and those that look the same one after the other.
void findModels(std::vector<UnbuiltGroup>& groups) {
  std::ranges::sort(groups, std::greater(), &UnbuiltGroup::getSize);
  tbb::parallel_for(size_t(0), groups.size(), [&](size_t i) {
    auto const hasSizeOf = [&](size_t other) {
      // For the first group i - 1 wraps around to the largest number and fails this test.
      return other < groups.size() && groups[other].getSize() == groups[i].getSize();
    };
    // Hashing reads whole meshes, so a group whose size is unique is spared it and keeps 0.
    if (!hasSizeOf(i - 1) && !hasSizeOf(i + 1)) return;
    // The multiplication makes the order of the parts count.
    for (std::string_view const part : getShape(*groups[i].group))
      groups[i].shape = groups[i].shape * 0x9E3779B97F4A7C15 + std::hash<std::string_view>()(part);
  });
  std::ranges::sort(groups, [](UnbuiltGroup const& a, UnbuiltGroup const& b) {
    return a.getSize() != b.getSize() ? a.getSize() > b.getSize() : a.shape < b.shape;
  });
  // Like groups are neighbours after the sort, so each takes the model of the one before it. If
  // the first two of three are alike, the models are 0, 0 and 2.
  for (size_t i = 0; i < groups.size(); ++i)
    groups[i].model = i && groups[i].isLike(groups[i - 1]) ? groups[i - 1].model : i;
}

}

void GeometryBuilder::buildGroups(FrozenScene const& scene, std::atomic<bool> const& cancelled) const {
  std::vector<GroupGeometry*> missing;
  for (int const instance : scene.movedInstances) {
    GroupGeometry& group = *scene.instances[instance].geometry;
    // Groups that kept their tree from an earlier render are passed over.
    if (!group.scene && !group.objects.empty()) missing.push_back(&group);
  }
  std::sort(missing.begin(), missing.end());
  // Many instances may show the same group, which must be built once and by one thread.
  missing.erase(std::unique(missing.begin(), missing.end()), missing.end());
  std::vector<UnbuiltGroup> groups;
  for (GroupGeometry* const group : missing) groups.push_back({group});
  findModels(groups);

  // Large ones one after the other, each built by all cores; small ones side by side.
  constexpr int64_t LARGE = 100000;
  int const quality = scene.settings.bvhQuality;
  auto const buildModel = [&](size_t i) {
    // Like groups follow their model directly, so a look at the next one tells whether anyone
    // shares the tree.
    bool const isShared = i + 1 < groups.size() && groups[i + 1].model == i;
    if (groups[i].model == i && !cancelled) buildGroup(*groups[i].group, quality, isShared, cancelled);
  };
  size_t firstSmall = 0;
  // The list is sorted by falling size, so the first small group ends the large ones.
  for (; firstSmall < groups.size() && groups[firstSmall].getSize() >= LARGE; ++firstSmall) buildModel(firstSmall);
  tbb::parallel_for(firstSmall, groups.size(), buildModel);

  // The others show the tree of their model.
  tbb::parallel_for(size_t(0), groups.size(), [&](size_t i) {
    // Starts only after all models are done, so their scenes can be read here without a lock.
    GroupGeometry &group = *groups[i].group, &model = *groups[groups[i].model].group;
    if (&group == &model || !model.scene || cancelled) return;
    // Equal hashes are no proof, so the bytes decide. A group that differs after all gets its own
    // tree.
    if (getShape(group) != getShape(model)) return buildGroup(group, quality, false, cancelled);
    // One reference for each group, given back in its destructor.
    rtcRetainScene(model.scene);
    group.scene = model.scene;
    group.bounds = model.bounds;
    group.device = mDevice;
  });
}

bool GeometryBuilder::build(FrozenScene& scene, std::atomic<bool> const& cancelled) const {
  buildGroups(scene, cancelled);
  if (!cancelled) buildInstances(scene, cancelled);
  // False even if the cancellation came after the last step, when the trees are already complete.
  return !cancelled;
}

}
