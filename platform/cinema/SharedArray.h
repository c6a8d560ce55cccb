#pragma once

#include <algorithm>
#include <atomic>
#include <cstring>
#include <memory>
#include <vector>

#include "cinema/HyperFile.h"
#include "cinema/Memory.h"

// Elements of one plain type, shared between copies until one side edits them; the copies may live on different
// threads. The memory is the host's, zero when new.
template<class T> class SharedArray {
 public:
  SharedArray() = default;
  SharedArray(SharedArray const& other) : mBlock(other.mBlock) {
    if (mBlock) mBlock->users.fetch_add(1, std::memory_order_relaxed);
  }
  SharedArray& operator=(SharedArray other) {
    std::swap(mBlock, other.mBlock);
    return *this;
  }
  ~SharedArray() { Release(); }

  // keeps the elements as they are now; the pointer of Read stays valid as long as it lives
  std::shared_ptr<void const> Share() const { return std::make_shared<SharedArray>(*this); }

  Int32 GetCount() const { return mBlock ? mBlock->count : 0; }
  T const* Read() const { return mBlock ? Elements(mBlock) : nullptr; }

  // The pointer is good until the next copy; null when empty or out of memory.
  T* Edit() {
    if (mBlock && mBlock->users.load(std::memory_order_acquire) > 1 && !Resize(mBlock->count)) return nullptr;
    return mBlock ? Elements(mBlock) : nullptr;
  }

  // False: out of memory, nothing changed.
  Bool Resize(Int32 count) {
    if (count < 0) return false;
    Block* block = nullptr;
    if (count > 0) {
      block = static_cast<Block*>(HostAllocClear(headSize + Int64(count) * Int64(sizeof(T))));
      if (!block) return false;
      block->users = 1;
      block->count = count;
      Int32 const kept = std::min(count, GetCount());
      if (kept > 0) std::memcpy(static_cast<void*>(Elements(block)), Read(), std::size_t(kept) * sizeof(T));
    }
    Release();
    mBlock = block;
    return true;
  }

  Bool Assign(std::vector<T> const& elements) {
    SharedArray fresh;
    if (!fresh.Resize(Int32(elements.size()))) return false;
    if (T* first = fresh.Edit()) std::copy(elements.begin(), elements.end(), first);
    std::swap(mBlock, fresh.mBlock);
    return true;
  }

  Bool Write(HyperFile& file) const {
    return file.WriteInt32(GetCount()) &&
           (!mBlock || file.WriteMemory(Read(), Int64(mBlock->count) * Int64(sizeof(T))));
  }
  // The stream checks the size against what is left before anything is allocated.
  Bool Read(HyperFile& file) {
    Int32 count = 0;
    if (!file.ReadInt32(&count) || count < 0) return false;
    if (count == 0) return Resize(0);
    void* bytes = nullptr;
    Int64 size = 0;
    if (!file.ReadMemory(&bytes, &size)) return false;
    Bool const fits = size == Int64(count) * Int64(sizeof(T)) && Resize(count);
    if (fits) std::memcpy(static_cast<void*>(Elements(mBlock)), bytes, std::size_t(size));
    HostFree(bytes);
    return fits;
  }

 private:
  struct Block {
    std::atomic<Int32> users;
    Int32 count;
  };
  static constexpr Int64 headSize = 64;
  static T* Elements(Block* block) { return reinterpret_cast<T*>(reinterpret_cast<char*>(block) + headSize); }
  void Release() {
    if (mBlock && mBlock->users.fetch_sub(1, std::memory_order_acq_rel) == 1) HostFree(mBlock);
  }

  Block* mBlock = nullptr;
};
