#pragma once

#include <vector>

#include "cinema/Types.h"

// plain pointers, null entries allowed
class AtomArray {
 public:
  static AtomArray* Alloc();
  static void Free(AtomArray*&);
  Int32 GetCount() const;
  C4DAtom* At(Int32) const;
  Bool Append(C4DAtom*);
  void Flush();
  // -1 = any type; last argument false leaves out objects inside caches
  Bool CopyFiltered(AtomArray* dest, Int32 type, Int32 instance, Bool generators) const;

 private:
  std::vector<C4DAtom*> mAtoms;
};
