#pragma once

#include "cinema/SimpleListView.h"
#include "foundation/Stack.h"
#include "gui/NubrixGUIPlugin.h"

namespace Kestal::Nubrix {

// A text with tokens that a render replaces, such as the number of its passes. Opened up it lists all tokens: a double
// click puts one at the cursor, and the token under the cursor is scrolled to. Its value is the text, behind a letter
// that says whether it is switched on where it can be.
class RenderStampGui : public iCustomGui {
 public:
  RenderStampGui(BaseContainer const& settings, CustomGuiPlugin*);
  Bool CreateLayout() override;
  Bool InitValues() override;
  Bool Message(BaseContainer const& message, BaseContainer& result) override;
  Bool SetData(TriState<GeData> const& value) override;
  TriState<GeData> GetData() override;
  Bool SupportLayoutSwitch() override { return true; }
  void LayoutModeChanged() override;

 private:
  void prefix(::String& text);  // takes the letter off
  void showValues();
  void UpdateValues();  // tells the panel
  void listToken(::String const& token, ::String const& description);
  void insertToken(Int32 row);
  void followCursor();
  Int32 ask(Int32 question);  // the text field

  SimpleListView view;
  ::String text;
  bool const checkable, vfbTitle;
  bool enabled = false;
  Int32 lastBlockStart = 0, lastCursor = 0;
  Stack<Int32> tokenCodes;  // by row
};

class RenderStampGuiData : public NubrixGUIPlugin<RenderStampGuiData, RenderStampGui, 1035124> {
 public:
  static Bool registerPlugin() { return NubrixGUIPlugin::registerPlugin("NubrixRenderStampGui", 1, 1000); }
  char const* GetResourceSym() override { return "NUBRIXRENDERSTAMP"; }
  CustomProperty const* GetProperties() override;
  Int32 GetResourceDataType(Int32 const*& types) override;
};

}
