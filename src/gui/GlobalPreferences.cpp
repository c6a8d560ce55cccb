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

using enum GlobalPreferences::Id;
constexpr Default DEFAULTS[] = {{ConsoleOn, true},
                                {QuietInteractive, false},
                                {QuietPreviews, true},
                                {UiLevel, 2},
                                {HelpIcons, true},
                                {HiddenOptions, false},
                                {DuplicateToPictureViewer, true},
                                {PictureViewerTools, true},
                                {PictureViewerReserve, true},
                                {PreviewPasses, 3.0},
                                {PreviewSwitch, true},
                                {PreviewFullScene, false},
                                {IrThreads, -1},
                                {RefreshGrowth, 1.0},
                                {IrLargestSide, 0},
                                {AutosaveOn, false},
                                {AutosaveInterval, 10.0},
                                {AutosaveMode, 3},
                                {AutosaveKept, 5},
                                {IrStart, 0},
                                {RefreshInterval, 1000},
                                {SendUsageData, false},
                                {ViewportMaterials, false},
                                {VfbHistory, false},
                                {VfbHostColors, true},
                                {HostMemoryLimit, true},
                                {MemoryLimit, 2048},
                                {NewRoughnessMode, 0},
                                {NewIorMode, 0},
                                {RenderStamp, "Nubrix %bpn | %rpx (%z) | Camera: %v | Frame %n"}};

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
  auto isOn = [](int id) { return bool(getValue(id).GetBool()); };
  setConsoleLoggingState(isOn(ConsoleOn), C4DLoggerCategory::General);
  setConsoleLoggingState(true, C4DLoggerCategory::FinalRender);
  setConsoleLoggingState(isOn(HiddenOptions) && !isOn(QuietPreviews), C4DLoggerCategory::Preview);
  setConsoleLoggingState(!isOn(QuietInteractive), C4DLoggerCategory::Interactive);
  int const level = getValue(UiLevel).GetInt32();
  setUiLoggingLevel(C4DLoggingLevel(level == 1 || level == 2 ? level : 0));
}

int GlobalPreferences::getHddMemoryLimit() { return getValue(MemoryLimit).GetInt32(); }

}

void PluginInitialization::RegisterPreferences() { Kestal::Nubrix::GlobalPreferences::applyLogging(); }
