/*
 * Turns the triangle meshes of displaced instances into finer ones whose vertices lie on the
 * relief. displaceGeometry goes through the displaced instances, reuses a mesh from this run or
 * the one before where findMesh finds one, and otherwise has displace build a new group. There,
 * MeshDisplacer treats one object in a fixed order: copy the triangles, split long edges level by
 * level, move the vertices, compute normals and hand out a view. The steps share one
 * DisplacedMesh, which the finished view then keeps alive.
 */
#include "nubrixcore/src/scene/Displacement.h"

#include <cmath>

#include "nubrixcore/src/basics/RunOnWorkers.h"
#include "nubrixcore/src/materials/MaterialCompile.h"
#include "nubrixcore/src/scene/Relief.h"

namespace Kestal::Nubrix {

namespace {

// Each level can halve an edge, so six make it up to 64 times shorter and cut one triangle into up
// to 4096 parts.
constexpr int MOST_LEVELS = 6;
constexpr int MOST_TRIANGLES = 40000000;  // beyond it, edges stay as long as they are

// Middle vertex of each split edge: a table of open addresses, since large meshes have millions.
class EdgeTable {
 public:
  void begin(int64_t edgeCount) {
    // Lookups add keys too, and a part has three edges, so there must be room for three keys per
    // part even if no edge is shared. For 1000 parts, begin(2000) gives 4096 places for at most
    // 3000 keys. The free places are what ends the probing loop, as the table never grows.
    uint64_t size = std::bit_ceil(uint64_t(edgeCount) * 2 + 16);
    mEntries.assign(size, {});
  }
  // Reference to the edge's vertex, -1 at first.
  int& operator()(int a, int b) {
    // Neighbours usually run through their common edge in opposite directions and must find the
    // same entry.
    if (a > b) std::swap(a, b);
    // Key 0 marks a free entry; without the added 1, the pair 0 and 0 of a degenerate triangle
    // would look like one.
    uint64_t key = (uint64_t(uint32_t(a)) << 32 | uint32_t(b)) + 1;
    uint64_t mask = mEntries.size() - 1, place = (key * 0x9e3779b97f4a7c15 >> 20) & mask;
    while (mEntries[place].key && mEntries[place].key != key) place = (place + 1) & mask;
    // An edge that is only looked up takes a place as well, with vertex -1. The reference holds
    // until the next begin, since entries never move.
    mEntries[place].key = key;
    return mEntries[place].vertex;
  }

 private:
  struct Entry {
    uint64_t key = 0;
    int vertex = -1;
  };
  std::vector<Entry> mEntries;
};

// A part of a source triangle; its corners remember where they lie in it.
struct Part {
  int vertex[3];
  int source;
  Vector2 place[3];  // barycentrics of the source's corners 1 and 2
};

Vector2 getMiddle(Vector2 const& a, Vector2 const& b) { return {(a.x + b.x) / 2, (a.y + b.y) / 2}; }

// The new mesh while it grows, then the arrays that its view points at.
struct DisplacedMesh : Polymorphic {
  ObjectView source;  // keeps the lists alive that stay in use
  std::vector<Part> parts;
  // One list per motion sample; they share the vertex indices.
  std::vector<std::vector<CompressedPos>> positions;
  std::vector<CompressedNormal> normals;
  std::vector<TriangleObject::Triangle> triangles;
  std::vector<int> materialIds, sourcePrimitives;
  std::vector<StaticArray<Vector2, 3>> sourcePlaces;
  // 1 for a vertex where some triangle wanted another offset than the mean it got.
  std::vector<uint8_t> compromises;
};

// Turned as `from` must be to point along `to`; both are unit.
Dir turn(Dir const& direction, Dir const& from, Dir const& to) {
  // For direction = from, the last term takes away from + to, and `to` is left. The lower bound of
  // the divisor matters when the two point in nearly opposite directions, where it would reach 0.
  Dir const sum = from + to;
  return direction + to * (2 * dot(from, direction)) - sum * (dot(sum, direction) / std::max(1 + dot(from, to), 1e-3f));
}

class MeshDisplacer {
 public:
  MeshDisplacer(FrozenScene const& scene, int instance, int object, Scheduler& scheduler,
                std::atomic<bool> const& cancelled)
      : mScene(scene),
        mInstance(scene.instances[instance]),
        mInstanceIndex(instance),
        mObject(object),
        mScheduler(scheduler),
        mCancelled(cancelled),
        mMesh(makeSharedPtr<DisplacedMesh>()) {
    mMesh->source = mInstance.getObject(object);
  }

  ObjectView run() {
    // Splitting must be over before anything moves: new vertices are laid halfway between unmoved
    // ones.
    takeOverTriangles();
    for (int level = 0; level < MOST_LEVELS && splitEdges(); ++level) {}
    moveVertices();
    // A cancelled move leaves the mesh half done, so the source itself is returned.
    if (mCancelled) return mMesh->source;
    computeNormals();
    return makeView();
  }

 private:
  // Null if the triangle's material displaces nothing.
  CompiledDisplacement const* getDisplacement(int source) const {
    return mInstance.getMaterial(mMesh->source.getMaterialId(source)).displacement;
  }
  static bool isValid(TriangleObject::Triangle const& triangle, int vertexCount) {
    return std::all_of(triangle.vertex, triangle.vertex + 3,
                       [=](int vertex) { return unsigned(vertex) < unsigned(vertexCount); });
  }

  void takeOverTriangles() {
    ObjectView const& source = mMesh->source;
    // Copies, since splitting appends to the lists and moving changes them in place.
    for (auto const& step : source.positions) mMesh->positions.emplace_back(step.begin(), step.end());
    for (int i = 0; i < source.primitiveCount; ++i) {
      TriangleObject::Triangle const& triangle = source.triangles[i];
      // Triangles with an index out of range are dropped here, so the later steps can index
      // without a test.
      if (!isValid(triangle, int(source.positions[0].size()))) continue;
      mMesh->parts.push_back(
          {{triangle.vertex[0], triangle.vertex[1], triangle.vertex[2]}, i, {{0, 0}, {1, 0}, {0, 1}}});
    }
  }

  bool isLong(int a, int b) const {
    // Measured in world space, at the first motion sample. With displacementPixels 2 and a pixel
    // width of 0.01 at the middle of the edge, edges longer than 0.02 are split. Both triangles at
    // an edge get the same answer, as the order of the ends makes no difference.
    Pos from = mInstance.objectToWorld.transformPoint(vectorCast<Pos>(mMesh->positions[0][a]));
    Pos to = mInstance.objectToWorld.transformPoint(vectorCast<Pos>(mMesh->positions[0][b]));
    RenderSettings const& settings = mScene.settings;
    float wanted = settings.displacementInWorldSize
                       ? settings.displacementWorldSize
                       : settings.displacementPixels * mScene.camera.getPixelWidth((from + to) * 0.5f);
    return getLength(to - from) > wanted;
  }

  // Halves every long edge of a displaced triangle. The neighbours split along with it, so no gaps open. False: all
  // edges are short enough.
  bool splitEdges() {
    std::vector<Part>& parts = mMesh->parts;
    // One level can make four parts of each, so 10 million parts may still be split, but not one
    // more.
    if (mCancelled || parts.size() > MOST_TRIANGLES / 4) return false;
    EdgeTable middles;
    middles.begin(int64_t(parts.size()) * 2);
    bool isAnySplit = false;
    for (Part const& part : parts) {
      // Undisplaced triangles ask for no split themselves; splitPart still cuts them where a
      // displaced neighbour did.
      if (!getDisplacement(part.source)) continue;
      for (int corner = 0; corner < 3; ++corner) {
        int a = part.vertex[corner], b = part.vertex[(corner + 1) % 3];
        int& middle = middles(a, b);
        if (middle >= 0 || !isLong(a, b)) continue;
        middle = int(mMesh->positions[0].size());
        isAnySplit = true;
        for (auto& step : mMesh->positions) {
          // Copied by value, because push_back may move the list that a reference would point
          // into.
          CompressedPos const p = step[a], q = step[b];
          step.push_back({(p.x + q.x) / 2, (p.y + q.y) / 2, (p.z + q.z) / 2});
        }
      }
    }
    if (!isAnySplit) return false;

    std::vector<Part> next;
    next.reserve(parts.size() * 2);
    for (Part const& part : parts) splitPart(part, middles, next);
    parts = std::move(next);
    return true;
  }

  static void splitPart(Part const& part, EdgeTable& middles, std::vector<Part>& out) {
    int middle[3], count = 0;
    for (int corner = 0; corner < 3; ++corner) {
      middle[corner] = middles(part.vertex[corner], part.vertex[(corner + 1) % 3]);
      count += middle[corner] >= 0;
    }
    // Corners 0 to 2, middles 3 to 5 behind their first corner.
    auto add = [&](int a, int b, int c) {
      // Point 5, for example, is the middle of the edge from corner 2 to corner 0. Its place is
      // halved like its vertex, so each piece still knows where it lies in the source triangle.
      Part piece{{}, part.source, {}};
      int i = 0;
      for (int point : {a, b, c}) {
        int corner = point % 3;
        piece.vertex[i] = point < 3 ? part.vertex[corner] : middle[corner];
        piece.place[i++] = point < 3 ? part.place[corner] : getMiddle(part.place[corner], part.place[(corner + 1) % 3]);
      }
      out.push_back(piece);
    };
    if (count == 0) return add(0, 1, 2);
    if (count == 3) {
      add(0, 3, 5);
      add(3, 1, 4);
      add(5, 4, 2);
      return add(3, 4, 5);
    }
    // Turn the triangle so that its first edge is split and, with two, the last one is whole.
    int first = 0;
    while (middle[first] < 0 || (count == 2 && middle[(first + 2) % 3] >= 0)) ++first;
    // With the edges behind corners 1 and 2 split, first is 1: a, b, c are 1, 2, 0 and ab, bc are
    // 4, 5. The pieces are then 4 2 5, 1 4 5 and 1 5 0, wound like the whole.
    int a = first, b = (first + 1) % 3, c = (first + 2) % 3, ab = 3 + a, bc = 3 + b;
    if (count == 1) {
      add(a, ab, c);
      return add(ab, b, c);
    }
    add(ab, b, bc);
    add(a, ab, bc);
    add(a, bc, c);
  }

  Optional<float> getLevel(int source, SurfacePoint const& point) const {
    // The caller makes sure that the source triangle has a displacement. Its barycentrics serve as
    // u and v, so the maps are asked about the source surface and not about the part. An empty
    // result means that the point is cut away.
    Hit hit;
    hit.instance = mInstanceIndex;
    hit.object = mObject;
    hit.primitive = source;
    hit.material = mMesh->source.getMaterialId(source);
    hit.u = point.place.x;
    hit.v = point.place.y;
    return Kestal::Nubrix::getLevel(mScene, *getDisplacement(source), hit, point);
  }

  // A vertex takes the mean of what its triangles want: neighbours that see different texture places, or are not
  // displaced at all, then still meet.
  void moveVertices() {
    std::vector<Part>& parts = mMesh->parts;
    struct Move {
      Dir offset;
      // The offset is zero then, but still counts in the mean.
      bool isCut = false;
    };
    // Three entries per part: each block writes only its own range, so the workers need no lock.
    std::vector<Move> moves(parts.size() * 3);
    constexpr int BLOCK = 4096;
    int blocks = int((parts.size() + BLOCK - 1) / BLOCK);
    auto moveBlock = [&](int block) {
      if (mCancelled) return;
      for (size_t i = size_t(block) * BLOCK; i < std::min(parts.size(), size_t(block + 1) * BLOCK); ++i) {
        if (!getDisplacement(parts[i].source)) continue;
        for (int corner = 0; corner < 3; ++corner) {
          SurfacePoint const point = getSurfacePoint(mMesh->source, parts[i].source, parts[i].place[corner]);
          Optional<float> const level = getLevel(parts[i].source, point);
          moves[i * 3 + corner] = {point.normal * level.value_or(0.f), !level};
        }
      }
    };
    runOnWorkers(mScheduler, blocks, 1, moveBlock);
    // Skipped blocks would leave moves incomplete; the positions are still untouched here.
    if (mCancelled) return;

    std::vector<Dir> offsets(mMesh->positions[0].size());
    std::vector<int> counts(offsets.size());
    for (size_t i = 0; i < parts.size(); ++i)
      for (int corner = 0; corner < 3; ++corner) {
        // Undisplaced triangles count with a zero offset. If one triangle wants 0.3 and its
        // undisplaced neighbour nothing, their common vertex moves by 0.15.
        int vertex = parts[i].vertex[corner];
        offsets[vertex] = offsets[vertex] + moves[i * 3 + corner].offset;
        ++counts[vertex];
      }
    for (size_t i = 0; i < offsets.size(); ++i)
      if (counts[i]) offsets[i] = offsets[i] * (1 / float(counts[i]));
    // Every motion sample is shifted by the same offset.
    for (auto& step : mMesh->positions)
      for (size_t i = 0; i < step.size(); ++i)
        step[i] = {step[i].x + offsets[i].x, step[i].y + offsets[i].y, step[i].z + offsets[i].z};
    mMesh->compromises.resize(offsets.size());
    for (size_t i = 0; i < parts.size(); ++i)
      for (int corner = 0; corner < 3; ++corner) {
        // Keeps rounding in the mean from passing for a disagreement. Wanting 0.3 and getting 0.15
        // is one, as the difference is far above 0.00015.
        constexpr float ROUNDING = 1e-3f;
        Dir const& offset = offsets[parts[i].vertex[corner]];
        if (getLength(moves[i * 3 + corner].offset - offset) > ROUNDING * getLength(offset))
          mMesh->compromises[parts[i].vertex[corner]] = 1;
      }

    // Below the water level nothing is left.
    size_t kept = 0;
    // A part goes only if all three corners are cut. This has to come last, since moves is indexed
    // by the old order of the parts. Vertices stay in the lists even if unused, so that the
    // indices remain right.
    for (size_t i = 0; i < parts.size(); ++i)
      if (!(moves[i * 3].isCut && moves[i * 3 + 1].isCut && moves[i * 3 + 2].isCut)) parts[kept++] = parts[i];
    parts.resize(kept);
  }

  // Smooth where the source was smooth, and as round as its normals mean: a displaced ball shows no polygons.
  void computeNormals() {
    std::vector<Dir> sums(mMesh->positions[0].size());
    // Turned towards the source normals, whatever the winding. The length is kept, so large faces
    // weigh more in the sums.
    auto const getFace = [](StaticArray<Pos, 3> const& corners, Dir const& front) {
      Dir const face = vectorCast<Dir>(cross(corners[1] - corners[0], corners[2] - corners[0]));
      return dot(face, front) < 0 ? -face : face;
    };
    for (Part const& part : mMesh->parts) {
      StaticArray<SurfacePoint, 3> given{};
      StaticArray<Pos, 3> moved{}, even{};  // even: without relief, at the same height
      float height = 0;
      for (int i = 0; i < 3; ++i) {
        given[i] = getSurfacePoint(mMesh->source, part.source, part.place[i]);
        moved[i] = vectorCast<Pos>(mMesh->positions[0][part.vertex[i]]);
        height += dot(vectorCast<Dir>(moved[i] - given[i].position), given[i].normal) / 3;
      }
      // The mean height puts the comparison triangle where the relief is, so that only the tilt of
      // the relief makes a difference, not the growth of a round surface.
      for (int i = 0; i < 3; ++i) even[i] = given[i].position + vectorCast<Pos>(given[i].normal * height);
      Dir const front = given[0].normal + given[1].normal + given[2].normal;
      Dir const face = getFace(moved, front), level = toUnit(getFace(even, front));
      for (int i = 0; i < 3; ++i) {
        Dir& sum = sums[part.vertex[i]];
        // Turns the face as the level one must be turned to match the smooth normal. If all
        // corners rose equally, the face lies along level and the result points along the source
        // normal.
        sum = sum + turn(face, level, given[i].normal);
      }
    }
    // Each normal has the index of its vertex. The sum is zero where no remaining part uses the
    // vertex or its faces cancel out; any unit direction will do there.
    for (Dir const& sum : sums) mMesh->normals.push_back(CompressedNormal(sum == Dir() ? Dir(0, 1, 0) : toUnit(sum)));

    for (Part const& part : mMesh->parts) {
      TriangleObject::Triangle triangle{{part.vertex[0], part.vertex[1], part.vertex[2]}};
      bool isSmooth = mMesh->source.triangles[part.source].normal[0] >= 0;
      if (isSmooth) std::copy(part.vertex, part.vertex + 3, triangle.normal);
      mMesh->triangles.push_back(triangle);
      mMesh->materialIds.push_back(mMesh->source.getMaterialId(part.source));
      mMesh->sourcePrimitives.push_back(part.source);
      mMesh->sourcePlaces.push_back({{part.place[0], part.place[1], part.place[2]}});
    }
    mMesh->parts = {};
  }

  ObjectView makeView() {
    // Starting from a copy keeps the lists that are not replaced, such as mappings and edges;
    // sourcePrimitives leads to their entries.
    ObjectView view = mMesh->source;
    view.positions.clear();
    for (auto const& step : mMesh->positions) view.positions.push_back(step);
    view.normals = {ArrayView<CompressedNormal const>(mMesh->normals)};
    view.triangles = mMesh->triangles;
    view.primitiveCount = int(mMesh->triangles.size());
    view.materialIds = mMesh->materialIds;
    view.sourcePrimitives = mMesh->sourcePrimitives;
    view.sourcePlaces = mMesh->sourcePlaces;
    view.compromises = mMesh->compromises;
    // Components are numbered per triangle, so the source's would not fit the new list.
    view.components = makeSharedPtr<MeshComponents>();
    // The view holds the mesh it points into, and the mesh holds the source. From here on, the
    // mesh's lists must not change.
    view.owner = mMesh;
    return view;
  }

  FrozenScene const& mScene;
  SceneInstance const& mInstance;
  int mInstanceIndex, mObject;
  Scheduler& mScheduler;
  std::atomic<bool> const& mCancelled;
  SharedPtr<DisplacedMesh> mMesh;
};

using Meshes = std::unordered_multimap<GroupStore const*, KeptDisplacements::Mesh>;

template<class Test>
Meshes::iterator findMesh(Meshes& meshes, SharedPtr<GroupGeometry> const& source, SceneInstance const& instance,
                          Test const& test) {
  auto [first, last] = meshes.equal_range(instance.group);
  auto const at = std::find_if(first, last, [&](auto const& entry) {
    return entry.second.source == source && entry.second.materials == instance.materials && test(entry.second);
  });
  return at == last ? meshes.end() : at;
}

SharedPtr<GroupGeometry> displace(FrozenScene const& scene, int instance, Scheduler& scheduler,
                                  std::atomic<bool> const& cancelled) {
  auto group = makeSharedPtr<GroupGeometry>();
  for (int object = 0; object < scene.instances[instance].getObjectCount(); ++object) {
    ObjectView const& view = scene.instances[instance].getObject(object);
    bool const canMove = view.kind == PrimitiveKind::Triangle && !view.positions.empty() && !view.positions[0].empty();
    group->objects.push_back(canMove ? MeshDisplacer(scene, instance, object, scheduler, cancelled).run() : view);
    group->primitiveCount += group->objects.back().primitiveCount;
  }
  return group;
}

}

void KeptDisplacements::forget(std::vector<CompiledMaterial const*> const& materials) {
  // findMesh compares materials by their pointers, so no entry may outlive a material that it
  // names.
  std::erase_if(meshes, [&](auto const& entry) {
    return std::ranges::find_first_of(entry.second.materials, materials) != entry.second.materials.end();
  });
}

void displaceGeometry(FrozenScene& scene, Scheduler& scheduler, std::atomic<bool> const& cancelled) {
  // Edges are split by their size in the picture.
  KeptDisplacements& kept = *scene.displacements;
  if (!(kept.camera == scene.camera && kept.settings == scene.settings)) kept = {scene.camera, scene.settings, {}};

  Meshes used;
  for (int const i : scene.displacedInstances) {
    SceneInstance const& instance = scene.instances[i];
    // An instance from an earlier run may carry its displaced geometry; starting from that would
    // apply the relief twice.
    SharedPtr<GroupGeometry> const source =
        instance.geometry->undisplaced ? instance.geometry->undisplaced : instance.geometry;
    // Within a run, instances with the same group, source and materials share a mesh wherever they
    // stand. One from the run before is taken only if the same instance still stands where it
    // stood, since edge lengths depend on that.
    auto mesh = findMesh(used, source, instance, [](auto const&) { return true; });
    if (mesh == used.end()) {
      auto const last = findMesh(kept.meshes, source, instance, [&](KeptDisplacements::Mesh const& former) {
        return former.instance == i && former.objectToWorld == instance.objectToWorld;
      });
      if (last == kept.meshes.end()) {
        // MeshDisplacer reads the instance's current geometry, so the source has to be in place
        // first.
        scene.setGeometry(i, source);
        SharedPtr<GroupGeometry> const result = displace(scene, i, scheduler, cancelled);
        // The result is dropped, and kept.meshes stays as it was for the next attempt.
        if (cancelled) return;
        result->undisplaced = source;
        result->displacedFor = i;
        mesh = used.insert({instance.group, {source, result, instance.materials, i, instance.objectToWorld}});
      } else
        mesh = used.insert(*last);
    }
    scene.setGeometry(i, mesh->second.result);
  }
  // Meshes that no instance used in this run are dropped here.
  kept.meshes = std::move(used);
}

}
