#pragma once

#include "foundation/Optional.h"
#include "kestal/NodeHandles.h"
#include "nubrix/Forward.h"

namespace Kestal::Nubrix {

enum class MaterialOverrideFlag : int {
  KeepDisplacement = 2,
  KeepLightMaterials = 4,
  KeepGlassMaterials = 8,
  KeepForeignMaterials = 16
};

// The material that the render settings put in the place of the scene's own, and the one rule for what it replaces. A
// list of objects and materials narrows it down: these keep their own, or, when the list is inclusive, only these lose
// it. The thread that prepares a frame sets it; then any number of threads ask.
class MaterialOverride {
 public:
  // Of one object: all that it shows, or what `replace` says of each of its materials.
  enum class Reach : int { Nothing, ByMaterial, Everything };

  explicit MaterialOverride(MaterialPool const& pool) : mPool(pool) {}
  void set(BaseMaterial*, Flags<MaterialOverrideFlag>, ExcludedNodes const*, bool isInteractive);  // null: off
  void clear();                                                                                    // end of a frame
  // Tells the frame's objects that look different since they were last told. `isEdited`: the override's material is.
  void notifyChanges(RenderFrameData&, bool isEdited);

  BaseMaterial* getMaterial() const { return mState.material; }
  Flags<MaterialOverrideFlag> getKept() const { return mState.kept; }
  Reach getReach(ManualRayObject const& object) const { return mState.getReach(object); }
  Reach getReach(BaseObject const* topObject) const { return mState.getReach(topObject); }
  // What stands in the material's place on an object of that reach, or the material itself. Null: a bare surface.
  BaseMaterial* replace(BaseMaterial* material, Reach reach) const { return mState.replace(material, reach); }
  // Its own kind protects the material, whatever `replace` says: lights, glass, what the renderer cannot translate.
  bool preserveMaterial(BaseMaterial*, bool keepGlass, bool keepForeign) const;

 private:
  struct State {
    BaseMaterial* material = nullptr;
    Flags<MaterialOverrideFlag> kept;
    ExcludedNodes nodes;
    uint64_t nodesHash = 0;  // while interactive

    Reach getReach(ManualRayObject const&) const;
    Reach getReach(BaseObject const* topObject) const;
    BaseMaterial* replace(BaseMaterial*, Reach) const;
  };

  MaterialPool const& mPool;
  State mState;
  Optional<State> mToldState;  // what the objects were last told, when it was something else
};

}
