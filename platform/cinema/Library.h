#pragma once

#include "cinema/Types.h"

// writes version and size into the table's first two Int32
Bool InstallLibrary(Int32 id, void* table, Int32 version, Int32 size);
// the table; null when absent, or when the entry at `offset` lies beyond its size or is null
void* CheckLib(Int32 id, Int32 offset, void** cache);
