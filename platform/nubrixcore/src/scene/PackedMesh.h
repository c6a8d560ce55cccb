#pragma once

#include "nubrixcore/MeshFile.h"

namespace Kestal::Nubrix {

// One moment of a mesh in lists as the renderer takes them. Copies share the lists.
struct PackedMesh {
  struct Channel {
    ListPropertyValue<CompressedPos> coordinates;
    ListPropertyValue<StaticArray<int, 3>> indices;  // −1: none
  };
  ListPropertyValue<CompressedPos> vertices;
  ListPropertyValue<CompressedNormal> normals;
  ListPropertyValue<TriangleObject::Triangle> triangles;
  ListPropertyValue<TriangleObject::EdgeVisibility> edges;
  ListPropertyValue<int> materialIds;  // 0xFFFF: none
  Stack<Io::Hair> hairs;
  Stack<Channel> channels;

  // All lists, in the order in which files hold them.
  static void visitLists(auto& mesh, auto const& visit) {
    visit(mesh.vertices);
    visit(mesh.normals);
    visit(mesh.triangles);
    visit(mesh.edges);
    visit(mesh.materialIds);
    visit(mesh.hairs);
    for (auto& channel : mesh.channels) {
      visit(channel.coordinates);
      visit(channel.indices);
    }
  }

  bool hasValidIndices() const;  // lists fit each other, and indices lie inside them
  bool hasSameTopology(PackedMesh const&) const;
  void scale(float);
  void unpack(Io::IMeshSnapshot&) const;  // works out the normals that were left out
};

// Random points on the triangles, else on the vertices. They lie at the same places of every moment of a mesh.
Stack<CompressedPos> samplePoints(PackedMesh const&, int count);

// Between two meshes of one topology.
PackedMesh blend(PackedMesh const&, PackedMesh const&, float amount);

// A mesh that has its snapshots packed already.
class IPackedSource {
 public:
  virtual Optional<PackedMesh> readPacked(int index) const = 0;

 protected:
  ~IPackedSource() = default;
};

// What a caller writes into a snapshot, record by record.
class MeshRecords final : public Io::IMeshSnapshot {
 public:
  Io::MeshVariable<CompressedPos> specifyVertices(int count) override { return specify(mVertices, count); }
  Io::MeshVariable<CompressedPos> specifyNormals(int count) override { return specify(mNormals, count); }
  Io::MeshVariable<CompressedPos> specifyUvwCoords(int channel, int count) override;
  Io::MeshVariable<Io::Triangle> specifyTriangles(int count) override { return specify(mTriangles, count); }
  Io::MeshVariable<Io::Hair> specifyHairs(int count) override { return specify(mHairs, count); }
  Io::MeshView<CompressedPos> getVertices() override { return view(mVertices); }
  Io::MeshView<CompressedPos> getNormals() override { return view(mNormals); }
  Io::MeshView<CompressedPos> getUvwCoords(int channel) override;
  int getUvwChannelCount() const override { return mChannels.size(); }
  Io::MeshView<Io::Triangle> getTriangles() override { return view(mTriangles); }
  Io::MeshView<Io::Hair> getHairs() override { return view(mHairs); }

  // Equal normals and equal coordinates at one vertex share an index from now on. Throws when a triangle or hair names
  // a vertex that is not there.
  PackedMesh pack() const;

 private:
  template<class T> static Io::MeshVariable<T> specify(Stack<T>& items, int count) {
    items.clear();
    items.resize(count);
    return {reinterpret_cast<uint8_t*>(items.data()), int(sizeof(T))};
  }
  template<class T> static Io::MeshView<T> view(Stack<T> const& items) {
    return {reinterpret_cast<uint8_t const*>(items.data()), items.size(), int(sizeof(T))};
  }

  Stack<CompressedPos> mVertices, mNormals;
  Stack<Stack<CompressedPos>> mChannels;
  Stack<Io::Triangle> mTriangles;
  Stack<Io::Hair> mHairs;
};

// Nothing when the mesh has no such snapshot or cannot give it; throws what `pack` throws.
Optional<PackedMesh> takeSnapshot(Io::IMesh const&, int index);

}
