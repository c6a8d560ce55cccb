/*
 * Converts meshes between loose records and the packed lists of the renderer, and checks, scales,
 * blends and samples the packed form. takeSnapshot gets a packed mesh either straight from a
 * source that holds one or by letting the mesh write MeshRecords and packing those; unpack goes
 * the other way. An index of −1 for a normal or mapping coordinate means none, and the normal of
 * the face steps in where a direction is needed. blend reads its second mesh by the counts of the
 * first, so hasSameTopology has to hold before it is called.
 */
#include "nubrixcore/src/scene/PackedMesh.h"

#include <vector>

#include "foundation/Random.h"
#include "kestal/Exception.h"

namespace Kestal::Nubrix {

namespace {

using Triangle = TriangleObject::Triangle;
constexpr int NO_MATERIAL = 0xFFFF;

// The cast makes a negative index huge, so that one comparison checks both ends: −1 becomes
// 4294967295.
bool isInside(int index, int64_t count) { return uint64_t(uint32_t(index)) < uint64_t(count); }
bool isInsideOrNone(int index, int64_t count) { return index == -1 || isInside(index, count); }
// The sum is taken in 64 bits, since a large firstVertex plus its count could overflow an int. A
// hair without points passes even when it starts right at the end.
bool isInside(Io::Hair const& hair, int64_t count) {
  return hair.firstVertex >= 0 && hair.vertexCount >= 0 && int64_t(hair.firstVertex) + hair.vertexCount <= count;
}

template<class T> ListPropertyValue<T> toList(ArrayView<T const> items) {
  ListPropertyValue<T> list;
  list.appendItems(items);
  return list;
}

// Gives the corners' values their new indices. One that a vertex has already is not kept twice, nor is one that the
// source itself shared.
template<class T> class CornerMerger {
 public:
  CornerMerger(int vertexCount, int sourceCount) : mFirst(size_t(vertexCount), -1), mTaken(size_t(sourceCount), -1) {}

  // `make` gives the value of the source index.
  int getIndex(int vertex, int source, auto const& make) {
    // A source index out of range becomes −1, "none", and is not an error. This is how corners
    // without a normal or coordinate come through.
    if (!isInside(source, int64_t(mTaken.size()))) return -1;
    // The answer is kept per source index whatever the vertex: if vertices 1 and 2 both use source
    // normal 5, the second gets the index made for the first, without a search of its own chain.
    int& index = mTaken[size_t(source)];
    if (index < 0) index = findOrAdd(vertex, make(source));
    return index;
  }
  ListPropertyValue<T> getValues() const { return toList(ArrayView<T const>(mValues.data(), mValues.size())); }

 private:
  // Where thousands of triangles meet at a pole, looking through all their values would take for ever.
  static constexpr int MOST_STEPS = 64;

  // The values of a vertex form a chain: mFirst names its head, mNext the value after each one,
  // and −1 ends it. When the steps run out the value is added though it may be there already,
  // which costs some memory but leaves the result right.
  int findOrAdd(int vertex, T const& value) {
    int* link = &mFirst[size_t(vertex)];
    for (int step = 0; *link >= 0 && step < MOST_STEPS; ++step) {
      if (mValues[size_t(*link)] == value) return *link;
      link = &mNext[size_t(*link)];
    }
    // The new value goes in where the search stopped, with the rest of the chain behind it. The
    // link has to be read and written before the push_back calls, because it may point into mNext,
    // which can move when it grows.
    int const added = int(mValues.size()), next = *link;
    *link = added;
    mValues.push_back(value);
    mNext.push_back(next);
    return added;
  }

  std::vector<int> mFirst, mTaken;  // per vertex: its first value; per source index: the new one
  std::vector<T> mValues;
  std::vector<int> mNext;  // per value: another one at the same vertex
};

Dir getFaceNormal(PackedMesh const& mesh, Triangle const& triangle) {
  Pos corners[3];
  for (int i = 0; i < 3; ++i) corners[i] = vectorCast<Pos>(mesh.vertices[triangle.vertex[i]]);
  Dir const face = vectorCast<Dir>(cross(corners[1] - corners[0], corners[2] - corners[0]));
  // A triangle without area has no direction to normalize, so it gets +Y.
  return face == Dir() ? Dir(0, 1, 0) : getNormalized(face);
}
bool hasNormals(Triangle const& triangle) {
  return triangle.normal[0] >= 0 && triangle.normal[1] >= 0 && triangle.normal[2] >= 0;
}

float mix(float a, float b, float amount) { return a + (b - a) * amount; }
CompressedPos mix(CompressedPos const& a, CompressedPos const& b, float amount) {
  return {mix(a.x, b.x, amount), mix(a.y, b.y, amount), mix(a.z, b.z, amount)};
}
CompressedNormal mix(CompressedNormal const& a, CompressedNormal const& b, float amount) {
  Dir const sum = a.toDir() * (1 - amount) + b.toDir() * amount;
  // Opposite normals cancel out halfway: +X and −X at 0.5 add up to zero, which cannot be
  // normalized. The first one is kept then.
  return dot(sum, sum) > 1e-12f ? CompressedNormal(getNormalized(sum)) : a;
}
// The length comes from the first list, so the second must be at least as long. The callers see to
// that by comparing sizes or by relying on equal topology.
template<class T> ListPropertyValue<T> mix(ListPropertyValue<T> const& a, ListPropertyValue<T> const& b, float amount) {
  ListPropertyValue<T> mixed;
  mixed.resize(a.size());
  T* const target = mixed.getMutableItems();
  for (int64_t i = 0; i < a.size(); ++i) target[i] = mix(a[i], b[i], amount);
  return mixed;
}

// Meshes that share their normals differently are blended corner by corner.
void blendNormals(PackedMesh& mixed, PackedMesh const& a, PackedMesh const& b, float amount) {
  if (a.normals.size() == b.normals.size() && a.triangles.areValuesEqual(b.triangles)) {
    mixed.normals = mix(a.normals, b.normals, amount);
    return;
  }
  // Each corner counts as a source of its own, numbered t * 3 + i, so corner 1 of triangle 2 is 7.
  // No source comes twice, and corners are merged just by vertex and equal value.
  CornerMerger<CompressedNormal> merger(int(a.vertices.size()), int(a.triangles.size() * 3));
  Triangle* const triangles = mixed.triangles.getMutableItems();
  for (int64_t t = 0; t < a.triangles.size(); ++t) {
    Triangle const &first = a.triangles[t], &second = b.triangles[t];
    if (!hasNormals(first) && !hasNormals(second)) continue;
    for (int i = 0; i < 3; ++i)
      triangles[t].normal[i] = merger.getIndex(first.vertex[i], int(t * 3 + i), [&](int) {
        // A mesh without a normal at this corner lends the normal of its face, so a flat triangle
        // can blend into a smooth one.
        auto get = [i](PackedMesh const& mesh, Triangle const& triangle) {
          return triangle.normal[i] >= 0 ? mesh.normals[triangle.normal[i]]
                                         : CompressedNormal(getFaceNormal(mesh, triangle));
        };
        return mix(get(a, first), get(b, second), amount);
      });
  }
  mixed.normals = merger.getValues();
}

}

bool PackedMesh::hasValidIndices() const {
  int64_t const triangleCount = triangles.size();
  bool isValid = edges.size() == triangleCount && materialIds.size() == triangleCount;
  for (Triangle const& triangle : triangles)
    for (int i = 0; i < 3; ++i)
      isValid &= isInside(triangle.vertex[i], vertices.size()) && isInsideOrNone(triangle.normal[i], normals.size());
  // isInsideOrNone would let −1 pass, but a missing material is written as 0xFFFF here, so
  // negative ids are refused separately.
  for (int const id : materialIds) isValid &= isInsideOrNone(id, NO_MATERIAL + 1) && id >= 0;
  for (Channel const& channel : channels) {
    isValid &= channel.indices.size() == triangleCount;
    for (StaticArray<int, 3> const& corners : channel.indices)
      for (int i = 0; i < 3; ++i) isValid &= isInsideOrNone(corners[i], channel.coordinates.size());
  }
  for (Io::Hair const& hair : hairs) isValid &= isInside(hair, vertices.size());
  return isValid;
}

// Compares vertex indices and hair ranges, but of the channels just their number, and not normals,
// edges or materials. Whoever mixes normals or coordinates must therefore compare their indices as
// well. The std::equal calls get both ends of both lists, so different lengths count as different.
bool PackedMesh::hasSameTopology(PackedMesh const& other) const {
  auto haveSameVertices = [](Triangle const& a, Triangle const& b) {
    return std::equal(a.vertex, a.vertex + 3, b.vertex);
  };
  auto areSameStrands = [](Io::Hair const& a, Io::Hair const& b) {
    return a.firstVertex == b.firstVertex && a.vertexCount == b.vertexCount;
  };
  return vertices.size() == other.vertices.size() && channels.size() == other.channels.size() &&
         std::equal(triangles.begin(), triangles.end(), other.triangles.begin(), other.triangles.end(),
                    haveSameVertices) &&
         std::equal(hairs.begin(), hairs.end(), other.hairs.begin(), other.hairs.end(), areSameStrands);
}

// Hair radii are lengths and grow with the positions. Normals stay, since one positive factor for
// all axes does not turn them.
void PackedMesh::scale(float factor) {
  if (factor == 1) return;
  CompressedPos* const positions = vertices.getMutableItems();
  for (int64_t i = 0; i < vertices.size(); ++i)
    positions[i] = {positions[i].x * factor, positions[i].y * factor, positions[i].z * factor};
  for (Io::Hair& hair : hairs) hair.rootRadius *= factor, hair.tipRadius *= factor;
}

void PackedMesh::unpack(Io::IMeshSnapshot& target) const {
  auto points = target.specifyVertices(int(vertices.size()));
  for (int i = 0; i < int(vertices.size()); ++i) points[i] = vertices[i];

  // The faces' normals follow those of the corners.
  int const cornerNormals = int(normals.size());
  // Each triangle that lacks a normal at some corner gets one extra entry behind the corner
  // normals: with 10 of those, the first such triangle uses 10 and the next 11. The count must use
  // the same test as the loop below, or the list would not fit.
  int64_t const bare = std::count_if(triangles.begin(), triangles.end(), [](auto const& t) { return !hasNormals(t); });
  auto directions = target.specifyNormals(int(cornerNormals + bare));
  for (int i = 0; i < cornerNormals; ++i) directions[i] = vectorCast<CompressedPos>(normals[i].toDir());

  auto records = target.specifyTriangles(int(triangles.size()));
  int nextFace = cornerNormals;
  for (int t = 0; t < int(triangles.size()); ++t) {
    Io::Triangle& record = records[t];
    Triangle const& triangle = triangles[t];
    record.materialId = uint16_t(materialIds[t]);
    std::copy(triangle.vertex, triangle.vertex + 3, record.vertex);
    for (int i = 0; i < 3; ++i) {
      // nextFace moves on only after the three corners are done, so the missing corners of a
      // triangle share one face normal, while a corner that has its own keeps it.
      record.normal[i] = triangle.normal[i] >= 0 ? triangle.normal[i] : nextFace;
      record.edgeVisible[i] = edges[t].bits >> i & 1;
    }
    if (!hasNormals(triangle)) directions[nextFace++] = vectorCast<CompressedPos>(getFaceNormal(*this, triangle));
    for (Channel const& channel : channels) record.uvw.push_back(channel.indices[t]);
  }

  for (int channel = 0; channel < channels.size(); ++channel) {
    auto const& source = channels[channel].coordinates;
    auto coordinates = target.specifyUvwCoords(channel, int(source.size()));
    for (int i = 0; i < int(source.size()); ++i) coordinates[i] = source[i];
  }
  if (hairs.empty()) return;
  auto strands = target.specifyHairs(hairs.size());
  for (int i = 0; i < hairs.size(); ++i) strands[i] = hairs[i];
}

Stack<CompressedPos> samplePoints(PackedMesh const& mesh, int count) {
  Stack<CompressedPos> points;
  if (mesh.vertices.empty()) return points;
  // The fixed seed repeats the same draws on each call, so meshes with equal triangles get points
  // on the same triangles at the same shares.
  Xorshift64StarRng random(0);
  // The upper 24 of 64 bits, divided by 2^24: a share from 0 to just below 1, which a float holds
  // exactly.
  auto getShare = [&] { return float(random.next() >> 40) * 0x1p-24f; };
  for (int i = 0; i < count; ++i) {
    if (mesh.triangles.empty()) {
      points.push_back(mesh.vertices[int64_t(random.next() % uint64_t(mesh.vertices.size()))]);
      continue;
    }
    Triangle const& triangle = mesh.triangles[int64_t(random.next() % uint64_t(mesh.triangles.size()))];
    float u = getShare(), v = getShare();
    // Folds points beyond the diagonal back into the triangle: 0.75 and 0.5 become 0.25 and 0.5,
    // which leaves 0.25 for w. Otherwise w would be negative and the point outside.
    if (u + v > 1) u = 1 - u, v = 1 - v;
    CompressedPos const &a = mesh.vertices[triangle.vertex[0]], &b = mesh.vertices[triangle.vertex[1]],
                        &c = mesh.vertices[triangle.vertex[2]];
    float const w = 1 - u - v;
    points.push_back({w * a.x + u * b.x + v * c.x, w * a.y + u * b.y + v * c.y, w * a.z + u * b.z + v * c.z});
  }
  return points;
}

PackedMesh blend(PackedMesh const& a, PackedMesh const& b, float amount) {
  // Starts as the first mesh, so what is not mixed below, such as edges and materials, stays as it
  // is there.
  PackedMesh mixed = a;
  mixed.vertices = mix(a.vertices, b.vertices, amount);
  blendNormals(mixed, a, b, amount);
  for (int i = 0; i < a.channels.size(); ++i) {
    PackedMesh::Channel const &first = a.channels[i], &second = b.channels[i];
    // With other indices, entry k belongs to different corners in the two meshes, so the channel
    // keeps the coordinates of the first.
    bool const isShared =
        first.coordinates.size() == second.coordinates.size() && first.indices.areValuesEqual(second.indices);
    if (isShared) mixed.channels[i].coordinates = mix(first.coordinates, second.coordinates, amount);
  }
  for (int i = 0; i < a.hairs.size(); ++i) {
    mixed.hairs[i].rootRadius = mix(a.hairs[i].rootRadius, b.hairs[i].rootRadius, amount);
    mixed.hairs[i].tipRadius = mix(a.hairs[i].tipRadius, b.hairs[i].tipRadius, amount);
  }
  return mixed;
}

Io::MeshVariable<CompressedPos> MeshRecords::specifyUvwCoords(int channel, int count) {
  if (channel < 0) KESTAL_STOP();
  // Channels may come in any order: asking for 2 first also makes 0 and 1, empty for now.
  if (channel >= mChannels.size()) mChannels.resize(channel + 1);
  return specify(mChannels[channel], count);
}

Io::MeshView<CompressedPos> MeshRecords::getUvwCoords(int channel) {
  if (unsigned(channel) >= unsigned(mChannels.size())) return {};
  return view(mChannels[channel]);
}

PackedMesh MeshRecords::pack() const {
  PackedMesh mesh;
  int const vertexCount = mVertices.size();
  // Checked before the merging starts, because getIndex uses the vertex number to find a chain
  // without testing it.
  for (Io::Triangle const& record : mTriangles)
    for (int const vertex : record.vertex)
      if (!isInside(vertex, vertexCount)) throw Exception("A triangle of the mesh names a point that is not there");
  for (Io::Hair const& hair : mHairs)
    if (!isInside(hair, vertexCount)) throw Exception("A hair of the mesh names points that are not there");
  mesh.vertices = toList(ArrayView<CompressedPos const>(mVertices));
  mesh.hairs = mHairs;

  mesh.triangles.resize(mTriangles.size());
  mesh.edges.resize(mTriangles.size());
  mesh.materialIds.resize(mTriangles.size());
  Triangle* const triangles = mesh.triangles.getMutableItems();
  TriangleObject::EdgeVisibility* const edges = mesh.edges.getMutableItems();
  int* const ids = mesh.materialIds.getMutableItems();
  CornerMerger<CompressedNormal> normals(vertexCount, mNormals.size());
  // Normals are compared after compression, so two that differ by less than it can hold become
  // one.
  auto compress = [&](int i) { return CompressedNormal(getNormalized(vectorCast<Dir>(mNormals[i]))); };
  for (int t = 0; t < mTriangles.size(); ++t) {
    Io::Triangle const& record = mTriangles[t];
    edges[t].bits = 0;
    for (int i = 0; i < 3; ++i) {
      triangles[t].vertex[i] = record.vertex[i];
      triangles[t].normal[i] = normals.getIndex(record.vertex[i], record.normal[i], compress);
      // Bit i stands for edge i, and any value but zero counts as visible: 1, 0, 1 gives 5. unpack
      // reads the bits back the same way.
      edges[t].bits |= uint8_t((record.edgeVisible[i] != 0) << i);
    }
    ids[t] = record.materialId;
  }
  // Holds just what some corner asked for; normals that no triangle uses are gone.
  mesh.normals = normals.getValues();

  for (int channel = 0; channel < mChannels.size(); ++channel) {
    PackedMesh::Channel& packed = mesh.channels.emplace_back();
    packed.indices.resize(mTriangles.size());
    StaticArray<int, 3>* const indices = packed.indices.getMutableItems();
    Stack<CompressedPos> const& source = mChannels[channel];
    CornerMerger<CompressedPos> coordinates(vertexCount, source.size());
    for (int t = 0; t < mTriangles.size(); ++t)
      for (int i = 0; i < 3; ++i) {
        Io::Triangle const& record = mTriangles[t];
        // A triangle may list fewer channels than the mesh has; its corners get −1 in the others.
        int const index = channel < record.uvw.size() ? record.uvw[channel][i] : -1;
        indices[t][i] = coordinates.getIndex(record.vertex[i], index, [&](int k) { return source[k]; });
      }
    packed.coordinates = coordinates.getValues();
  }
  return mesh;
}

Optional<PackedMesh> takeSnapshot(Io::IMesh const& mesh, int index) {
  // Such a source answers for itself: neither the range check below nor the checks in pack are run
  // on what it returns.
  if (auto const* source = dynamic_cast<IPackedSource const*>(&mesh)) return source->readPacked(index);
  if (index < 0 || index >= mesh.getAnimationSnapshotCount()) return {};
  MeshRecords records;
  if (!mesh.getAnimationSnapshot(index, records)) return {};
  return records.pack();
}

}
