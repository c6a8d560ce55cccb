/*
 * Provides the default behaviour of a tree's callbacks and the view class that passes its calls on
 * to the TreeArea inside its gadget. The defaults describe a tree without items, selection,
 * dragging or editing, so a plug-in overrides just the parts it supports. Show connects root,
 * callbacks and user data with the area; the other view functions work on that same area and hold
 * no state here.
 */
#include "cinema/TreeView.h"

#include "cinema/GeUserArea.h"
#include "cinema/src/gui/Tree.h"

// --- what a tree does by itself ---

TreeViewFunctions::~TreeViewFunctions() = default;
void* TreeViewFunctions::GetFirst(void*, void*) { return nullptr; }
void* TreeViewFunctions::GetDown(void*, void*, void*) { return nullptr; }
void* TreeViewFunctions::GetNext(void*, void*, void*) { return nullptr; }
void* TreeViewFunctions::GetPred(void*, void*, void*) { return nullptr; }
// Measures what GetName returns, so overriding the name also adapts the width: a text of 42 pixels
// gives 52. The column is ignored, so columns that show something else need their own override.
Int32 TreeViewFunctions::GetColumnWidth(void* root, void* user, void* item, Int32, GeUserArea* area) {
  constexpr Int32 Air = 10;
  return area->TextWidth(GetName(root, user, item)) + Air;
}
Int32 TreeViewFunctions::GetHeaderColumnWidth(void*, void*, Int32, GeUserArea*) { return -1; }
Int32 TreeViewFunctions::GetLineHeight(void*, void*, void*, Int32, GeUserArea*) { return 15; }
// Leaving both values untouched keeps the view's own colours.
void TreeViewFunctions::GetColors(void*, void*, void*, GeData*, GeData*) {}
void TreeViewFunctions::DrawCell(void*, void*, void*, TreeCell const&) {}
void TreeViewFunctions::DrawHeaderCell(void*, void*, TreeCell const&) {}
Bool TreeViewFunctions::IsSelected(void*, void*, void*) { return false; }
void TreeViewFunctions::Select(void*, void*, void*, Int32) {}
// Paired with an Open that does nothing, this keeps items permanently open; to let them collapse,
// override both.
Bool TreeViewFunctions::IsOpened(void*, void*, void*) { return true; }
void TreeViewFunctions::Open(void*, void*, void*, Bool) {}
String TreeViewFunctions::GetName(void*, void*, void*) { return {}; }
void TreeViewFunctions::SetName(void*, void*, void*, String const&) {}
// An address identifies an item only while it lives and may be reused after it is freed. Override
// this where ids have to outlast the items.
Int64 TreeViewFunctions::GetId(void*, void*, void* item) { return item ? Int64(item) : -1; }
Int32 TreeViewFunctions::IsChecked(void*, void*, void*, Int32) { return 0; }
void TreeViewFunctions::SetCheck(void*, void*, void*, Int32, Bool, BaseContainer const&) {}
// Renaming follows from false, but the default SetName discards the new name.
Bool TreeViewFunctions::DoubleClick(void*, void*, void*, Int32) { return false; }
Int32 TreeViewFunctions::GetDragType(void*, void*, void*) { return -1; }
Int32 TreeViewFunctions::DragStart(void*, void*, void*) { return 0; }
// The drag data is the item itself, which is why FreeDragData has nothing to release. An override
// that allocates data needs a matching FreeDragData.
void* TreeViewFunctions::GenerateDragData(void*, void*, void* item) { return item; }
void TreeViewFunctions::FreeDragData(void*, void*, void*) {}
// Refuses the drop and leaves allowCopy as the caller set it.
Int32 TreeViewFunctions::AcceptDragObject(void*, void*, void*, Int32, void*, Bool&) { return 0; }
void TreeViewFunctions::InsertObject(void*, void*, void*, Int32, void*, Int32, Bool) {}
void TreeViewFunctions::CreateContextMenu(void*, void*, void*, Int32, BaseContainer&) {}
Bool TreeViewFunctions::ContextMenuCall(void*, void*, void*, Int32, Int32) { return false; }
void TreeViewFunctions::DeletePressed(void*, void*) {}
Bool TreeViewFunctions::InputEvent(void*, void*, GeUserArea*, BaseContainer const&) { return false; }
Bool TreeViewFunctions::GetItemIcon(void*, void*, void*, NodeIcon&) { return false; }
String TreeViewFunctions::GetTip(void*, void*, void*, Int32) { return {}; }

// --- the view ---

static TreeArea& AreaOf(Gadget& gadget) { return static_cast<Tree&>(gadget).area; }

// AreaOf casts without a check, so the gadget behind this view has to be a Tree.
Bool TreeViewGui::Show(void* root, TreeViewFunctions* functions, void* user) {
  return AreaOf(mGadget).Show(root, functions, user);
}
void TreeViewGui::SetColumns(BaseContainer const& columns) { AreaOf(mGadget).SetColumns(columns); }
void TreeViewGui::SetColumnTitle(Int32 column, String const& text) { AreaOf(mGadget).SetColumnTitle(column, text); }
void TreeViewGui::Reload() { AreaOf(mGadget).Reload(); }
void* TreeViewGui::FocusItem() const { return AreaOf(mGadget).focus; }
// Resets the pointer and nothing else; no redraw is requested here.
void TreeViewGui::ClearFocus() { AreaOf(mGadget).focus = nullptr; }
Bool TreeViewGui::CellRect(void* item, Int32 column, Int32* x, Int32* y, Int32* w, Int32* h) const {
  return AreaOf(mGadget).FindCell(item, column, x, y, w, h);
}
Bool TreeViewGui::PointerInCell(void* item, Int32 column, Int32* x, Int32* y) const {
  return AreaOf(mGadget).FindPointer(item, column, x, y);
}
