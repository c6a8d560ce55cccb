#pragma once

#include <unordered_map>

#include "cinema/BaseMaterial.h"
#include "cinema/BaseShader.h"
#include "foundation/Guarded.h"
#include "foundation/Stack.h"

namespace Kestal::Nubrix {

// Which materials and shaders of an interactive render were built from which other nodes of the rendered document, such
// as an object that a distance shader measures to: when that node changes, they are built anew. Any thread records;
// the render thread asks while nothing is built.
class MaterialDependencies {
 public:
  struct Dependants {
    Stack<BaseMaterial*> materials;
    Stack<BaseShader*> shaders;
  };

  void record(BaseMaterial&, BaseDocument const&);  // what its parameters link
  void record(BaseShader&, BaseDocument const&);    // also those inside it that have no map of their own
  void forget(BaseList2D const* dependant);         // it is built anew, or gone
  Dependants take(BaseList2D const& node);          // forgets them
  void clear();

 private:
  struct Graph {
    std::unordered_multimap<BaseList2D const*, BaseList2D*> dependants;            // by the node they depend on
    std::unordered_map<BaseList2D const*, Stack<BaseList2D const*>> dependencies;  // the same from the other side
  };
  Guarded<Graph> mGraph;
};

}
