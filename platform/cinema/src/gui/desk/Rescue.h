#pragma once

#include "cinema/Types.h"

// Work that was not saved when the desk was ended from outside, by a logout or a lost screen. It lies among the
// backups, with a note of where it belongs. Main thread.
namespace Rescue {
// Changed documents, the picture that is being rendered, and finished ones that took long. False: there were none.
Bool SaveAll();
void ShowSaved();  // tells of what the last end has left, and opens the documents if the user likes
}  // namespace Rescue
