// Commands that start, resume and keep renders.
#include "app/Plugin.h"
#include "cinema/Filename.h"
#include "menu/InteractiveOptionsDialog.h"
#include "menu/MenuItem.h"
#include "nubrixcore/FrameBuffer.h"
#include "renderer/GlobalRenderInterface.h"
#include "renderer/RenderSession.h"
#include "renderer/utils/FrameBufferHandler.h"
#include "renderer/utils/SynchronizedSettings.h"
#include "utils/Converter.h"
#include "utils/Logging.h"

namespace Kestal::Nubrix {

namespace {

using Render = GlobalRenderInterface;
using StartFlag = Render::StartFlag;
using Kind = Render::RenderingCheckFlag;

// No flag at all leaves the command greyed out.
Int32 enabledIf(bool isPossible) { return isPossible ? CommandEnabled : 0; }

// Of the last render, whose picture can be kept or gone on with.
SharedPtr<RenderSession> getLastSession() {
  // The copied pointer keeps the session alive for the caller, even if the plug-in gets another
  // one meanwhile. Without a frame buffer the result is empty, so callers need only one test
  // before they use the picture.
  SharedPtr<RenderSession> const session = getNubrixPlugin()->globalSession;
  return session && session->frameBufferHandler.getFrameBuffer() ? session : SharedPtr<RenderSession>();
}
bool canResume() {
  // Going on needs more than the picture: the session must still have its core. Saving does
  // without it.
  SharedPtr<RenderSession> const session = getLastSession();
  return session && session->getCore();
}

// Starts the interactive render of a kind, or ends it while it runs.
Bool toggleInteractive(Kind kind, StartFlag place) {
  // The kind is only tested and the place only passed on to the start. Callers have to give two
  // that belong together, or the second click would not find the render that the first one
  // started.
  if (Render::isRunning(kind)) {
    Render::cancelRendering({});
    return true;
  }
  return Render::startRendering(Flags(StartFlag::Interactive) | StartFlag::Restart | place);
}

class InteractiveMenuItem final : public MenuItem<InteractiveMenuItem, CommandId::Interactive> {
 public:
  static constexpr char const* ICON = "interactive.png";

  using C4DCommandData::Execute;
  using C4DCommandData::GetState;
  Bool Execute(BaseDocument*, GeDialog*) override {
    return toggleInteractive(Kind::Interactive, StartFlag::FrameBufferWindow);
  }
  Int32 GetState(BaseDocument*, GeDialog*) override {
    // The same test as in toggleInteractive, so the check mark tells that the next click ends the
    // render.
    return Render::isRunning(Kind::Interactive) ? CommandChecked : CommandEnabled;
  }
};

class InteractiveViewportMenuItem final : public MenuItem<InteractiveViewportMenuItem, CommandId::InteractiveInView> {
 public:
  static constexpr char const* ICON = "viewport_ir.png";
  // Gives the menu entry a second button, which leads to ExecuteOptionID: it opens the options and
  // neither starts nor ends a render.
  static constexpr Int32 INFO = PluginInfo::Command::OptionButton;

  using C4DCommandData::Execute;
  using C4DCommandData::ExecuteOptionID;
  using C4DCommandData::GetState;
  Bool Execute(BaseDocument*, GeDialog*) override {
    return toggleInteractive(Kind::InteractiveViewport, StartFlag::Viewport);
  }
  Bool ExecuteOptionID(BaseDocument*, Int32, Int32, GeDialog*) override {
    constexpr Int32 NON_MODAL = 20;
    return mOptions.Open(NON_MODAL, PLUGIN_ID);
  }
  Int32 GetState(BaseDocument*, GeDialog*) override {
    return Render::isRunning(Kind::InteractiveViewport) ? CommandChecked : CommandEnabled;
  }
  // The id has to be the one that ExecuteOptionID opens the window with.
  Bool RestoreLayout(void* layout) override { return mOptions.RestoreLayout(PLUGIN_ID, 0, layout); }

 private:
  // Open returns while this non-modal window is still on screen, so the dialog must live as long
  // as the command and can't be a local variable.
  InteractiveOptionsDialog mOptions;
};

class DumpExrMenuItem final : public MenuItem<DumpExrMenuItem, CommandId::SaveRenderState> {
 public:
  static constexpr char const* ICON = "dump.png";

  using C4DCommandData::Execute;
  using C4DCommandData::GetState;
  Int32 GetState(BaseDocument*, GeDialog*) override { return enabledIf(bool(getLastSession())); }
  Bool Execute(BaseDocument*, GeDialog*) override {
    constexpr Int32 IMAGES = 1, SAVE = 1;
    // Asked for again, since the state that enabled the command may be out of date. Holding the
    // pointer also keeps the session through the file dialog, however long the user takes.
    SharedPtr<RenderSession> const session = getLastSession();
    Filename file;
    // A cancelled dialog ends here without a message; only a file that can't be written is
    // reported below.
    if (!session || !file.FileSelect(IMAGES, SAVE, "Save", "nbxr")) return false;
    Io::Path path;
    Converter::convertPath(file, path);
    FrameBufferHandler const& picture = session->frameBufferHandler;
    // The frame buffer needs no test of its own here, as getLastSession gives no session without
    // one.
    if (picture.getFrameBuffer()->dump(picture.getRegion(), path)) return true;
    reportError("Failed to create file " + path.nativeStr());
    return false;
  }
};

class ResumeFromFileMenuItem final : public MenuItem<ResumeFromFileMenuItem, CommandId::ResumeFromFile> {
 public:
  static constexpr char const* ICON = "resume.png";

  using C4DCommandData::Execute;
  using C4DCommandData::GetState;
  Bool Execute(BaseDocument*, GeDialog*) override { return Render::resumeRenderFromFile({}); }
  // Looks only at the last session, not at whether a render is running; the command for the last
  // render below asks for both.
  Int32 GetState(BaseDocument*, GeDialog*) override { return enabledIf(canResume()); }
};

class ResumeLastRenderMenuItem final : public MenuItem<ResumeLastRenderMenuItem, CommandId::ResumeLastRender> {
 public:
  static constexpr char const* ICON = "last.png";

  using C4DCommandData::Execute;
  using C4DCommandData::GetState;
  Bool Execute(BaseDocument*, GeDialog*) override { return Render::resumeLastRender({}); }
  // A running render of any kind disables the command, even if the last session could be resumed.
  Int32 GetState(BaseDocument*, GeDialog*) override { return enabledIf(canResume() && !Render::isRunning(Kind::Any)); }
};

// As the frame-buffer window's own button does, for the document of the last render.
class WholePictureMenuItem final : public MenuItem<WholePictureMenuItem, CommandId::WholePicture> {
 public:
  static constexpr Int32 INFO = PluginInfo::Command::HiddenInPluginMenu;

  using C4DCommandData::Execute;
  using C4DCommandData::GetState;
  Int32 GetState(BaseDocument*, GeDialog*) override {
    // Taken directly and not from getLastSession: only the settings matter here, so a session
    // without a frame buffer will do.
    SharedPtr<RenderSession> const session = getNubrixPlugin()->globalSession;
    // Enabled only while regions are on, because Execute can only switch them off.
    return enabledIf(session && session->settings->areRenderRegionsOn());
  }
  Bool Execute(BaseDocument*, GeDialog*) override {
    SharedPtr<RenderSession> const session = getNubrixPlugin()->globalSession;
    // Without a session there is nothing to switch off, which counts as success.
    if (session) session->settings->set(Setting::RenderRegionsOn, false);
    return true;
  }
};

}

// The specialisations stand outside of the unnamed namespace because they belong to the template
// that MenuItem.h declares. The command classes stay local to this source, and other sources reach
// them by id alone.
template<> void registerCommand<CommandId::WholePicture>() {
  getPluginRegister().registerNubrixPlugin<WholePictureMenuItem>();
}
template<> void registerCommand<CommandId::Interactive>() {
  getPluginRegister().registerNubrixPlugin<InteractiveMenuItem>();
}
template<> void registerCommand<CommandId::InteractiveInView>() {
  getPluginRegister().registerNubrixPlugin<InteractiveViewportMenuItem>();
}
template<> void registerCommand<CommandId::SaveRenderState>() {
  getPluginRegister().registerNubrixPlugin<DumpExrMenuItem>();
}
template<> void registerCommand<CommandId::ResumeFromFile>() {
  getPluginRegister().registerNubrixPlugin<ResumeFromFileMenuItem>();
}
template<> void registerCommand<CommandId::ResumeLastRender>() {
  getPluginRegister().registerNubrixPlugin<ResumeLastRenderMenuItem>();
}

}
