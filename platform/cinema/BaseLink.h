#pragma once

#include "cinema/Types.h"

class BaseLink {
 public:
  static BaseLink* Alloc();
  static void Free(BaseLink*&);
  void SetLink(C4DAtom* target);  // null empties it
  // null unless the target lies in doc and has the type; null doc = any place
  BaseList2D* GetLink(BaseDocument const* doc, Int32 instanceOf = 0) const;
  BaseList2D* ForceGetLink() const;  // wherever the target is
  Bool CopyTo(BaseLink* dest, COPYFLAGS = {}, AliasTrans* = nullptr) const;
};
// movable
class BaseLinkArray {
 public:
  Bool FromAtomArray(AtomArray const&);  // one new link per atom
  Int32 GetCount() const;
  BaseList2D* At(Int32, BaseDocument const*) const;
  Bool SameTargets(AtomArray const&, BaseDocument const*) const;
};
// re-points links inside copies, after the copying
class AliasTrans {
 public:
  static AliasTrans* Alloc();
  static void Free(AliasTrans*&);
  Bool Init(BaseDocument const* source);  // false without a document
  // links of all copies made with it: source node -> its copy; others stay (true) or are emptied (false)
  void Translate(Bool keepOthers);
};
// 16-byte identity of a node or document
class GeMarker {
 public:
  static GeMarker* Alloc();
  static void Free(GeMarker*&);  // new = never used before
  void Set(GeMarker const&);
  Bool operator==(GeMarker const&) const;
  void GetBytes(void const*& data, Int32& size) const;  // the bytes that node identities hash
};
