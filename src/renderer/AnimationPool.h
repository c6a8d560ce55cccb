#pragma once

#include <optional>
#include <unordered_map>

#include "cinema/BaseDocument.h"
#include "kestal/Locks.h"
#include "nubrixcore/Scene.h"
#include "renderer/RenderFrameData.h"
#include "renderer/newir/IrLinkTranslator.h"
#include "renderer/utils/CameraProperties.h"

namespace Kestal::Nubrix {

// Motion blur and the render pass Velocity: tells the core where the frame's objects and its camera are at several
// instants of the shutter. It evaluates a copy of the rendered document at each of them, and finds the objects again by
// their hashes. Lights rest.
class AnimationPool : public Noncopyable {
 public:
  ~AnimationPool() { releaseMemory(); }

  // On the thread of the render: at its start, before a frame's objects are built, after that, and at its end.
  void initializeAnimation(BaseDocument*, bool interactive);
  void initializeFrame(RenderFrameData&, MotionBlurProperties const&, bool interactive);
  // After that: whether objects that stand where they stood may move otherwise than in the last picture.
  bool hasOtherMotion() const { return mHasOtherMotion; }
  int fillAnimationData(RenderFrameData&, CameraHandler&);  // 0, or 6 on a break
  void releaseMemory();

  // While the objects are built, on any thread.
  void registerObjectInstance(ManualRayObject const&, IInstance&);

  // The copy, and its nodes' counterparts, when edits of the rendered document should reach it.
  struct UpdatedDocument {
    BaseDocument& document;
    IrLinkTranslator& links;
  };
  std::optional<UpdatedDocument> getDocumentToUpdate();

 private:
  struct MovingObject {
    IInstance* instance = nullptr;    // null: several objects have this hash
    std::optional<Matrix> onSurface;  // of hairs: their place on the object that they grow on and go with
    Array<AffineTm> samples;
    int lastSample = -1;
  };

  void cloneDocument(BaseDocument&, bool followsEdits);
  bool evaluate(BaseTime const& target, BaseThread*);  // false: the thread was asked to stop
  bool followsObjects() const { return mSettings.geometryBlur || mShowsVelocity; }
  void recordObjects(int sample);
  struct CameraMotion {
    Matrix toView[2];  // at both ends of the shutter: from the world to where the camera of the picture must see it
  };
  void storeMotion(CameraMotion const&);
  BaseObject* findCamera(BaseDocument& rendered) const;  // in the copy

  MotionBlurProperties mSettings;  // of what is blurred; with samples also when only that render pass needs them
  bool mIsInteractive = false;
  bool mShowsVelocity = false;
  BaseTime mStart, mDuration;  // of the shutter
  bool mHasOtherMotion = false;
  BUILDFLAGS mBuildFlags{};
  BaseDocument* mDocument = nullptr;       // the copy
  std::optional<IrLinkTranslator> mLinks;  // of a copy that follows edits
  SpinLock mObjectsLock;
  std::unordered_map<Hash, MovingObject> mObjects;
};

}
