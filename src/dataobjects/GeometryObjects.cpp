/*
 * Appends hair strands to an object that may already have some, and registers the geometry classes
 * when the library is loaded. New strands are first gathered with positions counted from 0, then
 * joined to the existing data and shifted behind it.
 */
#include "dataobjects/GeometryObjects.h"

namespace Kestal {

namespace Nubrix {

String const& IGeometryObject::CLASS_NAME = registerAbstractClass(EntityClassInfo::make<IGeometryObject>());

void HairObject::addPrimitivesFromGuidePoints(Function<void(int guide, Stack<GuidePoint>&)> const& getPoints,
                                              int guideCount) {
  Stack<Strand> strands;
  Stack<PositionAndRadius> vertices;
  Stack<GuidePoint> points;
  for (int guide = 0; guide < guideCount; ++guide) {
    points.clear();
    getPoints(guide, points);
    // A range must be recorded before its points are added. Guides of 3 and 2 points give {0, 3}
    // and {3, 2}; a guide without points still gets a strand, of length 0.
    strands.push_back({vertices.size(), points.size()});
    for (GuidePoint const& point : points)
      vertices.push_back({point.position[0], point.position[1], point.position[2], point.radius});
  }

  // The new ones follow those that are there, in every snapshot.
  Stack<MbSnapshot> snapshots;
  for (MbSnapshot snapshot : data.mbSnapshots.get()) snapshots.push_back(snapshot);
  // Hair without a snapshot gets one, so that the vertices have somewhere to go and snapshots[0]
  // below exists.
  if (snapshots.empty()) snapshots.emplace_back();
  // Read before the loop lengthens the snapshots. One offset serves them all, so they must hold
  // equally many vertices.
  int firstVertex = int(snapshots[0].vertices.get().size());
  for (MbSnapshot& snapshot : snapshots) {
    auto all = snapshot.vertices.get();
    all.appendItems(vertices);
    snapshot.vertices = std::move(all);
  }
  data.mbSnapshots.setItems(snapshots);

  // With 10 vertices already there, {0, 3} and {3, 2} become {10, 3} and {13, 2}.
  for (Strand& strand : strands) strand.firstVertex += firstVertex;
  auto allStrands = data.strands.get();
  allStrands.appendItems(strands);
  data.strands = std::move(allStrands);
}

}

// As a whole, so that every class is registered once the library is loaded.
template class EntityClass<Nubrix::TriangleObject, Nubrix::IGeometryObject>;
template class EntityClass<Nubrix::HairObject, Nubrix::IGeometryObject>;
template class EntityClass<Nubrix::SphereObject, Nubrix::IGeometryObject>;
template class EntityClass<Nubrix::VolumeFractalObject, Nubrix::IGeometryObject>;
template class EntityClass<Nubrix::ParticleObject, Nubrix::IGeometryObject>;

}
