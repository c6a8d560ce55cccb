/*
 * Gathers the moments of a moving mesh in numbered slots and turns them into one geometry object.
 * Each load packs a snapshot, or a blend of two, scales it and puts it into its slot. The output
 * step then makes hair or triangles, with slot 0 as the pattern: indices, strands, materials and
 * mapping come from it, while later slots add just positions, normals or radii.
 */
#include "nubrixcore/src/scene/PackedMesh.h"

namespace Kestal::Nubrix {

namespace {

EntityHolder<IGeometryObject> makeTriangles(Stack<PackedMesh> const& slots) {
  auto object = makeEntity<TriangleObject>();
  TriangleObject::Data& data = object->data;
  for (PackedMesh const& mesh : slots) {
    // The first slot of another topology ends the motion, and later ones are dropped even if they
    // would fit again: slots A, A, B, A give two snapshots. A slot that was skipped or failed to
    // load is empty and so ends it too.
    if (!mesh.hasSameTopology(slots[0])) break;
    TriangleObject::MbSnapshot snapshot;
    snapshot.vertices = mesh.vertices;
    // Motion samples have one list of indices: those that share their normals differently go without.
    if (mesh.triangles.areValuesEqual(slots[0].triangles)) snapshot.normals = mesh.normals;
    data.mbSnapshots.appendItem(snapshot);
  }
  PackedMesh const& mesh = slots[0];
  for (PackedMesh::Channel const& channel : mesh.channels) {
    TriangleObject::MappingChannel mapping;
    mapping.vertices = channel.coordinates;
    mapping.indices = channel.indices;
    data.mappingChannels.appendItem(mapping);
  }
  data.triangles = mesh.triangles;
  data.edgeVisibility = mesh.edges;
  MaterialIds ids;
  ids.perPrimitive = mesh.materialIds;
  data.materialIds = ids;
  return object;
}

EntityHolder<IGeometryObject> makeHair(Stack<PackedMesh> const& slots) {
  auto object = makeEntity<HairObject>();
  for (PackedMesh const& mesh : slots) {
    if (!mesh.hasSameTopology(slots[0])) break;
    Stack<HairObject::PositionAndRadius> points;
    for (Io::Hair const& hair : mesh.hairs)
      for (int i = 0; i < hair.vertexCount; ++i) {
        CompressedPos const& place = mesh.vertices[hair.firstVertex + i];
        // Runs from 0 at the root to 1 at the tip: three points get 0, 0.5 and 1. The max keeps a
        // hair of one point from dividing by zero.
        float const share = float(i) / float(std::max(hair.vertexCount - 1, 1));
        points.push_back({place.x, place.y, place.z, hair.rootRadius + (hair.tipRadius - hair.rootRadius) * share});
      }
    HairObject::MbSnapshot snapshot;
    snapshot.vertices.setItems(points);
    object->data.mbSnapshots.appendItem(snapshot);
  }
  Stack<HairObject::Strand> strands;
  // The points were written hair after hair, so a strand starts at the running sum and not at
  // firstVertex: counts 3 and 4 give {0, 3} and {3, 4}.
  int first = 0;
  for (Io::Hair const& hair : slots[0].hairs) {
    strands.push_back({first, hair.vertexCount});
    first += hair.vertexCount;
  }
  object->data.strands.setItems(strands);
  return object;
}

}

IMeshToIGeometryGroupLoader::IMeshToIGeometryGroupLoader(int) {}
IMeshToIGeometryGroupLoader::~IMeshToIGeometryGroupLoader() = default;

bool IMeshToIGeometryGroupLoader::loadTimeStep(Io::IMesh const& mesh, int sample, int slot, float scale) {
  return loadTimeStepWithBlending(mesh, sample, sample, slot, 0, scale);
}

bool IMeshToIGeometryGroupLoader::loadTimeStepWithBlending(Io::IMesh const& mesh, int first, int second, int slot,
                                                           float amount, float scale) {
  if (slot < 0) return false;
  if (slot >= mSlots.size()) mSlots.resize(slot + 1);
  // Emptied first, so that a load that fails does not leave the moment of an earlier call behind.
  mSlots[slot] = PackedMesh();
  try {
    Optional<PackedMesh> loaded = takeSnapshot(mesh, amount < 1 ? first : second);
    if (!loaded) return false;
    if (first != second && amount > 0 && amount < 1) {
      Optional<PackedMesh> next = takeSnapshot(mesh, second);
      if (!next) return false;
      // Without a common topology nothing can be mixed, so the nearer moment is taken whole; at
      // exactly 0.5 the first one stays.
      if (loaded->hasSameTopology(*next))
        loaded = blend(*loaded, *next, amount);
      else if (amount > 0.5f)
        loaded = std::move(next);
    }
    loaded->scale(scale);
    mSlots[slot] = std::move(*loaded);
    return true;
  } catch (Exception const&) { return false; }
}

Io::IMeshSnapshot& IMeshToIGeometryGroupLoader::asSnapshot(int slot) {
  mRecords = makeAutoPtr<MeshRecords>();
  if (unsigned(slot) < unsigned(mSlots.size())) mSlots[slot].unpack(*mRecords);
  return *mRecords;
}

EntityHolder<IGeometryObject> IMeshToIGeometryGroupLoader::outputIntoObject() {
  if (mSlots.empty()) return makeEntity<TriangleObject>();
  bool const hasHairsOnly = mSlots[0].triangles.empty() && !mSlots[0].hairs.empty();
  return hasHairsOnly ? makeHair(mSlots) : makeTriangles(mSlots);
}

}
