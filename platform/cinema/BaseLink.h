#pragma once

#include <array>
#include <atomic>
#include <unordered_map>
#include <vector>

#include "cinema/Types.h"

struct LinkGoal;  // what all links to one node share; it outlives the node

// A reference to a node that survives deletion, undo and copying. Any thread may set, resolve and free it.
class BaseLink {
 public:
  BaseLink() = default;
  BaseLink(BaseLink const&);  // the same target
  BaseLink& operator=(BaseLink const&);
  ~BaseLink();
  static BaseLink* Alloc();
  static void Free(BaseLink*&);
  void SetLink(C4DAtom* target);  // null empties it
  // null unless the target lies in doc and has the type; null doc = any place
  BaseList2D* GetLink(BaseDocument const* doc, Int32 instanceOf = 0) const;
  BaseList2D* ForceGetLink() const;  // wherever the target is
  Bool CopyTo(BaseLink* dest, COPYFLAGS = {}, AliasTrans* = nullptr) const;
  Bool SameTarget(BaseLink const&) const;  // also when the target is deleted

 private:
  friend class AliasTrans;
  friend struct NodeCore;
  LinkGoal* HoldGoal() const;    // one use more, for the caller
  void SetGoal(LinkGoal* held);  // takes the caller's use
  void LeaveTranslation();

  mutable std::atomic<LinkGoal*> mGoal{nullptr};
  std::atomic<AliasTrans*> mTranslation{nullptr};
  Int32 mSlot = 0;  // in the translation
};
// movable
class BaseLinkArray {
 public:
  Bool FromAtomArray(AtomArray const&);  // one new link per atom
  Int32 GetCount() const;
  BaseList2D* At(Int32, BaseDocument const*) const;
  Bool SameTargets(AtomArray const&, BaseDocument const*) const;

 private:
  std::vector<BaseLink> mLinks;
};
// re-points links inside copies, after the copying
class AliasTrans {
 public:
  static AliasTrans* Alloc();
  static void Free(AliasTrans*&);
  Bool Init(BaseDocument const* source);  // false without a document
  // links of all copies made with it: source node -> its copy; others stay (true) or are emptied (false)
  void Translate(Bool keepOthers);
  ~AliasTrans();

 private:
  friend class BaseLink;
  friend struct NodeCore;
  void Flush();

  std::unordered_map<LinkGoal*, LinkGoal*> mCopies;  // goals of source nodes -> goals of their copies, both held
  std::vector<BaseLink*> mLinks;                     // null: the link is gone
};
// 16-byte identity of a node or document
class GeMarker {
 public:
  static GeMarker* Alloc();
  static void Free(GeMarker*&);  // new = never used before
  void Set(GeMarker const&);
  Bool operator==(GeMarker const&) const;
  void GetBytes(void const*& data, Int32& size) const;  // the bytes that node identities hash

 private:
  friend class HyperFile;
  friend struct NodeCore;
  std::array<UInt64, 2> mValue{};
};
