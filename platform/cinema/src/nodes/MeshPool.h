#pragma once

#include <deque>
#include <vector>

#include "cinema/PolygonObject.h"

// Meshes that primitives made during one evaluation. Equal ones share their geometry, so a hundred thousand copies of a
// sphere cost one mesh.
class MeshPool {
 public:
  ~MeshPool() {
    for (Entry& entry : mEntries) BaseList2D::Free(entry.mesh);
  }
  BaseObject* Find(Int32 type, std::vector<GeData> const& parameters) const {
    for (Entry const& entry : mEntries)
      if (entry.type == type && entry.parameters == parameters) return entry.mesh->GetClone(COPYFLAGS::None);
    return nullptr;
  }
  void Keep(Int32 type, std::vector<GeData> parameters, BaseObject const& mesh) {
    constexpr std::size_t capacity = 16;
    mEntries.push_front({type, std::move(parameters), mesh.GetClone(COPYFLAGS::None)});
    if (mEntries.size() <= capacity) return;
    BaseList2D::Free(mEntries.back().mesh);
    mEntries.pop_back();
  }

 private:
  struct Entry {
    Int32 type;
    std::vector<GeData> parameters;
    BaseObject* mesh;
  };
  std::deque<Entry> mEntries;  // newest first
};
