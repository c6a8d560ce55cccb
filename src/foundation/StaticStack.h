#pragma once

#include "foundation/Stack.h"
#include "kestal/Exception.h"

namespace Kestal {
template<class T, int N> class StaticStack {
 public:
  void push_back(T const& v) {
    if (mCount == N) KESTAL_STOP();
    mItems[mCount++] = v;
  }
  void pop_back() { --mCount; }
  int size() const { return mCount; }
  bool empty() const { return !mCount; }
  void clear() { mCount = 0; }
  T& operator[](int i) { return mItems[i]; }
  T const& operator[](int i) const { return mItems[i]; }
  T* data() { return mItems; }
  T const* data() const { return mItems; }
  T const* begin() const { return mItems; }
  T const* end() const { return mItems + mCount; }

 private:
  T mItems[N];
  int mCount = 0;
};
}
