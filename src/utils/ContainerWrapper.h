/*
 * Passes host containers and values around as bare pointers that may be null. The wrappers own
 * nothing and copy only the pointer, so the wrapped object must outlive them. A writable wrapper
 * converts to a read-only one, not the reverse.
 */
#pragma once

#include "cinema/BaseList2D.h"

// A host parameter container by pointer, passed by value; may hold none. Test it before use.
class ConstContainerWrapper {
 public:
  ConstContainerWrapper(BaseContainer const* container = nullptr) : mContainer(container) {}
  // A temporary container bound here is gone at the end of the full expression, so keep no wrapper
  // made from one.
  ConstContainerWrapper(BaseContainer const& container) : mContainer(&container) {}
  explicit operator bool() const { return mContainer; }
  BaseContainer const& operator*() const { return *mContainer; }
  BaseContainer const* operator->() const { return mContainer; }
  BaseContainer const* get() const { return mContainer; }

 private:
  BaseContainer const* mContainer;
};
class ContainerWrapper {
 public:
  ContainerWrapper(BaseContainer* container = nullptr) : mContainer(container) {}
  ContainerWrapper(BaseContainer& container) : mContainer(&container) {}
  // A null node gives an empty wrapper; otherwise edits go into the node's own container.
  explicit ContainerWrapper(BaseList2D* node) : mContainer(node ? node->GetDataInstance() : nullptr) {}
  explicit operator bool() const { return mContainer; }
  BaseContainer& operator*() const { return *mContainer; }
  BaseContainer* operator->() const { return mContainer; }
  BaseContainer* get() const { return mContainer; }
  operator ConstContainerWrapper() const { return mContainer; }

 private:
  BaseContainer* mContainer;
};

// A host value by pointer; may hold none.
class WrappedGeData {
 public:
  WrappedGeData(GeData const* data = nullptr) : mData(data) {}
  WrappedGeData(GeData const& data) : mData(&data) {}
  // A value of type None counts as absent too, although the pointer is set.
  explicit operator bool() const { return mData && mData->GetType() != DataType::None; }
  GeData const& operator*() const { return *mData; }
  GeData const* operator->() const { return mData; }

 private:
  GeData const* mData;
};
