// Hears what the host tells everybody on its main thread.
#include "app/Plugin.h"
#include "cinema/MessageData.h"
#include "cinema/NodeTypes.h"
#include "dialogs/WxFrameBuffer.h"
#include "materials/nodesystem/PreviewCache.h"
#include "plugin/BasePlugin.h"
#include "plugin/PluginIds.h"
#include "renderer/GlobalRenderInterface.h"
#include "renderer/RenderSession.h"
#include "renderer/newir/InteractiveHandler.h"
#include "renderer/utils/CameraHandler.h"

namespace Kestal::Nubrix {

namespace {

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
    if (id == CHANGED) followDocument();
    return true;
  }

 private:
  // The pictures that are shown have the post-processing of their document, also after their render.
  void followDocument() {
    SharedPtr<RenderSession> const inWindow = getNubrixPlugin()->globalSession,
                                   session = GlobalRenderInterface::getSession();
    if (session && session != inWindow) session->followDocument();
    if (!inWindow) return;
    bool const isEdited = inWindow->followDocument();
    bool const isOther = inWindow->noticeSource();  // the windows tell when it is gone
    CameraPostProcessingProperties const& shown = inWindow->cameraHandler.getPostProcessing();
    if (!shown.loaded || shown.isDisabled()) return;
    if (isEdited)
      CameraPostProcessingProperties::reloadWindows();
    else if (isOther)
      WxFrameBuffer::getInstance()->reloadPostProcessingData();  // the picture stays, and with it that it was saved
  }
};

}

template<> void registerNode<HiddenType::MessageHook>() { getNubrixPlugin()->registerNubrixPlugin<MessageHook>(); }

}
