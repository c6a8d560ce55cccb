/*
 * Prepares a session for results from other machines, brings those results into the host's bitmap,
 * saves the picture and shows how far the job is. initializeSession has to come first: it ties the
 * frame buffer handler to the bitmap and marks the session as having nothing rendered. While the
 * job runs, updatePicture copies the frame buffer and setProgress turns a phase into labels and
 * job states. finishPicture ends the rendering thread before it copies everything and saves. The
 * methods keep no state of their own; it lies in the session and the context that they are given.
 */
#include "renderer/tr/ITrServer.h"

#include <algorithm>

#include "cinema/ColorProfile.h"
#include "cinema/MultipassBitmap.h"
#include "cinema/RenderData.h"
#include "cinema/ShaderSampling.h"
#include "foundation/Optional.h"
#include "renderer/Multipass.h"
#include "renderer/RenderSession.h"
#include "renderer/tr/PostProcessValues.h"
#include "renderer/tr/ServerCall.h"
#include "renderer/tr/ServerRenderingThread.h"
#include "renderer/utils/CameraHandler.h"
#include "renderer/utils/FrameBufferHandler.h"
#include "renderer/utils/LightMixProperties.h"
#include "renderer/utils/RenderCourse.h"
#include "utils/CustomTypes.h"
#include "utils/DocumentSettings.h"
#include "utils/RenderSettingsParameters.h"
#include "utils/Utils.h"

namespace Kestal::Nubrix::TeamRender {

using Multipass::NubrixMultipassHook;
using Phase = ITrServer::TeamRenderPhase;

namespace {

namespace Id = RenderSettingsParameter;

// What the picture viewer shows of a running picture; states: 0 preparing, 1 rendering, 2 after it.
constexpr int STATE_LABEL = 1013, TEXT_LABEL = 1005, PROGRESS_LABEL = 1006;

// Null when the document has no active render data, so callers test the result before they read
// from it.
BaseContainer const* getRenderSettings(BaseDocument& document) {
  RenderData* const settings = document.GetActiveRenderData();
  return settings ? settings->GetDataInstance() : nullptr;
}

// The host's own renders are made in sRGB, too, when none is chosen.
ColorProfile const& getProfile(BaseContainer const& renderSettings) {
  // The cast is not checked at run time; it relies on this id and type belonging to a colour
  // profile.
  auto const* const chosen = renderSettings.FindCustomData(Id::ColourProfile, CustomType::ColourProfile);
  return chosen ? static_cast<ColorProfile const&>(*chosen) : *ColorProfile::GetDefaultSRGB();
}

// The depth is an index: 1 gives Bits16, 2 gives Bits32, and 0 or a value outside the table gives
// no depth flag. Depth 2 with alpha switched on thus becomes Bits32 | Alpha.
SAVEBIT getSaveFlags(BaseContainer const& c, int depthId) {
  constexpr SAVEBIT DEPTHS[] = {SAVEBIT(0), SAVEBIT::Bits16, SAVEBIT::Bits32};
  int const depth = c.GetInt32(depthId);
  SAVEBIT const flags = depth > 0 && depth < 3 ? DEPTHS[depth] : SAVEBIT(0);
  return c.GetBool(Id::Alpha) ? flags | SAVEBIT::Alpha : flags;
}

// A format that is not listed counts as one without layers, and its passes then go to separate
// files even if one file was chosen.
bool holdsLayers(int format) {
  constexpr int FORMATS[] = {1100, 1106, 1109, 1110, 1111, 1016606};
  return std::ranges::find(FORMATS, format) != std::end(FORMATS);
}

}

BaseContainer ServerContext::getRenderDataContainer() const {
  return netRenderData ? netRenderData->settings : BaseContainer();
}

::String plural(int n, ::String const& one, ::String const& many) {
  // With the words used for nodes, 1 gives "1 node..." and 0 gives "0 nodes..."; -1 takes the
  // singular, too.
  return IntToString(n) + (n == 1 || n == -1 ? one : many);
}

// --- the host's picture ---

void ITrServer::setRightColorProfile(ServerContext& context) {
  ColorProfile const* profile = nullptr;
  // An active multipass of the renderer goes before the profile in the render settings. The
  // document then decides between linear and sRGB, and counts as linear if it holds no such value.
  if (NubrixMultipassHook::getActiveMultipass(*context.document))
    profile = context.document->GetDataInstance()->GetBool(DocumentSettings::LinearWorkflow, true)
                  ? ColorProfile::GetDefaultLinearRGB()
                  : ColorProfile::GetDefaultSRGB();
  else if (BaseContainer const* const settings = getRenderSettings(*context.document))
    profile = &getProfile(*settings);
  context.bitmap->SetProfile(profile);
  context.bitmap->SetTempColorProfile(profile);
}

void ITrServer::initializeMainOutputBuffer(ServerContext& context) {
  setRightColorProfile(context);
  // The first layer is the picture itself. It keeps the colour mode: it could not share its pixels with another. Its
  // alpha comes with its colours; a channel of its own would hide that when the picture is saved.
  if (MultipassBitmap* const layer = context.bitmap->GetLayer(0))
    layer->SetParameter(LayerParameter::IsSaved, GeData(true));
}

void ITrServer::updatePicture(RenderSession& session, ServerContext& context, bool isWhole) {
  session.frameBufferHandler.copy(nullptr, isWhole ? FrameCopy::EVERYTHING : FrameCopy::SHOWN);
  context.bitmap->Changed();
}

// With all results there the core denoises and stores them.
void ITrServer::finishPicture(RenderSession& session, ServerContext& context, ServerRenderingThread& rendering) {
  // The core is told to cancel before the wait for its thread, so that a broken job need not
  // render to its end first.
  if (context.thread && context.thread->TestBreak()) session.core->cancel();
  rendering.finish();
  rendering.End(true);
  // The whole copy must come before saving, because the files are written from the bitmap and not
  // from the frame buffer.
  updatePicture(session, context, true);
  if (!session.frameBufferHandler.nothingRendered) saveFinalRender(context);  // else a former file stays
  setRightColorProfile(context);
  RenderCourse::label(*context.bitmap, session);
}

// What the host's own renders save, too.
void ITrServer::saveFinalRender(ServerContext& context) {
  BaseContainer const* const settings = getRenderSettings(*context.document);
  if (!settings) return;
  BaseContainer const c = *settings;
  ColorProfile const& profile = getProfile(c);
  // A switched-on image without a file name is passed over; the passes below are still looked at,
  // as they have a switch and a name of their own.
  if (c.GetBool(Id::SavesImage) && c.GetFilename(Id::ImageFile).IsSet())
    saveBitmap(*context.bitmap, *context.document, profile, c.GetFilename(Id::ImageFile), c.GetInt32(Id::ImageFormat),
               getSaveFlags(c, Id::ImageDepth), c.GetBool(Id::AlphaApart), -1);

  if (!c.GetBool(Id::SavesPasses) || !c.GetBool(Id::Multipass) || !c.GetFilename(Id::PassesFile).IsSet()) return;
  // Formats for light hold linear colours whatever the profile; in bytes they would lose the shadows.
  Filename const file = c.GetFilename(Id::PassesFile);
  int const format = c.GetInt32(Id::PassesFormat);
  SAVEBIT const flags = getSaveFlags(c, Id::PassesDepth);
  // One layered file needs both a format from the list and the user's choice; otherwise
  // saveBitmapLayers writes the passes.
  if (holdsLayers(format) && c.GetBool(Id::PassesInOneFile))
    saveBitmap(*context.bitmap, *context.document, profile, file, format, flags | SAVEBIT::MultiLayer, false, -1);
  else
    saveBitmapLayers(*context.bitmap, *context.document, profile, file, format, flags, c.GetBool(Id::PassNameAtEnd));
}

// --- the session ---

void ITrServer::initializeSession(RenderSession& session, ServerContext& context) {
  // Camera and post-processing are read from the document into the settings first. The bitmap's
  // profile and first layer are set up before the frame buffer handler takes hold of the bitmap.
  session.cameraHandler.updateCameraForTr(*context.document, *session.settings);
  session.cameraHandler.updatePostProcessing(*context.document, *session.settings);
  session.lightMix.initialize(*context.document, *session.settings);
  initializeMainOutputBuffer(context);
  session.frameBufferHandler.initialize(*context.bitmap, *context.document);
  bool const isDenoised = session.settings->get(Setting::DenoiseMode).toInt() > 0;
  // The host is told the size of the largest result to expect, which depends on whether the
  // picture is denoised.
  context.job->SetLargestBuffer(getLargestResult(session.core->getFrameBuffer(), isDenoised));
  session.frameBufferHandler.nothingRendered = true;  // until the first result of a client
  // setProgress reads its pass count from these statistics, so a new job has to start them afresh.
  session.core->getStats().reset();
  session.settings->set(Setting::ThreadCount, InitRenderStruct::GetThreadCount());  // as in the host's own renders
  session.settings->set(Setting::HoldAtEnd, 1);
  session.settings->set(Setting::PrimaryGi, 1);
}

// What the server's own camera says stands, whatever a client tells.
void ITrServer::parsePostProcessFromClient(RenderSession& session, ConstContainerWrapper metadata) {
  if (session.cameraHandler.getPostProcessing().loaded) return;
  SynchronizedSettings::Reading const reading;
  // Values that cannot be taken over leave the camera handler as it was. Otherwise the order
  // matters: the settings get them first, the post-processing is updated from the settings, and
  // the session follows.
  if (!setPostProcessValues(*session.settings, metadata->GetContainer(POST_PROCESSING))) return;
  session.cameraHandler.getPostProcessing().updateAllFromSettings(*session.settings);
  session.updatePostProcessing();
}

// --- what the user sees of a job ---

void ITrServer::setProgress(RenderSession& session, ServerContext& context, Phase phase, int nodes) {
  ::String text;
  int state = 0;
  // Negative means that the phase has no progress to show, and the bar in the picture viewer is
  // then left untouched.
  double progress = -1;
  RenderJob& job = *context.job;
  int const limit = session.settings->get(Setting::PassLimit).toInt();
  int const passes = int(session.core->getStats().getPassCount());
  // With a limit of 200, 50 passes give 0.25. At 200 the value stops at 0.99, since 1 is kept for
  // postprocessing; without a limit it stays 0. The lambda also reports to the job, so phases that
  // use it need no call of their own.
  auto const showRendering = [&](::String const& message) {
    text = message + plural(nodes, " node...", " nodes...");
    state = 1;
    progress = limit > 0 ? std::min(0.99, double(passes) / limit) : 0;
    job.UpdateProgress(progress, false);
  };
  switch (phase) {
    case Phase::INITIALIZATION:
      text = "Team Rendering initialization...";
      break;
    case Phase::WAITING_FOR_CLIENTS:
      text = "Team Rendering - waiting for clients (waiting for connection or transferring assets)...";
      state = 1;
      progress = 0;
      break;
    case Phase::RENDERING:
      showRendering("Team Rendering pass " + IntToString(passes) + "/" + IntToString(std::max(limit, 0)) + " on ");
      break;
    case Phase::WAITING_FOR_CHUNKS:
      showRendering("Team Rendering - waiting for remaining chunks from ");
      job.SetState(JOBSTATE::Assembling, true);
      break;
    // No text is set here, so the label becomes empty and the note on render regions is not
    // appended either.
    case Phase::FINISHED:
      state = 1;
      progress = 0.99;
      job.UpdateProgress(progress, false);
      job.SetState(JOBSTATE::Assembling, true);
      break;
    case Phase::POSTPROCESSING:
      text = "Team Rendering postprocessing...";
      state = 2;
      progress = 1;
      job.UpdateProgress(progress, true);
      job.SetState(JOBSTATE::Postprocessing, true);
      break;
  }
  if (!text.IsEmpty() && session.settings->areRenderRegionsOn()) text += " (Render Regions ON)";
  context.bitmap->SetData(STATE_LABEL, state);
  context.bitmap->SetData(TEXT_LABEL, text);
  if (progress >= 0) context.bitmap->SetData(PROGRESS_LABEL, progress);
}

// Null also when there is no job or the job has no service, so callers have to test the result.
Machine* ITrServer::getMachine(ServerContext const& context, C4DUuid const& id) {
  constexpr int ALL_MACHINES = 7;
  NetRenderService* const service = context.job ? context.job->GetNetRenderService() : nullptr;
  return service ? service->FindMachine(id, ALL_MACHINES, 0) : nullptr;
}

::String ITrServer::getMachineName(ServerContext const& context, C4DUuid const& id) {
  Machine const* const machine = getMachine(context, id);
  return machine ? machine->GetName() : ::String("<unknown>");
}

}
