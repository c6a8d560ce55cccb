// Hears what the host tells everybody on its main thread.
#include "cinema/MessageData.h"
#include "plugin/BasePlugin.h"
#include "plugin/Plugin.h"
#include "plugin/PluginIds.h"
#include "renderer/GlobalRenderInterface.h"
#include "renderer/RenderSession.h"

namespace Kestal::Nubrix {

namespace {

class MessageHook final : public NubrixNodePlugin<MessageHook, MessageData, HiddenType::MessageHook> {
 public:
  Bool CoreMessage(Int32 id, BaseContainer const&) override {
    if (id != FourCC("drcl")) return true;  // an edit is over, and the document evaluated
    if (SharedPtr<RenderSession> const session = GlobalRenderInterface::getInteractiveSession())
      session->interactiveHandler.scheduleDocumentChangesCheck(InteractiveHandler::DocumentCheckType::Immediate);
    return true;
  }
};

}

template<> void registerNode<HiddenType::MessageHook>() { getNubrixPlugin()->registerNubrixPlugin<MessageHook>(); }

}
