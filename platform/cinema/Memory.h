#pragma once

#include "cinema/Types.h"

void* HostAlloc(Int64 bytes, char const* file = __builtin_FILE(), Int32 line = __builtin_LINE());  // null on failure
void* HostAllocClear(Int64 bytes, char const* file = __builtin_FILE(), Int32 line = __builtin_LINE());  // zero-filled
void* HostRealloc(void* block, Int64 bytes);
void HostFree(void* block);
Int64 HostAllocatedBytes();
void HostFailAllocation(Int32 skip, Int32 count = 1);  // tests: the `count` allocations after the next `skip`
