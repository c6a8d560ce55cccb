#include "cinema/DescID.h"

DescID::DescID(Int32 id) { Push({id}); }
DescID::DescID(IdLevel a) { Push(a); }
DescID::DescID(IdLevel a, IdLevel b) : DescID(a) { Push(b); }
DescID::DescID(IdLevel a, IdLevel b, IdLevel c) : DescID(a, b) { Push(c); }

Int32 DescID::GetDepth() const { return mDepth; }

IdLevel const& DescID::operator[](Int32 level) const {
  static constexpr IdLevel kNone;
  return level >= 0 && level < mDepth ? mLevels[level] : kNone;
}

void DescID::SetLevel(Int32 level, IdLevel value) {
  if (level == mDepth) Push(value);
  if (level >= 0 && level < mDepth) mLevels[level] = value;
}

void DescID::Push(IdLevel value) {
  if (mDepth < kMaxDepth) mLevels[mDepth++] = value;
}

Bool DescID::operator==(DescID const& other) const { return !(*this < other) && !(other < *this); }

Bool DescID::operator<(DescID const& other) const {
  for (Int32 i = 0; i < mDepth && i < other.mDepth; ++i)
    if (mLevels[i].id != other.mLevels[i].id) return mLevels[i].id < other.mLevels[i].id;
  return mDepth < other.mDepth;
}
