#pragma once

#include "cinema/Types.h"

// written by the plug-in
Bool PluginStart();
void PluginEnd();
Bool PluginMessage(Int32 id, void* data);
void PluginIdle();  // once per main-loop turn

// object library `cinema_entry`, linked into every plug-in and test program; defines the one exported symbol
enum class EntryAction : Int32 { Init, Start, Message, Idle, End };
using PluginEntryFunction = Int32 (*)(EntryAction, Int32 id, void* data);
extern "C" Int32 CinemaPluginEntry(EntryAction, Int32 id, void* data);
