#pragma once

#include <memory>
#include <utility>

namespace Kestal {

template<class T> using LinearIterator = T*;

// room for one object that its owner constructs and destroys
template<class T> struct UninitializedStorage {
  alignas(T) unsigned char bytes[sizeof(T)];
  T* get() { return reinterpret_cast<T*>(bytes); }
};

// ends the life of an object that is exactly a T and keeps its memory
template<class T> void destroyInplace(T& object) noexcept { object.T::~T(); }
template<class T> void destroyInplace(LinearIterator<T> first, LinearIterator<T> last) noexcept {
  std::destroy(first, last);
}
template<class T> void uninitializedMove(T&& source, UninitializedStorage<T>& storage) {
  std::construct_at(storage.get(), std::move(source));
  destroyInplace(source);
}

}
