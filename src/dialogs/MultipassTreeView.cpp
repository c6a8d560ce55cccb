/*
 * Gives the tree view its rows, check boxes, dragging and context menu for the passes of a
 * document. The rows are the document's own nodes: root is the list head, its main node is the
 * single top row, and the passes hang below that. The user pointer is the dialog, which is told
 * when the selection or a name changes. Changes to the document are recorded in an undo group that
 * is ended before EventAdd announces them. Passes come in through InsertObject or addByMenu, and
 * new ones from the catalogue or the menu are then selected by selectAdded.
 */
#include "dialogs/MultipassTreeView.h"

#include "cinema/GeResource.h"
#include "cinema/GeUserArea.h"
#include "cinema/GuiColors.h"
#include "cinema/MainLoop.h"
#include "cinema/NodeMessages.h"
#include "dialogs/MultipassDialog.h"
#include "foundation/UniqueNameGenerator.h"
#include "menu/CommandIds.h"
#include "renderer/Multipass.h"
#include "utils/Converter.h"
#include "utils/NodeUtils.h"

namespace Kestal::Nubrix {

using namespace Multipass;

namespace {

enum Column : Int32 { EnabledColumn, FilterColumn, NameColumn };
// Bits that are combined: 3 is a ticked box that can be changed, 1 a ticked box that cannot.
enum Check : Int32 { Ticked = 1, Editable = 2 };

// Entries of the context menu
constexpr Int32 HOST_REMOVE = 900000, HOST_REMOVE_ALL = 900001, REMOVE = 900010, REMOVE_ALL = 900011;
// Type 5 has the menu id 900115, and ContextMenuCall subtracts the base to get the 5 back.
constexpr Int32 FIRST_PASS = 900110;  // and the type of the pass

using UniqueNames = UniqueNameGenerator<false>;

GeListHead& getList(void* root) { return *static_cast<GeListHead*>(root); }
BaseList2D& getNode(void* item) { return *static_cast<BaseList2D*>(item); }
// The node that stands for the list as a whole. It is not among the nodes that GetFirst of the
// list leads to, so loops over the passes do not meet it.
BaseList2D* getTop(void* root) { return root ? static_cast<BaseList2D*>(getList(root).GetMain()) : nullptr; }
BaseContainer& getParameters(BaseList2D& node) { return *node.GetDataInstance(); }
bool isListOn(void* root) { return getParameters(*getTop(root)).GetBool(PassListParameter::Enabled); }

// Climbs from below to the root of its branch. A null below gives false.
bool isSameOrAbove(GeListNode const& node, GeListNode const* below) {
  while (below && below != &node) below = below->GetUp();
  return below;
}

void deleteNode(GeListNode* node, UndoHandle& undo) {
  // The undo entry has to be made while the node is still in its place. After this function
  // neither the node nor what was in it may be used.
  undo.addUndo(UNDOTYPE::DELETEOBJ, node);
  node->Remove();
  BaseList2D::FreeNode(static_cast<BaseList2D*>(node));
}

UniqueNames collectNames(GeListHead& passes) {
  UniqueNames names(L"@#", 0);
  for (Detail::C4DNodeIterator<GeListNode> node(passes.GetFirst()); node; ++node)
    names.insert(Converter::convertString(static_cast<BaseList2D*>(*node)->GetName()));
  return names;
}

// The pass and all in it now belong to the list.
void finishInserting(GeListNode& added, UniqueNames* names) {
  // Keeps the walk to the added node and what is in it; its neighbours were in the list before.
  constexpr int WITH_CHILDREN = 1;
  for (Detail::C4DNodeIterator<GeListNode> node(&added, WITH_CHILDREN); node; ++node) {
    auto& pass = static_cast<BaseList2D&>(**node);
    // Without names the pass was only moved and keeps its own. A new name is entered at once, so
    // that two passes of the same name added together also end up different.
    if (names) {
      String const name = names->previewNextUnique(Converter::convertString(pass.GetName()));
      names->insert(name);
      ::String shown;
      Converter::ConvertString(name, shown);
      pass.SetName(shown);
    }
    // Done for moved passes too, not only for new ones.
    RetrievePrivateData answer;
    if (pass.Message(NodeMessage::PrivateData, &answer) && answer.data)
      static_cast<BasePassInterface*>(answer.data)->passInserted(pass);
  }
}

// Edits one node, as one undo step.
template<class F> void edit(BaseList2D& node, C4DUndoType type, F const& change) {
  UndoHandle undo(node, UndoHandle::Mode::OwnGroup);
  // The undo entry stores the state before the change, so it must come first. A node without a
  // document is changed without an event.
  undo.addUndo(type, &node);
  change();
  undo.reset();
  if (node.GetDocument()) EventAdd();
}

}

// For a moved pass isNew is false: it keeps its name and gets no NEWOBJ entry, since makeFromPass
// has already recorded the move.
struct MultipassTreeView::NewItem {
  GeListNode* node;
  bool isNew;
};

// The cast takes away const because the container is fetched through a non-const node; it is only
// read here.
bool MultipassTreeView::isFolder(GeListNode const& node) {
  return static_cast<BaseList2D&>(const_cast<GeListNode&>(node)).GetDataInstance()->GetInt32(PassParameter::Type, -1) ==
         Int32(RenderPassType::Folder);
}

// --- rows ---

// The window shows the passes of another document only once it was told.
void* MultipassTreeView::GetFirst(void* root, void*) {
  // The comparison comes before root is used, so a list that is no longer the current one is not
  // touched. The result is the one top row; GetDown leads from there to the passes.
  return root && root == MultipassDialog::getPassesHead() ? getTop(root) : nullptr;
}
void* MultipassTreeView::GetDown(void* root, void*, void* item) {
  // The passes are not children of the top node but entries of the list head, so this step has to
  // be made by hand.
  return item == getTop(root) ? getList(root).GetFirst() : getNode(item).GetDown();
}
void* MultipassTreeView::GetNext(void* root, void*, void* item) {
  return item == getTop(root) ? nullptr : getNode(item).GetNext();
}
void* MultipassTreeView::GetPred(void* root, void*, void* item) {
  return item == getTop(root) ? nullptr : getNode(item).GetPred();
}
Int32 MultipassTreeView::GetHeaderColumnWidth(void*, void*, Int32 column, GeUserArea* area) {
  return column == NameColumn ? -1 : area->TextWidth(column == EnabledColumn ? "Enbl" : "Fltr");
}

// What is not rendered is grey.
void MultipassTreeView::GetColors(void* root, void*, void* item, GeData* normal, GeData*) {
  // One disabled folder above is enough to make a pass grey, and so is a list that is switched
  // off.
  bool isOn = isListOn(root);
  if (item != getTop(root))
    for (GeListNode const* node = &getNode(item); node; node = node->GetUp()) isOn &= !node->HasBits(NodeBit::Disabled);
  if (!isOn) *normal = GuiColor::Disabled;
}

Bool MultipassTreeView::GetItemIcon(void* root, void* user, void* item, NodeIcon& icon) {
  if (item == getTop(root)) return FindIcon(CommandId::RenderPasses, icon);
  RenderPassType const type{getParameters(getNode(item)).GetInt32(PassParameter::Type, -1)};
  return static_cast<MultipassDialog*>(user)->icons.get(type, icon);
}

::String MultipassTreeView::GetTip(void* root, void*, void* item, Int32 column) {
  if (column == EnabledColumn) return LoadSymbolString("NUBRIX_PASS_ENABLED");
  if (column == FilterColumn) return LoadSymbolString("NUBRIX_PASS_FILTERED");
  if (!item || item == getTop(root)) return {};
  return StaticPassesTreeView::explain(RenderPassType(getParameters(getNode(item)).GetInt32(PassParameter::Type, -1)));
}

Bool MultipassTreeView::IsSelected(void*, void*, void* item) { return getNode(item).HasBits(NodeBit::Selected); }

void MultipassTreeView::Select(void* root, void* user, void* item, Int32 mode) {
  // The numbers are those the tree view passes as mode; selectAdded relies on New being 0.
  enum Mode { New, Add, Remove };
  BaseList2D& node = getNode(item);
  if (mode == New) {
    // Cleared separately, since the loop starts below the top row.
    getTop(root)->ClearBits(NodeBit::Selected);
    for (Detail::C4DNodeIterator<GeListNode> pass(getList(root).GetFirst()); pass; ++pass)
      (*pass)->ClearBits(NodeBit::Selected);
  }
  mode == Remove ? node.ClearBits(NodeBit::Selected) : node.SetBits(NodeBit::Selected);
  // Also ends the state in which the dialog shows the list for want of a selection.
  if (user) static_cast<MultipassDialog*>(user)->updateDescription(mode == Remove ? nullptr : &node);
}

Bool MultipassTreeView::IsOpened(void* root, void*, void* item) {
  return item == getTop(root) || getNode(item).HasBits(NodeBit::Open);
}
void MultipassTreeView::Open(void* root, void*, void* item, Bool on) {
  // The top row counts as open in IsOpened whatever its bits say, so there is nothing to store for
  // it.
  if (item != getTop(root)) on ? getNode(item).SetBits(NodeBit::Open) : getNode(item).ClearBits(NodeBit::Open);
}

::String MultipassTreeView::GetName(void*, void*, void* item) {
  ::String const name = getNode(item).GetName();
  return name.IsEmpty() ? getNode(item).GetTypeName() : name;
}
void MultipassTreeView::SetName(void* root, void* user, void* item, ::String const& name) {
  BaseList2D& node = getNode(item);
  // The top row cannot be renamed, and a name that stays the same makes no undo step.
  if (item == getTop(root) || name == node.GetName()) return;
  edit(node, UNDOTYPE::CHANGE_SMALL, [&] { node.SetName(name); });
  if (user) static_cast<MultipassDialog*>(user)->updateDescription();
}

// --- check boxes ---

Int32 MultipassTreeView::IsChecked(void* root, void*, void* item, Int32 column) {
  BaseList2D& node = getNode(item);
  bool const isTop = item == getTop(root), isFilter = column == FilterColumn;
  if (column != EnabledColumn && !isFilter) return Editable;
  // The top row has no filter of its own: that box is ticked and fixed. Its enabled box is the
  // switch of the whole list and can be changed in either state.
  if (isTop) return isFilter ? Ticked : Editable | (isListOn(root) ? Ticked : 0);
  auto const isOn = [&](BaseList2D& pass) {
    // A pass without a stored filter value counts as filtered. Enabled is the absence of the
    // Disabled bit.
    return isFilter ? getParameters(pass).GetBool(PassParameter::Filter, true) : !pass.HasBits(NodeBit::Disabled);
  };
  // What a folder switches off cannot be switched on in it.
  bool canEdit = isFilter || isListOn(root);
  for (GeListNode* folder = node.GetUp(); folder; folder = folder->GetUp())
    canEdit &= isOn(static_cast<BaseList2D&>(*folder));
  // An enabled pass in a disabled folder gives 1: its tick remains, but the box is locked. Once
  // the folder is enabled, and the list too, it gives 3.
  return (isOn(node) ? Ticked : 0) | (canEdit ? Editable : 0);
}

void MultipassTreeView::SetCheck(void* root, void* user, void* item, Int32 column, Bool on, BaseContainer const&) {
  BaseList2D& node = getNode(item);
  // IsChecked decides what may be changed, so a locked box is ignored here as well. A box that
  // already has the wanted state makes no undo step.
  Int32 const state = IsChecked(root, user, item, column);
  if (!(state & Editable) || Bool(state & Ticked) == on) return;
  if (item == getTop(root)) {
    edit(node, UNDOTYPE::CHANGE_SMALL, [&] { node.SetParameter(DescID(PassListParameter::Enabled), on); });
  } else if (column == FilterColumn) {
    edit(node, UNDOTYPE::CHANGE_SMALL, [&] { getParameters(node).SetBool(PassParameter::Filter, on); });
  } else if (column == EnabledColumn) {
    // The bit means the opposite of the box, and bits need their own kind of undo entry.
    edit(node, UNDOTYPE::Bits, [&] { on ? node.ClearBits(NodeBit::Disabled) : node.SetBits(NodeBit::Disabled); });
  }
}

// --- dragging and adding ---

// Whoever adds the first pass wants to get it.
static void switchOnForFirst(BaseList2D& top, UndoHandle& undo) {
  // Uses the caller's undo group, so that one undo takes back the pass and the switch together.
  // Callers must find out whether the list is empty before they insert.
  if (getParameters(top).GetBool(PassListParameter::Enabled)) return;
  undo.addUndo(UNDOTYPE::CHANGE_SMALL, &top);
  top.SetParameter(DescID(PassListParameter::Enabled), true);
}

Int32 MultipassTreeView::GetDragType(void* root, void*, void* item) {
  return item == getTop(root) ? -1 : PassDrag::Node;
}
Int32 MultipassTreeView::DragStart(void* root, void*, void* item) {
  constexpr Int32 ALLOW_AND_SELECT = 3;
  return item == getTop(root) ? 0 : ALLOW_AND_SELECT;
}

Int32 MultipassTreeView::AcceptDragObject(void* root, void* user, void* item, Int32 type, void*, Bool& allowCopy) {
  constexpr Int32 ALWAYS_COPIES = 0x40000000;
  if (type != PassDrag::Node && type != PassDrag::Catalogue) return 0;
  allowCopy = true;
  // A catalogue row has no node in the document that could be moved.
  Int32 const extra = type == PassDrag::Catalogue ? ALWAYS_COPIES : 0;
  // On the top row the pass becomes the first of the list. The null item, below the rows, is
  // answered next and means the end; it must be dealt with before the lines that look into the
  // item.
  if (item == root || item == getTop(root)) return Under | extra;
  if (!item) return After | extra;
  // Asked before the folder test: the upper edge of a folder's row means in front of it, the rest
  // of the row means into it.
  if (static_cast<MultipassDialog*>(user)->isPointerAtTop(item)) return Before | extra;
  return (isFolder(getNode(item)) ? Under : After) | extra;
}

MultipassTreeView::NewItem MultipassTreeView::makeFromPass(GeListNode& pass, bool copies, UndoHandle& undo) const {
  if (!copies) {
    // Recorded before the removal, while the old place is still known. Until InsertObject puts it
    // back the pass belongs to no list.
    undo.addUndo(UNDOTYPE::HIERARCHY_PSR, &pass);
    pass.Remove();
    return {&pass, false};
  }
  // Links between the copied passes lead to the copies.
  AutoAlloc<AliasTrans> translation;
  bool const translates = translation && translation->Init(pass.GetDocument());
  // The translation collects the links during cloning and redirects them afterwards, hence the
  // order. If it could not be set up the pass is still cloned without it. A failed clone gives a
  // null node, which InsertObject skips.
  C4DAtom* const copy = pass.GetClone(COPYFLAGS::None, translates ? &*translation : nullptr);
  if (translates) translation->Translate(true);
  return {static_cast<GeListNode*>(copy), true};
}

Stack<MultipassTreeView::NewItem> MultipassTreeView::makeFromCatalogue(void* drag) const {
  Stack<NewItem> items;
  auto& rows = *static_cast<StaticPassesTreeView::PassTreeDrag*>(drag);
  GeListNode* folder = nullptr;  // of the category whose passes follow
  for (auto row = rows.getNext(); row.node; row = rows.getNext()) {
    // Forgotten even if the header of the next category was not dragged. With header A, its pass
    // A1 and then B1 without header B, the result is folder A with A1 in it and B1 on its own.
    if (row.passedLevel == 0) folder = nullptr;
    RenderPassType const type = row.node->isHeader ? RenderPassType::Folder : RenderPassType(row.node->id);
    // From the release on nobody owns the pass until it is in a folder or in the list, so the
    // caller has to insert what it gets back.
    BaseObject* const pass = BasePassInterface::createPassNode(type).release();
    if (!pass) continue;
    pass->SetName(row.node->name);
    // The set belongs to the dialog and is shared with the catalogue, so a category that is open
    // there arrives as an open folder.
    if (type == RenderPassType::Folder && mOpened.contains(row.node->id)) pass->SetBits(NodeBit::Open);
    // Such a pass is not an item of its own: it travels within its folder, and finishInserting
    // reaches it from there.
    if (folder && row.node->level > 0) {
      pass->InsertAsLastChild(folder);
      continue;
    }
    items.push_back({pass, true});
    folder = row.node->isHeader ? pass : nullptr;
  }
  return items;
}

void MultipassTreeView::InsertObject(void* root, void* user, void* item, Int32 type, void* object, Int32 mode,
                                     Bool copy) {
  if (!root || !object || (mode != Before && mode != After && mode != Under)) return;
  GeListHead& passes = getList(root);
  BaseList2D* const top = getTop(root);
  auto* target = item == root ? nullptr : static_cast<GeListNode*>(item);
  auto* const dragged = type == PassDrag::Node ? static_cast<GeListNode*>(object) : nullptr;
  // A folder moved into itself would cut its branch off from the list. A copy is a separate node
  // and may go there.
  if (dragged && !copy && isSameOrAbove(*dragged, target)) return;

  // Names and emptiness are taken before makeFromPass removes the dragged pass. Moving the only
  // pass therefore does not count as adding the first one.
  UniqueNames names = collectNames(passes);
  bool const isFirst = !passes.GetFirst();
  UndoHandle undo(*top, UndoHandle::Mode::OwnGroup);
  Stack<NewItem> items;
  if (dragged) items.push_back(makeFromPass(*dragged, copy, undo));
  if (type == PassDrag::Catalogue) items = makeFromCatalogue(object);
  for (NewItem const& added : items) {
    if (!added.node) continue;
    // One behind the other, from the place of the first on
    if (!target)
      passes.InsertLast(added.node);
    else if (target == top)
      passes.InsertFirst(added.node);
    else if (mode == Under)
      added.node->InsertUnder(target);
    else
      mode == After ? added.node->InsertAfter(target) : added.node->InsertBefore(target);
    // After t, the items a, b, c become t, a, b, c, because each is the target of the next. Before
    // t the target stays, and inserting each directly in front of it gives a, b, c, t. Under a
    // folder or the top row the first item goes to the front and the others follow it. Without a
    // target each goes to the end.
    if (target && (mode != Before || target == top)) {
      target = added.node;
      mode = After;
    }
    finishInserting(*added.node, added.isNew ? &names : nullptr);
    // A new node can only be recorded once it is in the document.
    if (added.isNew) undo.addUndo(UNDOTYPE::NEWOBJ, added.node);
  }
  // Its parameters are the next that the user looks for.
  if (type == PassDrag::Catalogue && !items.empty()) selectAdded(root, user, *items.back().node, undo);
  if (isFirst && !items.empty()) switchOnForFirst(*top, undo);
  undo.reset();
  if (top->GetDocument()) EventAdd();
}

// In sight, and the only one that is selected. Undone, the document is selected and folded as before.
void MultipassTreeView::selectAdded(void* root, void* user, GeListNode& added, UndoHandle& undo) {
  BaseList2D* const top = getTop(root);
  // The bits of all nodes that Select will clear are recorded first; afterwards the old selection
  // would be lost.
  if (top->HasBits(NodeBit::Selected)) undo.addUndo(UNDOTYPE::Bits, top);
  for (Detail::C4DNodeIterator<GeListNode> pass(getList(root).GetFirst()); pass; ++pass)
    if ((*pass)->HasBits(NodeBit::Selected)) undo.addUndo(UNDOTYPE::Bits, *pass);
  for (GeListNode* folder = added.GetUp(); folder; folder = folder->GetUp()) {
    // Folders that are open already need neither a change nor an undo entry.
    if (folder->HasBits(NodeBit::Open)) continue;
    undo.addUndo(UNDOTYPE::Bits, folder);
    Open(root, user, folder, true);
  }
  Select(root, user, &added, 0);
}

// --- removing ---

void MultipassTreeView::DeletePressed(void* root, void* user) {
  if (!root) return;
  // Nodes are about to be freed, and other threads could still be reading them.
  StopAllThreads();
  GeListHead& passes = getList(root);
  UndoHandle undo(*getTop(root), UndoHandle::Mode::OwnGroup);
  bool hasDeleted = false;
  // Starts below the top row, so the list itself is not deleted even when it is selected.
  for (Detail::C4DNodeIterator<GeListNode> pass(passes.GetFirst()); pass;) {
    GeListNode* const node = *pass;
    if (!node->HasBits(NodeBit::Selected)) {
      ++pass;
      continue;
    }
    // On with what follows it: what lies below goes along.
    GeListNode* next = node;
    while (next && !next->GetNext()) next = next->GetUp();
    // Worked out before the node is freed. If b is the last pass in folder F and G comes after F,
    // b has no next, so the search climbs to F and goes on with G. At the end of the list this is
    // null and the loop ends.
    pass = Detail::C4DNodeIterator<GeListNode>(next ? next->GetNext() : nullptr);
    deleteNode(node, undo);
    hasDeleted = true;
  }
  undo.reset();
  if (hasDeleted) EventAdd();
  if (user) static_cast<MultipassDialog*>(user)->updateDescription(nullptr);
}

void MultipassTreeView::CreateContextMenu(void* root, void*, void* item, Int32 column, BaseContainer& menu) {
  constexpr Int32 TITLE = 1, MENU_BAR = -42;
  ::String const remove = menu.GetString(HOST_REMOVE), removeAll = menu.GetString(HOST_REMOVE_ALL);
  // The titles had to be read first, because the host's own entries are thrown away here.
  menu = {};

  // The catalogue, a submenu for each category
  Int32 submenuId = FIRST_PASS + BasePassInterface::getNumberOfPasses();
  BaseContainer submenu;
  auto const closeSubmenu = [&] {
    // Submenu ids start behind those of the passes: with 40 passes the first is 900150. An empty
    // submenu is not added, and the exchange leaves an empty one for what follows.
    if (submenu.DataAt(0)) menu.SetContainer(submenuId++, std::exchange(submenu, {}));
  };
  for (auto const& node : StaticPassesTreeView::getNodes()) {
    if (node.level == 0) closeSubmenu();
    if (node.isHeader)
      submenu.SetString(TITLE, "Add " + node.name + " pass");
    else
      (node.level > 0 ? submenu : menu).SetString(FIRST_PASS + node.id, node.name);
  }
  if (column == MENU_BAR) return;
  menu.Append(0, ::String());
  bool const canRemove = item && item != getTop(root);
  // The ending &d& greys the entry out. It applies when no row or the top row was clicked.
  menu.SetString(REMOVE, canRemove ? remove : remove + "&d&");
  menu.SetString(REMOVE_ALL, removeAll);
}

Bool MultipassTreeView::ContextMenuCall(void* root, void* user, void* item, Int32, Int32 command) {
  if (!root) return false;
  GeListHead& passes = getList(root);
  // A click on the top row counts as one on no pass: additions go to the end of the list, and
  // REMOVE deletes nothing.
  GeListNode* const clicked = item == getTop(root) ? nullptr : static_cast<GeListNode*>(item);
  if (command == REMOVE || command == REMOVE_ALL) {
    StopAllThreads();
    UndoHandle undo(*getTop(root), UndoHandle::Mode::OwnGroup);
    if (command == REMOVE && clicked) deleteNode(clicked, undo);
    while (command == REMOVE_ALL && passes.GetFirst()) deleteNode(passes.GetFirst(), undo);
    undo.reset();
    EventAdd();
  } else if (!addByMenu(passes, user, clicked, command - FIRST_PASS)) {
    return false;
  }
  if (user) static_cast<MultipassDialog*>(user)->updateTree();
  // Reads the selection from the nodes again, as the pass shown before may have been deleted.
  if (user) static_cast<MultipassDialog*>(user)->updateDescription();
  return true;
}

bool MultipassTreeView::addByMenu(GeListHead& passes, void* user, GeListNode* clicked, Int32 type) {
  // Command 900110 gives type 0 and is refused. False means that the command is not one of these,
  // and ContextMenuCall passes that on.
  bool const isKnown = type > 0 && type < BasePassInterface::getNumberOfPasses();
  if (!isKnown && type != Int32(RenderPassType::Folder)) return false;
  BaseObject* const pass = BasePassInterface::createPassNode(RenderPassType(type)).release();
  // The command was recognised, so the answer is true even though nothing is added.
  if (!pass) return true;
  bool const isFirst = !passes.GetFirst();
  if (!clicked)
    passes.InsertLast(pass);
  else
    isFolder(*clicked) ? pass->InsertAsLastChild(clicked) : pass->InsertAfter(clicked);
  UndoHandle undo(*getTop(&passes), UndoHandle::Mode::OwnGroup);
  undo.addUndo(UNDOTYPE::NEWOBJ, pass);
  // Needs the pass in its place, since it opens the folders above it.
  selectAdded(&passes, user, *pass, undo);
  if (isFirst) switchOnForFirst(*getTop(&passes), undo);
  undo.reset();
  EventAdd();
  return true;
}

}
