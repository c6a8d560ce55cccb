#include "cinema/GeDialog.h"

#include <QWidget>
#include <algorithm>

#include "cinema/C4DThread.h"
#include "cinema/Description.h"
#include "cinema/Filename.h"
#include "cinema/src/HostState.h"
#include "cinema/src/gui/HostDialog.h"
#include "cinema/src/gui/ToQt.h"

GeDialog::GeDialog() : mHost(std::make_shared<HostDialog>(*this)) {}
GeDialog::~GeDialog() { mHost->Abandon(); }

Bool GeDialog::CreateLayout() { return true; }
Bool GeDialog::InitValues() { return true; }
Bool GeDialog::CoreMessage(Int32, BaseContainer const&) { return true; }
Bool GeDialog::Command(Int32, BaseContainer const&) { return false; }
Bool GeDialog::AskClose() { return false; }
void GeDialog::Timer(BaseContainer const&) {}
void GeDialog::DestroyWindow() {}

Bool GeDialog::Message(BaseContainer const& msg, BaseContainer&) {
  constexpr Int32 WantsToClose = FourCC("chkc");
  switch (msg.GetId()) {
    case WantsToClose:
      return AskClose();
    case BFM_ACTION:
      return Command(msg.GetInt32(BFM_ACTION_ID), msg);
    default:
      return false;
  }
}

// --- window ---

Bool GeDialog::Open(Int32 type, Int32 pluginId, Int32 x, Int32 y, Int32 w, Int32 h, Int32 subId, Int32) {
  if (!mHost->GetRoot()) {
    mHost->pluginId = pluginId;
    mHost->subId = subId;
  }
  return mHost->Open(type, x, y, w, h);
}

Bool GeDialog::RestoreLayout(Int32 pluginId, Int32 subId, void*) {
  constexpr Int32 NonModal = 20;
  return Open(NonModal, pluginId, -1, -1, 0, 0, subId);
}

Bool GeDialog::Close(Bool result) { return mHost->Close(result); }
Bool GeDialog::IsOpen() const { return mHost->GetRoot(); }
void GeDialog::SetTitle(String const& title) { mHost->SetTitle(title); }
String GeDialog::GetTitle() const { return mHost->title; }
void GeDialog::SetTimer(Int32 ms) { mHost->timer.Start(ms); }

HostWindow* GeDialog::GetWindow() const {
  if (!mHost->GetRoot()) return nullptr;
  Describe(*mHost->GetRoot()->window(), mHost->window);
  return &mHost->window;
}

void GeDialog::TellParent(BaseContainer const& msg) {
  auto const self = mHost;  // whoever hears it may free this dialog
  if (self->place && self->place->owner) self->place->owner->Hear(*self->place, msg);
}

Bool GeDialog::TellGadget(Int32 id, BaseContainer const& msg, BaseContainer* result) {
  Gadget* const gadget = mHost->Find(id);
  return gadget && gadget->Message(msg, result);
}

Bool GeModalDialog::Open(Int32 x, Int32 y, Int32 w, Int32 h) {
  constexpr Int32 Modal = 10;
  return GeDialog::Open(Modal, 0, x, y, w, h);
}

HostWindow* GetEditorWindow() {
  static HostWindow window{.width = 1920, .height = 1080};
  if (QWidget const* const main = GetMainWindow()) Describe(*main, window);
  return HasInterface() ? &window : nullptr;
}

// --- values ---

namespace {

Bool Show(HostDialog const& dialog, Int32 id, GeData const& value, Bool mixed = false) {
  Gadget* const gadget = dialog.Find(id);
  return gadget && gadget->SetValue(value, mixed);
}

// False, and the target untouched, when there is no such gadget or it has no value.
template<class T, class Get> Bool Read(HostDialog const& dialog, Int32 id, T& target, Get const& get) {
  Gadget const* const gadget = dialog.Find(id);
  GeData const value = gadget ? gadget->GetValue() : GeData();
  if (value.GetType() == DataType::None) return false;
  target = get(value);
  return true;
}

// Limits in the form of a description entry.
template<class T> BaseContainer MakeLimits(T min, T max, T step, T hardMin, T hardMax, Int32 format) {
  BaseContainer entry;
  entry.SetData(DESC_MINSLIDER, min);
  entry.SetData(DESC_MAXSLIDER, max);
  entry.SetData(DescKey::Minimum, hardMin);
  entry.SetData(DescKey::Maximum, hardMax);
  entry.SetData(DescKey::Step, step);
  entry.SetInt32(DescKey::Unit, format);
  return entry;
}

}

Bool GeDialog::PutInteger(Int32 id, Int32 v, Int32 min, Int32 max, Int32 step, Bool mixed, Int32 hardMin,
                          Int32 hardMax) {
  if (!Show(*mHost, id, v, mixed)) return false;
  mHost->Find(id)->Limit(MakeLimits(min, max, step, hardMin, hardMax, FourCC("flng")));
  return true;
}

Bool GeDialog::PutNumber(Int32 id, Float v, Float min, Float max, Float step, Int32 format, Bool mixed, Float hardMin,
                         Float hardMax) {
  if (Gadget* const gadget = mHost->Find(id)) gadget->Limit(MakeLimits(min, max, step, hardMin, hardMax, format));
  return Show(*mHost, id, v, mixed);
}

Bool GeDialog::PutSwitch(Int32 id, Bool v) { return Show(*mHost, id, v); }
Bool GeDialog::PutText(Int32 id, String const& v) { return Show(*mHost, id, v); }
Bool GeDialog::PutFile(Int32 id, Filename const& v) { return Show(*mHost, id, v); }

Bool GeDialog::ReadInteger(Int32 id, Int32& v) const {
  return Read(*mHost, id, v, [](GeData const& value) { return value.GetInt32(); });
}
Bool GeDialog::ReadNumber(Int32 id, Float& v) const {
  return Read(*mHost, id, v, [](GeData const& value) { return value.GetFloat(); });
}
Bool GeDialog::ReadSwitch(Int32 id, Bool& v) const {
  return Read(*mHost, id, v, [](GeData const& value) { return value.GetBool(); });
}
Bool GeDialog::ReadText(Int32 id, String& v) const {
  return Read(*mHost, id, v, [](GeData const& value) { return value.GetString(); });
}
Bool GeDialog::ReadFile(Int32 id, Filename& v) const {
  return Read(*mHost, id, v, [](GeData const& value) {
    return value.GetType() == DataType::Filename ? value.GetFilename() : Filename(value.GetString());
  });
}

Bool GeDialog::Enable(Int32 id, Bool on) {
  Gadget* const gadget = mHost->Find(id);
  if (gadget) gadget->widget->setEnabled(on);
  return gadget;
}
Bool GeDialog::Hide(Int32 id, Bool hidden) {
  Gadget* const gadget = mHost->Find(id);
  if (gadget) gadget->widget->setHidden(hidden);
  return gadget;
}
Bool GeDialog::Focus(Int32 id) {
  Gadget* const gadget = mHost->Find(id);
  if (gadget) gadget->widget->setFocus();
  return gadget;
}

Bool GeDialog::GetItemRect(Int32 id, Int32* x, Int32* y, Int32* w, Int32* h) const {
  Gadget const* const gadget = mHost->Find(id);
  if (!gadget || !gadget->widget->isVisibleTo(mHost->GetRoot())) return false;
  QRect const place(gadget->widget->mapTo(mHost->GetRoot(), QPoint()), gadget->widget->size());
  *x = place.x();
  *y = place.y();
  *w = place.width();
  *h = place.height();
  return true;
}
