#pragma once

#include "cinema/Types.h"

class C4DUuid {
 public:
  C4DUuid();  // null
  static C4DUuid Create();
  static C4DUuid const& Null();
  UInt32 Hash() const;
  Int32 Compare(C4DUuid const&) const;
  Bool operator==(C4DUuid const&) const;
  Bool operator<(C4DUuid const&) const;
};
