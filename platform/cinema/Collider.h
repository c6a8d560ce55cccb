/*
 * Declares a store of triangles and the engine that tests rays against it; fill the cache before
 * calling Ray.
 */
#pragma once

#include <vector>

#include "cinema/Vector.h"

class ColliderCache {
 public:
  static ColliderCache* Alloc();
  static void Free(ColliderCache*&);
  Bool AddTriangle(Vector const& a, Vector const& b, Vector const& c, Int32 id);

 private:
  friend class ColliderEngine;
  struct Triangle {
    Vector a, ab, ac;
    // Handed back for a hit; triangles sharing an id report it once each.
    Int32 id;
  };
  std::vector<Triangle> mTriangles;
};
class ColliderEngine {
 public:
  static ColliderEngine* Alloc();
  static void Free(ColliderEngine*&);
  // all hits, unordered
  Bool Ray(ColliderCache const&, Vector const& origin, Vector const& direction, Float length,
           std::vector<Int32>& hitIds);
};
