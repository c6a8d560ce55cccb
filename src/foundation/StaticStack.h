#pragma once

#include <algorithm>
#include <utility>

#include "foundation/Inplace.h"
#include "kestal/Exception.h"

namespace Kestal {

// A stack of at most N elements, all in place; one more is refused with a StopException. Constant-initialised, so that
// static objects of other files may fill it.
template<class T, int N> class StaticStack {
 public:
  constexpr StaticStack() = default;
  StaticStack(StaticStack const&) = delete;
  StaticStack& operator=(StaticStack const&) = delete;
  ~StaticStack() { clear(); }

  void push_back(T item) {
    if (mCount == N) KESTAL_STOP();
    std::construct_at(data() + mCount, std::move(item));
    ++mCount;
  }
  void pop_back() { std::destroy_at(data() + --mCount); }
  void clear() {
    std::destroy(data(), data() + mCount);
    mCount = 0;
  }
  int size() const { return mCount; }
  bool empty() const { return mCount == 0; }
  T& operator[](int i) { return data()[i]; }
  T const& operator[](int i) const { return data()[i]; }
  T* data() { return mItems[0].get(); }
  T const* data() const { return const_cast<StaticStack*>(this)->data(); }
  T const* begin() const { return data(); }
  T const* end() const { return data() + mCount; }

 private:
  UninitializedStorage<T> mItems[N] = {};
  int mCount = 0;
};

}
