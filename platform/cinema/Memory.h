#pragma once

#include "cinema/Types.h"

void* HostAlloc(Int64 bytes, char const* file = __builtin_FILE(), Int32 line = __builtin_LINE());  // null on failure
void* HostAllocClear(Int64 bytes, char const* file = __builtin_FILE(), Int32 line = __builtin_LINE());  // zero-filled
void* HostRealloc(void* block, Int64 bytes);
void HostFree(void* block);
Int64 HostAllocatedBytes();
void HostFailAllocation(Int32 skip, Int32 count = 1);  // tests: the `count` allocations after the next `skip`

// Tells whether memory ran out since it was made. Host memory and every `new` count, also where a library hides the
// failure: what was worked on meanwhile may lack something, so its result must not count.
class MemoryWatch {
 public:
  enum Scope { ThisThread, AllThreads };
  explicit MemoryWatch(Scope = ThisThread);
  Bool HasFailed() const;

 private:
  Scope mScope;
  Int64 mFormerCount;
};

void ReturnFreeMemory();    // to the system, after much was freed: also threads and other processes need some
void CountMemoryFailure();  // for libraries that neither use `new` nor host memory

// The system lends more memory than it has and ends the process that uses it. So whatever multiplies nodes asks here,
// for each of them: true when hardly any is left, which counts as a failure for a MemoryWatch.
Bool IsMemoryShort();
void HostSetFreeMemory(Int64 bytes);  // tests; negative: what the machine has
