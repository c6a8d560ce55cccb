#pragma once

#include <array>

#include "cinema/Types.h"

struct IdLevel {
  Int32 id = -1;
  Int32 dataType = 0;
  Int32 creator = 0;
};
// Names a parameter: its id, then ids of parts of its value. At most four levels; more are dropped.
class DescID {
 public:
  DescID() = default;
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

 private:
  static constexpr Int32 kMaxDepth = 4;
  std::array<IdLevel, kMaxDepth> mLevels;
  Int32 mDepth = 0;
};
