#pragma once

#include <atomic>

#include "cinema/Types.h"

struct NodeTypeInfo;

// 16 and 128 only give the copy a new identity
enum class COPYFLAGS : Int32 { None = 0, NoChildren = 4, NoAnimation = 8, NoPreview = 32, Document = 1024 };
enum class DESCFLAGS_DESC : Int32 { Loaded = 2, WantDefaults = 0x20, NodeEditor = 0x200 };
enum class DESCFLAGS_GET : Int32 { Got = 2 };
enum class DESCFLAGS_SET : Int32 { Set = 2, UserInteraction = 4, NoRegionClamp = 8, Force = 0x80 };
enum class DESCFLAGS_ENABLE : Int32 {};
CINEMA_FLAGS(COPYFLAGS)
CINEMA_FLAGS(DESCFLAGS_DESC)
CINEMA_FLAGS(DESCFLAGS_GET)
CINEMA_FLAGS(DESCFLAGS_SET)

namespace NodeBit {
constexpr Int32 Selected = 2;
constexpr Int32 Marked = 4;    // materials: in use
constexpr Int32 Disabled = 4;  // video posts, pass nodes, multipass entries
constexpr Int32 Open = 0x40;   // in trees
// input of a generator, hidden behind its cache; also what "information word, bit 0x200" means
constexpr Int32 Control = 0x200;
constexpr Int32 Hovered = 0x100000;  // set by the node editor
}
// GetDirty: the node itself
namespace Dirty {
constexpr Int32 Matrix = 2, Data = 4, Cache = 16, Children = 32, Description = 64;
}
// GetHDirty: the node and everything below
namespace HDirty {
constexpr Int32 Animation = 1, ObjectMatrix = 4, ObjectTree = 8, Shaders = 64;
}

// Base of everything that stands in a document. Made by the Alloc of its class, released by Free, never copied by
// value.
class C4DAtom {
 public:
  virtual ~C4DAtom();
  C4DAtom(C4DAtom const&) = delete;
  C4DAtom& operator=(C4DAtom const&) = delete;
  static void* operator new(std::size_t) noexcept;  // host memory; `new` gives null when exhausted
  static void operator delete(void*);
  Int32 GetType() const;                // node type id
  Int32 GetKind() const;                // family of the type: 5155, 5694, 5702, 5707 …, else 110050
  Bool IsInstanceOf(Int32 type) const;  // own type, its family, 110050; asks the node data too
  Bool Message(Int32 type, void* data = nullptr);
  // 3: the node and everything below it; 4: all users of materials in the document
  Bool SendMultiMessage(Int32 route, Int32 type, void* data = nullptr);
  C4DAtom* GetClone(COPYFLAGS, AliasTrans* = nullptr) const;
  Bool CopyTo(C4DAtom* dest, COPYFLAGS, AliasTrans* = nullptr) const;  // same type only
  Bool GetDescription(Description*, DESCFLAGS_DESC = {});
  // false: the node has no such value, `value` is empty
  Bool GetParameter(DescID const&, GeData& value, DESCFLAGS_GET = {});
  Bool SetParameter(DescID const&, GeData const& value, DESCFLAGS_SET = {});
  Bool GetEnabling(DescID const&, GeData const& value, DESCFLAGS_ENABLE, BaseContainer const* entry);
  Bool TranslateDescID(DescID const&, DescID& realId, C4DAtom*& target);
  Bool ReadObject(HyperFile*, Bool readHeader);
  Bool WriteObject(HyperFile*);  // the node with children, branches and node data
  UInt32 GetDirty(Int32 mask) const;
  UInt32 GetHDirty(Int32 mask) const;
  void SetDirty(Int32 mask);

 protected:
  C4DAtom();

 private:
  friend class BaseList2D;
  friend class GeListHead;
  friend class GeListNode;
  friend struct NodeCore;
  virtual BaseList2D* AsNode() const;  // null for list heads

  NodeTypeInfo const* mInfo = nullptr;
  NodeData* mData = nullptr;
};

// flags: 1 animated, 16 hidden in the timeline
struct BranchEntry {
  GeListHead* head = nullptr;
  String const* name = nullptr;
  Int32 id = 0;
  Int32 flags = 0;
};

class GeListNode : public C4DAtom {
 public:
  GeListNode* GetNext() const;
  GeListNode* GetPred() const;
  GeListNode* GetUp() const;
  GeListNode* GetDown() const;
  GeListNode* GetLastChild() const;
  void InsertBefore(GeListNode* next);
  void InsertAfter(GeListNode* pred);
  void InsertUnder(GeListNode* parent);
  void InsertAsLastChild(GeListNode* parent);  // first child / last child
  void Remove();                               // harmless when in no list
  BaseDocument* GetDocument() const;           // null outside documents; asks the node data first
  GeListHead* GetListHead() const;
  GeListNode* GetMain() const;  // node that owns the branch the node lies in, from any depth
  // returns the count; flags 2 = only branches that hold nodes
  Int32 GetBranchInfo(BranchEntry* out, Int32 max, Int32 flags) const;
  Int32 GetBits() const;
  Bool HasBits(Int32) const;
  void SetBits(Int32);
  void ClearBits(Int32);   // NodeBit; never raise a dirty counter
  Int32 GetInfo() const;   // info word of the type's registration
  Int64 GetRowId() const;  // stable for the node's life, for tree rows
  // unchecked cast; check the type first; only index 0 exists
  template<class T = NodeData> T* GetNodeData(Int32 index = 0) const { return static_cast<T*>(NodeDataAt(index)); }

 protected:
  GeListNode();

 private:
  friend class BaseList2D;
  friend class GeListHead;
  friend struct NodeCore;
  NodeData* NodeDataAt(Int32 index) const;
  Bool CanJoin(GeListNode const* neighbour) const;

  GeListNode *mNext = nullptr, *mPred = nullptr, *mUp = nullptr, *mFirst = nullptr, *mLast = nullptr;
  GeListNode* mHolder = nullptr;  // of a top-level node: the list head; of a list head: its owner
  std::atomic<Int32> mBits{0};
  Bool mDying = false;  // being freed: changes below it concern nobody
};

// owns the nodes in it
class GeListHead : public GeListNode {
 public:
  static GeListHead* Alloc();
  static void Free(GeListHead*&);
  void SetParent(GeListNode* owner);  // nodes in the list then belong to the owner's document
  GeListNode* GetFirst() const;
  GeListNode* GetLast() const;
  void InsertFirst(GeListNode*);
  void InsertLast(GeListNode*);
  void FlushAll();  // frees every node
  // CopyTo replaces the destination's nodes by deep copies

  GeListHead();
  ~GeListHead() override;
};

#define CINEMA_NODE(T) /* in every node class below: navigation and copies in its own type */ \
  T* GetNext() const { return static_cast<T*>(GeListNode::GetNext()); }                       \
  T* GetPred() const { return static_cast<T*>(GeListNode::GetPred()); }                       \
  T* GetUp() const { return static_cast<T*>(GeListNode::GetUp()); }                           \
  T* GetDown() const { return static_cast<T*>(GeListNode::GetDown()); }                       \
  T* GetLastChild() const { return static_cast<T*>(GeListNode::GetLastChild()); }             \
  T* GetClone(COPYFLAGS flags, AliasTrans* trans = nullptr) const {                           \
    return static_cast<T*>(C4DAtom::GetClone(flags, trans));                                  \
  }
