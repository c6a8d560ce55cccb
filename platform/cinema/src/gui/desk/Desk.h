#pragma once

#include "cinema/Types.h"

// What the host's own commands ask of its main window. Main thread.
namespace Desk {
void ChooseRenderer(BaseDocument& document);  // of a document that begins, as HostOptions say
Bool MayClose(BaseDocument& document);        // asks, until changes are saved or not wanted; false: cancelled
Bool MayLosePictures();                       // likewise, about a running render and pictures that took long
Bool Close();                                 // false: the user wants to go on

Bool ShowRenderSettings();
Bool ShowPictureViewer();
Bool ShowConsole();
BaseBitmap* GetShownPicture();  // in the picture viewer; null: none
Bool SavePicture();             // that one, where the user says
Bool FrameSelected(BaseDocument* document);

void Refresh();      // after documents, pictures or the selection have changed
void RefreshView();  // after a view was drawn anew
void Forget();       // before the interface ends
}  // namespace Desk
