// Listens to what happens to documents, and to clicks into their views.
#include <malloc.h>

#include "cinema/BaseDocument.h"
#include "cinema/GuiTypes.h"
#include "cinema/NodeTypes.h"
#include "cinema/RenderData.h"
#include "cinema/SceneHookData.h"
#include "dialogs/WxFrameBuffer.h"
#include "kestal/MainThread.h"
#include "kestal/Scheduler.h"
#include "lights/NubrixSkyObject.h"
#include "materials/CopyPasteHandler.h"
#include "plugin/BasePlugin.h"
#include "plugin/PluginIds.h"
#include "plugin/PluginInfo.h"
#include "plugin/PluginInitialization.h"
#include "plugin/PluginRegister.h"
#include "renderer/GlobalRenderInterface.h"
#include "renderer/Hair.h"
#include "renderer/InteractiveViewport.h"
#include "renderer/RenderSession.h"
#include "renderer/newir/InteractiveHandler.h"
#include "utils/Hooks.h"
#include "utils/PictureViewer.h"

namespace Kestal::Nubrix {

namespace {

using Interface = GlobalRenderInterface;

// An interactive render ends when its document is closed, and when another one becomes active.
void endInteractiveRender(DocumentInfoData const& event) {
  using Kind = Interface::RenderingCheckFlag;
  // Other renders keep going when documents are closed or switched.
  if (!Interface::isRunning(Flags(Kind::Interactive) | Kind::InteractiveViewport)) return;
  SharedPtr<RenderSession> const session = Interface::getSession();
  bool const isRendered = session && session->interactiveHandler.isRenderingDocument(event.doc);
  // Both sides equal means cancel: the rendered document closes (true, true), or a different one
  // becomes active (false, false). Closing another document, or activating the rendered one again,
  // gives unequal sides and leaves the render alone.
  if (isRendered == (event.type == DocumentEvent::Closing)) Interface::cancelRendering({});
}

// The interactive render that follows the document; null: none does.
SharedPtr<RenderSession> getSessionOf(BaseDocument const* document) {
  // The shared pointer keeps the session alive while the caller works with it, even if the render
  // ends meanwhile.
  SharedPtr<RenderSession> const session = Interface::getInteractiveSession();
  return session && session->interactiveHandler.isRenderingDocument(document) ? session : SharedPtr<RenderSession>();
}

// The meshes and volumes of a large document leave gigabytes that other programs may want.
void returnMemoryOfDocument() {
  struct Return final : Task {
    SharedPtr<Task> process() override {
      // Freed blocks otherwise stay in the heap of the process; this hands unused pages back to
      // the system.
      malloc_trim(0);
      return {};
    }
  };
  // Two steps: the main thread first has to become idle, because the document still exists while
  // its closing is announced. Only then does a task of low priority trim the heap, so the user
  // interface does not wait for it.
  auto const start = [] {
    Scheduler::defaultInstance()->submit(makeSharedPtr<Return>(), TaskPriority::Low, TaskNesting::Independent);
  };
  executeInMainThread(start, MainThreadFlag::Idle);  // when it has gone
}

// Which version of the plug-in saved the document.
void writeVersion(BaseList2D& hook) {
  // The names are bound by position, so the tuple's second element is called "third" here. The ids
  // 10000 to 10003 therefore take the four elements in the tuple's own order.
  auto const [first, third, second, build] = CinemaPluginVersionInfo{PluginInfo::getPluginVersion()}.getVersionTuple();
  BaseContainer& data = *hook.GetDataInstance();
  data.SetInt32(10000, first);
  data.SetInt32(10001, third);
  data.SetInt32(10002, second);
  data.SetInt32(10003, build);
}

// Every document has one, also copies that other threads evaluate. An interactive render hears of its user's document
// alone.
class DocumentHook final : public NubrixNodePlugin<DocumentHook, SceneHookData, HiddenType::DocumentHook> {
 public:
  Bool Message(GeListNode* node, Int32 type, void* data) override {
    if (type != NodeMessage::DocumentInfo) return SceneHookData::Message(node, type, data);
    if (!data) return false;
    auto& event = *static_cast<DocumentInfoData*>(data);
    // Hears every document event, also those without a case below, and before any of them is acted
    // on.
    CopyPasteHandler::getInstance().documentChanged(event);
    switch (event.type) {
      case DocumentEvent::Activated:
        endInteractiveRender(event);
        break;
      case DocumentEvent::Closing:
        // The render is cancelled first; the memory is only scheduled to be returned and is not
        // touched within this message.
        endInteractiveRender(event);
        returnMemoryOfDocument();
        break;
      case DocumentEvent::BeforeSave:
        writeVersion(static_cast<BaseList2D&>(*node));
        break;
      case DocumentEvent::TagInserted:
        // The event carries any kind of tag. The check for a texture tag also makes the cast to
        // BaseTag valid.
        if (event.node && event.node->IsInstanceOf(NodeType::TextureTag))
          NubrixSkyObject::textureTagInserted(static_cast<BaseTag&>(*event.node));
        break;
      case DocumentEvent::Undone:
      case DocumentEvent::Redone:
        // Without an interactive render of this very document there is nobody to tell, and the
        // event is dropped.
        if (SharedPtr<RenderSession> const session = getSessionOf(event.doc)) session->interactiveHandler.noteUndo();
        break;
      case DocumentEvent::Cloned:
        Interface::notifyDocumentClone(event.doc);
        break;
    }
    return true;
  }

  Bool AddToExecution(BaseList2D* hook, PriorityList* list) override {
    constexpr Int32 AFTER_EXPRESSIONS = 5000;
    // Lower priorities run first, so Execute() sees the document after its expressions have moved
    // things.
    list->Add(hook, AFTER_EXPRESSIONS, {});
    return false;
  }

  EXECUTIONRESULT Execute(BaseList2D*, BaseDocument* document, BaseThread*, Int32, EXECUTIONFLAGS flags) override {
    if (!document) return EXECUTIONRESULT::Ok;
    // Either flag is enough. This catches edits that are still going on; the message hook asks for
    // the check when an edit is over.
    if ((flags & (EXECUTIONFLAGS::Drag | EXECUTIONFLAGS::Move)) != EXECUTIONFLAGS{}) followDrag(*document);

    // The renderer renders the host's hair itself.
    RenderData* const settings = document->GetActiveRenderData();
    // A document may have no active render settings. Those set to another engine are left as they
    // are, so that engine still gets the host's hair.
    if (settings && settings->GetDataInstance()->GetInt32(RDATA_RENDERENGINE) == VideoPostType::Renderer)
      Hair::disableCinemaHair(*settings);
    return EXECUTIONRESULT::Ok;
  }

  Bool Draw(BaseList2D* hook, BaseDocument* document, BaseDraw* view, BaseDrawHelp* help, BaseThread* thread,
            Int32 pass) override {
    // The base class draws in any case, also when there is no view for the interactive picture.
    if (view) InteractiveViewport::draw(*view, pass);
    return SceneHookData::Draw(hook, document, view, help, thread, pass);
  }

  Bool GetCursorInfo(BaseList2D* hook, BaseDocument* document, BaseDraw* view, Float x, Float y,
                     BaseContainer& result) override {
    // The pick cursor appears only while someone waits for a point; at other times the host
    // chooses the cursor.
    if (!PickSessionDataHandler::isPointWanted())
      return SceneHookData::GetCursorInfo(hook, document, view, x, y, result);
    constexpr Int32 SHAPE = 1;
    result.SetInt32(SHAPE, Cursor::Pick);
    return true;
  }

  Bool MouseInput(BaseList2D*, BaseDocument* document, BaseDraw* view, HostWindow*,
                  BaseContainer const& input) override {
    constexpr Int32 DEVICE = FourCC("ipdv"), MOUSE = FourCC("mous"), CHANNEL = FourCC("ipca"), LEFT_BUTTON = 1,
                    IS_DOWN = FourCC("ipva"), X = FourCC("ipvx"), Y = FourCC("ipvy");
    // All three must match, so releasing the button, another button or another device does not
    // answer a pick.
    bool const isClick =
        input.GetInt32(DEVICE) == MOUSE && input.GetInt32(CHANNEL) == LEFT_BUTTON && input.GetInt32(IS_DOWN);
    // The tests come first because answerPoint() takes references. False leaves the click to the
    // host's own tools.
    return isClick && document && view &&
           PickSessionDataHandler::answerPoint(*document, *view, input.GetInt32(X), input.GetInt32(Y));
  }

 private:
  // The check comes after the evaluation, as a task of the main thread.
  static void followDrag(BaseDocument const& document) {
    // Evaluations of documents that no interactive render follows end here, and neither change the
    // status bar nor ask for a check.
    SharedPtr<RenderSession> const session = getSessionOf(&document);
    if (!session) return;
    // The text is held while dragging goes on; the message hook releases it once the host reports
    // the document as evaluated.
    WxFrameBuffer::getInstance()->updateStatus("IR - editing document", WxFrameBuffer::StatusBarUpdateType::Hold);
    session->interactiveHandler.scheduleDocumentChangesCheck(InteractiveHandler::DocumentCheckType::Request);
  }
};

// Documents of the renderer hold it, and nothing else.
class EmptyHook final : public NubrixNodePlugin<EmptyHook, SceneHookData, HiddenType::EmptyHook> {};

}

}

void PluginInitialization::RegisterHooks() {
  using namespace Kestal::Nubrix;
  getPluginRegister().registerNubrixPlugin<DocumentHook>();
  // The class of this hook is local to its own source file, so it is registered through a
  // specialization of registerNode() that is defined there.
  registerNode<HiddenType::MessageHook>();
  getPluginRegister().registerNubrixPlugin<EmptyHook>();
  getPluginRegister().registerNubrixPlugin<PictureViewerUtils>();
}
