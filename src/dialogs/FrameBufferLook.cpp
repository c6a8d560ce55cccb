/*
 * Applies the colours and the light mix of a saved picture, either to the session alone or to the
 * user's document as well. The entry point finds the session and the document, links the shown
 * camera properties to a document if they have none, and then takes one of two ways. One way
 * writes the look into the session's settings and leaves the document alone; the other saves it
 * into the document under one undo group and then brings the session in line. Only after that is
 * the screen compared with the document, which decides whether the picture counts as having a look
 * of its own.
 */
#include "dialogs/FrameBufferLook.h"

#include "app/Plugin.h"
#include "cinema/BaseDocument.h"
#include "dialogs/WxFrameBuffer.h"
#include "renderer/GlobalRenderInterface.h"
#include "renderer/RenderSession.h"
#include "renderer/utils/CameraHandler.h"
#include "renderer/utils/LightMixProperties.h"
#include "renderer/utils/SynchronizedSettings.h"
#include "utils/Logging.h"

namespace Kestal::Nubrix {

namespace {

void show(RenderSession& session, BaseDocument const& document, PictureLook const& look) {
  SynchronizedSettings& settings = *session.settings;
  settings.takeEdits();
  {
    // Both guards live in this inner block, so they have ended before the values are read back
    // from the settings below.
    SynchronizedSettings::Reading const reading;
    SynchronizedSettings::Batch const batch(settings);
    for (auto const& [id, value] : look.settings) settings.set(id, value);
  }
  // The shown properties are filled from the settings after the look was written there, so the
  // order of these steps matters.
  CameraPostProcessingProperties& shown = session.cameraHandler.getPostProcessing();
  shown.loaded = true;
  shown.updateAllFromSettings(settings);
  session.lightMix.attach(document, look);
}

void give(RenderSession& session, BaseDocument& document, PictureLook const& look) {
  CameraPostProcessingProperties& shown = session.cameraHandler.getPostProcessing();
  Stack<SynchronizedSettings::Edit> edits;
  // The camera's settings expose the picture only when it asks for them; otherwise they are none of its colours.
  bool const isOfCamera = look.find(Setting::PhotographicExposure) == Property(true);
  // A look without photographic exposure loses three entries here: of Iso, Shutter and a
  // saturation, say, the saturation alone goes into the document.
  for (auto const& [id, value] : look.settings)
    if (isOfCamera || (id != Setting::Iso && id != Setting::FNumber && id != Setting::Shutter))
      edits.push_back({id, {}, value});
  // Declared outside the block, because the undo group is to be closed before the warning about
  // these names is given.
  Stack<String> missing;
  {
    UndoHandle undo(document, UndoHandle::Mode::OwnGroup);
    missing = LightMixProperties::give(document, look, undo);
    shown.saveEdits(edits, undo);
  }
  String names;
  // Joins with commas and no leading one: "Key" and "Fill" become "Key", then "Key, Fill".
  for (String const& name : missing) names = (names.empty() ? String() : names + ", ") + name;
  if (!names.empty()) reportWarning("The document has no light passes of these names, their mix is left out: " + names);
  if (shown.isDisabled()) return;  // a film keeps the look that it began with
  // The picture on the screen may be another one, with a look of its own.
  shown.hasOwnLook ? shown.updateAllFromSettings(*session.settings) : shown.store(*session.settings);
}

}

// Does nothing without a session or a document. The steps depend on their order: links first, then
// the look, then the comparison with the document, then the redraw.
void useLook(PictureLook const& look, bool isForDocument) {
  SharedPtr<RenderSession> const session = getNubrixPlugin()->globalSession;
  BaseDocument* const document = WxFrameBuffer::findDocument();
  if (!session || !document) return;
  CameraPostProcessingProperties& shown = session->cameraHandler.getPostProcessing();
  if (!shown.findDocument()) shown.attachLinks(document->GetMarker(), session->cameraHandler.getCameraId());

  // Whose next edit would replace the picture, and whose colours would no longer follow.
  using Interface = GlobalRenderInterface;
  if (!isForDocument && Interface::isRunning(Interface::RenderingCheckFlag::Interactive))
    Interface::cancelRendering(Interface::StopFlag::Wait);

  isForDocument ? give(*session, *document, look) : show(*session, *document, look);
  // The flag is worked out anew after the look was applied. A shown look that equals the
  // document's in colours and light mix leaves it false; a difference in either sets it. When the
  // document took the look and the flag was false before, it is left as it is.
  if (!isForDocument || shown.hasOwnLook)
    shown.hasOwnLook = !shown.isAsInDocument() || !session->lightMix.isAsInDocument(*document, *session->settings);
  session->followDocument();
  session->updatePostProcessing();
  CameraPostProcessingProperties::reloadWindows();
  EventAdd();
}

}
