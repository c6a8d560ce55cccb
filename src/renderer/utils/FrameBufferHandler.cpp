#include "renderer/utils/FrameBufferHandler.h"

#include "cinema/Memory.h"
#include "dialogs/WxFrameBuffer.h"
#include "plugin/Plugin.h"
#include "renderer/RenderSession.h"
#include "renderer/utils/RenderSettingSynchronizer.h"

namespace Kestal::Nubrix {

using Multipass::PassInitializationData;

namespace {
constexpr int MAIN_BUFFER = 1;
constexpr int BITMAP_WIDTH = 0, BITMAP_HEIGHT = 1;  // of MultipassBitmap::GetInfo
}

FrameBufferHandler::FrameBufferHandler(RenderSession& session) : mSession(session) {
  if (session.isGlobalSession()) fetchFrameBuffer();
}

FrameBufferHandler::~FrameBufferHandler() {
  finalize(false);
  HostFree(mColorProfileData);
}

void FrameBufferHandler::fetchFrameBuffer() {
  if (!mFrameBuffer && mSession.core) mFrameBuffer = &mSession.core->getFrameBuffer();
}

void FrameBufferHandler::allocateBuffers(BaseDocument const& document, Render* render) {
  allocateBuffers(Multipass::NubrixMultipassHook::getActiveMultipass(document), render);
}

void FrameBufferHandler::allocateBuffers(Multipass::NubrixMultipassHook* passes, Render* render) {
  allocateCopiers(passes);
  for (FrameChannelCopier& copier : mCopiers) copier.allocBuffer(render);
}

void FrameBufferHandler::allocateCopiers(Multipass::NubrixMultipassHook* passes) {
  std::lock_guard lock(mCopiersLock);
  mCopiers.clear();
  mCopiers.push_back(FrameChannelCopier("Beauty", MAIN_BUFFER, true));
  if (!passes) return;
  for (FrameChannelCopier& copier : passes->allocateCopiers()) mCopiers.push_back(std::move(copier));
}

void FrameBufferHandler::deallocateCopiers() { mCopiers.clear(); }

void FrameBufferHandler::keepColorProfile(MultipassBitmap* output) {
  HostFree(std::exchange(mColorProfileData, nullptr));
  mColorProfileSize = 0;
  if (!output) return;
  mColorMode = output->GetColourMode();
  if (ColorProfile const* profile = output->GetProfile())
    profile->WriteProfileToMemory(mColorProfileData, mColorProfileSize);
}

void FrameBufferHandler::initialize(VideoPostStruct& call, RenderRegionDescription const& r) {
  std::lock_guard lock(mInitLock);
  ++mSerial;
  Pixel const size{std::max(1, r.imageWidth), std::max(1, r.imageHeight)};
  FrameRegion const region{{r.left, size.y - 1 - r.bottom}, {r.right + 1, size.y - r.top}};
  fetchFrameBuffer();
  if (!mFrameBuffer) return;

  // An interactive update keeps passes and copiers as long as the picture has its size.
  bool const changed = !(size == mSize) || !(region == mRegion) || !(mFrameBuffer->getSize() == size);
  bool const update = mSession.isInteractiveUpdate();
  mSize = size;
  mRegion = region;
  if (!update || changed) mFrameBuffer->setSizeAndRegion(mSize, mRegion);
  if (!update) buildPasses(*call.document, PassInitializationData::InitializationType::Full);
  keepColorProfile(call.render->GetBuffer(MAIN_BUFFER, -1));
  initializeAfter(!update || changed ? makeSharedPtr<FrameChannelCopier::SharedData>(call.render, *this)
                                     : SharedPtr<FrameChannelCopier::SharedData>());
}

void FrameBufferHandler::initialize(MultipassBitmap& bitmap, BaseDocument const& document) {
  std::lock_guard lock(mInitLock);
  ++mSerial;
  mSize = {bitmap.GetInfo(BITMAP_WIDTH), bitmap.GetInfo(BITMAP_HEIGHT)};
  mRegion = {{0, 0}, mSize};
  fetchFrameBuffer();
  if (!mFrameBuffer) return;
  mFrameBuffer->setSizeAndRegion(mSize, mRegion);
  keepColorProfile(&bitmap);
  allocateCopiers(Multipass::NubrixMultipassHook::getActiveMultipass(document));
  int layer = 1;
  for (FrameChannelCopier& copier : mCopiers) copier.allocBuffer(&bitmap, layer);
  buildPasses(document, PassInitializationData::InitializationType::CoreOnly);
  initializeAfter(makeSharedPtr<FrameChannelCopier::SharedData>(&bitmap, *this));
}

void FrameBufferHandler::buildPasses(BaseDocument const& document, PassInitializationData::InitializationType type) {
  mFrameBuffer->clearElements();
  if (Multipass::NubrixMultipassHook* passes = Multipass::NubrixMultipassHook::getActiveMultipass(document))
    passes->buildPasses(*mFrameBuffer, {mSession, type}, mCopiers);
}

void FrameBufferHandler::initializeAfter(SharedPtr<FrameChannelCopier::SharedData> const& shared) {
  if (!mSession.flags.load().has(RenderSessionFlag::Resume)) {
    bool const clear = mSession.settings->get(AdditionalSettings::CLEAR_FRAME_BUFFER).toBool();
    mFrameBuffer->setFullFrame(FrameRegion{{0, 0}, mSize}, !clear);
  }
  if (!shared) return;
  for (FrameChannelCopier& copier : mCopiers) copier.initialize(shared);
}

int FrameBufferHandler::copy(BaseThread* thread, Flags<CopyFlag> flags) try {
  if (nothingRendered) return RenderResult::Ok;
  if (mCopiers.empty()) return RenderResult::Failed;
  constexpr Flags<CopyFlag> ALL(30);
  bool const all = (flags & ALL) == ALL;
  VPBuffer* const mainBuffer = mCopiers[0].getMainBuffer();
  VPBuffer* const selected = flags.has(CopyFlag::PV_LAYER) && mainBuffer ? mainBuffer->GetSelectedLayer() : nullptr;
  int const displayed = flags.has(CopyFlag::VFB_CHANNEL) ? WxFrameBuffer::getInstance()->getDisplayedChannel() : -1;
  auto isWanted = [&](FrameChannelCopier const& copier) {
    if (all) return true;
    if (copier.getPassIndex() < 0) return flags.has(CopyFlag::BEAUTY);
    return copier.getPassIndex() == displayed || (selected && copier.getTarget() == selected);
  };
  for (FrameChannelCopier& copier : mCopiers)
    if (isWanted(copier))
      if (int const result = copier.copy(thread, flags.has(CopyFlag::PREVIEW))) return result;
  return RenderResult::Ok;
} catch (std::bad_alloc const&) { return RenderResult::Failed; }

void FrameBufferHandler::finalize(bool keepCopiers) {
  std::lock_guard lock(mInitLock);
  if (!mSession.isGlobalSession()) mFrameBuffer = nullptr;
  std::lock_guard copiersLock(mCopiersLock);
  if (keepCopiers)
    for (FrameChannelCopier& copier : mCopiers) copier.finalize();
  else
    mCopiers.clear();
}

void FrameBufferHandler::transferBuffers(FrameBufferHandler& target) {
  std::lock_guard lock(target.mCopiersLock);
  target.mCopiers = std::move(mCopiers);
  mCopiers = {};
}

std::pair<AutoPtr<FrameBufferHandler>, MultipassBitmap*> FrameBufferHandler::initializeFromLastSession() {
  SharedPtr<RenderSession> const session = getNubrixPlugin()->globalSession;
  if (!session) return {};
  FrameBufferHandler& last = session->frameBufferHandler;
  last.fetchFrameBuffer();
  AutoPtr<FrameBufferHandler> handler(new FrameBufferHandler(*session));
  if (!handler->mFrameBuffer) return {};
  handler->nothingRendered = bool(last.nothingRendered);
  handler->mSize = handler->mFrameBuffer->getSize();
  handler->mRegion = handler->mFrameBuffer->getRegion();

  MultipassBitmap* bitmap = MultipassBitmap::Alloc(handler->mSize.x, handler->mSize.y, last.mColorMode);
  if (!bitmap) return {};
  {
    std::lock_guard lock(last.mCopiersLock);
    if (ColorProfile* profile = ColorProfile::Alloc()) {
      if (last.mColorProfileData) profile->ReadProfileFromMemory(last.mColorProfileData, last.mColorProfileSize);
      bitmap->SetProfile(profile);
      ColorProfile::Free(profile);
    }
    for (FrameChannelCopier const& copier : last.mCopiers) handler->mCopiers.push_back(copier.getClone());
  }
  auto shared = makeSharedPtr<FrameChannelCopier::SharedData>(bitmap, *handler);
  int layer = 0;
  for (FrameChannelCopier& copier : handler->mCopiers) {
    copier.allocBuffer(bitmap, layer);
    copier.initialize(shared);
  }
  return {std::move(handler), bitmap};
}

bool FrameBufferHandler::isPreprocessingGeometry() const {
  constexpr int FIRST_RENDER_PHASE = 5;
  Optional<Progress> const progress = mSession.core ? mSession.core->getStats().getProgress() : Optional<Progress>();
  return progress && progress->phase < FIRST_RENDER_PHASE;
}

int FrameBufferHandler::getRenderTime() const { return int((mSession.getFrameTotalTime() + 500) / 1000); }

}
