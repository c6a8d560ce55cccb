/*
 * Holds which polygons a named selection tag covers, as an owned copy of that tag's BaseSelect.
 * Without a copy mFull alone answers: true for an empty name, false when no tag matched. The
 * queries ask mSelection first and fall back to mFull.
 */
#include "conversion/PolygonSelection.h"

#include "cinema/BaseObject.h"
#include "cinema/BaseTag.h"
#include "cinema/NodeTypes.h"

namespace Kestal::Nubrix {

static BaseSelect* copySelection(BaseSelect const* source) {
  BaseSelect* copy = source ? BaseSelect::Alloc() : nullptr;
  if (copy) copy->Merge(*source);
  return copy;
}

PolygonSelection::PolygonSelection(BaseObject* object, ::String const& name) : mFull(name.IsEmpty()) {
  if (!object || mFull) return;
  for (BaseTag* tag = object->GetFirstTag(); tag; tag = tag->GetNext())
    if (tag->IsInstanceOf(NodeType::SelectionTag) && tag->GetName() == name) {
      // The first matching tag wins, even if a later one has the same name. The copy keeps the
      // answers independent of later edits to the tag.
      mSelection = copySelection(static_cast<SelectionTag*>(tag)->GetBaseSelect());
      return;
    }
}

PolygonSelection::PolygonSelection(PolygonSelection const& other)
    : mSelection(copySelection(other.mSelection)), mFull(other.mFull) {}

// Taking the pointer and leaving null behind keeps the two destructors from freeing one selection
// twice.
PolygonSelection::PolygonSelection(PolygonSelection&& other) noexcept
    : mSelection(std::exchange(other.mSelection, nullptr)), mFull(other.mFull) {}

PolygonSelection& PolygonSelection::operator=(PolygonSelection const& other) {
  if (this == &other) return *this;
  BaseSelect* copy = copySelection(other.mSelection);
  BaseSelect::Free(mSelection);
  mSelection = copy;
  mFull = other.mFull;
  return *this;
}

PolygonSelection::~PolygonSelection() { BaseSelect::Free(mSelection); }

bool PolygonSelection::isIndexSelected(int polygon) const {
  return mSelection ? mSelection->IsSelected(polygon) : mFull;
}

bool PolygonSelection::isEmpty() const { return mSelection ? mSelection->GetCount() == 0 : !mFull; }

}
