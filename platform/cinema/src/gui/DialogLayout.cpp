// What a dialog calls to build its layout.
#include <QWidget>
#include <algorithm>

#include "cinema/src/gui/Group.h"
#include "cinema/src/gui/HostDialog.h"

namespace {

constexpr Int32 MovableBorders = 0x10000, SwitchInTitle = 0x1000;

// The innermost group that was begun and not yet ended; new gadgets go there. The list does not
// own the groups, it only points into gadgets.
Group* GetOpenGroup(HostDialog const& dialog) { return dialog.groups.empty() ? nullptr : dialog.groups.back(); }

}

// Null when no group is open or no gadget can be made. Otherwise the dialog owns the gadget, and
// the pointer stays valid while the list grows, because the list holds pointers and not the
// gadgets themselves.
Gadget* HostDialog::Add(Int32 kind, Int32 id, Int32 flags, Int32 w, Int32 h, String const& text,
                        BaseContainer const& settings) {
  Group* const group = GetOpenGroup(*this);
  if (!group) return nullptr;
  std::unique_ptr<Gadget> gadget =
      MakeGadget({.kind = kind, .id = id, .owner = *this, .text = text, .settings = settings, .dialog = this});
  if (!gadget) return nullptr;
  group->Place(*gadget, flags, w, h);
  return gadgets.emplace_back(std::move(gadget)).get();
}

Gadget* HostDialog::Find(Int32 id) const {
  // Ids need not be unique: separators, for one, all carry 0. The gadget added first is found.
  auto const found = std::ranges::find_if(gadgets, [&](auto const& gadget) { return gadget->id == id; });
  return found != gadgets.end() ? found->get() : nullptr;
}

// Takes out everything whose widget lies inside the group's widget, at any depth. The group itself
// stays.
void HostDialog::RemoveIn(Gadget const& group) {
  auto const isInside = [&](auto const& gadget) {
    return gadget->widget != group.widget && group.widget->isAncestorOf(gadget->widget);
  };
  // Open groups that are about to go must leave this list too, or it would point to freed gadgets.
  std::erase_if(groups, isInside);
  // Stable, so that the remaining gadgets keep their order and Find still prefers the earliest.
  auto const first = std::stable_partition(gadgets.begin(), gadgets.end(), std::not_fn(isInside));
  // The list gives them up before RemoveLater runs, so whatever that sets off no longer finds them
  // in the dialog.
  std::vector<std::unique_ptr<Gadget>> removed(std::make_move_iterator(first), std::make_move_iterator(gadgets.end()));
  gadgets.erase(first, gadgets.end());
  for (auto& gadget : removed) RemoveLater(std::move(gadget));
}

// --- groups ---

Bool GeDialog::BeginGroup(Int32 id, Int32 flags, Int32 cols, Int32 rows, String const& title, Int32 groupFlags, Int32 w,
                          Int32 h) {
  // The kind Group leads to MakeGroup, so a static cast is enough. The new group is placed in the
  // one that is open now.
  auto* const group = static_cast<Group*>(mHost->Add(GadgetKind::Group, id, flags, w, h, title));
  if (!group) return false;
  group->SetGrid(cols, rows);
  if (groupFlags & SwitchInTitle) group->AddSwitch();
  if (groupFlags & MovableBorders) group->LoadWeights({});
  // From here on new gadgets land in this group, until EndGroup.
  mHost->groups.push_back(group);
  return true;
}

Bool GeDialog::EndGroup() {
  // The lowest entry stays open, so that there is still a place for gadgets. One EndGroup too many
  // returns false and changes nothing.
  constexpr std::size_t Root = 1;
  if (mHost->groups.size() <= Root) return false;
  mHost->groups.back()->Finish();
  mHost->groups.pop_back();
  return true;
}

void GeDialog::SetGap(Int32 x, Int32 y) {
  if (Group* const group = GetOpenGroup(*mHost)) group->SetGap(x, y);
}
void GeDialog::SetPadding(Int32 left, Int32 top, Int32 right, Int32 bottom) {
  if (Group* const group = GetOpenGroup(*mHost)) group->SetPadding(left, top, right, bottom);
}
void GeDialog::SetFrame(Int32 style, Bool withTitle) {
  if (Group* const group = GetOpenGroup(*mHost)) group->SetFrame(style, withTitle);
}

Bool GeDialog::GroupWeightsLoad(Int32 id, BaseContainer const& weights) {
  auto* const group = dynamic_cast<Group*>(mHost->Find(id));
  return group && group->LoadWeights(weights);
}
Bool GeDialog::ReadWeights(Int32 id, BaseContainer& weights) const {
  auto const* const group = dynamic_cast<Group*>(mHost->Find(id));
  if (group) group->ReadWeights(weights);
  return group;
}

// Empties a group and opens it again for new gadgets. Relayout, or EndGroup, closes it when they
// are in.
Bool GeDialog::ClearGroup(Int32 id) {
  auto* const group = dynamic_cast<Group*>(mHost->Find(id));
  if (!group) return false;
  // RemoveIn asks the widget tree what lies inside, so it must run while the group is still
  // filled.
  mHost->RemoveIn(*group);
  group->Clear();
  mHost->groups.push_back(group);
  return true;
}

Bool GeDialog::Relayout(Int32 id) {
  constexpr Int32 WasLaidOut = FourCC("bISI");
  auto* const group = dynamic_cast<Group*>(mHost->Find(id));
  if (!group) return false;
  std::vector<Group*>& open = mHost->groups;
  auto const found = std::ranges::find(open, group);
  // Closes the group and whatever was opened after it. With root, A and B open, Relayout of A
  // finishes A and B and leaves root. For a group that is not open, the loop and the erase do
  // nothing.
  for (auto each = found; each != open.end(); ++each) (*each)->Finish();
  open.erase(found, open.end());
  // Sent last, so the dialog hears of it when the groups are finished and off the list, even if
  // none was open.
  mHost->Send(BaseContainer(WasLaidOut));
  return true;
}

// --- gadgets ---

Bool GeDialog::AddLabel(Int32 id, Int32 flags, String const& text, Int32 w, Int32 h, Int32) {
  return mHost->Add(GadgetKind::Label, id, flags, w, h, text);
}
Bool GeDialog::AddParagraph(Int32 id, Int32 flags, String const& text, Int32 w, Int32 h) {
  return mHost->Add(GadgetKind::Paragraph, id, flags, w, h, text);
}
Bool GeDialog::AddPushButton(Int32 id, Int32 flags, String const& text, Int32 w, Int32 h) {
  return mHost->Add(GadgetKind::Button, id, flags, w, h, text);
}
Bool GeDialog::AddSwitch(Int32 id, Int32 flags, String const& text, Int32 w, Int32 h) {
  return mHost->Add(GuiId::Switch, id, flags, w, h, text);
}
Bool GeDialog::AddTextField(Int32 id, Int32 flags, Int32 w, Int32 h) {
  return mHost->Add(GuiId::TextField, id, flags, w, h);
}
Bool GeDialog::AddNumberField(Int32 id, Int32 flags, Int32 w, Int32 h) {
  return mHost->Add(GuiId::RealField, id, flags, w, h);
}
Bool GeDialog::AddSliderField(Int32 id, Int32 flags, Int32 w, Int32 h) {
  return mHost->Add(GuiId::RealSlider, id, flags, w, h);
}
Bool GeDialog::AddChoice(Int32 id, Int32 flags, Int32 w, Int32 h) { return mHost->Add(GuiId::Choice, id, flags, w, h); }
Bool GeDialog::AddRadioChoice(Int32 id, Int32 flags, Int32 cols, Int32) {
  // Add has no parameter for columns, so they travel in the settings.
  BaseContainer settings;
  settings.SetInt32(FourCC("cols"), cols);
  return mHost->Add(GadgetKind::Radio, id, flags, 0, 0, {}, settings);
}
Bool GeDialog::AddOption(Int32 id, Int32 value, String const& text) {
  Gadget* const gadget = mHost->Find(id);
  return gadget && gadget->AddOption(value, text);
}
Bool GeDialog::ClearOptions(Int32 id) {
  Gadget* const gadget = mHost->Find(id);
  return gadget && gadget->ClearOptions();
}

BaseCustomGui* GeDialog::AddGui(Int32 id, Int32 guiId, String const& name, Int32 flags, Int32 w, Int32 h,
                                BaseContainer const& settings) {
  Gadget* const gadget = mHost->Add(guiId, id, flags, w, h, name, settings);
  // MakeGadget gives each gadget a gui, so null means that nothing was added.
  return gadget ? gadget->gui.get() : nullptr;
}
BaseCustomGui* GeDialog::FindGui(Int32 id, Int32 guiId) const {
  Gadget* const gadget = mHost->Find(id);
  // The id alone is not enough. With another kind the result is null, so a caller may cast it to
  // the type that belongs to guiId.
  return gadget && gadget->kind == guiId ? gadget->gui.get() : nullptr;
}

Bool GeDialog::AddLineH(Int32 flags) { return mHost->Add(GadgetKind::Line, 0, flags, 0, 0); }
Bool GeDialog::AddLineV(Int32 flags) { return mHost->Add(GadgetKind::LineV, 0, flags, 0, 0); }

Bool GeDialog::AddOkCancel(Int32 which) {
  // The bits of which are also the ids of the buttons: 3 adds both, OK with id 1 and Cancel with
  // id 2.
  constexpr Int32 Ok = 1, Cancel = 2, Width = 70;
  if (!BeginGroup(0, BFH_RIGHT, 2, 1)) return false;
  // Other windows have no edge of their own.
  Int32 const edge = mHost->isModal ? 0 : 8;
  // Applies to the group just begun. A modal dialog gets 8 above the buttons only, other windows
  // get 8 on all sides.
  SetPadding(edge, 8, edge, edge);
  if (which & Ok) AddPushButton(Ok, FitH, "OK", Width);
  if (which & Cancel) AddPushButton(Cancel, FitH, "Cancel", Width);
  mHost->buttons = which;
  return EndGroup();
}
