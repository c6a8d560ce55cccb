#pragma once

#include "foundation/Guarded.h"
#include "nubrix/Forward.h"
#include "nubrixcore/Scene.h"
#include "renderer/utils/CameraPostProcessing.h"
#include "renderer/utils/CameraProperties.h"

namespace Kestal::Nubrix {

// Writes the frame's camera into the core scene, and its post-processing into the settings.
class CameraHandler : public Noncopyable {
 public:
  CameraHandler() = default;
  CameraHandler(BaseList2D const* node, IScene&, C4DNodeUuid const& cameraId);
  CameraHandler& operator=(CameraHandler&&);
  void reset(IScene&);
  bool updateCamera(VideoPostStruct const&, ISettings&);
  void updateCameraForTr(BaseDocument&, ISettings&);
  bool updatePostProcessing(BaseDocument&, ISettings&);
  void setSnapshotCount(int count);
  void setSnapshot(Matrix const&, int index);
  static Pos getSafeCameraTarget(Matrix const&, Pos const& position);
  bool isDirty(CameraObject&) const;
  void overrideCamera(CameraObject&);  // of the user's document; an interactive render follows it
  bool overriddenCameraDiffers(VideoPostStruct const&, IrLinkTranslator const&) const;  // from the one rendered
  void useOverriddenCamera(VideoPostStruct const&, IrLinkTranslator const&) const;

  RenderRegionDescription const& getRegion() const { return mRegion; }
  MotionBlurProperties const& getMotionBlur() const { return mMotionBlur; }
  static MotionBlurProperties findMotionBlur(BaseDocument&);  // in a render of the document as it is
  C4DNodeUuid getCameraId() const {  // any thread
    auto const id = mCameraId.access();
    return *id;
  }
  CameraPostProcessingProperties& getPostProcessing() { return mPostProcessing; }

 private:
  ConstContainerWrapper getRenderSettings() const;
  BaseObject* findRenderedCamera(IrLinkTranslator const&) const;  // the override camera's copy

  IScene* mScene = nullptr;
  BaseList2D const* mNode = nullptr;  // the renderer's
  std::atomic<int> mCameraDirty{-1}, mOverrideDirty{-1};
  MotionBlurProperties mMotionBlur;
  CameraPostProcessingProperties mPostProcessing;
  mutable Guarded<C4DNodeUuid> mCameraId;
  std::atomic<CameraObject*> mOverrideCamera{nullptr};
  RenderRegionDescription mRegion;
};

}
