#pragma once

#include <memory>

#include "gui/NubrixGUIPlugin.h"

namespace Kestal::Nubrix {

// The head of several parameters: a bar or a title line, with a check box for its own parameter and an icon that shows
// a help text.
class GroupHeaderGui : public iCustomGui {
 public:
  GroupHeaderGui(BaseContainer const& settings, CustomGuiPlugin*);
  ~GroupHeaderGui() override;

  Bool CreateLayout() override;
  Bool InitValues() override { return true; }
  Bool CoreMessage(Int32 id, BaseContainer const&) override;
  Bool Message(BaseContainer const& message, BaseContainer& result) override;
  Bool SetData(TriState<GeData> const& value) override;
  TriState<GeData> GetData() override;
  Bool SupportLayoutSwitch() override { return false; }

 private:
  void createTooltipIcon(BaseBitmap const* icon);

  ::String mTitle, mHelpText;  // no help text: no icon
  Int32 mSpace;
  bool mIsCheckable, mIsChecked = true, mHasLine;
  std::unique_ptr<class MainGroupArea> mMainGroup;  // null: a title line
};

class GroupHeaderGuiData : public NubrixGUIPlugin<GroupHeaderGuiData, GroupHeaderGui, 1032507> {
 public:
  static Bool registerPlugin() { return NubrixGUIPlugin::registerPlugin("NubrixGroupHeader", 0, 1000); }
  char const* GetResourceSym() override { return "NUBRIX_SUBGROUP_HEADER"; }
  CustomProperty const* GetProperties() override;
  Int32 GetResourceDataType(Int32 const*& types) override;
};

// The question mark of main groups, or of others, in the colours of the interface. Belongs to the cache; the second is
// true when it was drawn now.
std::pair<BaseBitmap const*, bool> getHelpIconFromCache(bool mainGroup);

}
