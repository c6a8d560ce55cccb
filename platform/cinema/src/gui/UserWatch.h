#pragma once

#include "cinema/Types.h"

// Looks over the user's shoulder: which keys are down, and which dialogs were handled.
void WatchUser();                // from now until the application ends
void TellHandledDialogs();       // `inte`, after the events of a turn; `inta` went out before
Bool IsKeyHeld(Int32 charCode);  // also by the script
void ForgetHeldKeys();
