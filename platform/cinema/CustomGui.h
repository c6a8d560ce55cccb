#pragma once

#include "cinema/CustomData.h"
#include "cinema/GeDialog.h"

// record of one registered GUI
struct CustomGuiPlugin {
  CustomGuiData* data = nullptr;
  Int32 id = 0, info = 0;
};

class iCustomGui : public SubDialog {
 public:
  iCustomGui(BaseContainer const& settings, CustomGuiPlugin* plugin);
  // after the operations of GeDialog, in this order
  virtual Int32 CustomGuiWidth();
  virtual Int32 CustomGuiHeight();  // 0; height: settings entry `defh` (1684366952), default 10
  virtual void CustomGuiRedraw();
  virtual Bool CustomGuiLayoutChanged();
  virtual Bool CustomGuiActivate();
  virtual void SetDefaultForResEdit();
  virtual Bool SetData(TriState<GeData> const& value);  // true
  virtual TriState<GeData> GetData();                   // empty value
  virtual Bool SupportLayoutSwitch();                   // true
  virtual void LayoutModeChanged();
  virtual void SetLayoutMode(Int32 mode);  // stores it, calls LayoutModeChanged
  virtual Int32 GetLayoutMode();           // 1 minimised, 2 maximised
  Int32 GetId() const;                     // gadget id in the dialog around it: the `meid` it reports
  HostDialog* GetHostDialog();             // what CustomGuiData::Alloc returns

 private:
  BaseContainer mSettings;
  CustomGuiPlugin* mPlugin;
  Int32 mLayoutMode = 1;
};
class CustomGuiData : public BaseData {
 public:
  virtual Int32 GetId() = 0;
  virtual HostDialog* Alloc(BaseContainer const& settings) = 0;  // null = out of memory: the row stays empty
  virtual void Free(HostDialog* dialog, void* userData) = 0;     // userData: the iCustomGui that Alloc made
  virtual char const* GetResourceSym();                          // name in description files
  virtual CustomProperty const* GetProperties();           // settings a description may set; table as for data types
  virtual Int32 GetResourceDataType(Int32 const*& types);  // accepted data types; returns their count
  CustomGuiPlugin* GetPlugin();                            // set by the registration

 private:
  friend Bool RegisterCustomGuiPlugin(String const& name, Int32 info, CustomGuiData* data);
  CustomGuiPlugin* mPlugin = nullptr;
};
// 520 bytes
struct BaseCustomGuiLib {
  Int32 version, size;
  void* entries[64];
};
// then InstallLibrary(id, &table, 1000, 520), then RegisterCustomGuiPlugin
void FillBaseCustomGui(BaseCustomGuiLib& table);
