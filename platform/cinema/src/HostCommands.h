#pragma once

#include <functional>

#include "cinema/String.h"

namespace HostCommand {
// Besides those that plug-ins know
constexpr Int32 Cut = 1100218, SelectAll = 1100219, Console = 1100224, Help = 1100231;
}

// Commands of the host itself, registered like those of plug-ins, in the form that the running version uses. A plug-in
// can therefore take over their records.
Bool AddHostCommand(Int32 id, String const& name, std::function<Bool(BaseDocument*)> run,
                    std::function<Int32(BaseDocument*)> state = {});  // no state: always enabled
Bool AddObjectCommand(Int32 type);  // makes an object of the type, first in the document
void AddHostCommands();
void AddDeskCommands();     // those of its main window
void AskCommandManagers();  // lets every command say under which manager it is filed
