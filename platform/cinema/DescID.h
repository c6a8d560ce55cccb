#pragma once

#include "cinema/Types.h"

struct IdLevel {
  Int32 id = -1;
  Int32 dataType = 0;
  Int32 creator = 0;
};
class DescID {
 public:
  DescID();
  DescID(Int32 id);
  DescID(IdLevel);
  DescID(IdLevel, IdLevel);
  DescID(IdLevel, IdLevel, IdLevel);
  Int32 GetDepth() const;
  IdLevel const& operator[](Int32) const;  // past the end: id -1
  void SetLevel(Int32 level, IdLevel);
  void Push(IdLevel);
  Bool operator==(DescID const&) const;
  Bool operator<(DescID const&) const;  // ids of all levels; data type and creator do not count
};
