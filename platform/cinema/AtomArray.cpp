/*
 * Keeps an ordered list of node pointers without owning them: freeing or flushing the list leaves
 * the nodes alone, and a filtered copy holds the same pointers as its source.
 */
#include "cinema/AtomArray.h"

#include "cinema/BaseObject.h"
#include "cinema/NodeTypes.h"

AtomArray* AtomArray::Alloc() { return new AtomArray; }

void AtomArray::Free(AtomArray*& array) {
  delete array;
  array = nullptr;
}

Int32 AtomArray::GetCount() const { return Int32(mAtoms.size()); }

C4DAtom* AtomArray::At(Int32 index) const { return index >= 0 && index < GetCount() ? mAtoms[index] : nullptr; }

Bool AtomArray::Append(C4DAtom* atom) {
  mAtoms.push_back(atom);
  return true;
}

void AtomArray::Flush() { mAtoms.clear(); }

Bool AtomArray::CopyFiltered(AtomArray* dest, Int32 type, Int32 instance, Bool generators) const {
  if (!dest) return false;
  std::vector<C4DAtom*> chosen;
  for (C4DAtom* const atom : mAtoms) {
    if (!atom || (type != -1 && atom->GetType() != type) || (instance != -1 && !atom->IsInstanceOf(instance))) continue;
    Bool const object = atom->IsInstanceOf(NodeType::Object);
    if (!generators && object && static_cast<BaseObject*>(atom)->GetCacheParent()) continue;
    chosen.push_back(atom);
  }
  // The choice is gathered apart and moved in last, so dest may be this very array; what it held
  // before is replaced.
  dest->mAtoms = std::move(chosen);
  return true;
}
