#pragma once

#include "foundation/Function.h"
#include "renderer/RenderFrameData.h"
#include "renderer/utils/RayObjectHelpers.h"

namespace Kestal::Nubrix {

// Gives every ray object a hash that stays the same from frame to frame and in copies of the document, and tells
// objects and lights which instance shows them, by repeating the host's own walk. For one state of a document.
class RayObjectHasher {
 public:
  void assignHashes(RenderFrameData&, BaseDocument&);
  // Every object that a render would show, with the hash of its ray object. That one stands at toWorld * GetMg():
  // instances show objects elsewhere.
  using Visitor = Function<void(Hash, BaseObject&, Matrix const& toWorld)>;
  void forEachObject(BaseDocument&, Visitor const&);
  // whether a stored ray object still stands for an object of the document
  static bool checkConsistency(ManualRayObject const&, BaseObject*, bool isInstance);

 private:
  // On the way into instances: their part of the hashes, and from the linked object's own place to the element.
  struct Step {
    Hash hash = HashBuilder().value;
    Matrix toWorld;
    InstanceChain const* path = nullptr;
    bool hasLightsOnly = false;
  };
  using Found = Function<void(BaseObject&, Step const&)>;  // lights, too
  void walk(BaseDocument&, Found const&);
  void visit(bool instancePass, BaseObject*, int parentMode, Step);
  void followInstances(BaseObject& instanceObject, int mode, Step const&);

  Stack<BaseObject*> mPath;  // objects being visited, against circles of instances
  SiblingPositions mPositions;
  bool mHasInstances = false;
  BaseDocument* mDocument = nullptr;
  Found mFound;
};

}
