#pragma once

#include <memory>
#include <vector>

#include "cinema/VolumeData.h"

class RenderState;

// The records of one frame, made from an evaluated document. Exists from a sub-frame's open call to its close call and
// owns everything the host allocated for it. Once built it follows no link into the document, which may change
// meanwhile. The order of `objects` is part of the interface: renderers repeat the walk to find objects again.
class RayScene {
 public:
  // null: no document, or out of memory. The state is that of the render the scene is for, when there is one.
  static RayScene* Build(BaseDocument* document, BaseContainer const& settings, Int32 threads,
                         std::shared_ptr<RenderState> state = nullptr);
  ~RayScene();  // frees what the host allocated
  VolumeData* GetVolumeData(Int32 thread);
  std::vector<RayObject*> objects, skies;
  std::vector<RayLight*> lights;
  RayObject *foreground = nullptr, *background = nullptr;

 private:
  struct Books;
  RayScene();
  void PrepareMaterials(BaseDocument* document);
  std::unique_ptr<Books> mBooks;
};
