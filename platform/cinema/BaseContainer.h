#pragma once

#include <atomic>
#include <vector>

#include "cinema/GeData.h"

// Ordered list of (id, value), no map: an id may occur several times, and the order is kept, saved and copied.
// A value pointer stays valid until an entry is added or removed.
class BaseContainer {
 public:
  BaseContainer() = default;
  explicit BaseContainer(Int32 id) : mId(id) {}
  BaseContainer(BaseContainer const&);
  BaseContainer(BaseContainer&&) noexcept;
  BaseContainer& operator=(BaseContainer const&);
  BaseContainer& operator=(BaseContainer&&);
  Int32 GetId() const;
  void SetId(Int32);  // message kind, port-description mark
  // typed reads of the first entry with the id, default when absent; numbers convert into each other
  Bool GetBool(Int32 id, Bool preset = false) const;
  Int32 GetInt32(Int32 id, Int32 preset = 0) const;
  Int64 GetInt64(Int32 id, Int64 preset = 0) const;
  UInt64 GetUInt64(Int32 id, UInt64 preset = 0) const;
  Float GetFloat(Int32 id, Float preset = 0) const;
  Vector GetVector(Int32 id, Vector const& preset = {}) const;
  String GetString(Int32 id, String const& preset = {}) const;
  Filename GetFilename(Int32 id, Filename const& preset = {}) const;
  BaseTime GetTime(Int32 id, BaseTime const& preset = {}) const;
  void* GetPointer(Int32 id, void* preset = nullptr) const;
  GeData const& GetData(Int32 id) const;       // empty value when absent
  Int32 GetType(Int32 id) const;               // 0 when absent
  BaseContainer GetContainer(Int32 id) const;  // copy, empty when absent
  BaseContainer* FindContainer(Int32 id);
  BaseContainer const* FindContainer(Int32 id) const;                // in place, null when absent
  CustomDataType* FindCustomData(Int32 id, Int32 customType) const;  // in place, null when absent
  BaseLink* GetBaseLink(Int32 id) const;                             // in place, null when the entry is no link
  BaseList2D* GetLink(Int32 id, BaseDocument const* doc, Int32 instanceOf = 0) const;
  BaseObject* GetObjectLink(Int32 id, BaseDocument const* doc) const;
  // writes: replace the first entry with the id, else append
  void SetBool(Int32 id, Bool);
  void SetInt32(Int32 id, Int32);
  void SetInt64(Int32 id, Int64);
  void SetUInt64(Int32 id, UInt64);
  void SetFloat(Int32 id, Float);
  void SetVector(Int32 id, Vector const&);
  void SetString(Int32 id, String const&);
  void SetFilename(Int32 id, Filename const&);
  void SetTime(Int32 id, BaseTime const&);
  void SetPointer(Int32 id, void*);
  void SetContainer(Int32 id, BaseContainer const&);
  void SetLink(Int32 id, C4DAtom* target);
  void SetData(Int32 id, GeData const&);
  GeData* Append(Int32 id, GeData const&);                            // always a new entry; returns the stored value
  GeData* InsertAfter(Int32 id, GeData const&, GeData const* after);  // after = a stored value, null = front
  Bool Remove(Int32 id);
  Bool RemoveAt(Int32 index);
  void Clear();                   // removing restores the reader's default
  Int32 IdAt(Int32 index) const;  // -1 past the end
  GeData* DataAt(Int32 index);
  GeData const* DataAt(Int32 index) const;  // null past the end
  void Merge(BaseContainer const& from);    // SetData for every entry, in order
  Bool CopyTo(BaseContainer* dest, COPYFLAGS = {}, AliasTrans* = nullptr) const;
  UInt32 GetDirty() const;                      // rises with every write that changes something; never copied
  Bool operator==(BaseContainer const&) const;  // ids and values in order

 private:
  friend class BaseList2D;
  friend class HyperFile;
  friend struct NodeCore;
  Int32 Find(Int32 id) const;  // index of the first entry, -1 when absent
  void Store(Int32 id, GeData&&);
  void Adopt();    // containers inside report their changes here
  void Touched();  // something changed: tells the container around this one, or the node

  Int32 mId = 0;
  std::atomic<UInt32> mDirty{1};
  BaseContainer* mOuter = nullptr;
  BaseList2D* mNode = nullptr;  // set in a node's own container
  std::vector<Int32> mIds;      // apart from the values: searching reads nothing else
  std::vector<GeData> mValues;
};
// top-level entries in order, values writable
class BrowseContainer {
 public:
  explicit BrowseContainer(BaseContainer*);
  explicit BrowseContainer(BaseContainer const*);  // null = no entries
  Bool GetNext(Int32* id, GeData** value);         // false after the last

 private:
  BaseContainer* mContainer;
  Int32 mNext = 0;
};
