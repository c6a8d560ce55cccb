/*
 * Finds the stored triangles that a ray hits. AddTriangle keeps a corner and the two edges from
 * it, and Ray solves for the hit point from these and collects the ids.
 */
#include "cinema/Collider.h"

ColliderCache* ColliderCache::Alloc() { return new ColliderCache; }
void ColliderCache::Free(ColliderCache*& cache) {
  delete cache;
  cache = nullptr;
}
Bool ColliderCache::AddTriangle(Vector const& a, Vector const& b, Vector const& c, Int32 id) {
  mTriangles.push_back({a, b - a, c - a, id});
  return true;
}

ColliderEngine* ColliderEngine::Alloc() { return new ColliderEngine; }
void ColliderEngine::Free(ColliderEngine*& engine) {
  delete engine;
  engine = nullptr;
}

// Every triangle is tried: callers ask for single rays at the mouse, never in a loop.
Bool ColliderEngine::Ray(ColliderCache const& cache, Vector const& origin, Vector const& direction, Float length,
                         std::vector<Int32>& hitIds) {
  // Unit length makes t below a distance that can be compared with length.
  Vector const ray = direction.GetNormalized();
  hitIds.clear();
  for (ColliderCache::Triangle const& triangle : cache.mTriangles) {
    Vector const across = Cross(ray, triangle.ac), toOrigin = origin - triangle.a, along = Cross(toOrigin, triangle.ab);
    Float const determinant = Dot(triangle.ab, across);
    // Zero means a ray parallel to the plane or a triangle without area. Negative values pass, so
    // both sides can be hit.
    if (determinant == 0) continue;
    Float const u = Dot(toOrigin, across) / determinant, v = Dot(ray, along) / determinant;
    Float const t = Dot(triangle.ac, along) / determinant;
    // u and v are shares of the two edges: 0.5 and 0.25 lie inside, 0.75 and 0.5 outside.
    if (u >= 0 && v >= 0 && u + v <= 1 && t >= 0 && t <= length) hitIds.push_back(triangle.id);
  }
  return !hitIds.empty();
}
