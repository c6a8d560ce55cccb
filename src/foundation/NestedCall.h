#pragma once

namespace Kestal {

// Counts the calls of one kind that run inside each other on a thread: nodes of a document may link each other in
// chains that are longer than the stack. `Kind` only tells them apart.
template<class Kind> class NestedCall {
 public:
  static constexpr int MOST = 300;
  NestedCall() { ++gCount; }
  ~NestedCall() { --gCount; }
  NestedCall(NestedCall const&) = delete;
  bool isTooDeep() const { return gCount > MOST; }

 private:
  static inline thread_local int gCount = 0;
};

}
