#pragma once

#include <array>

#include "cinema/Types.h"

// Identity of a machine or job in the render network.
class C4DUuid {
 public:
  C4DUuid();  // null
  static C4DUuid Create();
  static C4DUuid const& Null();
  UInt32 Hash() const;
  Int32 Compare(C4DUuid const&) const;
  Bool operator==(C4DUuid const&) const;
  Bool operator<(C4DUuid const&) const;

 private:
  std::array<UInt64, 2> mParts{};
};
