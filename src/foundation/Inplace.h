#pragma once

#include <memory>
#include <utility>

namespace Kestal {
template<class T> using LinearIterator = T*;
template<class T> struct UninitializedStorage {
  alignas(T) unsigned char bytes[sizeof(T)];
  T* get() { return reinterpret_cast<T*>(bytes); }
};
template<class T> void destroyInplace(T& object) { object.T::~T(); }
template<class T> void destroyInplace(T* first, T* last) { std::destroy(first, last); }
template<class T> void uninitializedMove(T&& source, UninitializedStorage<T>& storage) {
  std::construct_at(storage.get(), std::move(source));
  destroyInplace(source);
}
}
