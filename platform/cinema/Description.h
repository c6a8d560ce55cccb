#pragma once

#include <memory>
#include <unordered_map>
#include <vector>

#include "cinema/BaseContainer.h"
#include "cinema/C4DAtom.h"
#include "cinema/DescID.h"

// keys of an entry's container
// default: for dialogs and reset, never read for a missing value
constexpr Int32 DESC_HIDE = 15, DESC_DEFAULT = 16, DESC_MINSLIDER = 27, DESC_MAXSLIDER = 28;
namespace DescKey {
constexpr Int32 Name = 1, ShortName = 2;             // String
constexpr Int32 Minimum = 5, Maximum = 6, Step = 9;  // as the value
constexpr Int32 Animate = 10;                        // Bool
constexpr Int32 Choices = 14;                        // container: value -> label, in order
constexpr Int32 Accept = 17, Refuse = 19;            // containers: the ids of their String entries are node types
constexpr Int32 Gui = 21;                            // Int32: GuiId
constexpr Int32 OwnLine = 24;                        // Bool, on textures: not at the end of the line above
constexpr Int32 ScaleH = 30;                         // Bool: layout
constexpr Int32 Switches = 62;                       // DescIDData: the parameter this one switches
constexpr Int32 TakesShaders = 65;                   // Bool, on links
constexpr Int32 Symbol = 999;   // String, for scripts and context help; on the root the resource name
constexpr Int32 Unit = 8001;    // String: percent (0.5 is 50 %), degree (of radians), length; others as they are
constexpr Int32 Shows = 8004;   // Int32: the parameter that this one shows in another form, and changes when set
constexpr Int32 Preset = 8005;  // Bool: choosing it sets other parameters, which count from then on
constexpr Int32 Open = 8002, Last = 8006;  // Bool, of groups: starts unfolded; stands below all others
constexpr Int32 Columns = 8003;            // Int32, of groups: check boxes beside each other
constexpr Int32 Beside = 8007;             // Bool: stands in the line of the one before, without a label
}
// the plug-in's GUIs use 1000 to 1002, 9998, 9999, 10000 and up; it marks separators with 0x62706D64

// The parameters of a node: a tree of groups and entries, each with a container of settings. A description is the
// caller's own copy, so its entries may be changed.
class Description {
 public:
  Description();
  Description(Description const&) = delete;
  static Description* Alloc();
  static void Free(Description*&);
  // node type or registered description id; false when missing; keeps the single-parameter mode
  Bool LoadDescription(Int32 id);
  Bool LoadDescription(String const& name);
  Bool LoadNodes(AtomArray const&, DESCFLAGS_DESC);  // as the nodes themselves describe it
  void SetSingleId(DescID const&);
  DescID const* GetSingleId() const;  // description for one parameter; null = for all
  // writable entry by first level, null when absent; 1000491 = root
  BaseContainer* GetParameterI(DescID const&, AtomArray* = nullptr);
  Bool CompleteId(DescID&) const;  // fills data type and creator; false when absent
  // adds or replaces, at the end of the group
  Bool AddParameter(DescID const&, BaseContainer const& entry, DescID const& group);
  static BaseContainer GetDefaults(Int32 dataType);  // start entry for a data type
  Bool BrowseInit();
  Bool GetNext(BaseContainer** entry, DescID& id, DescID& group);
  void BrowseEnd();  // groups included, in order, parents first
  struct Entry {
    BaseContainer* settings = nullptr;
    DescID id;
    Entry* GetNext();
    Entry* GetDown();
  };
  Entry* GetFirstEntry();  // first entry below the root

  // Takes over the entries of another one, all or the single parameter; entries that nobody brought yet get the
  // creator, top-level parameters go below the group, when there is one.
  void Merge(Description const& other, Int32 creator = 0, DescID const& group = {});

 private:
  struct Item : Entry {
    BaseContainer data;
    Item *up = nullptr, *next = nullptr, *down = nullptr, *last = nullptr;
  };
  Item* Find(Int32 id) const;
  void Clear();
  Item* NextOf(Item const*) const;  // parents first; null after the last
  void MergeItem(Item const&, Int32 creator, DescID const& group);

  std::vector<std::unique_ptr<Item>> mItems;  // the first is the root
  std::unordered_map<Int32, Item*> mById;
  std::unique_ptr<DescID> mSingle;
  Item const* mBrowsed = nullptr;
};
