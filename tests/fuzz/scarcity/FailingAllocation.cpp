#include "FailingAllocation.h"

#include <dlfcn.h>
#include <execinfo.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstddef>
#include <cstring>

// The program's own malloc takes the place of the system's in all libraries, and asks that one for memory.
extern "C" {
void* __libc_malloc(std::size_t);
void* __libc_calloc(std::size_t, std::size_t);
void* __libc_realloc(void*, std::size_t);
void* __libc_memalign(std::size_t, std::size_t);
}

namespace {

constexpr int DEEPEST = 48;

std::atomic<bool> isCounting{false};
std::atomic<long> count{0};
long failingNumber = 0;
void* calls[DEEPEST];
int callCount = 0;

// Where others end the process themselves without memory: the loader for the variables of threads, and a function of
// the image library that promises not to throw.
bool isHopeless() {
  Dl_info caller;
  for (int i = 0; i < callCount; ++i)
    if (dladdr(calls[i], &caller) && (std::strstr(caller.dli_fname, "ld-linux") ||
                                      (caller.dli_sname && std::strstr(caller.dli_sname, "Filesystem9file_size"))))
      return true;
  return false;
}

bool takesMemory() {
  if (!isCounting.load(std::memory_order_acquire) || count++ != failingNumber) return true;
  callCount = backtrace(calls, DEEPEST);
  if (isHopeless()) return true;
  errno = ENOMEM;
  return false;
}

}

void failAllocation(long number) {
  void* first[1];
  backtrace(first, 1);  // loads what it needs
  count = 0;
  callCount = 0;
  failingNumber = number;
  isCounting = true;
}

long stopFailing() {
  isCounting = false;
  return count;
}

void printFailedAllocation() { backtrace_symbols_fd(calls, callCount, STDOUT_FILENO); }

extern "C" {
void* malloc(std::size_t size) { return takesMemory() ? __libc_malloc(size) : nullptr; }
void* calloc(std::size_t number, std::size_t size) { return takesMemory() ? __libc_calloc(number, size) : nullptr; }
void* realloc(void* block, std::size_t size) { return takesMemory() ? __libc_realloc(block, size) : nullptr; }
void* memalign(std::size_t alignment, std::size_t size) {
  return takesMemory() ? __libc_memalign(alignment, size) : nullptr;
}
void* aligned_alloc(std::size_t alignment, std::size_t size) { return memalign(alignment, size); }
int posix_memalign(void** block, std::size_t alignment, std::size_t size) {
  void* const taken = memalign(alignment, size);
  if (!taken) return ENOMEM;
  *block = taken;
  return 0;
}
}
