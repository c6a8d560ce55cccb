/*
 * Fills a static table with functions through which other plug-ins start, stop and watch renders
 * and read their picture, and installs it in the host. The render and picture functions look up
 * the plug-in's global session anew on a call, since it may be absent or show another render by
 * then. Callbacks are the one thing kept here: a guarded map owns their registrations with the
 * session, and calls to them are marked per thread. registerPluginApi must run before a callback
 * can be added, and its finalizer empties the map and closes it again.
 */
#include "app/PluginApiImplementation.h"

#include <map>

#include "app/Plugin.h"
#include "dialogs/WxFrameBuffer.h"
#include "nubrixui/WxVfb.h"
#include "plugin/PluginInfo.h"
#include "renderer/GlobalRenderInterface.h"
#include "renderer/RenderFrameData.h"
#include "renderer/RenderSession.h"
#include "renderer/utils/FrameBufferHandler.h"
#include "utils/Converter.h"

namespace Kestal::Nubrix {

using namespace NubrixPluginApi;
using Interface = GlobalRenderInterface;
using StartFlag = Interface::StartFlag;

namespace {

// Its address goes to the host and to the Python module, so it needs static storage and is changed
// in place.
Table gTable;
// Owns the characters that getVersionString gives out as a bare pointer; a local string would
// leave callers with a dangling one.
std::string gVersionText;

// What other plug-ins want to hear of renders. The session calls a function as long as it is kept here.
struct Callbacks {
  struct Kept {
    RenderSession::RenderCallback function;
    Int64 number;
  };
  // While false, addCallback does nothing. The finalizer resets the whole struct, so a request
  // that comes after the end is refused, too.
  bool areTaken = false;  // from the start to the end of the plug-in
  Int64 count = 0;        // ever kept
  // The user data is part of the key: one function may be kept several times with different data,
  // but once for the same pair.
  std::map<std::pair<RenderCallback, void*>, Kept> kept;
};
Guarded<Callbacks> gCallbacks;

// --- renders ---

void* getCore() {
  SharedPtr<RenderSession> const& session = getNubrixPlugin()->globalSession;
  return session ? session->core.get() : nullptr;
}

Bool isRendering() {
  using Kind = Interface::RenderingCheckFlag;
  return Interface::isRunning(Flags(Kind::FinalRender) | Kind::Interactive | Kind::InteractiveViewport |
                              Kind::TeamRender);
}

// The low four bits choose the window, the next four the kind of render. Mode 0x02 gives target 2
// and kind 0, a plain render to the picture viewer; target 3 or more is refused.
Bool startRendering(Int32 mode) {
  constexpr Int32 TARGET = 0xF, KIND = 0xF0;
  constexpr Flags<StartFlag> TARGETS[] = {{}, StartFlag::FrameBufferWindow, StartFlag::PictureViewer};
  Int32 const target = mode & TARGET, kind = mode & KIND;
  if (target >= Int32(std::size(TARGETS))) return false;
  if (kind == 0) return Interface::startRendering(TARGETS[target]);
  if (kind == INTERACTIVE) {
    // Target 0 has no flag of its own, so an interactive render without a target gets the frame
    // buffer window.
    Flags<StartFlag> const window = target ? TARGETS[target] : StartFlag::FrameBufferWindow;
    return Interface::startRendering(window | StartFlag::Interactive);
  }
  if (kind != INTERACTIVE_VIEWPORT || target) return false;
  return Interface::startRendering(Flags(StartFlag::Viewport) | StartFlag::Interactive);
}

Bool stopRendering() { return Interface::tryStopRendering({}); }
Bool cancelRendering() {
  // The mark belongs to the thread: a cancel from another thread still waits, even while a
  // callback runs.
  if (CallbackCall::isRunning()) return Interface::cancelRendering({});
  return Interface::cancelRendering(Interface::StopFlag::Wait);
}

void showWindow(Bool show) {
  SharedPtr<RenderSession> const& session = getNubrixPlugin()->globalSession;
  // Opening works without a session; hiding needs its core to find the window and otherwise does
  // nothing.
  if (show)
    WxFrameBuffer::getInstance()->open();
  else if (WxVfb* const window = session && session->core ? WxVfb::of(*session->core) : nullptr)
    window->hide();
}

// --- the picture ---

ImageInfo getInfo(FrameBufferHandler const& handler) {
  ImageInfo info;
  if (IFrameBuffer const* const frame = handler.getFrameBuffer()) {
    info.width = frame->getSize().x;
    info.height = frame->getSize().y;
    info.passCount = frame->getElementCount();
    info.renderId = handler.getSerial();
  }
  return info;
}
ImageInfo getInfo() {
  SharedPtr<RenderSession> const& session = getNubrixPlugin()->globalSession;
  return session ? getInfo(session->frameBufferHandler) : ImageInfo();
}

void getOutputInfo(ImageInfo* info, Int32 size) {
  // The caller tells how large its struct is. A smaller one would be overrun by the assignment, so
  // it stays untouched.
  if (info && size >= Int32(sizeof(ImageInfo))) *info = getInfo();
}

MultipassBitmap* getBitmap(BaseThread* thread) {
  return Interface::cloneMultipassBitmap(thread, Interface::CloneBitmapFlag::CloneRunning);
}

bool isOfRender(ImageInfo const& info, Int32 renderId) { return renderId == -1 || renderId == info.renderId; }

// A pixel as a mode wants it; the next place for one.
char* writePixel(char* out, float const* pixel, ColorMode mode) {
  constexpr float THIRD = 0.33333334f;
  // Grey is the mean of the first three components: 0.3, 0.6 and 0.9 give 0.6. Alpha copies the
  // first component alone, and from Rgb on the mode's number is itself the count of floats.
  float const grey = pixel[0] * THIRD + pixel[1] * THIRD + pixel[2] * THIRD;
  size_t const size = mode < ColorMode::Rgb ? sizeof(float) : sizeof(float) * size_t(mode);
  std::memcpy(out, mode == ColorMode::Grey ? &grey : pixel, size);
  return out + size;
}

// Writes the region row by row without padding, except for pixelGap bytes after each pixel. A grey
// value of 4 bytes with a gap of 12 puts the next pixel 16 bytes further on.
Bool getData(Int32 pass, float* out, Int32 colorMode, Int32 colorMapping, Int32 renderId, Int32 x, Int32 y, Int32 width,
             Int32 height, Int32 pixelGap) {
  constexpr int BEAUTY_CHANNEL = -1, ALPHA_CHANNEL = -2;
  constexpr int RENDERED = ReadFlag::Weighted | ReadFlag::Denoised | ReadFlag::Stamp;
  constexpr int DISPLAYED = ReadFlag::Picture | ReadFlag::Final, SAVED = DISPLAYED | ReadFlag::Linear;
  ImageInfo const info = getInfo();
  auto const mode = ColorMode(colorMode);
  // Compares with the room that is left instead of adding x and width, which could overflow. At a
  // width of 1920 and x = 1900, up to 20 columns fit.
  bool const isInside =
      x >= 0 && y >= 0 && width > 0 && height > 0 && width <= info.width - x && height <= info.height - y;
  if (!out || !isInside || !isOfRender(info, renderId) || mode < ColorMode::Grey || mode > ColorMode::Rgba)
    return false;

  // Render passes are opaque.
  PixelBlock block;
  bool const isOpaque = pass >= 0 && mode == ColorMode::Alpha;
  if (!isOpaque) {
    int const channel = pass >= 0 ? pass : mode == ColorMode::Alpha ? ALPHA_CHANNEL : BEAUTY_CHANNEL;
    int const flags = colorMapping == 0 ? RENDERED : colorMapping == 1 ? SAVED : DISPLAYED;
    // In a picture 1080 high, y = 100 and height = 50 become the core's rows 930 to 980.
    FrameRegion const region{{x, info.height - y - height}, {x + width, info.height - y}};  // the core counts upwards
    try {
      IFrameBuffer const& frame = *getNubrixPlugin()->globalSession->frameBufferHandler.getFrameBuffer();
      block = frame.readRegion(channel, pass < 0 ? flags | ReadFlag::Alpha : flags, region);
    } catch (std::exception const&) { return false; }
  }

  constexpr float OPAQUE[] = {1, 1, 1, 1};
  char* target = reinterpret_cast<char*>(out);
  for (int row = 0; row < height; ++row)
    for (int column = 0; column < width; ++column) {
      // The block has four floats per pixel, and its rows may be longer than the region. With a
      // rowLength of 100, row 2 and column 3 start at float 4 * 203 = 812.
      float const* const pixel = isOpaque ? OPAQUE : block.pixels + 4 * (int64_t(row) * block.rowLength + column);
      target = writePixel(target, pixel, mode) + pixelGap;
    }
  kestalFree(block.pixels);
  // On false the output has already been written, so the caller must discard it.
  return getInfo().renderId == info.renderId;  // else another render has begun meanwhile
}

void getPassName(Int32 pass, ::String* name, Int32 renderId) {
  if (!name) return;
  *name = {};
  ImageInfo const info = getInfo();
  if (pass < 0 || pass >= info.passCount || !isOfRender(info, renderId)) return;
  Converter::ConvertString(getNubrixPlugin()->globalSession->frameBufferHandler.getFrameBuffer()->getElementName(pass),
                           *name);
}

// --- callbacks ---

void removeCallback(RenderCallback callback, void* userData) { gCallbacks.access()->kept.erase({callback, userData}); }

// Somebody may have asked for the same again meanwhile: that one stays.
void removeOneTime(RenderCallback callback, void* userData, Int64 number) {
  auto const callbacks = gCallbacks.access();
  auto const found = callbacks->kept.find({callback, userData});
  // If registration 5 was replaced by 6 before the render of 5 ended, the removal for 5 finds 6
  // and leaves it alone.
  if (found != callbacks->kept.end() && found->second.number == number) callbacks->kept.erase(found);
}

void callOther(RenderSession& session, float progress, RenderSession::RenderCallbackPhase phase,
               RenderCallback callback, void* userData) {
  // The callback gets a reference it could write through, so it is given a copy of its own.
  ImageInfo info = getInfo(session.frameBufferHandler);
  VideoPostStruct const* const call = session.frameData.videoPostStruct;
  CallbackCall const running;
  callback(progress, NubrixPluginApi::RenderPhase(phase), info, call ? call->time.GetFrame(call->fps) : 0, userData);
}

void addCallback(RenderCallback callback, void* userData, Bool oneTime) {
  SharedPtr<RenderSession> const& session = getNubrixPlugin()->globalSession;
  auto const callbacks = gCallbacks.access();
  if (!session || !callback || !callbacks->areTaken) return;
  Int64 const number = ++callbacks->count;
  auto const call = [=](RenderSession& session, float progress, RenderSession::RenderCallbackPhase phase) {
    // The call comes before the removal, so a one-time callback still hears the end of the
    // sequence. One time means one sequence, not one call.
    callOther(session, progress, phase, callback, userData);
    if (oneTime && phase == RenderSession::RenderCallbackPhase::SequenceEnded)
      removeOneTime(callback, userData, number);
  };
  // A second request for the same pair replaces the first, which is then no longer called.
  callbacks->kept[{callback, userData}] = {session->addRenderCallback(call), number};
}

}

bool registerPluginApi() {
  gVersionText = PluginInfo::getPluginVersion().toString("for Cinema 4D").toUtf8();
  gCallbacks.access()->areTaken = true;
  getNubrixPlugin()->registerFinalizer(
      [] {
        gTable.getVersionString = [] { return static_cast<char const*>(nullptr); };
        auto const callbacks = gCallbacks.access();
        *callbacks = {};
      },
      PluginFinalizerPhase::PluginEnd);

  gTable = {.getPlugin = getCore,
            .getVersionString = [] { return gVersionText.c_str(); },
            .getVersionNumber = [] { return Int64(PluginInfo::getPluginVersion().toInt64()); },
            .isRendering = isRendering,
            .startRendering = startRendering,
            .stopRendering = stopRendering,
            .cancelRendering = cancelRendering,
            .showVfb = showWindow,
            .getRenderOutputInfo = getOutputInfo,
            .getRenderedBitmap = getBitmap,
            .getRenderData = getData,
            .addRenderCallback = addCallback,
            .removeRenderCallback = removeCallback,
            .getMultipassChannelName = getPassName};
  // Comes last: from here on others may call in, and the text, the map and the table must be ready
  // by then.
  return InstallLibrary(LIBRARY, &gTable, VERSION, sizeof(gTable));
}

Table const& getPluginApiLibrary() { return gTable; }

}
