#pragma once

#include "cinema/GeData.h"
#include "foundation/String.h"

namespace Kestal::Nubrix {

// The plug-in's preferences. The page that edits them is not built yet; values stored by it count all the same.
class GlobalPreferences {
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
    // The rest
    SendUsageData = 1026,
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
  static int getIrCpuCount(int count);    // 0 and below count back from the number of processors
  static int getHddMemoryLimit();
  static void applyLogging();  // to the console and the error window
};

}
