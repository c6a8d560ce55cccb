#include "gui/GlobalPreferences.h"

#include <algorithm>

#include "cinema/HostInfo.h"
#include "cinema/WorldContainer.h"
#include "conversion/Converter.h"
#include "kestal/Thread.h"
#include "plugin/PluginInitialization.h"
#include "renderer/RenderVP.h"
#include "utils/Logging.h"

namespace Kestal::Nubrix {

namespace {

constexpr int STORED = RenderVP::PLUGIN_ID;  // sub-container of the host's preferences

struct Default {
  int id;
  enum { Bool, Int, Float, Text } kind;
  double number;
  char const* text = nullptr;
};
constexpr Default DEFAULTS[] = {
    {1007, Default::Bool, 1},   {1008, Default::Bool, 0},
    {1009, Default::Bool, 1},   {1004, Default::Int, 2},
    {1033, Default::Bool, 1},   {1006, Default::Bool, 0},
    {1901, Default::Bool, 1},   {1902, Default::Bool, 1},
    {1903, Default::Bool, 1},   {1010, Default::Float, 3},
    {1011, Default::Bool, 1},   {1012, Default::Bool, 0},
    {1013, Default::Int, -1},   {1024, Default::Float, 1},
    {1023, Default::Int, 0},    {1014, Default::Bool, 0},
    {1015, Default::Float, 10}, {1017, Default::Int, 3},
    {1016, Default::Int, 5},    {1019, Default::Int, 0},
    {1020, Default::Int, 1000}, {1026, Default::Bool, 0},
    {2023, Default::Bool, 0},   {1022, Default::Bool, 0},
    {1025, Default::Bool, 1},   {1031, Default::Bool, 1},
    {1032, Default::Int, 2048}, {1034, Default::Int, 0},
    {1035, Default::Int, 0},    {1021, Default::Text, 0, "Nubrix %bpn | %rpx (%z) | Camera: %v | Frame %n"},
};

GeData getDefault(int id) {
  if (id == GlobalPreferences::AutosaveFolder)
    return GeData(Filename(GeGetStartupWritePath().GetString() + "/nubrix/autosave"));
  for (Default const& entry : DEFAULTS) {
    if (entry.id != id) continue;
    switch (entry.kind) {
      case Default::Bool:
      case Default::Int:
        return GeData(Int32(entry.number));
      case Default::Float:
        return GeData(Float(entry.number));
      case Default::Text:
        return GeData(entry.text);
    }
  }
  return {};
}

}

GeData GlobalPreferences::getValue(int id) {
  if (BaseContainer const* stored = WorldPreferences(STORED))
    if (GeData const& value = stored->GetData(id); value.GetType() != DataType::None) return value;
  return getDefault(id);
}

String GlobalPreferences::getNubrixString(int id) { return Converter::convertString(getValue(id).GetString()); }

String GlobalPreferences::getPathAsNubrixString() {
  return Converter::convertString(getValue(AutosaveFolder).GetFilename().GetString());
}

int GlobalPreferences::getIrCpuCount(int count) {
  int const wanted = getValue(IrThreads).GetInt32();
  int const processors = count > 0 ? count : getLogicalProcessorCount();
  return std::clamp(wanted > 0 ? wanted : processors + wanted, 1, processors);
}

void GlobalPreferences::applyLogging() {
  constexpr int CONSOLE_ON = 1007, QUIET_INTERACTIVE = 1008, QUIET_PREVIEWS = 1009, HIDDEN_OPTIONS = 1006,
                UI_LEVEL = 1004;
  auto isOn = [](int id) { return bool(getValue(id).GetBool()); };
  setConsoleLoggingState(isOn(CONSOLE_ON), C4DLoggerCategory::General);
  setConsoleLoggingState(true, C4DLoggerCategory::FinalRender);
  setConsoleLoggingState(isOn(HIDDEN_OPTIONS) && !isOn(QUIET_PREVIEWS), C4DLoggerCategory::Preview);
  setConsoleLoggingState(!isOn(QUIET_INTERACTIVE), C4DLoggerCategory::Interactive);
  int const level = getValue(UI_LEVEL).GetInt32();
  setUiLoggingLevel(C4DLoggingLevel(level == 1 || level == 2 ? level : 0));
}

int GlobalPreferences::getHddMemoryLimit() { return getValue(MemoryLimit).GetInt32(); }

}

void PluginInitialization::RegisterPreferences() { Kestal::Nubrix::GlobalPreferences::applyLogging(); }
