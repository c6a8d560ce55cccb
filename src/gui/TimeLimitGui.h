#pragma once

#include "gui/NubrixGUIPlugin.h"

namespace Kestal::Nubrix {

// A span of time in hours, minutes and seconds, each with arrows that carry over into the next. It shows times of the
// host and the time of day of its dates, and answers in the kind that it was given.
class TimeLimitGui : public iCustomGui {
 public:
  using iCustomGui::iCustomGui;
  Bool CreateLayout() override;
  Bool Message(BaseContainer const& message, BaseContainer& result) override;
  Bool SetData(TriState<GeData> const& value) override;
  TriState<GeData> GetData() override;

 private:
  void storeValues();                 // in the fields
  void edit(Int32 field, int value);  // carries over into the others

  int seconds = 0, minutes = 0, hours = 0;
  bool tristate = false;
  bool mIsHostTime = false;
};

class TimeLimitGuiData : public NubrixGUIPlugin<TimeLimitGuiData, TimeLimitGui, 1058336> {
 public:
  static Bool registerPlugin() { return NubrixGUIPlugin::registerPlugin("NubrixTimeLimitGui", 0, 1000); }
  char const* GetResourceSym() override { return "NUBRIX_TIMELIMIT"; }
  Int32 GetResourceDataType(Int32 const*& types) override;
};

}
