#pragma once

namespace Kestal::Nubrix {

// Dialogs that only some documents and renders bring up, one after the other and without effect, for whoever
// photographs all windows. Main thread.
void openRareDialogs();

}
