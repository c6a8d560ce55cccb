#pragma once

#include <vector>

#include "renderer/ObjectPool.h"

namespace Kestal::Nubrix {

// Copies of an object share the arrays of its mesh until one of them is edited, and so do equal primitives: then they
// share the core's mesh, too. That is the mesh of the first of them, whichever is built first: the points of turned
// objects are rounded otherwise, and a picture has to be the same each time. For one pass over the objects of a frame.
class MeshCopies : public Noncopyable {
 public:
  using Objects = Array<ObjectPool::TemporaryObjectProperties>;
  MeshCopies(MaterialPool const&, Objects&);
  // For every object, by several threads at once; then the next, once.
  void look(int item);
  void findOriginals();
  bool isCopy(int item) const { return mOriginals[size_t(item)] != item; }
  // Gives a copy the mesh of its original, which is built, and finds the object's own materials. False: it must be
  // built itself. By several threads at once.
  bool reuse(VolumeData&, int item) const;

 private:
  Objects& mObjects;
  bool const mIsAllowed;
  std::vector<void const*> mPoints;  // of each object; null: its mesh is its own
  std::vector<int> mOriginals;       // of each object: the first with its points
};

}
