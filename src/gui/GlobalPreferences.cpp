/*
 * Keeps the plug-in's preferences in a container of the host's and gives them to the rest of the
 * plug-in. getValue reads the stored entry under a lock and turns to getDefault if there is none
 * or the option is hidden. registerPlugin upgrades what older versions stored before anything of
 * it is applied. The preferences page reads and writes through GetDParameter and SetDParameter,
 * and the latter also sets off what a change must do at once. Thread counts and the memory limit
 * are worked out from these values together with the host's own settings.
 */
#include "gui/GlobalPreferences.h"

#include <algorithm>
#include <atomic>
#include <cmath>

#include "app/Plugin.h"
#include "cinema/BaseDocument.h"
#include "cinema/CommandData.h"
#include "cinema/GeClipMap.h"
#include "cinema/HostDialogs.h"
#include "cinema/HostInfo.h"
#include "cinema/MainLoop.h"
#include "cinema/NodeMessages.h"
#include "cinema/RenderData.h"
#include "cinema/WorldContainer.h"
#include "dialogs/WxFrameBuffer.h"
#include "gui/ExtendedDescription.h"
#include "kestal/Locks.h"
#include "kestal/Thread.h"
#include "menu/CommandIds.h"
#include "plugin/HostVersion.h"
#include "plugin/PluginInfo.h"
#include "plugin/PluginInitialization.h"
#include "pulsaro/Consent.h"
#include "renderer/RenderVP.h"
#include "renderer/utils/SynchronizedSettings.h"
#include "utils/Converter.h"
#include "utils/Defaults.h"
#include "utils/Logging.h"
#include "utils/PanelEntries.h"
#include "utils/Utils.h"

namespace Kestal::Nubrix {

namespace {

constexpr int STORED = RenderVP::PLUGIN_ID;  // sub-container of the host's preferences
// Must grow when upgrade gets a new step, since loadStored calls it only for lower versions.
constexpr int FORMAT_VERSION = 3;            // of what is stored there
constexpr int VFB_COLORS_CHANGED = 10006;    // a message to those who knew them before

// Stored beside the preferences.
enum Bookkeeping : int { PluginVersion = 500, LibraryVersion = 501, StoredFormat = 502 };

// Preferences of the host's.
namespace HostPreference {
constexpr Int32 Fonts = 21050;
constexpr Int32 Rendering = 465001630, OwnCpuCount = 1000, CpuCount = 1001;
constexpr Int32 Memory = 465001700, MegaBytes = 1002, NoLimit = 1003, FormerNoLimit = 1004;
}

using enum GlobalPreferences::Id;
// Also the list of known preferences: Init goes through it, and SetDParameter stores only ids for
// which getDefault finds something. A new preference therefore needs a row here, even if
// getDefault works out its value, as with the autosave folder.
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
                                {AutosaveFolder, ""},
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

// Shown only with the hidden options, each with the line that explains it. Without them their defaults count.
constexpr struct {
  int id, explanation;
} HIDDEN[] = {
    {QuietPreviews, 3009}, {DuplicateToPictureViewer, 3901}, {PictureViewerTools, 3902}, {PictureViewerReserve, 0}};

// Guards the container's entries. getDefault is called outside it, as it may ask the core or build
// a path.
SimpleLock gStoredLock;  // renders read while the page writes
// The size that counts until registerPlugin finds a font in the host's preferences.
std::atomic<double> gUiFontSize{11};
Optional<String> gPreviousVersion;
// Set in Init but not when the option changes, so SetDParameter can compare the new choice with
// the state in force.
std::atomic<bool> gEnhancedViewport{false};

GeData getDefault(int id) {
  if (id == AutosaveFolder) return GeData(GeGetStartupWritePath() + Filename("nubrix") + Filename("autosave"));
  // The core's own default goes first; if asking for it throws, the search goes on in the table.
  // An id found nowhere gives a value of type None, which callers take as unknown.
  if (id == RefreshGrowth) try {
      return GeData(Float(DefaultSettings::getInstance().get(Setting::RefreshGrowth).toFloat()));
    } catch (Exception const&) {}  // the core does not know it
  for (Default const& entry : DEFAULTS)
    if (entry.id == id) return entry.getData();
  return {};
}

// A stored value is kept but passed over while its option is hidden. QuietPreviews stored as false
// still reads as true, its default, until the hidden options are switched on.
bool isHidden(int id, BaseContainer const& stored) {
  return !stored.GetBool(HiddenOptions) &&
         std::any_of(std::begin(HIDDEN), std::end(HIDDEN), [=](auto const& row) { return row.id == id; });
}

void applyLogging() {
  auto isOn = [](int id) { return bool(GlobalPreferences::getValue(id).GetBool()); };
  int const level = GlobalPreferences::getValue(UiLevel).GetInt32();
  // Levels other than 1 and 2 count as 0.
  setUiLoggingLevel(C4DLoggingLevel(level == 1 || level == 2 ? level : 0));
  setConsoleLoggingState(isOn(ConsoleOn), C4DLoggerCategory::General);
  setConsoleLoggingState(true, C4DLoggerCategory::FinalRender);
  setConsoleLoggingState(isOn(HiddenOptions) && !isOn(QuietPreviews), C4DLoggerCategory::Preview);
  setConsoleLoggingState(!isOn(QuietInteractive), C4DLoggerCategory::Interactive);
}

// What older versions stored. A new installation has no version: it counts as the first.
void upgrade(int version, BaseContainer& c) {
  constexpr int ONLY_PREVIEWS_LOUD = 1001, CONSOLE_OFF = 1003, INTERACTIVE_LOUD = 1005;
  // The old flags said the opposite of the new ones, hence the negations. Where an old flag is
  // missing, the result is the same as in DEFAULTS: console on, interactive not quiet, previews
  // quiet. The steps build on each other: version 0 goes through this one and the next, version 1
  // only through the next.
  if (version <= 0) {
    c.SetBool(ConsoleOn, !c.GetBool(CONSOLE_OFF, false));
    c.SetBool(QuietInteractive, !c.GetBool(INTERACTIVE_LOUD, true));
    c.SetBool(QuietPreviews, !c.GetBool(ONLY_PREVIEWS_LOUD, false));
  }
  if (version <= 1) {
    String const stamp = Converter::convertString(c.GetString(RenderStamp));
    ::String upgraded;
    Converter::ConvertString(replaceNubrixToken(stamp, "bn", "%bpn"), upgraded);
    // An empty stamp is not written back, so a new installation keeps the default one.
    if (!stamp.empty()) c.SetString(RenderStamp, upgraded);
  }
  // A new installation arrives with -1 and is spared the message, as it never had other colours.
  if (version >= 0) reportWarning({}, {.code = VFB_COLORS_CHANGED});
}

void loadStored(BaseContainer& c) {
  ::String const previous = c.GetString(PluginVersion);
  // Must be read before the current version is written over it below.
  if (!previous.IsEmpty()) gPreviousVersion = Converter::convertString(previous);
  ::String library;
  Converter::ConvertString(getLibVersion().toString({}), library);
  c.SetString(PluginVersion, PRODUCT_VERSION);
  c.SetString(LibraryVersion, library);

  // Without a stored format the version is -1, which upgrade tells apart from 0.
  int const version = c.GetInt32(StoredFormat, -1);
  if (version < FORMAT_VERSION)
    upgrade(version, c);
  else if (version > FORMAT_VERSION)
    logInfo("Nubrix preferences were stored in newer version of plugin, some changes might be lost.");
  // Written in each case, so that an upgrade runs once; a newer number is set back to this one
  // too.
  c.SetInt32(StoredFormat, FORMAT_VERSION);
  // The telemetry keeps the user's choice itself, and what it says replaces the preference at each
  // start.
  c.SetBool(SendUsageData, Telemetry::getTelemetryEnabledAndUpdateUserLocalSetting());
}

// The render settings have more entries with the hidden options.
void refreshRenderSettings() {
  constexpr Int32 DESCRIPTION = 0x40;
  BaseDocument* const document = GetActiveDocument();
  if (BaseVideoPost* const renderer = document ? RenderVP::find(document) : nullptr) renderer->SetDirty(DESCRIPTION);
}

void saveUsageData() {
  constexpr Int32 ANY_FILE = 0, SAVE = 1, EXCLAMATION = 48;
  Filename file;
  // The user closed the dialog without choosing a file.
  if (!file.FileSelect(ANY_FILE, SAVE, "Select location for preview file", "txt")) return;
  SharedPtr<Telemetry::PreviewBackend> const preview = getNubrixPlugin()->telemetryPreview;
  Io::Path path;
  Converter::convertPath(file, path);
  if (!preview)
    GeOutString("Internal error while dumping messages!", EXCLAMATION);
  else if (!preview->writeToFile(path))
    GeOutString("The usage data could not be saved to " + file.GetString(), EXCLAMATION);
}

}

GeData GlobalPreferences::getValue(int id) {
  {
    std::lock_guard const lock(gStoredLock);
    BaseContainer const* const stored = WorldPreferences(STORED);
    // The value is copied for the caller while the lock is still held. No container, a hidden
    // option or a missing entry all lead on to the default.
    if (stored && !isHidden(id, *stored))
      if (GeData const& value = stored->GetData(id); value.GetType() != DataType::None) return value;
  }
  return getDefault(id);
}

String GlobalPreferences::getNubrixString(int id) { return Converter::convertString(getValue(id).GetString()); }

String GlobalPreferences::getPathAsNubrixString() {
  // The folder is held as a file name and not as a string, so it is read by another way than in
  // getNubrixString.
  return Converter::convertString(getValue(AutosaveFolder).GetFilename().GetString());
}

int GlobalPreferences::getCpuCount() {
  using namespace HostPreference;
  int const processors = getLogicalProcessorCount();
  BaseContainer const* const all = WorldPreferences();
  BaseContainer const* const c = all ? all->FindContainer(Rendering) : nullptr;
  // The host's number counts only if its own switch is on. Without it, or with a number below 1,
  // all processors are used; 64 chosen on a machine with 16 gives 16.
  int const chosen = c && c->GetBool(OwnCpuCount) ? c->GetInt32(HostPreference::CpuCount) : 0;
  return chosen < 1 ? processors : std::min(chosen, processors);
}

int GlobalPreferences::getIrCpuCount(int count) {
  int const wanted = getValue(IrThreads).GetInt32();
  int const all = count > 0 ? count : getLogicalProcessorCount();
  // Zero or a negative number tells how many to leave free: of 16 processors, -1 gives 15, 0 gives
  // 16 and 4 gives 4. The lower bound keeps one thread where nothing would be left, as with a
  // count of 1 and -1. The host's limit holds in each case.
  return std::clamp(wanted > 0 ? wanted : all + wanted, 1, getCpuCount());
}

int GlobalPreferences::getHddMemoryLimit() {
  using namespace HostPreference;
  constexpr int WITHOUT_HOST = 512, LEAST = 50;
  // The plug-in's own limit is returned as it was entered; the bounds below apply only to the
  // host's.
  if (!getValue(HostMemoryLimit).GetBool()) return getValue(MemoryLimit).GetInt32();
  BaseContainer const* const all = WorldPreferences();
  BaseContainer const* const c = all ? all->FindContainer(HostPreference::Memory) : nullptr;
  if (!c) return WITHOUT_HOST;
  int largest = 0;
  try {
    largest = DefaultSettings(DefaultSettings::Mode::Maximum).get(Setting::DiskMemoryLimit).toInt();
  } catch (Exception const&) {}  // the core knows no limit
  // The switch is looked up under its present id if an integer is stored there, else under the
  // former one.
  bool const isUnlimited = c->GetBool(c->GetType(NoLimit) == DataType::Integer ? NoLimit : FormerNoLimit);
  return isUnlimited ? largest : std::max(LEAST, std::min(c->GetInt32(MegaBytes), largest));
}

double GlobalPreferences::getUiFontSize() { return gUiFontSize; }

int GlobalPreferences::resolveUiHeightUnit(double units) {
  constexpr double PIXELS_PER_POINT = 4.0 / 3, UNITS = 10;
  // Ten units are as high as the font: at 11 points, 10 units give 14.67 and thus 15 pixels, 20
  // units give 29.33 and thus 29.
  return int(std::lround(float(gUiFontSize * PIXELS_PER_POINT * (units / UNITS))));
}

Optional<String> GlobalPreferences::getPreviousVersion() { return gPreviousVersion; }
bool GlobalPreferences::isEnhancedViewportOn() { return gEnhancedViewport; }

Bool GlobalPreferences::registerPlugin() {
  if (BaseContainer* const stored = WorldPreferences(STORED)) {
    // Goes before applyLogging, which would otherwise read entries not yet upgraded.
    loadStored(*stored);
    applyLogging();
    GeUpdateUI();
    BaseContainer const* const font = WorldPreferences()->FindContainer(HostPreference::Fonts);
    // Without a font, or with a size of 0, the former value stays.
    if (double const size = font ? GeClipMap::GetFontSize(*font, 0) : 0; size > 0) gUiFontSize = size;
  }
  return NubrixNodePlugin::registerPlugin("prefsnubrix");
}

void GlobalPreferences::unregisterPlugin() { gPreviousVersion.reset(); }

Bool GlobalPreferences::Init(GeListNode*) {
  for (Default const& entry : DEFAULTS) InitValues(DescID(entry.id));
  gEnhancedViewport = bool(getValue(ViewportMaterials).GetBool());
  return true;
}

Bool GlobalPreferences::InitValues(DescID const& id, Description* description) {
  BaseContainer* const stored = WorldPreferences(STORED);
  if (!stored) return false;
  // Fetched before the lock is taken, so that it is not held while the core is asked.
  GeData const preset = getDefault(id[0].id);
  std::lock_guard const lock(gStoredLock);
  if (preset.GetType() != DataType::None) InitPrefsValue(id, preset, description, stored);
  return true;
}

// The order matters: the description is loaded, then hidden options are shown or hidden, and only
// then are names moved and explanations gathered, because addHelpIcons leaves out hidden entries.
Bool GlobalPreferences::GetDDescription(GeListNode* node, Description* description, DESCFLAGS_DESC& flags) {
  if (!description || !description->LoadDescription("prefsnubrix")) return false;
  if (Has(flags, DESCFLAGS_DESC::WantDefaults))
    for (Default const& entry : DEFAULTS) InitValues(DescID(entry.id), description);
  BaseContainer const* const stored = WorldPreferences(STORED);
  PanelEntries const entries(*description);
  for (auto const& row : HIDDEN) {
    bool const isShown = stored && stored->GetBool(HiddenOptions);
    entries.show(row.id, isShown);
    entries.show(row.explanation, isShown);
  }
  handleExtendedDescription(description);
  flags |= DESCFLAGS_DESC::Loaded;
  return PrefsDialogObject::GetDDescription(node, description, flags);
}

Bool GlobalPreferences::GetDParameter(GeListNode* node, DescID const& id, GeData& value, DESCFLAGS_GET& flags) {
  // Goes through getValue, so the page shows the same values that the plug-in works with,
  // including the defaults of hidden options. An id without a value is left to the base class.
  value = getValue(id[0].id);
  if (value.GetType() != DataType::None) flags |= DESCFLAGS_GET::Got;
  return PrefsDialogObject::GetDParameter(node, id, value, flags);
}

Bool GlobalPreferences::SetDParameter(GeListNode* node, DescID const& descId, GeData const& value,
                                      DESCFLAGS_SET& flags) {
  int const id = descId[0].id;
  BaseContainer* const stored = WorldPreferences(STORED);
  // What has no default is not one of these preferences and is left to the base class.
  if (!stored || getDefault(id).GetType() == DataType::None)
    return PrefsDialogObject::SetDParameter(node, descId, value, flags);

  bool const isByUser = Has(flags, DESCFLAGS_SET::UserInteraction);
  {
    std::lock_guard const lock(gStoredLock);
    // With 16 processors the range starts at -15, which getIrCpuCount turns into one thread, and
    // ends at the number that the host allows.
    if (id == IrThreads)
      stored->SetInt32(id, std::clamp(value.GetInt32(), 1 - getLogicalProcessorCount(), getCpuCount()));
    else
      stored->SetData(id, value);
  }
  flags |= DESCFLAGS_SET::Set;

  // What takes effect at once.
  applyLogging();
  if (id == HiddenOptions) refreshRenderSettings();
  if (id == HelpIcons) EventAdd();  // upon which panels show them, or no longer
  if (id == PreviewFullScene || id == PreviewPasses) GeUpdateUI();  // who shows previews finds them outdated
  if (id == VfbHostColors)
    if (SharedPtr<WxFrameBuffer> const window = WxFrameBuffer::getInstance()) window->update();
  // No message if the user goes back to the state in force, since a restart would then change
  // nothing.
  if (id == ViewportMaterials && bool(value.GetBool()) != gEnhancedViewport)
    GeOutString(value.GetBool() ? "OpenGL viewport previews will enable after C4D restart."
                                : "OpenGL viewport previews will disable after C4D restart.",
                0);
  if (id == SendUsageData) {
    // The choice is already stored above; if the telemetry cannot save it, the user is told and
    // the rest goes on.
    try {
      Telemetry::setTelemetryEnabled(0, value.GetBool());
    } catch (Exception const& problem) {
      constexpr Int32 EXCLAMATION = 48;
      GeOutString("Your choice on usage data holds only until you quit, since it could not be saved: " +
                      ::String(problem.what()),
                  EXCLAMATION);
    }
    // Only for a user who switches it off, not when a program sets the value.
    if (isByUser && !value.GetBool()) CallCommand(CommandId::UsageData);
  }
  return PrefsDialogObject::SetDParameter(node, descId, value, flags);
}

// Options that would have no effect are greyed out: the quiet ones without the console, and the
// own memory limit while the host's counts.
bool GlobalPreferences::isEnabled(Int32 id, BaseContainer const&) const {
  constexpr int LAST_WITH_OWN_VIEWPORT = 21;
  if (id == QuietInteractive || id == QuietPreviews) return getValue(ConsoleOn).GetBool();
  if (id == MemoryLimit) return !getValue(HostMemoryLimit).GetBool();
  return id != ViewportMaterials || getHostVersion().getRelease() <= LAST_WITH_OWN_VIEWPORT;
}

Bool GlobalPreferences::Message(GeListNode* node, Int32 type, void* data) {
  // Buttons of the page arrive as commands. These too are passed on to the base class afterwards.
  if (type == NodeMessage::Command && data) switch (static_cast<DescriptionCommand*>(data)->id[0].id) {
      case SaveUsageData:
        saveUsageData();
        break;
      case ExplainUsageData:
        CallCommand(CommandId::UsageData);
        break;
      case ShowAbout:
        CallCommand(CommandId::About);
    }
  return PrefsDialogObject::Message(node, type, data);
}

}

void PluginInitialization::RegisterPreferences() {
  // The plug-in object must exist by now, as it takes the registration.
  Kestal::Nubrix::getNubrixPlugin()->registerNubrixPlugin<Kestal::Nubrix::GlobalPreferences>();
}
