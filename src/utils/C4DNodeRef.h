#pragma once

#include "cinema/BaseList2D.h"
#include "foundation/SharedPtr.h"
#include "kestal/Locks.h"

namespace Kestal::Nubrix {

namespace Detail {
// Existence of an observed node; the node clears the pointer under the write lock when it is freed.
struct C4DObservableNodeStorage {
  BaseList2D* node = nullptr;
  ReaderWriterLock lock;
};
}

// Keeps a node alive for as long as it is held.
class C4DLockedNodeRef : public Noncopyable {
 public:
  C4DLockedNodeRef() = default;
  explicit C4DLockedNodeRef(SharedPtr<Detail::C4DObservableNodeStorage>&&);
  C4DLockedNodeRef(C4DLockedNodeRef&&) noexcept;
  C4DLockedNodeRef& operator=(C4DLockedNodeRef&&) noexcept;
  ~C4DLockedNodeRef() { unlock(); }
  void unlock();
  BaseList2D* get() const { return mNode; }
  explicit operator bool() const { return mNode; }

 private:
  BaseList2D* mNode = nullptr;
  SharedPtr<Detail::C4DObservableNodeStorage> mStorage;
};

// Weak reference to a node that supports observation; empty for any other.
class ObservableNodeRef {
 public:
  static constexpr int MESSAGE = 1041653;
  ObservableNodeRef() = default;
  explicit ObservableNodeRef(BaseList2D& node);
  C4DLockedNodeRef lockExistence() const;
  WeakPtr<Detail::C4DObservableNodeStorage> storage;  // written by the node
};

}
