#pragma once

#include <memory>

#include "gui/NubrixGUIPlugin.h"

namespace Kestal::Nubrix {

// Settings that a description may give the head of a group.
namespace HeaderSetting {
constexpr Int32 Space = 10000, Offset = 10001, Checkable = 10002, HelpText = 10003, MainGroup = 10004, NoLine = 10005;
}

// The head of several parameters: a bar or a title line, with a check box for its own parameter and an icon that shows
// a help text, while the user wants such icons.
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
  BaseBitmap const* getWantedIcon() const;
  void showIcon();

  ::String const mTitle, mHelpText;  // no help text: no icon
  Int32 mSpace;
  bool const mIsMainGroup;
  bool mIsCheckable, mIsChecked = true, mHasLine;
  BaseBitmap const* mIcon = nullptr;                // that is shown; only compared
  std::unique_ptr<class MainGroupArea> mMainGroup;  // null: a title line, or no title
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
