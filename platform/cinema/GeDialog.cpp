#include "cinema/GeDialog.h"

#include "cinema/C4DThread.h"
#include "cinema/HostDialogs.h"
#include "cinema/src/HostDialog.h"
#include "cinema/src/HostState.h"

GeDialog::GeDialog() : mHost(std::make_unique<HostDialog>(*this)) {}
GeDialog::~GeDialog() = default;

Bool GeDialog::CreateLayout() { return true; }
Bool GeDialog::InitValues() { return true; }
Bool GeDialog::CoreMessage(Int32, const BaseContainer&) { return true; }
Bool GeDialog::Command(Int32, const BaseContainer&) { return false; }
Bool GeDialog::AskClose() { return false; }
void GeDialog::Timer(const BaseContainer&) {}
void GeDialog::DestroyWindow() {}

Bool GeDialog::Message(const BaseContainer& msg, BaseContainer&) {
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

// This host draws no windows yet, so a dialog never opens and its layout is never asked for.
Bool GeDialog::Open(Int32, Int32, Int32, Int32, Int32, Int32, Int32, Int32) { return false; }
Bool GeDialog::RestoreLayout(Int32 pluginId, Int32 subId, void*) { return Open(20, pluginId, -1, -1, 0, 0, subId); }
Bool GeDialog::Close(Bool) { return IsOpen(); }
Bool GeDialog::IsOpen() const { return false; }
HostWindow* GeDialog::GetWindow() const { return nullptr; }

void GeDialog::SetTitle(const String& title) { mHost->title = title; }
String GeDialog::GetTitle() const { return mHost->title; }
void GeDialog::SetTimer(Int32 ms) { mHost->timerMs = ms; }

Bool GeModalDialog::Open(Int32 x, Int32 y, Int32 w, Int32 h) {
  constexpr Int32 Modal = 10;
  return GeDialog::Open(Modal, 0, x, y, w, h);
}

String ProgressDialog::GetTitle() { return GeDialog::GetTitle(); }

HostWindow* GetEditorWindow() {
  static HostWindow window{.width = 1920, .height = 1080};
  return HasInterface() ? &window : nullptr;
}
