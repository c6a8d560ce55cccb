#pragma once

#include "cinema/BaseSelect.h"
#include "cinema/String.h"
#include "nubrix/Forward.h"

namespace Kestal::Nubrix {

// Polygons that a texture tag's restriction names: all without a name, none when no selection has it.
class PolygonSelection {
 public:
  PolygonSelection(BaseObject*, ::String const& name);
  PolygonSelection(PolygonSelection const&);
  PolygonSelection(PolygonSelection&&) noexcept;
  PolygonSelection& operator=(PolygonSelection const&);
  ~PolygonSelection();
  bool isIndexSelected(int polygon) const;
  bool isEmpty() const;
  bool isFullSelection() const { return !mSelection && mFull; }

 private:
  BaseSelect* mSelection = nullptr;
  bool mFull = false;
};

}
