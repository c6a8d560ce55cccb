/*
 * Builds a polygon object from one snapshot of a mesh file and gives it the textures of the proxy
 * that showed it. Both functions must get the same snapshot: polygon t is made from triangle t,
 * and takeTextures relies on this when it selects polygons by triangle index. A conversion that
 * fails halfway returns null, and the NodePtr frees what was built so far.
 */
#include "exchange/proxy/ProxyImporter.h"

#include <map>
#include <vector>

#include "cinema/BaseSelect.h"
#include "cinema/BaseTag.h"
#include "cinema/NodeMessages.h"
#include "cinema/NodeTypes.h"
#include "utils/TextureTagParameters.h"

namespace Kestal::Nubrix::Io {

namespace {

// A triangle has its third corner twice. Indices that lead outside the list give a zero vector.
CornerVectors getCorners(MeshView<CompressedPos> const& list, int const (&indices)[3]) {
  // As unsigned, a negative index becomes a very large one, so a single comparison covers both
  // ends of the list.
  auto get = [&](int i) { return unsigned(i) < unsigned(list.count) ? vectorCast<::Vector>(list[i]) : ::Vector(); };
  ::Vector const last = get(indices[2]);
  return {get(indices[0]), get(indices[1]), last, last};
}

}

NodePtr<PolygonObject> convertMeshToPolygonObject(IMeshSnapshot& snapshot) {
  auto const vertices = snapshot.getVertices(), normals = snapshot.getNormals();
  auto const triangles = snapshot.getTriangles();
  NodePtr<PolygonObject> object(PolygonObject::Alloc(vertices.count, triangles.count));
  if (!object) return nullptr;

  // Points and polygons
  ::Vector* const points = object->EditPoints();
  for (int i = 0; i < vertices.count; ++i) points[i] = vectorCast<::Vector>(vertices[i]);
  PolygonCorners* const polygons = object->EditPolygons();
  for (int t = 0; t < triangles.count; ++t) {
    int const(&corners)[3] = triangles[t].vertex;
    // A wrong vertex index rejects the whole mesh, since the polygon would point outside the
    // object. Wrong normal or UVW indices merely give zero vectors.
    for (int const corner : corners)
      if (unsigned(corner) >= unsigned(vertices.count)) return nullptr;
    polygons[t] = {corners[0], corners[1], corners[2], corners[2]};
  }

  // Normals
  NodePtr<NormalTag> normalTag(NormalTag::Alloc(triangles.count));
  if (!normalTag) return nullptr;
  CornerVectors* const directions = normalTag->EditData();
  for (int t = 0; t < triangles.count; ++t) directions[t] = getCorners(normals, triangles[t].normal);
  // Remembered before release gives up the pointer, so that the UVW tags can line up behind this
  // one.
  BaseTag* last = normalTag.get();
  object->InsertTag(normalTag.release());

  // A tag per channel
  for (int channel = 0; channel < snapshot.getUvwChannelCount(); ++channel) {
    NodePtr<UVWTag> tag(UVWTag::Alloc(triangles.count));
    if (!tag) return nullptr;
    auto const coordinates = snapshot.getUvwCoords(channel);
    CornerVectors* const corners = tag->EditData();
    for (int t = 0; t < triangles.count; ++t) {
      auto const& channels = triangles[t].uvw;
      // Stays at -1 for a triangle that lacks this channel, and getCorners turns that into zero
      // coordinates.
      int indices[3] = {-1, -1, -1};
      if (channel < channels.size()) std::copy_n(&channels[channel][0], 3, indices);
      corners[t] = getCorners(coordinates, indices);
    }
    // Each tag goes behind the former one, which keeps the tags in the order of the channels.
    BaseTag* const former = std::exchange(last, tag.get());
    object->InsertTag(tag.release(), former);
  }

  // Flag i tells of the edge opposite corner i.
  BaseSelect* const hidden = object->GetEdgeH();
  constexpr int EDGES[3] = {1, 2, 0};
  for (int t = 0; t < triangles.count; ++t)
    for (int i : {2, 0, 1})  // ascending
      if (!triangles[t].edgeVisible[i]) hidden->Select(4 * t + EDGES[i]);

  // Sent last, when points, polygons and tags are complete, so that the host works from the final
  // geometry.
  object->Message(NodeMessage::GeometryChanged);
  return object;
}

void takeTextures(PolygonObject& mesh, IMeshSnapshot& snapshot, BaseObject const& proxy, int materialCount) {
  // Slots are the proxy's texture tags, in their order; the last one is for triangles without a material
  std::map<int, std::vector<int>> triangles;
  auto const all = snapshot.getTriangles();
  for (int i = 0; i < all.count; ++i) {
    constexpr uint16_t NONE = 0xFFFF;
    // With two materials, ids 0 and 1 keep their slots and triangles without one go to slot 2. The
    // map holds just the slots in use, in ascending order.
    triangles[all[i].materialId == NONE ? materialCount : all[i].materialId].push_back(i);
  }

  BaseTag* last = mesh.GetFirstTag();
  while (last && last->GetNext()) last = last->GetNext();
  for (auto const& [slot, covered] : triangles) {
    ::String selectionName;
    // A single slot covers the whole mesh and needs no selection.
    if (triangles.size() > 1) {
      // Named as in the proxy's panel, where slot 0 is "Channel 1".
      selectionName = slot == materialCount ? ::String("Default Material") : "Channel " + IntToString(slot + 1);
      auto* const selection = static_cast<SelectionTag*>(mesh.MakeTag(NodeType::SelectionTag, last));
      if (!selection) return;
      selection->SetName(selectionName);
      for (int const triangle : covered) selection->GetBaseSelect()->Select(triangle);
      last = selection;
    }
    auto* const texture = static_cast<TextureTag*>(proxy.GetTag(NodeType::TextureTag, slot));
    // A slot without a material gets no texture tag, but its selection stays.
    if (!texture || !texture->GetMaterial()) continue;
    auto* const copy = static_cast<BaseTag*>(texture->GetClone(COPYFLAGS::None));
    if (!copy) return;
    // Ties the copy to its polygons through the name of the selection made above.
    copy->GetDataInstance()->SetString(TextureParameter::Restriction, selectionName);
    mesh.InsertTag(copy, last);
    last = copy;
  }
}

}
