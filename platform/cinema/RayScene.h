#pragma once

#include <vector>

#include "cinema/VolumeData.h"

class RayScene {
 public:
  static RayScene* Build(BaseDocument* document, const BaseContainer& settings, Int32 threads);
  ~RayScene();  // frees what the host allocated
  VolumeData* GetVolumeData(Int32 thread);
  std::vector<RayObject*> objects, skies;
  std::vector<RayLight*> lights;
  RayObject *foreground, *background;
};
