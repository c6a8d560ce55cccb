/*
 * Keeps the addresses of tables by id behind one lock. The tables stay with whoever installed them
 * and must outlive their entries. CheckLib relies on the size that InstallLibrary wrote into the
 * table's head.
 */
#include "cinema/Library.h"

#include <map>
#include <mutex>

namespace {

struct LibraryHead {
  Int32 version, size;
};

std::mutex gLibraryLock;
std::map<Int32, LibraryHead*> gLibraries;

}  // namespace

Bool InstallLibrary(Int32 id, void* table, Int32 version, Int32 size) {
  if (!table || size < Int32(sizeof(LibraryHead))) return false;
  std::lock_guard guard(gLibraryLock);
  // The first table under an id stays; a later one is refused and not written to.
  auto const [entry, added] = gLibraries.try_emplace(id, static_cast<LibraryHead*>(table));
  if (added) *entry->second = {version, size};
  return added;
}

void* CheckLib(Int32 id, Int32 offset, void** cache) {
  if (cache && *cache) return *cache;
  std::lock_guard guard(gLibraryLock);
  auto const found = gLibraries.find(id);
  if (found == gLibraries.end()) return nullptr;

  LibraryHead* const table = found->second;
  if (offset != 0) {
    // With pointers of 8 bytes, an entry at 16 needs a size of at least 24.
    if (offset < 0 || offset + Int32(sizeof(void*)) > table->size) return nullptr;
    if (!*reinterpret_cast<void* const*>(reinterpret_cast<char const*>(table) + offset)) return nullptr;
  }
  if (cache) *cache = table;
  return table;
}

void ForgetLibraries() {
  std::lock_guard guard(gLibraryLock);
  gLibraries.clear();
}
