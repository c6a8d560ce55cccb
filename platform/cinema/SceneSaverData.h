#pragma once

#include "cinema/HyperFile.h"
#include "cinema/NodeData.h"

enum class SCENEFILTER : Int32 { Objects = 1, Materials = 2, DialogsAllowed = 8, ProgressAllowed = 16 };
CINEMA_FLAGS(SCENEFILTER)
// settings: the plug-in's own node, filled before the call
class SceneSaverData : public NodeData {
 public:
  // 0, -1 open, -7 other failures, -8 break
  virtual FILEERROR Save(BaseList2D* settings, Filename const&, BaseDocument*, SCENEFILTER);
};
class SceneLoaderData : public NodeData {
 public:
  virtual FILEERROR Load(BaseList2D* settings, Filename const&, BaseDocument*, SCENEFILTER);
};
