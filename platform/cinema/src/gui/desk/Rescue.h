#pragma once

#include "cinema/Types.h"

// Work that is not saved yet, for the case that the desk ends before it is. Copies lie among the backups, with a note
// of where they belong, and the next start offers them. A document has one copy; it goes when the user has saved or
// closed the document. Main thread.
namespace Rescue {
// For an end that nobody announces; in every turn while the desk is open. Copies what has changed since its last copy,
// one document after the other and each of them once in that time; a thread writes them. False: there is nothing to do.
Bool KeepCopies(Int32 intervalMs);
// Before an end that was announced: changed documents, the picture that is being rendered, and finished ones that took
// long. True: the next start offers something.
Bool SaveAll();
void ShowSaved();  // tells of what the last end has left, and opens the documents if the user likes
void ForgetAll();  // the user has closed the desk, and was asked for everything
void End();        // before the interface ends: what there is stays for the next start
}  // namespace Rescue
