#pragma once

#include <vector>

#include "cinema/BaseContainer.h"
#include "cinema/src/gui/Drag.h"

class QWidget;

// Which nodes a parameter takes: as its description says, and the node that it belongs to.
class LinkRules {
 public:
  explicit LinkRules(BaseContainer const& entry, Gadget const& gadget) : mEntry(entry), mGadget(gadget) {}
  Bool Takes(BaseList2D& node) const;
  std::vector<BaseList2D*> FindFitting(DragContent const& content) const;

  // For those who don't drag: a menu below the widget with whatever in the document fits. Null: dismissed, or
  // `cleared`.
  BaseList2D* Ask(QWidget const& below, Bool* cleared = nullptr) const;

 private:
  BaseContainer const mEntry;
  Gadget const& mGadget;
};
