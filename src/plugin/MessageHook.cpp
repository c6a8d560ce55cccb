// Hears what the host tells everybody on its main thread.
#include "cinema/BaseDraw.h"
#include "cinema/MessageData.h"
#include "cinema/RenderData.h"
#include "cinema/NodeTypes.h"
#include "dialogs/WxFrameBuffer.h"
#include "materials/nodesystem/PreviewCache.h"
#include "nubrixcore/SettingIds.h"
#include "plugin/BasePlugin.h"
#include "plugin/Plugin.h"
#include "plugin/PluginIds.h"
#include "renderer/GlobalRenderInterface.h"
#include "renderer/RenderSession.h"
#include "renderer/RenderVP.h"
#include "renderer/newir/InteractiveHandler.h"
#include "renderer/utils/CameraHandler.h"
#include "renderer/utils/SynchronizedSettings.h"

namespace Kestal::Nubrix {

namespace {

// Routes two kinds of news: a finished material preview goes to the preview cache, and document
// changes go to the render sessions. The camera seen last is the only state kept between messages,
// so a switch to another camera is noticed even when both have the same white balance.
class MessageHook final : public NubrixNodePlugin<MessageHook, MessageData, HiddenType::MessageHook> {
 public:
  Bool CoreMessage(Int32 id, BaseContainer const& message) override {
    constexpr Int32 EVALUATED = FourCC("drcl"), CHANGED = 604;  // an edit is over, and the document evaluated
    constexpr Int32 PREVIEW_READY = -1008, MATERIAL = FourCC("Mci1");
    if (id == PREVIEW_READY)
      if (BaseList2D* const material = message.GetLink(MATERIAL, nullptr, NodeType::Material))
        NodeSystem::PreviewCache::materialPreviewFinished(static_cast<BaseMaterial&>(*material));
    if (id != EVALUATED && id != CHANGED) return true;
    if (SharedPtr<RenderSession> const session = GlobalRenderInterface::getInteractiveSession()) {
      if (id == CHANGED) {
        session->interactiveHandler.checkContainerChanges();
      } else {
        session->interactiveHandler.scheduleDocumentChangesCheck(InteractiveHandler::DocumentCheckType::Immediate);
        WxFrameBuffer::getInstance()->updateStatus("", WxFrameBuffer::StatusBarUpdateType::Release);
      }
    }
    if (id == CHANGED) followWhiteBalance();
    return true;
  }

 private:
  // The picture that is shown has the camera's white balance, also after its render. Edits of the renderer's own nodes
  // arrive there by themselves.
  void followWhiteBalance() {
    SharedPtr<RenderSession> const session = GlobalRenderInterface::getSession();
    if (!session) return;
    CameraPostProcessingProperties& shown = session->cameraHandler.getPostProcessing();
    if (!shown.loaded) return;
    if (!shown.findDocument()) shown.attachLinks(session->getDocumentMarker(), session->cameraHandler.getCameraId());
    BaseDocument* const document = shown.findDocument();
    BaseVideoPost* const renderer = RenderVP::find(document);
    // Without a renderer node the camera counts as missing too. That lets the lambda below use the
    // renderer unchecked, as it runs only when there is a camera.
    BaseObject* const camera = renderer ? shown.findCamera() : nullptr;
    // Exchanged before the returns below, so each look that gets this far is remembered. A camera
    // that vanishes passes once with a former one and is broadcast; at the next look both are null
    // and nothing happens.
    BaseObject const* const former = std::exchange(mCamera, camera);
    if (camera) {
      auto const read = [&](CameraPostProcessingProperties& properties) {
        properties.update(renderer->GetDataInstance(), camera, isEditorCamera(*document, *camera), {});
      };
      // The current values go into a separate object first, so that shown keeps the old white
      // balance for the comparison. At the first look former is null, and only a different white
      // balance counts.
      CameraPostProcessingProperties now;
      read(now);
      bool const isOther = former && former != camera;
      if (!isOther && now.getActiveProperty(Setting::WhiteBalance) == shown.getActiveProperty(Setting::WhiteBalance))
        return;
      read(shown);
    } else if (!former) {
      return;
    }

    CameraPostProcessingProperties::broadcastChanges();
    // A session that is no interactive viewport gets the broadcast only; for the others the values
    // go into the session's settings before the post-processing is updated.
    if (!session->isInteractiveViewport()) return;
    shown.store(*session->settings);
    session->updatePostProcessing();
  }

  static bool isEditorCamera(BaseDocument const& document, BaseObject const& camera) {
    for (Int32 i = 0; i < document.GetViewCount(); ++i)
      if (BaseDraw const* const view = document.GetView(i); view && view->GetEditorCamera() == &camera) return true;
    return false;
  }

  // Compared by address only and never dereferenced, as the object may be gone by the next
  // message.
  BaseObject const* mCamera = nullptr;  // at the last look; a key
};

}

template<> void registerNode<HiddenType::MessageHook>() { getNubrixPlugin()->registerNubrixPlugin<MessageHook>(); }

}
