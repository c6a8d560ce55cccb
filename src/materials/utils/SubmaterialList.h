#pragma once

#include <unordered_map>

#include "cinema/Forward.h"
#include "foundation/Optional.h"
#include "foundation/Stack.h"
#include "nubrix/Forward.h"

namespace Kestal::Nubrix {

class UndoHandle;
struct DisplacementMaterialData;

// For materials that use others
bool canBeSubmaterial(BaseList2D const&);  // any material but portals, which mark openings
BaseMaterial* getSubmaterial(BaseContainer const&, int parameterId, BaseDocument*);  // null: none is linked
DisplacementMaterialData getSubmaterialDisplacement(BaseMaterial*, MaterialPool&, BaseThread*);

// Materials that others use, each once and in the order of adding, with the parameters that link it. It points into a
// document and holds as long as nobody edits that.
class SubmaterialList {
 public:
  struct ParentLink {
    BaseMaterial* parent = nullptr;
    int parameterId = 0;
  };
  using ParentLinks = Stack<ParentLink, HybridAllocator<ParentLink, 1>>;
  struct Entry {
    BaseMaterial* material = nullptr;  // never null
    ParentLinks parents;               // none: a material that was added itself
  };

  void add(BaseMaterial& material) { getParents(material); }
  void addLink(BaseMaterial* parent, BaseMaterial* child, int parameterId);  // without a child: nothing
  void addLink(BaseMaterial* parent, int parameterId);  // the material that the parent's parameter links
  Optional<ParentLinks> operator[](BaseMaterial*) const;
  Entry const* begin() const { return mEntries.begin(); }
  Entry const* end() const { return mEntries.end(); }
  Stack<Entry> const& materials() const { return mEntries; }

  // Lets copies use each other as their sources do. A source without a copy, or with a null one, changes nothing.
  void restoreLinksOnMappedMaterials(std::unordered_map<BaseMaterial*, BaseMaterial*> const& copies, UndoHandle*) const;

 private:
  ParentLinks& getParents(BaseMaterial&);  // of an entry that is made when it is missing

  Stack<Entry> mEntries;
  std::unordered_map<BaseMaterial*, int> mIndices;
};

// Materials with all that they use, directly or through others, also where links form a circle.
class SubmaterialClosure {
 public:
  explicit SubmaterialClosure(bool enabledOnly) : mEnabledOnly(enabledOnly) {}
  void addClosure(BaseMaterial*);
  SubmaterialList const& links() const { return mLinks; }

 private:
  bool mEnabledOnly;  // as materials are asked
  SubmaterialList mLinks;
};

}
