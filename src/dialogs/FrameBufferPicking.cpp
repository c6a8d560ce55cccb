/*
 * Turns a click on the rendered picture into a change of the user's document. The picked node is
 * first led back to the object in the document, and the camera of the picture is looked up if the
 * pick has a valid depth. A click with the secondary button asks in a menu what to do; other
 * buttons select the object at once. Selecting leaves the camera alone, while both focus choices
 * change it in one undo group.
 */
#include "dialogs/FrameBufferPicking.h"

#include "app/Plugin.h"
#include "cinema/AttributePanel.h"
#include "cinema/BaseDocument.h"
#include "cinema/HostInfo.h"
#include "cinema/Menus.h"
#include "cinema/NodeTypes.h"
#include "dialogs/WxFrameBuffer.h"
#include "renderer/RenderSession.h"
#include "renderer/utils/CameraHandler.h"
#include "tags/CameraParameters.h"
#include "utils/DocumentUtils.h"

namespace Kestal::Nubrix {

namespace {

constexpr Int32 NEW_SELECTION = 0, OBJECT_MODE = 1;
constexpr Int32 SELECTION_CHANGED = 4, ANIMATED = 16;  // what events tell the host
// Menu entries are numbered from here by adding the choice, and the answer is taken back by
// subtraction: 900002 becomes 2, the focus object.
constexpr Int32 FIRST_ENTRY = 900000;
enum Choice : Int32 { Select = 0, FocusDistance = 1, FocusObject = 2 };

// The camera whose focus the user may set: the one that the picture was taken with.
BaseObject* findCamera(RenderSession& session, BaseDocument const& document) {
  BaseObject* const camera = session.cameraHandler.getPostProcessing().findCamera();
  // Null when the camera belongs to another document than the one in front or is not the host's
  // own camera type, so that foreign nodes are never written to.
  return camera && camera->GetDocument() == &document && camera->IsInstanceOf(Ocamera) ? camera : nullptr;
}

// Either pointer may be null. The first two entries then stay in the menu, but greyed out by the
// "&d&" at their end. The third is added when both exist, so choosing it guarantees an object to
// focus on.
Choice ask(BaseObject const* object, BaseObject const* camera) {
  BaseContainer menu;
  menu.SetString(FIRST_ENTRY + Select, object ? "Select object " + object->GetName() : "(object not found)&d&");
  menu.SetString(FIRST_ENTRY + FocusDistance, camera ? "Select camera focus value" : "(no camera available)&d&");
  if (camera && object) menu.SetString(FIRST_ENTRY + FocusObject, "Select camera focus object");
  constexpr Int32 AT_THE_POINTER = 0x7FFFFFFF;
  Int32 const chosen = ShowPopupMenu(nullptr, AT_THE_POINTER, AT_THE_POINTER, menu);
  return chosen >= FIRST_ENTRY ? Choice(chosen - FIRST_ENTRY) : Select;
}

void select(BaseDocument& document, BaseObject& object) {
  document.SetSelection(&object, NEW_SELECTION);
  ActiveObjectManager_SetObject(OBJECT_MODE, &object, 0, {});
  EventAdd(SELECTION_CHANGED);
}

}

void answerPick(PickObjectResult const& result, MouseButton button) {
  SharedPtr<RenderSession> const session = getNubrixPlugin()->globalSession;
  BaseDocument* const document = WxFrameBuffer::getInstance()->findDocumentInFront();
  if (!session || !document) return;
  // The type is checked before the cast, as the pick may be of something that is no object. The
  // result is null if there is none, and selecting is then skipped.
  BaseObject* const object =
      result.object.isType<BaseObject>()
          ? session->findOriginalObject(*document, static_cast<BaseObject const*>(result.object.pointer))
          : nullptr;
  // Without a valid depth the camera counts as missing, which turns off the focus object as well
  // as the focus distance.
  BaseObject* const camera = result.isDepthValid ? findCamera(*session, *document) : nullptr;

  Choice const choice = button == MouseButton::Secondary ? ask(object, camera) : Select;
  if (choice == Select && object) select(*document, *object);
  if (!camera || (choice != FocusDistance && choice != FocusObject)) return;
  UndoHandle undo(*document, UndoHandle::Mode::OwnGroup);
  // The undo step has to be recorded before the camera is changed, since it keeps the state to go
  // back to.
  undo.addUndo(UNDOTYPE::CHANGE_SMALL, camera);
  // Both choices write the link: one sets the object, the other empties it, so that a distance is
  // never stored beside an old focus object.
  camera->SetParameter(HostCamera::FocusObject, choice == FocusObject ? GeData(object) : GeData());
  if (choice == FocusDistance) camera->SetParameter(HostCamera::FocusDistance, Float(result.depth));
  EventAdd(ANIMATED);
}

}
