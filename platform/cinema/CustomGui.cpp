#include "cinema/CustomGui.h"

#include "cinema/src/gui/HostDialog.h"

iCustomGui::iCustomGui(BaseContainer const& settings, CustomGuiPlugin* plugin) : mSettings(settings), mPlugin(plugin) {}

Int32 iCustomGui::CustomGuiWidth() { return 0; }
Int32 iCustomGui::CustomGuiHeight() { return mSettings.GetInt32(FourCC("defh"), 10); }
void iCustomGui::CustomGuiRedraw() {}
Bool iCustomGui::CustomGuiLayoutChanged() { return false; }
Bool iCustomGui::CustomGuiActivate() { return false; }
void iCustomGui::SetDefaultForResEdit() {}
Bool iCustomGui::SetData(TriState<GeData> const&) { return true; }
TriState<GeData> iCustomGui::GetData() { return {}; }
Bool iCustomGui::SupportLayoutSwitch() { return true; }
void iCustomGui::LayoutModeChanged() {}

void iCustomGui::SetLayoutMode(Int32 mode) {
  mLayoutMode = mode;
  LayoutModeChanged();
}

Int32 iCustomGui::GetLayoutMode() { return mLayoutMode; }
Int32 iCustomGui::GetId() const { return HostDialog::Of(const_cast<iCustomGui&>(*this))->gadgetId; }
HostDialog* iCustomGui::GetHostDialog() { return HostDialog::Of(*this); }

char const* CustomGuiData::GetResourceSym() { return nullptr; }
CustomProperty const* CustomGuiData::GetProperties() { return nullptr; }

Int32 CustomGuiData::GetResourceDataType(Int32 const*& types) {
  types = nullptr;
  return 0;
}

CustomGuiPlugin* CustomGuiData::GetPlugin() { return mPlugin; }

// The host reaches a GUI through its class; the table only says that the GUI is there.
void FillBaseCustomGui(BaseCustomGuiLib& table) { table = {}; }
