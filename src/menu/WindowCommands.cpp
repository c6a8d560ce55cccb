// Commands that open a window of the plug-in's.
#include "cinema/HostDialogs.h"
#include "cinema/HostInfo.h"
#include "cinema/PrefsLib.h"
#include "dialogs/AboutDialog.h"
#include "dialogs/ColorMappingDialog.h"
#include "dialogs/ConverterDialog.h"
#include "dialogs/HelpDialog.h"
#include "dialogs/MaterialLibraryDialog.h"
#include "dialogs/MultipassDialog.h"
#include "dialogs/TelemetryDialog.h"
#include "dialogs/WxFrameBuffer.h"
#include "kestal/FileUtils.h"
#include "menu/MenuItem.h"
#include "plugin/PluginIds.h"
#include "plugin/PluginInitialization.h"
#include "utils/Converter.h"
#include "utils/Logging.h"

namespace Kestal::Nubrix {

namespace {

constexpr Int32 MODAL = 10, NON_MODAL = 20, HOST_PLACE = -1, CENTRED = -2;

// What a command leaves out keeps its default: modal, placed by the host, with no size asked for.
// The position serves for both x and y. Designated initializers must keep the order of these
// fields.
struct WindowPlace {
  Int32 type = MODAL, position = HOST_PLACE, width = 0, height = 0;
};

// Shows a window that is made anew each time.
template<class T, class Dialog, Int32 id> class PassingWindowItem : public MenuItem<T, id> {
 public:
  // Hides the method of MenuItem to add a line to the log, so each T needs a NAME, which is used
  // for nothing else. The failure is still passed on to the caller.
  static Bool registerPlugin() {
    if (MenuItem<T, id>::registerPlugin()) return true;
    logInfo("Failed to register %s", T::NAME);
    return false;
  }

  using C4DCommandData::Execute;
  Bool Execute(BaseDocument*, GeDialog*) override {
    // A local dialog will do because a modal Open returns only after the window has closed. A
    // non-modal one would be destroyed while it is still on screen.
    Dialog dialog;
    return dialog.Open(MODAL, 0);
  }
};

// Owns a window, which the host may restore with its layout.
template<class T, class Dialog, Int32 id> class WindowItem : public MenuItem<T, id> {
 public:
  using C4DCommandData::Execute;
  Bool Execute(BaseDocument*, GeDialog*) override {
    // Read inside the method, since T is still incomplete when this base class is instantiated.
    // The body is compiled later, when T and its PLACE are known.
    constexpr WindowPlace PLACE = T::PLACE;
    return mDialog.Open(PLACE.type, id, PLACE.position, PLACE.position, PLACE.width, PLACE.height);
  }
  // Open and RestoreLayout must use the same id, or the host could not match a window in its
  // layout with this command.
  Bool RestoreLayout(void* layout) override { return mDialog.RestoreLayout(id, 0, layout); }

 private:
  // Lives as long as the command, which a non-modal window needs after Execute has returned.
  Dialog mDialog;
};

class AboutMenuItem final : public PassingWindowItem<AboutMenuItem, AboutDialog, CommandId::About> {
 public:
  static constexpr char const* NAME = "about dialog";
  static constexpr char const* ICON = "logo.png";
};

class TelemetryMenuItem final : public PassingWindowItem<TelemetryMenuItem, TelemetryDialog, CommandId::UsageData> {
 public:
  static constexpr char const* NAME = "about telemetry dialog";
  static constexpr char const* ICON = "logo.png";
  // Replaces the 0 of MenuItem, whose registerPlugin reads INFO and ICON from T and not from
  // itself.
  static constexpr Int32 INFO = PluginInfo::Command::HiddenInPluginMenu;
};

class ColorMappingMenuItem final
    : public WindowItem<ColorMappingMenuItem, ColorMappingDialog, CommandId::ColorMapping> {
 public:
  static constexpr char const* ICON = "colormapping.png";
  static constexpr WindowPlace PLACE{.type = NON_MODAL, .width = 220, .height = 750};
};

class MultipassMenuItem final : public WindowItem<MultipassMenuItem, MultipassDialog, CommandId::RenderPasses> {
 public:
  static constexpr char const* ICON = "multipass.png";
  static constexpr WindowPlace PLACE{.type = NON_MODAL, .width = 880, .height = 590};
};

class ConversionMenuItem final : public WindowItem<ConversionMenuItem, ConverterDialog, CommandId::Converter> {
 public:
  static constexpr char const* ICON = "converter.png";
  // The type is left out and so stays MODAL: unlike the two windows above, this one holds Execute
  // until it is closed, 300 by 100 in size and centred.
  static constexpr WindowPlace PLACE{.position = CENTRED, .width = 300, .height = 100};
};

class OpenVfbMenuItem final : public MenuItem<OpenVfbMenuItem, CommandId::FrameBuffer> {
 public:
  static constexpr char const* ICON = "vfb.png";

  using C4DCommandData::Execute;
  // The frame-buffer window is one shared instance that the command doesn't own, so there is no
  // layout to restore here.
  Bool Execute(BaseDocument*, GeDialog*) override { return WxFrameBuffer::getInstance()->open(); }
};

class PreferencesMenuItem final : public MenuItem<PreferencesMenuItem, CommandId::Preferences> {
 public:
  static constexpr char const* ICON = "preferences.png";

  using C4DCommandData::Execute;
  Bool Execute(BaseDocument*, GeDialog*) override { return PrefsLib::OpenDialog(HiddenType::Preferences); }
};

// The help window lives from the command's registration to its end, since the host's own help leads there, too.
class HelpMenuItem final : public MenuItem<HelpMenuItem, CommandId::Help> {
 public:
  static constexpr char const* ICON = "help.png";

  static Bool registerPlugin() {
    // Made before the registration because Execute uses the pointer without a test, and the host
    // may call the command as soon as it is registered.
    mDialog = makeAutoPtr<HelpDialog>();
    return MenuItem::registerPlugin();
  }
  // The dialog ends here, not with the static variable at program exit. The command must not run
  // any more after this.
  static void unregisterPlugin() { mDialog.reset(); }

  using C4DCommandData::Execute;
  Bool Execute(BaseDocument*, GeDialog*) override { return mDialog->open(); }

 private:
  // Static, as the two methods that make and destroy it are static and have no command object at
  // hand.
  inline static AutoPtr<HelpDialog> mDialog;
};

// Browser and window are made at the first use, and looked for again while the library is not installed.
class MaterialLibraryMenuItem final : public MenuItem<MaterialLibraryMenuItem, CommandId::MaterialLibrary> {
 public:
  static constexpr char const* ICON = "materiallibrary.png";

  using C4DCommandData::Execute;
  Bool Execute(BaseDocument*, GeDialog*) override {
    // initialize() has to stand first: mDialog is null until it has succeeded, and && keeps the
    // null pointer from being used.
    return initialize() && mDialog->Open(NON_MODAL, PLUGIN_ID, HOST_PLACE, HOST_PLACE, 800, 600);
  }
  // A saved layout with this window may be its first use in a session, so the library can be
  // loaded here as well.
  Bool RestoreLayout(void* layout) override { return initialize() && mDialog->RestoreLayout(PLUGIN_ID, 0, layout); }

 private:
  bool initialize();

  // Declared before the dialog and so destroyed after it, since the dialog is made from the
  // browser.
  SharedPtr<MaterialLibraryBrowser> mBrowser;
  AutoPtr<MaterialLibraryDialog> mDialog;
};

bool MaterialLibraryMenuItem::initialize() {
  // The browser doubles as the sign that all is set up. It is assigned only after the checks
  // below, so an attempt that fails is repeated at the next use.
  if (mBrowser) return true;
  Io::Path library;
  Converter::convertPath(GeGetPluginResourcePath() + Filename("library.mtl"), library);
  // The library file alone is not enough, the assets directory must be known, too. If either is
  // missing, both members stay empty.
  if (!Io::fileExists(library) || !MaterialLibrary::Paths::assetsDirectory()) {
    GeOutString(
        "Material Library is not installed. Please run Nubrix installer again and make sure Material Library is "
        "selected for installation.",
        48);
    return false;
  }
  mBrowser = makeSharedPtr<MaterialLibraryBrowser>();
  // An object can't know its shared pointer while it is being constructed, so it is given
  // afterwards, and before the browser is first put to work by loading the library.
  mBrowser->weakSelf = mBrowser;
  mBrowser->loadLibrary(library);
  mDialog = makeAutoPtr<MaterialLibraryDialog>(mBrowser);
  return true;
}

}

template<> void registerCommand<CommandId::ColorMapping>() {
  getPluginRegister().registerNubrixPlugin<ColorMappingMenuItem>();
}
template<> void registerCommand<CommandId::RenderPasses>() {
  getPluginRegister().registerNubrixPlugin<MultipassMenuItem>();
}
template<> void registerCommand<CommandId::FrameBuffer>() {
  getPluginRegister().registerNubrixPlugin<OpenVfbMenuItem>();
}
template<> void registerCommand<CommandId::MaterialLibrary>() {
  getPluginRegister().registerNubrixPlugin<MaterialLibraryMenuItem>();
}
template<> void registerCommand<CommandId::Preferences>() {
  getPluginRegister().registerNubrixPlugin<PreferencesMenuItem>();
}
template<> void registerCommand<CommandId::Converter>() {
  getPluginRegister().registerNubrixPlugin<ConversionMenuItem>();
}
template<> void registerCommand<CommandId::Help>() { getPluginRegister().registerNubrixPlugin<HelpMenuItem>(); }
template<> void registerCommand<CommandId::UsageData>() {
  getPluginRegister().registerNubrixPlugin<TelemetryMenuItem>();
}

}

// Registered through a function of its own and not through registerCommand, so a caller needs no
// command id for it.
void PluginInitialization::registerAbout() {
  Kestal::Nubrix::getPluginRegister().registerNubrixPlugin<Kestal::Nubrix::AboutMenuItem>();
}
