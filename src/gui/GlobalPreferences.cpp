#include "gui/GlobalPreferences.h"

#include <algorithm>

#include "cinema/HostInfo.h"
#include "cinema/WorldContainer.h"
#include "conversion/Converter.h"
#include "kestal/Thread.h"
#include "plugin/PluginInitialization.h"
#include "renderer/RenderVP.h"
#include "utils/Defaults.h"
#include "utils/Logging.h"

namespace Kestal::Nubrix {

namespace {

constexpr int STORED = RenderVP::PLUGIN_ID;  // sub-container of the host's preferences

constexpr Default DEFAULTS[] = {
    {1007, true},  {1008, false}, {1009, true},
    {1004, 2},     {1033, true},  {1006, false},
    {1901, true},  {1902, true},  {1903, true},
    {1010, 3.0},   {1011, true},  {1012, false},
    {1013, -1},    {1024, 1.0},   {1023, 0},
    {1014, false}, {1015, 10.0},  {1017, 3},
    {1016, 5},     {1019, 0},     {1020, 1000},
    {1026, false}, {2023, false}, {1022, false},
    {1025, true},  {1031, true},  {1032, 2048},
    {1034, 0},     {1035, 0},     {1021, "Nubrix %bpn | %rpx (%z) | Camera: %v | Frame %n"}};

GeData getDefault(int id) {
  if (id == GlobalPreferences::AutosaveFolder)
    return GeData(Filename(GeGetStartupWritePath().GetString() + "/nubrix/autosave"));
  for (Default const& entry : DEFAULTS)
    if (entry.id == id) return entry.getData();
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
