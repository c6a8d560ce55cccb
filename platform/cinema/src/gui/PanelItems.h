#pragma once

#include <memory>
#include <vector>

#include "cinema/BaseContainer.h"
#include "cinema/DescID.h"

// What a panel shows, before there are widgets: the entries of a description in the order of the screen.
struct PanelItem {
  DescID id, group;        // group: the one around it; empty at the top
  BaseContainer settings;  // the description's entry
  Bool isHidden = false;   // by itself or by a group above
  // What shares the line: the switch in a group's bar, the texture behind a number or a colour, more
  // check boxes.
  std::vector<PanelItem> beside;
  std::vector<PanelItem> items;  // of a group

  Bool IsGroup() const { return id[0].dataType == DataType::Group; }
  Bool HasSlot() const;                        // for a texture
  Bool IsShown() const;                        // of a group: its bar
  Bool LooksAs(PanelItem const& other) const;  // without the items of a group
};

// What the nodes have in common. The root is no group of its own; beside it stands their name.
PanelItem ReadPanelItems(AtomArray const& nodes);
