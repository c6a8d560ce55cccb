#pragma once

#include "kestal/DataObjectRuntime.h"

namespace Kestal::DataObjects {

// The state of a storage before a change, for its observers; copies nothing when there are none.
template<class Storage> class StorageSnapshot {
 public:
  explicit StorageSnapshot(Storage& storage) : mStorage(storage) {
    if (storage.isObserved()) mBefore = storage;
  }
  void tellObservers(PropertyDefinition const& property) const {
    if (!mStorage.isObserved()) return;
    mStorage.observeProperty(property, mBefore);
    mStorage.observeObject(mBefore);
  }

 private:
  Storage& mStorage;
  Storage mBefore;
};

}
