#pragma once

#include <unordered_set>

#include "foundation/Stack.h"
#include "nubrix/Forward.h"

struct VideoPostStruct;

namespace Kestal::Nubrix {

// The host materials that the host's render view shows in a frame: on its objects, skies and lights. Collected by the
// thread that prepares the frame.
class UsedMaterials {
 public:
  using Assigned = Stack<BaseMaterial*, HybridAllocator<BaseMaterial*, 4>>;

  static Assigned getAssignedMaterials(RayObject const&);  // one for each texture tag, and those of its hair
  void collect(VideoPostStruct const*);
  void clear() { mMaterials.clear(); }
  bool contains(BaseMaterial* material) const { return mMaterials.contains(material); }

 private:
  void add(RayObject const*);

  std::unordered_set<BaseMaterial*> mMaterials;
};

}
