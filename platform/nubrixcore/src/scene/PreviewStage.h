#pragma once

#include "nubrixcore/Core.h"
#include "nubrixcore/src/scene/SceneStore.h"

namespace Kestal::Nubrix {

// The stage of a material preview: a key light, a fill light and a grey backdrop in a dim room around an object at the
// origin. It stands in the scene as long as it lives and gives the frozen scene its camera in place of the caller's.
class PreviewStage : public Noncopyable {
 public:
  PreviewStage(SceneStore&, IRenderingCore::MtlSceneConfig const&);
  ~PreviewStage();
  void arrange(FrozenScene&, Pixel imageSize) const;  // also leaves out the scene's own lights

 private:
  void addPlane(Pos const& centre, Dir const& facing, float halfSide, EntityHolder<IMaterialHandle>);
  Dir getDirection(float right, float up, float forward) const;

  SceneStore& mScene;
  IRenderingCore::MtlSceneConfig mConfig;
  float mRadius;
  Stack<IGeometryGroup*> mGroups;
};

}
