// Frames that this machine gives out to the render network, as the host asks the renderer's node for them.
#include "cinema/MultipassBitmap.h"
#include "cinema/NetRender.h"
#include "cinema/RenderData.h"
#include "conversion/Converter.h"
#include "renderer/RenderParameters.h"
#include "renderer/RenderVP.h"
#include "utils/Logging.h"
#include "utils/PictureViewer.h"

using Kestal::Nubrix::RenderSession;
using Kestal::Nubrix::RenderSessionFlag;
using Kestal::Nubrix::SynchronizedSettings;

// Whole frames of an animation are the host's to give out.
Bool RenderVP::NetFrameInit(BaseVideoPost* videoPost, BaseDocument* document, RenderJob* job, Int32 machineCount,
                            NetRenderData* data, BaseBitmap* bitmap, BaseThread* thread, Int32&) {
  // True lets the host go on by itself; nothing of the session is touched in this case.
  if (!job->IsSingleFrame()) return true;
  if (!document || !bitmap || !mSession) return false;
  // The mark of a final render may come with this call or from flags that were kept earlier;
  // either is enough.
  bool const startedHere = (SessionFlags(data->flags) | mRenderingFlags).has(RenderSessionFlag::FinalRender);
  if (startedHere) {
    // The session is exchanged before anything is done to it, so the marks, settings and server
    // below belong to the one that stays.
    RenderSession::replaceWithGlobalSession(mSession, true);
    EventAdd();
  }
  mSession->markTeamRenderStart();
  // Must be set before initialize(), which is given these flags.
  mRenderingFlags = mRenderingFlags | RenderSessionFlag::TeamRenderServer;
  if (!mSession->initialize(videoPost, mRenderingFlags, mAttachedContainer, mSourceDocumentMarker, mRenderCameraUuid))
    return false;
  mSession->frameBufferHandler.deallocateCopiers();

  using Category = SynchronizedSettings::PropertyCategory;
  // Reset comes before the update, which would otherwise lose what it has just brought in.
  mSession->settings->reset();
  mSession->settings->update(Kestal::Flags(Category::Ordinary) | Category::PostProcessing);
  mSession->setRenderStamp(
      Converter::convertString(videoPost->GetDataInstance()->GetString(Kestal::Nubrix::RenderParameters::RenderStamp)));
  if (startedHere) Kestal::Nubrix::PictureViewerUtils::storeLastNode(*document);
  // The server gets the bitmap as a MultipassBitmap by an unchecked cast, so the host has to pass
  // one.
  return mSession->teamRenderHandler.startServer(
      *mSession, {document, videoPost, job, machineCount, data, static_cast<MultipassBitmap*>(bitmap), thread});
}

void RenderVP::NetFrameFree(BaseVideoPost* videoPost) {
  if (!mSession) return;
  if (mSession->isInitialised()) mSession->teamRenderHandler.finalize(videoPost);
  // NetFrameInit() marks the start before initialize() can fail, so the end is marked even for a
  // session that is not initialised.
  mSession->markTeamRenderEnd();
  Kestal::Nubrix::logInfo("[TR] NetFrameFree finished");
}

Bool RenderVP::NetFrameMessage(BaseVideoPost*, C4DUuid const& sender, NetRenderBuffer const& in, NetRenderBuffer* out) {
  // Without a session the message counts as not handled.
  return mSession && mSession->teamRenderHandler.handleMessage(sender, in, out);
}
