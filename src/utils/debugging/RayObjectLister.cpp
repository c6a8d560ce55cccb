/*
 * Shows the ray objects of a render in a table that refreshes while the window is open. A render
 * calls UpdateRayObjectData, which builds rows from the frame and leaves them in mNext under mLock
 * with mHasNews set. On the main thread the timer or a document change runs InitValues, which
 * moves these rows to mShown and gives that stack to the tree view. RayObjectTreeViewFunctions
 * then serves rows, widths and drawing, with plain pointers into mShown as items.
 */
#include "utils/debugging/RayObjectLister.h"

#include <unordered_map>

#include "cinema/BaseObject.h"
#include "cinema/GeUserArea.h"
#include "cinema/GuiColors.h"
#include "renderer/RenderFrameData.h"

namespace Kestal::Nubrix {

namespace {

enum Gadget : Int32 { StatusLabel = 1000, Status, Frame, Tree };

struct Column {
  Int32 id;
  char const* title;
  Int32 headerWidth, width;
};
constexpr Column COLUMNS[] = {
    {FourCC(" man"), "Manual", 50, 50}, {FourCC("  id"), "ID", 30, 30},       {FourCC("hash"), "Hash", 120, 120},
    {FourCC("name"), "Name", 150, 150}, {FourCC("inst"), "Instance", 50, 50}, {FourCC(" pos"), "Position", 120, 150},
};
constexpr Column UNKNOWN{0, "", 100, 100};

// Gives UNKNOWN for an id that is not in the table. Both are constants of the same type at
// namespace scope, so the returned reference stays valid.
Column const& findColumn(Int32 id) {
  auto const found = std::ranges::find(COLUMNS, id, &Column::id);
  return found != std::end(COLUMNS) ? *found : UNKNOWN;
}

::String getText(RayObjectRow const& row, Int32 column) {
  constexpr Int32 DIGITS = 3;
  // The value of a builder that was fed nothing; a row with this hash shows INVALID instead of a
  // number.
  UInt64 const none = HashBuilder().value;
  switch (column) {
    case FourCC(" man"):
      return row.manual ? "MANUAL" : "C4D";
    case FourCC("  id"):
      return IntToString(row.id);
    case FourCC("hash"):
      return row.hash == none ? ::String("INVALID") : ::String(std::to_string(row.hash).c_str());
    case FourCC("name"):
      return row.name;
    case FourCC("inst"):
      return IntToString(row.instance);
    case FourCC(" pos"):
      return "(" + FloatToString(row.position.x, DIGITS) + ";" + FloatToString(row.position.y, DIGITS) + ";" +
             FloatToString(row.position.z, DIGITS) + ")";
    default:
      return {};
  }
}

Stack<RayObjectRow>& getRows(void* root) { return *static_cast<Stack<RayObjectRow>*>(root); }
RayObjectRow& getRow(void* item) { return *static_cast<RayObjectRow*>(item); }

}

// --- rows ---

void* RayObjectTreeViewFunctions::GetFirst(void* root, void*) {
  return getRows(root).empty() ? nullptr : getRows(root).begin();
}
// Rows lie side by side, so the next item is one address further; after the last row this equals
// end() and null ends the list.
void* RayObjectTreeViewFunctions::GetNext(void* root, void*, void* item) {
  RayObjectRow* const next = &getRow(item) + 1;
  return next != getRows(root).end() ? next : nullptr;
}
Int32 RayObjectTreeViewFunctions::GetColumnWidth(void*, void*, void*, Int32 column, GeUserArea*) {
  return findColumn(column).width;
}
Int32 RayObjectTreeViewFunctions::GetHeaderColumnWidth(void*, void*, Int32 column, GeUserArea* area) {
  constexpr Int32 AIR = 16;  // around bold letters
  // A title of 110 pixels gives 126 and widens a column set to 120; one of 30 gives 46 and leaves
  // a width of 50.
  return std::max(findColumn(column).headerWidth, area->TextWidth(findColumn(column).title) + AIR);
}
Int32 RayObjectTreeViewFunctions::GetLineHeight(void*, void*, void*, Int32, GeUserArea*) { return 16; }
::String RayObjectTreeViewFunctions::GetName(void*, void*, void* item) { return getRow(item).name; }
Int64 RayObjectTreeViewFunctions::GetId(void*, void*, void* item) { return getRow(item).id; }
void RayObjectTreeViewFunctions::CreateContextMenu(void*, void*, void*, Int32, BaseContainer& menu) { menu = {}; }

void RayObjectTreeViewFunctions::DrawCell(void*, void*, void* item, TreeCell const& cell) {
  constexpr Int32 MARGIN = 4;
  cell.area->UseTextColors(GuiColor::Text, GuiColor::TextBackground);
  cell.area->PutText(getText(getRow(item), cell.column), cell.x + MARGIN,
                     cell.y + (cell.h - cell.area->FontHeight()) / 2);
}

void RayObjectTreeViewFunctions::DrawHeaderCell(void*, void*, TreeCell const& cell) {
  constexpr Int32 BOLD = 2, PLAIN = 0, MARGIN = 4;
  GeUserArea& area = *cell.area;
  Int32 const right = cell.x + cell.w - 1, bottom = cell.y + cell.h - 1;
  area.UsePen(GuiColor::Background);
  area.FillBox(cell.x, cell.y, right, bottom);
  area.UseFont(BOLD);
  area.UseTextColors(GuiColor::Text, GuiColor::Background);
  area.PutText(findColumn(cell.column).title, cell.x + MARGIN, cell.y + (cell.h - area.FontHeight()) / 2);
  // DrawCell picks no font, so bold letters must not be left on for it.
  area.UseFont(PLAIN);
  area.UsePen(GuiColor::LightEdge);
  area.DrawStroke(cell.x, cell.y, right, cell.y);
  area.DrawStroke(cell.x, cell.y, cell.x, bottom);
  // Drawn after the light edges, so the two shared corners, top right and bottom left, turn dark.
  area.UsePen(GuiColor::DarkEdge);
  area.DrawStroke(right, cell.y, right, bottom);
  area.DrawStroke(cell.x, bottom, right, bottom);
}

// --- the window ---

Bool RayObjectLister::CreateLayout() {
  constexpr Int32 LINE_FRAME = 12, REFRESH = 250;
  SetTitle("RayObject Lister");
  BeginGroup(0, BFH_SCALEFIT, 2, 1);
  SetPadding(6, 4, 6, 4);
  AddLabel(StatusLabel, BFH_LEFT, "Status");
  AddLabel(Status, BFH_SCALEFIT, "Not rendering");
  EndGroup();
  BeginGroup(Frame, BFH_SCALEFIT | BFV_SCALEFIT, 1, 1, "RayObjects:");
  SetFrame(LINE_FRAME);
  BaseContainer settings, columns;
  for (Int32 const key : {FourCC("brdr"), FourCC("tvhh"), FourCC("tvfl"), FourCC("tvab")}) settings.SetBool(key, true);
  mTree = static_cast<TreeViewGui*>(AddGui(Tree, GuiId::TreeView, {}, BFH_SCALEFIT | BFV_SCALEFIT, 560, 200, settings));
  for (Column const& column : COLUMNS) columns.SetInt32(column.id, FourCC("user"));
  if (mTree) mTree->SetColumns(columns);
  EndGroup();
  // Renders do not touch the window, so it looks for new rows itself, every 250 milliseconds.
  SetTimer(REFRESH);
  mIsOpen = true;
  return InitValues();
}

Bool RayObjectLister::InitValues() {
  if (mHasNews.exchange(false)) {
    std::lock_guard const lock(mLock);
    mShown = std::move(mNext);
  }
  PutText(Status, mIsRendering ? "Rendering" : "Not rendering");
  // Items point into mShown, whose rows the move above replaces, so the tree is reloaded
  // afterwards. mShown needs no lock, being used by this method alone.
  if (mTree && mTree->Show(mShown.empty() ? nullptr : &mShown, &mFunctions, nullptr)) mTree->Reload();
  return true;
}

Bool RayObjectLister::CoreMessage(Int32 id, BaseContainer const& msg) {
  constexpr Int32 DOCUMENT_CHANGED = 604;
  if (id == DOCUMENT_CHANGED) InitValues();
  return GeDialog::CoreMessage(id, msg);
}

void RayObjectLister::Timer(BaseContainer const&) { InitValues(); }

void RayObjectLister::DestroyWindow() {
  mIsOpen = false;
  // InitValues tests this pointer, so a late call does not reach the tree of the closed window.
  mTree = nullptr;
}

void RayObjectLister::UpdateRayObjectData(RenderFrameData* frame) {
  mIsRendering = frame != nullptr;
  // The state above is stored even while the window is closed. When a render ends, the last rows
  // are left in place and stay readable.
  if (!frame || !mIsOpen) return;
  Stack<RayObjectRow> rows;
  std::unordered_map<BaseObject*, Int32> instances;
  for (auto const& [handle, object] : frame->getObjects()) {
    RayObject const* const ray = object.getRayObject();
    if (!ray) continue;
    // A missing counter starts at 0, so objects linked to A, A and B get instances 0, 1 and 0;
    // those without a link share the counter of the null key.
    rows.push_back({object.isOwned(), handle.index, UInt64(object.getHash()),
                    ray->link ? ray->link->GetName() : ::String(), instances[ray->link]++, ray->transformation.offset});
  }
  // The rows were built outside the lock, so the window waits just for a move.
  std::lock_guard const lock(mLock);
  mNext = std::move(rows);
  mHasNews = true;
}

}
