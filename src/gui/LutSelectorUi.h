#pragma once

#include "gui/LutFileSelectionHelper.h"
#include "gui/NubrixGUIPlugin.h"

namespace Kestal::Nubrix {

// Chooses a colour look-up table: a folder, the tables in it, and a menu with the folders that were used lately. Tables
// that come or go are noticed; which one is used changes by the user only.
class LutSelectorUi : public iCustomGui {
 public:
  LutSelectorUi(BaseContainer const& settings, CustomGuiPlugin*);
  Bool CreateLayout() override;
  Bool InitValues() override;
  Bool Command(Int32 id, BaseContainer const& message) override;
  void Timer(BaseContainer const&) override;
  Bool Message(BaseContainer const& message, BaseContainer& result) override;
  Bool SetData(TriState<GeData> const& value) override;
  TriState<GeData> GetData() override;

 private:
  void updateLayout(bool notifyParent);
  void rememberDirectory();
  void showChoices();
  void showMenu();
  bool runMenu(Int32 entry);  // false: the user has chosen nothing

  LutFileSelectionHelper mSelection;
  Stack<String> mShownChoices;
  Filename const builtinDirectory;
  Stack<Filename> recentDirectories;  // the newest last
  bool menuDirty = true;
  bool const compactLayout;
};

class LutSelectorUiData : public NubrixGUIPlugin<LutSelectorUiData, LutSelectorUi, 1039006> {
 public:
  static Bool registerPlugin() { return NubrixGUIPlugin::registerPlugin("NubrixLutSelector", 2, 1000); }
  char const* GetResourceSym() override { return "NUBRIXLUTSELECTOR"; }
  CustomProperty const* GetProperties() override;
  Int32 GetResourceDataType(Int32 const*& types) override;
};

}
