/*
 * Hands out node pointers under a read lock: a node that answers MESSAGE fills in `storage`, and
 * lockExistence turns that weak pointer into a lock holder, empty when the storage or the node is
 * gone.
 */
#include "utils/C4DNodeRef.h"

#include <utility>

namespace Kestal::Nubrix {

C4DLockedNodeRef::C4DLockedNodeRef(SharedPtr<Detail::C4DObservableNodeStorage>&& storage) {
  if (!storage) return;
  // The node is read only under the lock: it clears the pointer when it is freed.
  storage->lock.lockRead();
  // mNode is set exactly while the read lock is held; unlock relies on this.
  if (storage->node) {
    mNode = storage->node;
    mStorage = std::move(storage);
  } else {
    storage->lock.unlockRead();
  }
}

C4DLockedNodeRef::C4DLockedNodeRef(C4DLockedNodeRef&& other) noexcept
    : mNode(std::exchange(other.mNode, nullptr)), mStorage(std::move(other.mStorage)) {}

C4DLockedNodeRef& C4DLockedNodeRef::operator=(C4DLockedNodeRef&& other) noexcept {
  if (this == &other) return *this;
  unlock();
  mNode = std::exchange(other.mNode, nullptr);
  mStorage = std::move(other.mStorage);
  return *this;
}

void C4DLockedNodeRef::unlock() {
  if (!std::exchange(mNode, nullptr)) return;
  // Unlock before the reset, which may destroy the storage together with its lock.
  mStorage->lock.unlockRead();
  mStorage.reset();
}

ObservableNodeRef::ObservableNodeRef(BaseList2D& node) { node.Message(MESSAGE, this); }

C4DLockedNodeRef ObservableNodeRef::lockExistence() const { return C4DLockedNodeRef(storage.lock()); }

}
