/*
 * Presents the available render passes as a tree, although they are stored as a flat list of rows
 * with levels. A header of level 0 is followed by its passes of level 1, and parents, children and
 * neighbours are found from that order alone. Selecting changes the rows themselves, while the
 * opened categories are kept in a set outside. Double clicks and drags wrap the rows in a
 * PassTreeDrag, which the receiver reads row by row.
 */
#include "dialogs/StaticPassesTreeView.h"

#include "cinema/GeResource.h"
#include "dialogs/MultipassDialog.h"

namespace Kestal::Nubrix {

using namespace Multipass;
using PassTreeNode = StaticPassesTreeView::PassTreeNode;
using Nodes = StaticPassesTreeView::Nodes;

namespace {

Nodes& getAll(void* root) { return *static_cast<Nodes*>(root); }
PassTreeNode& getNode(void* item) { return *static_cast<PassTreeNode*>(item); }
// The item must point into the root's own stack; its position there is its index.
int getIndex(void* root, void* item) { return int(static_cast<PassTreeNode*>(item) - getAll(root).begin()); }

// The nearest one of the same level on that side, below the same header.
PassTreeNode* findNeighbour(void* root, void* item, int step) {
  Nodes& nodes = getAll(root);
  for (int i = getIndex(root, item) + step; i >= 0 && i < nodes.size(); i += step) {
    // A lower level means that the category has ended on this side. From the first pass of a
    // category, a step of -1 meets the header and gives null.
    if (nodes[i].level < getNode(item).level) return nullptr;
    if (nodes[i].level == getNode(item).level) return &nodes[i];
  }
  return nullptr;
}

}

// Continues where the last call stopped. In a subtree, a header of level 0 sets the least level to
// 1, so its passes follow until the next row of level 0; a pass of level 1 sets it to 2 and comes
// alone.
StaticPassesTreeView::PassTreeDrag::Row StaticPassesTreeView::PassTreeDrag::getNext() {
  Row row;
  for (; mIndex < mNodes.size(); ++mIndex) {
    PassTreeNode const& node = mNodes[mIndex];
    // mIndex stays on this row, so further calls also answer null.
    if (mIsSubtree && node.level < mLeastLevel) return {};
    if (mIsSubtree || node.isSelected) {
      if (mLeastLevel == 0) mLeastLevel = node.level + 1;
      ++mIndex;
      row.node = &node;
      return row;
    }
    // Tells the receiver that a row of level 0 was skipped on the way, which means that an earlier
    // category has been left.
    row.passedLevel = std::min(row.passedLevel, node.level);
  }
  return row;
}

Nodes StaticPassesTreeView::getNodes() {
  Nodes nodes;
  for (int category = 0; category <= int(RenderPassCategory::Other); ++category) {
    // Passes of the category Other stand at level 0 without a header. Claiming that it has one
    // already keeps it from being added.
    bool hasHeader = category == int(RenderPassCategory::Other);
    Int32 const level = hasHeader ? 0 : 1;
    for (BasePassInfo const& pass : BasePassInterface::getAllPasses()) {
      if (int(pass.category) != category || pass.flags.has(PassFlag::Unlisted) || pass.flags.has(PassFlag::BuiltIn))
        continue;
      // The header is added just before the first listed pass, so a category with nothing to show
      // leaves no empty folder. Two listed passes give the levels 0, 1, 1.
      if (!std::exchange(hasHeader, true))
        nodes.push_back({BasePassInterface::getPassCategoryName(pass.category), category, 0, true, false});
      nodes.push_back({pass.name, Int32(pass.type), level, false, false});
    }
  }
  BasePassInfo const& folder = BasePassInterface::getPassInfo(RenderPassType::Folder);
  // Put in by hand as the last row, outside the categories.
  nodes.push_back({folder.name, Int32(folder.type), 0, false, false});
  return nodes;
}

void* StaticPassesTreeView::GetFirst(void* root, void*) { return getAll(root).empty() ? nullptr : &getAll(root)[0]; }
void* StaticPassesTreeView::GetDown(void* root, void*, void* item) {
  // Children directly follow their parent, so a look at the next row is enough.
  int const below = getIndex(root, item) + 1;
  return below < getAll(root).size() && getAll(root)[below].level > getNode(item).level ? &getAll(root)[below]
                                                                                        : nullptr;
}
void* StaticPassesTreeView::GetNext(void* root, void*, void* item) { return findNeighbour(root, item, 1); }
void* StaticPassesTreeView::GetPred(void* root, void*, void* item) { return findNeighbour(root, item, -1); }

Bool StaticPassesTreeView::IsSelected(void*, void*, void* item) { return getNode(item).isSelected; }

// A header takes the passes of its category along.
void StaticPassesTreeView::Select(void* root, void*, void* item, Int32 mode) {
  constexpr Int32 NEW = 0, REMOVE = 2;
  Nodes& nodes = getAll(root);
  if (mode == NEW)
    for (PassTreeNode& node : nodes) node.isSelected = false;
  int const index = getIndex(root, item);
  bool const isOn = mode != REMOVE;
  nodes[index].isSelected = isOn;
  // The category reaches to the next row of level 0.
  if (nodes[index].isHeader)
    for (int i = index + 1; i < nodes.size() && nodes[i].level > 0; ++i) nodes[i].isSelected = isOn;
  else if (!isOn && nodes[index].level > 0)
    for (int i = index; i >= 0; --i)
      if (nodes[i].isHeader) {
        // A selected header stands for its whole category, so it cannot stay selected once one of
        // its passes is not.
        nodes[i].isSelected = false;
        break;
      }
}

Bool StaticPassesTreeView::IsOpened(void*, void*, void* item) {
  // The set holds category ids, not rows, so what is open survives a new list of nodes.
  return getNode(item).isHeader && mOpened.contains(getNode(item).id);
}
void StaticPassesTreeView::Open(void*, void*, void* item, Bool on) {
  if (on)
    mOpened.insert(getNode(item).id);
  else
    mOpened.erase(getNode(item).id);
}

::String StaticPassesTreeView::GetName(void*, void*, void* item) { return getNode(item).name; }
Int64 StaticPassesTreeView::GetId(void* root, void*, void* item) {
  // A category number may equal a pass type, so headers are moved up by the number of rows: with
  // 40 rows, category 2 gives 42.
  return getNode(item).isHeader ? getAll(root).size() + getNode(item).id : getNode(item).id;
}

Bool StaticPassesTreeView::DoubleClick(void* root, void* user, void* item, Int32) {
  // A header adds all passes of its category, a pass only itself.
  PassTreeDrag added(getAll(root), getIndex(root, item));
  static_cast<MultipassDialog*>(user)->addPasses(added);
  return true;
}

Int32 StaticPassesTreeView::GetDragType(void*, void*, void*) { return PassDrag::Catalogue; }
Int32 StaticPassesTreeView::DragStart(void*, void*, void* item) {
  constexpr Int32 ALLOW_AND_SELECT = 3;
  return item ? ALLOW_AND_SELECT : 0;
}
// The drag refers to the rows without copying them, so they must stay in place until FreeDragData
// deletes it.
void* StaticPassesTreeView::GenerateDragData(void* root, void*, void*) { return new PassTreeDrag(getAll(root)); }
void StaticPassesTreeView::FreeDragData(void*, void*, void* data) { delete static_cast<PassTreeDrag*>(data); }

void StaticPassesTreeView::CreateContextMenu(void*, void*, void*, Int32, BaseContainer& menu) { menu = {}; }

Bool StaticPassesTreeView::GetItemIcon(void*, void* user, void* item, NodeIcon& icon) {
  return static_cast<MultipassDialog*>(user)->icons.get(
      getNode(item).isHeader ? RenderPassType::Folder : RenderPassType(getNode(item).id), icon);
}

::String StaticPassesTreeView::explain(RenderPassType type) {
  return LoadSymbolString("NUBRIX_PASS_" + IntToString(Int32(type)));
}
::String StaticPassesTreeView::GetTip(void*, void*, void* item, Int32) {
  return item && !getNode(item).isHeader ? explain(RenderPassType(getNode(item).id)) : ::String();
}

}
