#pragma once

#include "cinema/GeData.h"
#include "cinema/PrefsDialogObject.h"
#include "foundation/Optional.h"
#include "foundation/String.h"
#include "plugin/BasePlugin.h"
#include "plugin/PluginIds.h"

namespace Kestal::Nubrix {

// The plug-in's page in the host's preferences, and what is chosen there. The host keeps the values; the getters may be
// called on any thread, also without the page or the host's preferences.
class GlobalPreferences : public NubrixNodePlugin<GlobalPreferences, PrefsDialogObject, HiddenType::Preferences> {
 public:
  enum Id : int {
    // Messages
    UiLevel = 1004,
    HiddenOptions = 1006,
    ConsoleOn = 1007,
    QuietInteractive = 1008,
    QuietPreviews = 1009,
    // Material previews
    PreviewPasses = 1010,
    PreviewSwitch = 1011,
    PreviewFullScene = 1012,
    // Rendering
    IrThreads = 1013,
    AutosaveOn = 1014,
    AutosaveInterval = 1015,
    AutosaveKept = 1016,
    AutosaveMode = 1017,
    AutosaveFolder = 1018,
    IrStart = 1019,
    RefreshInterval = 1020,
    RenderStamp = 1021,
    VfbHistory = 1022,
    IrLargestSide = 1023,
    RefreshGrowth = 1024,
    VfbHostColors = 1025,
    HostMemoryLimit = 1031,
    MemoryLimit = 1032,
    // Product usage data and the renderer itself; three of them are buttons
    SendUsageData = 1026,
    SaveUsageData = 1027,
    ExplainUsageData = 1029,
    ShowAbout = 1999,
    // The rest
    HelpIcons = 1033,
    NewRoughnessMode = 1034,  // both: of new physical materials
    NewIorMode = 1035,
    DuplicateToPictureViewer = 1901,
    PictureViewerTools = 1902,
    PictureViewerReserve = 1903,
    ViewportMaterials = 2023
  };
  static GeData getValue(int id);  // the stored value, else the default; empty for an unknown id
  static String getNubrixString(int id);
  static String getPathAsNubrixString();  // of the autosave folder
  static int getCpuCount();               // that the host may use
  static int getIrCpuCount(int count);    // 0 and below count back from this number of processors; 0: all
  static int getHddMemoryLimit();         // MB
  static double getUiFontSize();
  static int resolveUiHeightUnit(double units);  // to pixels; 10 units are the height of the interface's font
  static Optional<String> getPreviousVersion();  // that stored the preferences before this one; empty: none
  static bool isEnhancedViewportOn();            // as chosen when the host started

  static Bool registerPlugin();
  static void unregisterPlugin();

  // The page.
  Bool Init(GeListNode*) override;
  Bool InitValues(DescID const&, Description* = nullptr) override;
  Bool GetDDescription(GeListNode*, Description*, DESCFLAGS_DESC&) override;
  Bool GetDParameter(GeListNode*, DescID const&, GeData&, DESCFLAGS_GET&) override;
  Bool SetDParameter(GeListNode*, DescID const&, GeData const&, DESCFLAGS_SET&) override;
  Bool Message(GeListNode*, Int32 type, void* data) override;
  bool isEnabled(Int32 id, BaseContainer const&) const override;
};

}
