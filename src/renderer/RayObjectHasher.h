#pragma once

#include "renderer/RenderFrameData.h"

namespace Kestal::Nubrix {

// Gives every stored ray object a hash that stays the same from frame to frame, by repeating the host's own walk.
class RayObjectHasher {
 public:
  void assignHashes(RenderFrameData&, BaseDocument&);
  // whether a stored ray object still stands for an object of the document
  static bool checkConsistency(ManualRayObject const&, BaseObject*, bool isInstance);

 private:
  void assignHashesRecursively(bool instancePass, bool insideInstance, BaseObject*, int parentMode, Hash);
  void followInstances(BaseObject& instanceObject, int mode, Hash);

  Stack<BaseObject*> mPath;  // objects being visited, against circles of instances
  SiblingPositions mPositions;
  int mCounter = 0;
  bool mHasInstances = false;
  RenderFrameData* mFrameData = nullptr;
  BaseDocument* mDocument = nullptr;
};

}
