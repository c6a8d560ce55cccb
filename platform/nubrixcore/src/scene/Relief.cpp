/*
 * Finds how high a material's map wants a displaced surface, and turns what the mesh is too coarse
 * to show of it into a bend of the normal. A place in a triangle is first made a point of the
 * undisplaced mesh, then the map is asked there through a made-up hit seen head-on. For the bend,
 * three such heights close around the real hit form a small triangle, whose normal is compared
 * with the hit's. Heights and points are in object space, widths and triangle sides in world
 * space.
 */
#include "nubrixcore/src/scene/Relief.h"

#include "nubrixcore/src/materials/MaterialCompile.h"
#include "nubrixcore/src/materials/ShadeContext.h"

namespace Kestal::Nubrix {

namespace {

// Of a value that the corners have.
template<class T> T mix(StaticArray<T, 3> const& corners, Vector2 place) {
  // The weights add up to 1 outside the triangle too, where the value goes on linearly. Places
  // around a hit near an edge need that.
  return corners[0] * (1 - place.x - place.y) + corners[1] * place.x + corners[2] * place.y;
}

// The corners carry places in the source triangle, so the result does too: with corner places (0,
// 0), (0.5, 0) and (0, 0.5), the place (0.5, 0.5) becomes (0.25, 0.25).
SurfacePoint getPointBetween(StaticArray<SurfacePoint, 3> const& corners, Vector2 place) {
  auto const& [a, b, c] = corners.items;
  Vector2 const u{b.place.x - a.place.x, b.place.y - a.place.y}, v{c.place.x - a.place.x, c.place.y - a.place.y};
  return {mix<Pos>({{a.position, b.position, c.position}}, place),
          toUnit(mix<Dir>({{a.normal, b.normal, c.normal}}, place)),
          {a.place.x + u.x * place.x + v.x * place.y, a.place.y + u.y * place.x + v.y * place.y}};
}

}

SurfacePoint getSurfacePoint(ObjectView const& source, int triangle, Vector2 place) {
  auto const& [vertices, normals] = source.triangles[triangle];
  StaticArray<Pos, 3> corners{};
  for (int i = 0; i < 3; ++i) corners[i] = vectorCast<Pos>(source.positions[0][vertices[i]]);
  Dir const face = toUnit(vectorCast<Dir>(cross(corners[1] - corners[0], corners[2] - corners[0])));
  StaticArray<Dir, 3> own{};
  for (int i = 0; i < 3; ++i) {
    // A negative index becomes a huge one by the casts and fails the comparison, so such a corner
    // gets the face normal.
    bool const hasOwn = !source.normals.empty() && size_t(uint32_t(normals[i])) < source.normals[0].size();
    own[i] = hasOwn ? source.normals[0][normals[i]].toDir() : face;
  }
  return {mix(corners, place), toUnit(mix(own, place)), place};
}

Optional<float> getLevel(FrozenScene const& scene, CompiledDisplacement const& displacement, Hit hit,
                         SurfacePoint const& point, float width) {
  AffineTm const& objectToWorld = scene.instances[hit.instance].objectToWorld;
  hit.position = objectToWorld.transformPoint(point.position);
  hit.normal = hit.geometryNormal = toUnit(objectToWorld.transformDir(point.normal));
  // Position and time are those of the start of the motion, whatever the hit had, so that a height
  // does not change while the object moves.
  hit.time = 0;
  hit.backside = false;
  CameraSample camera;
  camera.ray = {hit.position, 0, -hit.normal};
  int const source = scene.geometry.getObject(hit).getSourcePrimitive(hit.primitive);
  // Seeded by source triangle and place alone, so the same point gets the same random numbers
  // whichever hit asks.
  Sampler sampler(0, uint32_t(source), {int(point.place.x * 4096), int(point.place.y * 4096)}, 0);
  ShadeContext context(scene, camera, camera.ray, hit, RayType::normal, 0, sampler);
  context.setWidth(width);
  MapCache cache;
  float const value = displacement.map.evalMono(context, &cache);
  if (displacement.waterLevel && value < *displacement.waterLevel) return {};
  // With levels from -1 to 3, a value of 0.5 gives 1. Values outside 0 to 1 are not clamped.
  float const level = displacement.minLevel + value * (displacement.maxLevel - displacement.minLevel);
  return std::isfinite(level) ? level : 0;  // a surface with a broken height stays where it is
}

// The surface that the material wants shows in a triangle around the hit, as small as pictures can show.
Dir getFineRelief(FrozenScene const& scene, CompiledDisplacement const& displacement, Hit const& hit, float width) {
  SceneInstance const& instance = scene.geometry.getInstance(hit);
  ObjectView const& mesh = scene.geometry.getObject(hit);
  if (mesh.sourcePlaces.empty()) return {};
  width = std::max(width, scene.camera.getPixelWidth(hit.position));

  // The part of the given triangle that the hit lies in, and its sides in the world at that moment.
  AffineTm const objectToWorld = instance.getObjectToWorld(hit.time);
  ObjectView const& source = instance.geometry->undisplaced->objects[hit.object];
  StaticArray<SurfacePoint, 3> corners{};
  for (int i = 0; i < 3; ++i)
    corners[i] = getSurfacePoint(source, mesh.sourcePrimitives[hit.primitive], mesh.sourcePlaces[hit.primitive][i]);
  auto const getSide = [&](int corner) {
    return objectToWorld.transformDir(vectorCast<Dir>(corners[corner].position - corners[0].position));
  };
  Dir const side = getSide(1), other = getSide(2);
  float const length = getLength(side);
  // A triangle no longer than the width has nothing finer to add. The test for a zero side also
  // protects the divisions below.
  if (std::max({length, getLength(other), getLength(other - side)}) <= width || length == 0) return {};
  float const slant = dot(other, side) / length, height = getLength(other - side * (slant / length));
  if (height == 0) return {};

  // Copies have the relief of the first one.
  Hit asked = hit;
  asked.instance = instance.geometry->displacedFor;
  auto const getLevelAt = [&](Vector2 place, SurfacePoint const& point, float size) {
    asked.u = place.x;
    asked.v = place.y;
    // A point that is cut away counts as lying at the lowest level.
    return getLevel(scene, displacement, asked, point, size).value_or(displacement.minLevel);
  };
  constexpr float SIZE = 0.9f;  // from the middle to the corners, in widths
  constexpr Vector2 AROUND[] = {{0, SIZE}, {0.866f * SIZE, -0.5f * SIZE}, {-0.866f * SIZE, -0.5f * SIZE}};
  StaticArray<Vector2, 3> places{};
  StaticArray<SurfacePoint, 3> points{};
  StaticArray<float, 3> levels{};
  for (int i = 0; i < 3; ++i) {
    // From world distances to barycentrics. Going up along the second side also shifts by its
    // slant, which is taken off again: with length 2, height 1, slant 1 and width 0.1, the first
    // place is 0.045 lower in u and 0.09 higher in v.
    float const up = AROUND[i].y * width / height;
    places[i] = {hit.u + (AROUND[i].x * width - up * slant) / length, hit.v + up};
    points[i] = getPointBetween(corners, places[i]);
    levels[i] = getLevelAt(places[i], points[i], width);
  }

  // The normal of a triangle with such heights. Polygons count as round as their normals mean: without relief it is
  // level.
  SurfacePoint const middle = getPointBetween(corners, {hit.u, hit.v});
  AffineTm const worldToObject = instance.getWorldToObject(hit.time);
  auto const getNormal = [&](StaticArray<float, 3> const& heights) {
    float const mean = (heights[0] + heights[1] + heights[2]) / 3;
    StaticArray<Dir, 3> raised{};
    for (int i = 0; i < 3; ++i) {
      Dir const flat =
          vectorCast<Dir>(points[i].position - middle.position) + (points[i].normal - middle.normal) * mean;
      // The height replaces whatever the point had along the middle normal, so three equal heights
      // give exactly that normal, however curved the polygon is meant to be.
      raised[i] = flat + middle.normal * (heights[i] - dot(flat, middle.normal));
    }
    Dir const normal = cross(raised[1] - raised[0], raised[2] - raised[0]);
    return toUnit(transformNormal(worldToObject, dot(normal, middle.normal) < 0 ? -normal : normal));
  };
  Dir const normal = getNormal(levels);
  if (normal == Dir()) return {};

  // Towards vertices that neighbours wanted elsewhere, the mesh has slopes that no map knows of: they stay.
  float stays = 0;
  // Barycentric weights of the hit: at u = 0.2 and v = 0.3 with only vertex 0 marked, half of the
  // slope stays.
  float const shares[] = {1 - hit.u - hit.v, hit.u, hit.v};
  for (int i = 0; i < 3; ++i)
    if (mesh.compromises[mesh.triangles[hit.primitive].vertex[i]]) stays += shares[i];
  if (stays == 0) return normal - hit.normal;
  StaticArray<float, 3> known{}, even{};
  // The heights that the map itself gives at the three corners, spread evenly below: the slope the
  // mesh would have without compromises.
  for (int i = 0; i < 3; ++i) known[i] = getLevelAt({float(i == 1), float(i == 2)}, corners[i], 0);
  for (int i = 0; i < 3; ++i) even[i] = mix(known, places[i]);
  // If all of it stays, only the difference between fine and even relief is added to the hit's
  // normal.
  return normal - hit.normal * (1 - stays) - getNormal(even) * stays;
}

}
