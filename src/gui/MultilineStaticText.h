#pragma once

#include "cinema/GeUserArea.h"
#include "foundation/Stack.h"
#include "gui/NubrixGUIPlugin.h"

// A text, wrapped to the width of the area. It knows its height once it was drawn.
class MultilineStaticTextArea : public GeUserArea {
 public:
  explicit MultilineStaticTextArea(BaseContainer const& settings);
  Bool Init() override { return true; }
  void Sized(Int32 width, Int32 height) override;
  void DrawMsg(Int32 x1, Int32 y1, Int32 x2, Int32 y2, BaseContainer const&) override;

  Int32 contentHeight = 0;

 private:
  void rewrapLines();

  String const mText;
  Int32 const mMarginH, mMarginV;
  Kestal::Stack<String> mLines;  // empty: the next drawing wraps the text
};

// The name of a parameter as a paragraph, whose row in the panel becomes as high as the text.
class MultilineStaticText : public iCustomGui {
 public:
  MultilineStaticText(BaseContainer const& settings, CustomGuiPlugin*);
  Bool CreateLayout() override;
  void Timer(BaseContainer const&) override;
  Bool Message(BaseContainer const& message, BaseContainer& result) override;
  Bool SetData(TriState<GeData> const&) override { return true; }
  TriState<GeData> GetData() override { return {GeData::MakeDefault(DataType::StaticText), false}; }

 private:
  void updateLayout();
  Int32 getSize() const { return GuiPixels(mArea.contentHeight); }

  MultilineStaticTextArea mArea;
  Int32 mSize = 0;  // as the layout has it
};

class MultilineStaticTextData : public NubrixGUIPlugin<MultilineStaticTextData, MultilineStaticText, 1038738> {
 public:
  static Bool registerPlugin() { return NubrixGUIPlugin::registerPlugin("NubrixMultilineStaticText", 2, 1000); }
  char const* GetResourceSym() override { return "NUBRIXSTATICTEXT"; }
  CustomProperty const* GetProperties() override;
  Int32 GetResourceDataType(Int32 const*& types) override;
};
