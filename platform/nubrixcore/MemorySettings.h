#pragma once

#include <map>

#include "kestal/Locks.h"
#include "nubrixcore/Settings.h"

namespace Kestal::Nubrix {

// Settings of programs that have nothing but the core: what was not set has its default.
class MemorySettings : public ISettings {
 public:
  Property get(int id) const override {
    std::lock_guard guard(mLock);
    if (auto at = mValues.find(id); at != mValues.end()) return at->second;
    auto* descriptor = PropertyDescriptor::get(id);
    return descriptor ? descriptor->defaultValue : Property();
  }
  void set(int id, Property const& value) override {
    std::lock_guard guard(mLock);
    mValues[id] = value;
  }

 private:
  mutable SimpleLock mLock;
  std::map<int, Property> mValues;
};

}
