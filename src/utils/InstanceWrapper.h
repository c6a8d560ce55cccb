#pragma once

#include "cinema/BaseObject.h"

namespace Kestal::Nubrix {

// Of the host's instance object.
namespace InstanceParameter {
constexpr Int32 LinkedObject = 1001, Mode = 1002;
enum Modes : Int32 { Plain, RenderInstance, MultiInstance };
}

// What an instance object of any mode refers to; null: it is none, or has no link.
BaseObject* findLinkedObject(BaseObject&, BaseDocument const*);
// What a render instance or a multi-instance shows; null: the object is neither, or shows nothing.
BaseObject* findShownObject(BaseObject&, BaseDocument const*);

// One element of a host instance object.
struct C4DInstanceData {
  Matrix matrix;
  Vector colour{1, 1, 1};
  int64_t index = 0;
  bool isMultiInstance = false;
};

class InstanceWrapper {
 public:
  explicit InstanceWrapper(BaseObject* instance) : mInstance(instance) {}
  class Iterator {
   public:
    Iterator(BaseObject* instance, int64_t index) : mInstance(instance), mIndex(index) {}
    C4DInstanceData operator*() const;
    Iterator& operator++() { return ++mIndex, *this; }
    bool operator==(Iterator const&) const = default;

   private:
    BaseObject* mInstance;
    int64_t mIndex;
  };
  Iterator begin() const { return {mInstance, 0}; }
  Iterator end() const { return {mInstance, size()}; }
  int64_t size() const;

 private:
  BaseObject* mInstance;
};
InstanceWrapper iterateInstances(BaseObject*);

}
