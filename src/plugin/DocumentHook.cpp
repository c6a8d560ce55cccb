// Listens to what happens to documents.
#include "cinema/BaseDocument.h"
#include "cinema/NodeTypes.h"
#include "cinema/RenderData.h"
#include "cinema/SceneHookData.h"
#include "lights/NubrixSkyObject.h"
#include "materials/CopyPasteHandler.h"
#include "plugin/BasePlugin.h"
#include "plugin/Plugin.h"
#include "plugin/PluginIds.h"
#include "plugin/PluginInitialization.h"
#include "renderer/Hair.h"

namespace Kestal::Nubrix {

namespace {

class DocumentHook final : public NubrixNodePlugin<DocumentHook, SceneHookData, HiddenType::DocumentHook> {
 public:
  // Hides the inherited function with one that takes no arguments; the qualified name is needed to
  // reach the base's version.
  static Bool registerPlugin() { return NubrixNodePlugin::registerPlugin(nullptr, 0); }

  Bool Message(GeListNode* node, Int32 type, void* data) override {
    if (type != NodeMessage::DocumentInfo) return SceneHookData::Message(node, type, data);
    if (!data) return false;
    auto& event = *static_cast<DocumentInfoData*>(data);
    // The handler is told of every document event that carries data, before the sky looks at
    // inserted tags.
    CopyPasteHandler::getInstance().documentChanged(event);
    // Not every event need have a node, so that is tested first; the type test then justifies the
    // cast to BaseTag.
    if (event.type == DocumentEvent::TagInserted && event.node && event.node->IsInstanceOf(NodeType::TextureTag))
      NubrixSkyObject::textureTagInserted(static_cast<BaseTag&>(*event.node));
    return true;
  }

  // The renderer renders the host's hair itself.
  EXECUTIONRESULT Execute(BaseList2D*, BaseDocument* document, BaseThread*, Int32, EXECUTIONFLAGS) override {
    RenderData* const settings = document ? document->GetActiveRenderData() : nullptr;
    // Settings that name another render engine keep their hair untouched. Without a document or
    // active settings there is nothing to change, and the hook still reports success.
    if (settings && settings->GetDataInstance()->GetInt32(RDATA_RENDERENGINE) == VideoPostType::Renderer)
      Hair::disableCinemaHair(*settings);
    return EXECUTIONRESULT::Ok;
  }
};

}

}

void PluginInitialization::RegisterHooks() {
  using namespace Kestal::Nubrix;
  getNubrixPlugin()->registerNubrixPlugin<DocumentHook>();
  registerNode<HiddenType::MessageHook>();
}
