#pragma once

#include "cinema/Types.h"

// written by the plug-in; hidden, so that two plug-ins in one process never call each other's
#pragma GCC visibility push(hidden)
Bool PluginStart();
void PluginEnd();
Bool PluginMessage(Int32 id, void* data);
void PluginIdle();  // once per main-loop turn
#pragma GCC visibility pop

// object library `cinema_entry`, linked into every plug-in and test program; defines the one exported symbol
// Api answers the oldest host version that the module accepts, without running code of the plug-in.
enum class EntryAction : Int32 { Init, Start, Message, Idle, End, Api };
using PluginEntryFunction = Int32 (*)(EntryAction, Int32 id, void* data);
extern "C" Int32 CinemaPluginEntry(EntryAction, Int32 id, void* data);
