#pragma once

#include <unordered_map>

#include "kestal/Locks.h"
#include "renderer/ObjectPool.h"

namespace Kestal::Nubrix {

// Copies of an object share the arrays of its mesh until one of them is edited, and so do equal primitives: then they
// share the core's mesh, too. For one pass over the objects of a frame; builder tasks ask at once.
class MeshCopies : public Noncopyable {
 public:
  explicit MeshCopies(MaterialPool const&);
  // Gives the group the mesh of an object before, and finds the object's own materials. False: it must be built.
  bool reuse(VolumeData&, ManualRayObject const&, IGeometryGroup&, ObjectPool::Assignments&);
  void remember(ManualRayObject const&, IGeometryGroup const&, ObjectPool::Assignments const&);

 private:
  struct Original {
    RayObject const* ray;
    IGeometryGroup const* group;
  };
  bool const mIsAllowed;
  ReaderWriterLock mLock;                                // of the next: every object looks, few are remembered
  std::unordered_map<void const*, Original> mOriginals;  // by the arrays of their points
};

}
