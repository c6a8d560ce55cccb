/*
 * Makes random 128-bit identities and compares, orders and hashes them; all zeros is the null
 * identity.
 */
#include "cinema/C4DUuid.h"

#include <sys/random.h>

#include <cstdlib>

C4DUuid::C4DUuid() = default;

C4DUuid C4DUuid::Create() {
  C4DUuid fresh;
  // Zero is drawn again because it means null. A failed or short read ends the process, so no
  // partly filled identity gets out.
  while (fresh == Null())
    if (getrandom(fresh.mParts.data(), sizeof fresh.mParts, 0) != sizeof fresh.mParts) std::abort();
  return fresh;
}

C4DUuid const& C4DUuid::Null() {
  static C4DUuid const null;
  return null;
}

UInt32 C4DUuid::Hash() const {
  UInt64 const mixed = mParts[0] ^ mParts[1];
  return UInt32(mixed ^ (mixed >> 32));
}

Int32 C4DUuid::Compare(C4DUuid const& other) const {
  return mParts < other.mParts ? -1 : mParts > other.mParts ? 1 : 0;
}
Bool C4DUuid::operator==(C4DUuid const& other) const { return mParts == other.mParts; }
Bool C4DUuid::operator<(C4DUuid const& other) const { return mParts < other.mParts; }
