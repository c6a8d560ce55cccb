#pragma once

#include <unordered_map>
#include <unordered_set>

#include "cinema/BaseMaterial.h"
#include "cinema/BaseShader.h"
#include "foundation/Guarded.h"

namespace Kestal::Nubrix {

// What the materials and shaders of an interactive render show of other nodes of the rendered document: textures, other
// materials, an object that a distance shader measures to. When such a node changes, its users are built anew. Any
// thread records; the render thread asks while nothing is built. All nodes are keys here, since some may be freed.
class MaterialDependencies {
 public:
  struct Users {
    std::unordered_set<BaseMaterial*> materials;
    std::unordered_set<BaseShader*> shaders;
  };

  void recordLinks(BaseMaterial&);
  void recordLinks(BaseShader&);  // also of those inside a shader that the host samples
  void recordUse(BaseList2D const& used, BaseMaterial&);
  void recordUse(BaseList2D const& used, BaseShader&);  // a document: its suns
  Users take(BaseList2D const&);  // with the users of its users; forgets them until they are built again
  void clear();

 private:
  Guarded<std::unordered_map<BaseList2D const*, Users>> mUsers;
};

}
