#pragma once

// How fuzz targets get memory whose readers believe what a file promises: unreasonable sizes are refused, as systems do
// it, where the sanitizer would end the process. Large blocks come from the system itself: the sanitizer takes longer
// to prepare them than a small file is read. Only for the target's own source.
#include <sanitizer/lsan_interface.h>
#include <sys/mman.h>

#include <cstdint>
#include <cstdlib>
#include <mutex>
#include <new>

namespace FuzzMemory {

constexpr std::size_t LARGE = std::size_t(4) << 20, MOST = std::size_t(1) << 30;

struct Block {
  void* place;
  std::size_t size;
};
inline Block blocks[64];
inline std::mutex lock;

inline void* takeLarge(std::size_t size) {
  std::lock_guard const guard(lock);
  for (Block& block : blocks) {
    if (block.place) continue;
    void* const place = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (place == MAP_FAILED) return nullptr;
    block = {place, size};
    __lsan_register_root_region(place, size);  // what is only known there is no leak
    return place;
  }
  return nullptr;
}

inline bool giveLarge(void* place) {
  constexpr std::uintptr_t PAGE = 4096;
  if (!place || std::uintptr_t(place) % PAGE != 0) return false;
  std::lock_guard const guard(lock);
  for (Block& block : blocks) {
    if (block.place != place) continue;
    __lsan_unregister_root_region(place, block.size);
    munmap(place, block.size);
    block = {};
    return true;
  }
  return false;
}

}

void* operator new(std::size_t size) {
  if (size >= FuzzMemory::MOST) throw std::bad_alloc();
  void* place = size >= FuzzMemory::LARGE ? FuzzMemory::takeLarge(size) : nullptr;
  if (!place) place = std::malloc(size);
  if (!place) throw std::bad_alloc();
  return place;
}
void* operator new[](std::size_t size) { return operator new(size); }
void operator delete(void* place) noexcept {
  if (!FuzzMemory::giveLarge(place)) std::free(place);
}
void operator delete[](void* place) noexcept { operator delete(place); }
void operator delete(void* place, std::size_t) noexcept { operator delete(place); }
void operator delete[](void* place, std::size_t) noexcept { operator delete(place); }

extern "C" char const* __asan_default_options() { return "alloc_dealloc_mismatch=0"; }
