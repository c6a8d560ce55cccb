/*
 * Exports a scene by running a render of the document while a request with the target path is
 * attached to it. Save makes sure that the renderer is among the video posts, writes path and
 * picture size into the request, and then lets the host render into a tiny bitmap under a progress
 * display. Changes to the render settings and the attached request are held by two scoped objects,
 * so each return after their creation undoes them. The request has to be filled before the
 * settings are changed, because it takes the size from them.
 */
#include "exchange/standalone/NbdoExporter.h"

#include <memory>

#include "cinema/BaseDocument.h"
#include "cinema/MainLoop.h"
#include "cinema/MultipassBitmap.h"
#include "cinema/RenderData.h"
#include "cinema/RenderDocument.h"
#include "dialogs/CinemaProgress.h"
#include "renderer/RenderRequests.h"
#include "renderer/RenderVP.h"
#include "utils/Logging.h"
#include "utils/RenderSettingsParameters.h"

namespace Kestal::Nubrix {

namespace {

using namespace RenderSettingsParameter;

constexpr Int32 SIDE = 16;  // of the picture, which nobody looks at
constexpr Int32 CURRENT_FRAME = 1;

// Render settings as the export needs them, for its time.
class ExportSettings {
 public:
  // The former values are all saved before the first one is overwritten. An id that the container
  // lacks is remembered as a value of type None.
  explicit ExportSettings(BaseContainer& settings) : mSettings(settings) {
    for (size_t i = 0; i < std::size(IDS); ++i) mFormer[i] = settings.GetData(IDS[i]);
    settings.SetInt32(RDATA_RENDERENGINE, VideoPostType::Renderer);
    settings.SetInt32(Width, SIDE);
    settings.SetInt32(Height, SIDE);
    settings.SetBool(SavesImage, false);
    settings.SetBool(SavesPasses, false);
    settings.SetInt32(FrameSequence, CURRENT_FRAME);
  }
  ExportSettings(ExportSettings const&) = delete;
  ~ExportSettings() {
    for (size_t i = 0; i < std::size(IDS); ++i) {
      // An id that was absent before is removed again instead of being stored as an empty value,
      // so the container ends with the ids it had.
      if (mFormer[i].GetType() == DataType::None)
        mSettings.Remove(IDS[i]);
      else
        mSettings.SetData(IDS[i], mFormer[i]);
    }
  }

 private:
  // Each id that the constructor sets must be in this list, or its export value would stay in the
  // document's settings.
  static constexpr Int32 IDS[] = {RDATA_RENDERENGINE, Width, Height, SavesImage, SavesPasses, FrameSequence};

  // Only a reference: the container must outlive this object.
  BaseContainer& mSettings;
  GeData mFormer[std::size(IDS)];
};

// What the renderer is to do instead of rendering, while it lives.
class AttachedRequest {
 public:
  AttachedRequest(BaseDocument& document, BaseContainer const& request) : mDocument(document) {
    RenderVP::attachRenderingFlags(&document, RenderSessionFlag::SceneExport, &request);
  }
  AttachedRequest(AttachedRequest const&) = delete;
  // Detaches the request from the document. In Save this runs before the request itself is
  // destroyed, as that was declared earlier.
  ~AttachedRequest() { RenderVP::attachRenderingFlags(&mDocument, {}, nullptr); }

 private:
  BaseDocument& mDocument;
};

struct BitmapDeleter {
  void operator()(MultipassBitmap* bitmap) const { MultipassBitmap::Free(bitmap); }
};

// Renders the document itself, not a clone, so the settings and the request that Save has put on
// it are the ones in force. The caller must have checked that there is active render data. The
// progress function captures nothing and gets info through the user pointer, which is why the
// const is cast away here and put back inside.
EXECUTIONRESULT renderInto(MultipassBitmap& bitmap, BaseDocument& document, CinemaProgressInfo const& info) {
  auto const showProgress = [](Float progress, void* user) {
    static_cast<CinemaProgressInfo const*>(user)->setProgress(progress);
  };
  Int32 const result = RenderDocument(&document, *document.GetActiveRenderData()->GetDataInstance(), showProgress,
                                      const_cast<CinemaProgressInfo*>(&info), &bitmap,
                                      RENDERFLAGS::ExternalRender | RENDERFLAGS::NoDocumentClone, info.thread);
  if (result == RenderResult::Ok) return EXECUTIONRESULT::Ok;
  return result == RenderResult::UserBreak ? EXECUTIONRESULT::UserBreak : EXECUTIONRESULT::OutOfMemory;
}

}

Bool NbdoExporter::registerPlugin() { return NubrixExporterPlugin::registerPlugin("", "nbdo"); }

FILEERROR NbdoExporter::Save(BaseList2D* node, Filename const& name, BaseDocument* document, SCENEFILTER filter) {
  // Threads of the host may be using the document, so they stop before it is changed.
  StopAllThreads();
  if (!node || !node->GetDataInstance() || !document || !name.IsSet()) return FILEERROR::Memory;
  std::unique_ptr<MultipassBitmap, BitmapDeleter> const bitmap(MultipassBitmap::Alloc(SIDE, SIDE, ColourMode::Rgb8));
  RenderData* const renderData = document->GetActiveRenderData();
  BaseContainer* const settings = renderData ? renderData->GetDataInstance() : nullptr;
  if (!bitmap || !settings) return FILEERROR::Memory;
  // The export is done by the renderer's video post, so one is inserted if the render data has
  // none. The render data owns it from then on.
  if (!RenderVP::find(document)) {
    BaseVideoPost* const renderer = BaseVideoPost::Alloc(VideoPostType::Renderer);
    if (!renderer) return FILEERROR::Memory;
    renderData->InsertVideoPost(renderer);
  }

  BaseContainer request;
  request.SetFilename(RenderRequest::ExportPath, name);
  // Read before ExportSettings shrinks the picture: with 1920 x 1080 in the settings the request
  // asks for 1920 x 1080, while the bitmap has 16 x 16 pixels.
  request.SetInt32(RenderRequest::ExportWidth, settings->GetInt32(Width));
  request.SetInt32(RenderRequest::ExportHeight, settings->GetInt32(Height));
  // The order of these declarations matters: at the end the request is detached first, then the
  // settings are restored, and the request container goes last.
  ExportSettings const exportSettings(*settings);
  AttachedRequest const attached(*document, request);
  reportWarning(
      "WARNING: Standalone export is still considered experimental feature - some shaders might not render correctly, "
      "others might not export at all.");

  // The filter allows a dialog and the status bar in the same order as the progress.
  auto const flags = Flags<CinemaProgressFlag>(Int32(filter) >> 3 & 3);
  EXECUTIONRESULT const result =
      runWithCinemaProgress([&](CinemaProgressInfo const& info) { return renderInto(*bitmap, *document, info); }, flags,
                            "Nubrix Standalone export");
  if (result == EXECUTIONRESULT::Ok) return FILEERROR::None;
  return result == EXECUTIONRESULT::UserBreak ? FILEERROR::UserBreak : FILEERROR::Memory;
}

}
