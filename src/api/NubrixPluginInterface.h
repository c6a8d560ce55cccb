#pragma once

#include <algorithm>
#include <cstddef>
#include <cstring>

#include "cinema/BasePlugin.h"
#include "cinema/Library.h"
#include "cinema/String.h"

class BaseThread;
class MultipassBitmap;

// The renderer as other plug-ins of the host see it: a table of functions that it installs as a library of the host.
// They compile this header, and find an empty table where the renderer is missing or older.
namespace NubrixPluginApi {

struct ImageInfo {
  Int32 width = 0, height = 0;
  Int32 passCount = 0;  // render passes beside the picture itself
  Int32 renderId = -1;  // another one for every render; -1: any
};
struct ImageRegion {
  Int32 x = 0, y = 0, width = 0, height = 0;
};
enum class TargetWindow : Int32 { Default = 0, FrameBufferWindow = 1, PictureViewer = 2 };
enum class ColorMode : Int32 { Grey = 1, Alpha = 2, Rgb = 3, Rgba = 4 };  // 1, 1, 3 and 4 floats per pixel
// As rendered; with exposure and all effects, as floating-point files hold it; the same, encoded for screens
enum class ColorMappingMode : Int32 { Rendered = 0, Saved = 1, Displayed = 2 };
enum class RenderPhase : Int32 { SequenceStarted = 0, FramePrepared, FrameRendering, FrameFinished, SequenceEnded };
using RenderCallback = void (*)(float progress, RenderPhase, ImageInfo&, Int32 frame, void* userData);

constexpr Int32 LIBRARY = 1037008, VERSION = 2000;
constexpr Int32 INTERACTIVE = 0x10, INTERACTIVE_VIEWPORT = 0x20;  // added to the target window

// The order is fixed. Starts and stops belong on the main thread, all else may come from any.
struct Table {
  Int32 version = 0, size = 0;     // written by the host
  void* (*getPlugin)() = nullptr;  // the render core
  void* reserved[3] = {};
  char const* (*getVersionString)() = nullptr;
  Int64 (*getVersionNumber)() = nullptr;
  Bool (*isRendering)() = nullptr;
  Bool (*startRendering)(Int32 mode) = nullptr;
  Bool (*stopRendering)() = nullptr;
  Bool (*cancelRendering)() = nullptr;
  void (*showVfb)(Bool) = nullptr;
  void (*getRenderOutputInfo)(ImageInfo*, Int32 infoSize) = nullptr;
  MultipassBitmap* (*getRenderedBitmap)(BaseThread*) = nullptr;
  Bool (*getRenderData)(Int32 pass, float* out, Int32 colorMode, Int32 colorMapping, Int32 renderId, Int32 x, Int32 y,
                        Int32 width, Int32 height, Int32 pixelGap) = nullptr;
  void (*addRenderCallback)(RenderCallback, void* userData, Bool oneTime) = nullptr;
  void (*removeRenderCallback)(RenderCallback, void* userData) = nullptr;
  void (*getMultipassChannelName)(Int32 pass, String* name, Int32 renderId) = nullptr;
};
static_assert(sizeof(Table) == 144 && offsetof(Table, getVersionString) == 40);

}

// Calls the table; what the renderer does not offer answers false, 0, null or an empty text.
class NubrixPluginInterface {
 public:
  using ImageInfo = NubrixPluginApi::ImageInfo;
  using ImageRegion = NubrixPluginApi::ImageRegion;
  using TargetWindow = NubrixPluginApi::TargetWindow;
  using ColorMode = NubrixPluginApi::ColorMode;
  using ColorMappingMode = NubrixPluginApi::ColorMappingMode;
  using RenderCallback = NubrixPluginApi::RenderCallback;

  bool isNubrixInstalled() const {
    constexpr Int32 RENDERER = 1030480;
    return FindPlugin(RENDERER, PluginType::VideoPost);
  }
  bool isInterfaceAvailable() const { return mTable.version >= NubrixPluginApi::VERSION; }
  String getVersionString() const {
    char const* const text = call(mTable.getVersionString);
    return text ? String(text) : String();
  }
  Int64 getVersionNumber() const { return call(mTable.getVersionNumber); }

  // Renders
  bool isRendering() const { return call(mTable.isRendering); }
  bool startRendering(TargetWindow target = {}) const { return call(mTable.startRendering, Int32(target)); }
  bool startInteractiveRendering(TargetWindow target = {}) const {
    return call(mTable.startRendering, Int32(target) + NubrixPluginApi::INTERACTIVE);
  }
  bool startInteractiveViewport() const { return call(mTable.startRendering, NubrixPluginApi::INTERACTIVE_VIEWPORT); }
  void stopRendering() const { call(mTable.stopRendering); }
  void cancelRendering() const { call(mTable.cancelRendering); }
  void showNubrixVfb() const { call(mTable.showVfb, true); }
  void closeNubrixVfb() const { call(mTable.showVfb, false); }

  // The picture
  ImageInfo getRenderOutputInfo() const {
    ImageInfo info;
    call(mTable.getRenderOutputInfo, &info, Int32(sizeof(info)));
    return info;
  }
  bool hasRenderOutput() const {
    ImageInfo const info = getRenderOutputInfo();
    return info.passCount >= 0 && info.width > 0 && info.height > 0;
  }
  MultipassBitmap* getRenderedBitmap(BaseThread* thread) const {  // the caller's
    return call(mTable.getRenderedBitmap, thread);
  }
  // Rows from the top, without space between them; `pixelGap` bytes after each pixel.
  bool getBeautyData(float* out, ColorMode mode, ColorMappingMode mapping, Int32 renderId, ImageRegion const& region,
                     Int32 pixelGap = 0) const {
    return getMultipassData(-1, out, mode, mapping, renderId, region, pixelGap);
  }
  bool getMultipassData(Int32 pass, float* out, ColorMode mode, ColorMappingMode mapping, Int32 renderId,
                        ImageRegion const& region, Int32 pixelGap = 0) const {
    return call(mTable.getRenderData, pass, out, Int32(mode), Int32(mapping), renderId, region.x, region.y,
                region.width, region.height, pixelGap);
  }
  String getMultipassChannelName(Int32 pass, Int32 renderId) const {
    String name;
    call(mTable.getMultipassChannelName, pass, &name, renderId);
    return name;
  }

  // Called on the render's threads
  void addRenderCallback(RenderCallback callback, void* userData) {
    call(mTable.addRenderCallback, callback, userData, false);
  }
  void addOnetimeRenderCallback(RenderCallback callback, void* userData) {  // until the end of one render
    call(mTable.addRenderCallback, callback, userData, true);
  }
  void removeRenderCallback(RenderCallback callback, void* userData) {
    call(mTable.removeRenderCallback, callback, userData);
  }

 private:
  using Table = NubrixPluginApi::Table;

  static Table const& getTable() {
    static Table const table = [] {
      Table copy;
      if (void const* const library = CheckLib(NubrixPluginApi::LIBRARY, 0, nullptr))
        std::memcpy(&copy, library, std::min<size_t>(static_cast<Table const*>(library)->size, sizeof(copy)));
      return copy;
    }();
    return table;
  }
  template<class Result, class... Parameters, class... Arguments>
  static Result call(Result (*entry)(Parameters...), Arguments... arguments) {
    return entry ? entry(arguments...) : Result();
  }

  Table const& mTable = getTable();  // as it was when the process asked first
};
