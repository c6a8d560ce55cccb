// The parameters beside the canvas follow what is selected there. Former selections can be shown again.
#include <algorithm>
#include <limits>
#include <unordered_set>

#include "cinema/AtomArray.h"
#include "cinema/AttributePanel.h"
#include "cinema/MainLoop.h"
#include "cinema/Menus.h"
#include "dialogs/MaterialNodeSystemDialog.h"
#include "materials/shaders/SharedShader.h"
#include "materials/utils/ShaderTree.h"

namespace Kestal::Nubrix::NodeSystem {

namespace {

// These repeat values of the Gadget enumeration in MaterialNodeSystemDialog.cpp, where Back is
// 1000 + 8. Both places must change together, or the wrong gadgets are enabled.
constexpr Int32 BACK = 1008, FORWARD = 1009, PARENT = 1010;  // buttons
constexpr Int32 FIRST_ENTRY = 900000;                        // of menus

Int32 getAttributeMode(BaseList2D const& node) {
  constexpr Int32 MATERIALS = 3, SHADERS = 4;
  return node.IsInstanceOf(NodeType::Shader) ? SHADERS : MATERIALS;
}

// In the host's own managers.
void selectInHost(BaseDocument& document, AtomArray const& nodes) {
  // The list must not be empty, since its first node decides the mode for all of them.
  constexpr Int32 ONLY = 0, ALSO = 1;
  Int32 const mode = getAttributeMode(static_cast<BaseList2D&>(*nodes.At(0)));
  // The first material replaces the host's selection and later ones add to it: for a material A, a
  // shader and a material B, A is set with ONLY and B with ALSO. Without a material the active one
  // is left alone.
  Int32 selection = ONLY;
  for (Int32 i = 0; i < nodes.GetCount(); ++i)
    if (nodes.At(i)->IsInstanceOf(NodeType::Material))
      document.SetActiveMaterial(static_cast<BaseMaterial*>(nodes.At(i)), std::exchange(selection, ALSO));
  ActiveObjectManager_SetObjects(mode, nodes);
}

::String getSelectionName(BaseLinkArray const& links, BaseDocument const* document) {
  ::String names;
  // Counts only the links that still lead to a node in the document. One gives "Wood", two give
  // "[Wood,Metal]", and none gives "[]".
  int count = 0;
  for (Int32 i = 0; i < links.GetCount(); ++i)
    if (BaseList2D const* const node = links.At(i, document)) {
      if (count++) names += ",";
      names += getTitle(*node);
    }
  return count == 1 ? names : "[" + names + "]";
}

// What uses a shader. One that is shared has them in several places, and so may the shares around it.
Stack<BaseList2D*> getNodeParents(BaseList2D& node) {
  // A list of work that grows while it is read, hence the index instead of iterators. If the owner
  // is a share, its instances are added to open and their owners looked up in turn; a plain
  // material or shader is a result. For a texture in a share with instances in materials A and B,
  // the result is A and B.
  Stack<BaseList2D*> parents, open{&node};
  // Keeps a node from being followed or listed twice, and so also ends the loop if shares lead
  // back to each other.
  std::unordered_set<BaseList2D*> known{&node};
  for (int i = 0; i < open.size(); ++i) {
    // Only shaders are asked for an owner, so a material gives an empty result.
    BaseList2D* const owner = open[i]->IsInstanceOf(NodeType::Shader) ? getOwner(*open[i]) : nullptr;
    if (!owner) continue;
    if (SharedShader* const shared = SharedShader::cast(owner)) {
      for (BaseShader* const instance : shared->getRepresentingInstances())
        if (known.insert(instance).second) open.push_back(instance);
    } else if (owner->IsInstanceOf(NodeType::Material) || owner->IsInstanceOf(NodeType::Shader)) {
      if (known.insert(owner).second) parents.push_back(owner);
    }
  }
  return parents;
}

// The chosen one's place, or none.
Optional<int> choose(GeDialog& dialog, Stack<::String> const& names) {
  constexpr Int32 AT_MOUSE = std::numeric_limits<Int32>::max(), FLAGS = 72;
  BaseContainer menu;
  for (int i = 0; i < names.size(); ++i) menu.Append(FIRST_ENTRY + i, names[i]);
  // Entry ids are the positions plus FIRST_ENTRY, so 900002 means the third name. An id below
  // FIRST_ENTRY gives a negative number and counts as no choice. Without names no menu opens.
  int const chosen = names.empty() ? -1 : ShowPopupMenu(&dialog, AT_MOUSE, AT_MOUSE, menu, FLAGS) - FIRST_ENTRY;
  return chosen >= 0 && chosen < names.size() ? Optional<int>(chosen) : Optional<int>();
}

}

void MaterialNodeSystemDialog::selectedNodeChanged(Flags<SelectionChangeFlag> flags) {
  Stack<NodeSystemUiNode*> const selected = mGraph.getSelected();
  // Done even while the window is closed, as the menu state does not depend on the panel.
  mCanvas.updateMenuState(selected.empty() ? nullptr : selected[0]);
  BaseList2D* const view = mGraph.getView();
  if (!mPanel) return;

  AtomArray nodes;
  for (NodeSystemUiNode const* const node : selected)
    if (BaseList2D* const attached = node->getAttachedNode()) nodes.Append(attached);
  // With the panel hidden, the parameters are shown by the host instead. This comes before the
  // substitute for an empty selection is sought below, so the host is never given a node that the
  // user did not select.
  if (mIsPanelHidden && !flags.has(SelectionChangeFlag::NotInAttributes) && nodes.GetCount())
    selectInHost(*view->GetDocument(), nodes);

  // With nothing selected the panel stays with what was in front.
  for (BaseList2D* each = view ? view->GetDown() : nullptr; each && !nodes.GetCount(); each = each->GetNext()) {
    NodeSystemUiNode const* const node = NodeSystemUiNode::cast(each);
    if (node && node->isShown() && node->getAttachedNode()) nodes.Append(node->getAttachedNode());
  }
  mPanel->SetObjectList(nodes);
  // The substitute is recorded as well. It must come before updateNavigation, which reads the
  // history and the place in it.
  if (!flags.has(SelectionChangeFlag::NotInHistory) && nodes.GetCount()) recordSelection(nodes);
  updateNavigation(nodes);
}

// --- The history

void MaterialNodeSystemDialog::recordSelection(AtomArray const& nodes) {
  constexpr std::size_t LONGEST = 22;
  BaseDocument const* const document = mGraph.getView()->GetDocument();
  // The same selection is reported many times, for instance after each change of the document; it
  // must not fill the history.
  if (mShownEntry < int(mHistory.size()) && mHistory[mShownEntry].SameTargets(nodes, document)) return;
  // A new choice after going back drops the entries that were newer. With five entries and the
  // third shown, two are erased, and the new one goes in front of the remaining three.
  mHistory.erase(mHistory.begin(), mHistory.begin() + mShownEntry);
  mShownEntry = 0;
  mHistory.emplace_front().FromAtomArray(nodes);
  if (mHistory.size() > LONGEST) mHistory.pop_back();
}

void MaterialNodeSystemDialog::updateNavigation(AtomArray const& nodes) {
  // With three entries and the newest shown, Back is enabled and Forward is not. The count is
  // tested before At(0), so an empty list is never read.
  Enable(FORWARD, mShownEntry > 0);
  Enable(BACK, mShownEntry + 1 < int(mHistory.size()));
  Enable(PARENT, nodes.GetCount() == 1 && !getNodeParents(static_cast<BaseList2D&>(*nodes.At(0))).empty());
}

void MaterialNodeSystemDialog::navigate(int entry) {
  if (entry < 0 || entry >= int(mHistory.size()) || !mGraph.getView()) return;
  mShownEntry = entry;
  selectWidgetsFor(mHistory[entry]);
  // If nodes of the entry are gone, the selection differs from what was recorded. Without the flag
  // it would become a new entry and drop the newer ones.
  selectedNodeChanged(SelectionChangeFlag::NotInHistory);
  mCanvas.Redraw();
}

void MaterialNodeSystemDialog::selectWidgetsFor(BaseLinkArray const& links) {
  BaseList2D& view = *mGraph.getView();
  NodesByAttached nodes;
  for (BaseList2D* each = view.GetDown(); each; each = each->GetNext()) {
    each->ClearBits(NodeBit::Selected);
    // Nodes without anything attached share the null key, which the search below never asks for.
    // If two nodes have the same attachment, the first one is kept.
    if (NodeSystemUiNode* const node = NodeSystemUiNode::cast(each)) nodes.try_emplace(node->getAttachedNode(), node);
  }
  // Backwards, because each node is put in front of the others: for A and B, B goes first and then
  // A before it, which restores the order A, B. A node already in front is not moved.
  for (Int32 i = links.GetCount() - 1; i >= 0; --i) {
    BaseList2D* const attached = links.At(i, view.GetDocument());
    auto const found = attached ? nodes.find(attached) : nodes.end();
    if (found == nodes.end()) continue;
    BaseList2D& node = found->second->getNode();
    if (node.GetPred()) node.InsertUnder(&view);
    node.SetBits(NodeBit::Selected);
  }
}

void MaterialNodeSystemDialog::openHistoryMenu(Navigation where) {
  BaseList2D const* const view = mGraph.getView();
  if (!view) return;
  int const step = where == Navigation::Back ? 1 : -1;
  Stack<::String> names;
  for (int i = mShownEntry + step; i >= 0 && i < int(mHistory.size()); i += step)
    names.push_back(getSelectionName(mHistory[i], view->GetDocument()));
  // The names run from the nearest entry outwards. With entry 2 shown, the second name under Back
  // leads to 2 + 2 = 4, and the first under Forward to 2 - 1 = 1.
  if (Optional<int> const chosen = choose(*this, names)) navigate(mShownEntry + step * (*chosen + 1));
}

// --- To what uses a shader

void MaterialNodeSystemDialog::handleParentNavigationButton(bool asks) {
  BaseList2D* const view = mGraph.getView();
  // Starts from the history's shown entry, not from the canvas, so it also works when the panel
  // shows a node that is not selected.
  if (!view || mShownEntry >= int(mHistory.size()) || mHistory[mShownEntry].GetCount() != 1) return;
  BaseDocument* const document = view->GetDocument();
  BaseList2D* const node = mHistory[mShownEntry].At(0, document);
  Stack<BaseList2D*> const parents = node ? getNodeParents(*node) : Stack<BaseList2D*>();
  if (parents.empty()) return;

  BaseLink parent;
  parent.SetLink(parents[0]);
  // A plain click goes straight to a single user; several users, or a request for the menu, need a
  // choice.
  if (asks || parents.size() > 1) {
    Stack<::String> names;
    Stack<BaseLink> links;  // the host goes on while the menu is open
    for (BaseList2D* const each : parents) {
      names.push_back(getTitle(*each));
      links.emplace_back().SetLink(each);
    }
    Optional<int> const chosen = choose(*this, names);
    if (!chosen) return;
    parent = links[*chosen];
  }
  BaseList2D* const target = parent.ForceGetLink();
  // The menu may have been open for a while, so both the target and the view are looked up again.
  if (!target || !mGraph.getView()) return;
  for (BaseList2D* each = mGraph.getView()->GetDown(); each; each = each->GetNext()) {
    NodeSystemUiNode const* const shown = NodeSystemUiNode::cast(each);
    if (!shown || shown->getAttachedNode() != target) continue;
    mGraph.select(each, NodeSystemUi::SelectionMode::Replace);
    return mCanvas.Redraw();
  }
  // The view has no node for the target, so it is selected in the host's managers instead.
  AtomArray nodes;
  nodes.Append(target);
  selectInHost(*target->GetDocument(), nodes);
}

template<MaterialNodeSystemDialog::Navigation WHERE>
void MaterialNodeSystemDialog::openNavigationPopupMenu(void* dialog) {
  auto& self = *static_cast<MaterialNodeSystemDialog*>(dialog);
  // The callback gets nothing but the dialog, so the direction is part of the function itself. The
  // popup of Parent asks even when there is just one user.
  WHERE == Navigation::Parent ? self.handleParentNavigationButton(true) : self.openHistoryMenu(WHERE);
}
// The template's body is in this file, but createButtons uses it from another one. Without these
// three lines the program would not link.
template void MaterialNodeSystemDialog::openNavigationPopupMenu<MaterialNodeSystemDialog::Navigation::Back>(void*);
template void MaterialNodeSystemDialog::openNavigationPopupMenu<MaterialNodeSystemDialog::Navigation::Forward>(void*);
template void MaterialNodeSystemDialog::openNavigationPopupMenu<MaterialNodeSystemDialog::Navigation::Parent>(void*);

}
