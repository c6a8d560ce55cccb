/*
 * Decides which nodes a link may point to, by the entry of its description and by the word of the
 * node that has the link. Drops and the menu both go through Takes, so they agree on what fits.
 * The rules change nothing themselves: the caller gets the nodes and sets the link.
 */
#include "cinema/src/gui/LinkRules.h"

#include <QWidget>

#include "cinema/AtomArray.h"
#include "cinema/BaseDocument.h"
#include "cinema/Description.h"
#include "cinema/Menus.h"
#include "cinema/NodeMessages.h"
#include "cinema/NodeTypes.h"
#include "cinema/src/NodeCore.h"
#include "cinema/src/gui/Gadgets.h"

Bool LinkRules::Takes(BaseList2D& node) const {
  auto const isListed = [&](Int32 key) {
    BaseContainer const* const types = mEntry.FindContainer(key);
    // The types are the ids of the container; its values merely mark where it ends.
    for (Int32 i = 0; types && types->DataAt(i); ++i)
      if (node.IsInstanceOf(types->IdAt(i))) return true;
    return false;
  };
  if (mEntry.GetBool(DescKey::TakesShaders) && !node.IsInstanceOf(NodeType::Shader)) return false;
  // Without such a list every type may pass; an empty one lets none through.
  if (mEntry.FindContainer(DescKey::Accept) && !isListed(DescKey::Accept)) return false;
  if (isListed(DescKey::Refuse)) return false;
  LinkCheckData check{.id = mGadget.id, .element = &node};
  BaseList2D* const around = mGadget.owner ? mGadget.owner->GetNode() : nullptr;
  // The node around has the last word by changing `result`; without one, the value it starts with
  // counts.
  if (around) around->Message(NodeMessage::LinkCheck, &check);
  return check.result;
}

std::vector<BaseList2D*> LinkRules::FindFitting(DragContent const& content) const {
  constexpr Int32 Nodes = 201;
  std::vector<BaseList2D*> fitting;
  auto const* const nodes = content.type == Nodes ? static_cast<AtomArray const*>(content.object) : nullptr;
  for (Int32 i = 0; nodes && i < nodes->GetCount(); ++i)
    if (auto* const node = static_cast<BaseList2D*>(nodes->At(i)); node && Takes(*node)) fitting.push_back(node);
  return fitting;
}

BaseList2D* LinkRules::Ask(QWidget const& below, Bool* cleared) const {
  constexpr Int32 Separator = 0, Clear = 99992, None = 899999, First = 900000;
  constexpr std::size_t Most = 40;
  BaseList2D* const around = mGadget.owner ? mGadget.owner->GetNode() : nullptr;
  BaseDocument* const document = around ? around->GetDocument() : GetActiveDocument();
  if (!document) return nullptr;

  BaseContainer menu;
  if (cleared) menu.SetString(Clear, "Clear");
  if (cleared) menu.Append(Separator, String());
  std::vector<BaseLink> offered;  // the menu may stay open for long
  // True goes on to the next node, false ends the walk, here at 40 entries.
  NodeCore::Walk(document, [&](BaseList2D& node) {
    if (&node == document || node.GetKind() == NodeType::Shader || !Takes(node)) return true;
    menu.SetString(First + Int32(offered.size()), node.GetName().IsEmpty() ? node.GetTypeName() : node.GetName());
    offered.emplace_back().SetLink(&node);
    return offered.size() < Most;
  });
  // "&d&" greys the entry out. Its id lies below First, so it could not be taken for a node.
  if (offered.empty()) menu.SetString(None, "There is none yet&d&");
  QPoint const place = below.mapToGlobal(QPoint(0, below.height()));
  Int32 const chosen = ShowPopupMenu(nullptr, place.x(), place.y(), menu);
  if (cleared) *cleared = chosen == Clear;
  // The entry 900002 is offered[2]. A node that went away while the menu was open gives null.
  return chosen >= First ? offered[std::size_t(chosen - First)].ForceGetLink() : nullptr;
}
