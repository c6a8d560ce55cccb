#pragma once

#include <memory>

#include "foundation/SharedPtr.h"

namespace Kestal {

// Single owner of an object: one word, moved and never copied.
template<class T, class Deleter> class AutoPtr : public std::unique_ptr<T, Deleter> {
 public:
  using std::unique_ptr<T, Deleter>::unique_ptr;
  void deleteResource() { this->reset(); }
};
template<class T, class... A> AutoPtr<T> makeAutoPtr(A&&... arguments) {
  return AutoPtr<T>(new T(std::forward<A>(arguments)...));
}

}
