/*
 * Sizes the core's frame buffer, has the render passes built in it and brings its channels into
 * the host's bitmaps. A render begins with one of the initialize overloads, which record size and
 * region before the copiers get their shared data; copy then runs the wanted copiers, and finalize
 * lets go of the targets. For a host render the copiers and their buffers come from
 * allocateBuffers beforehand, while the bitmap overload makes them itself. The locks are recursive
 * because these methods call one another, and the getters, while holding them. The last picture is
 * fetched through a second handler with cloned copiers, which leaves the first one's targets
 * alone.
 */
#include "renderer/utils/FrameBufferHandler.h"

#include "app/Plugin.h"
#include "cinema/Memory.h"
#include "dialogs/WxFrameBuffer.h"
#include "renderer/RenderSession.h"
#include "renderer/utils/RenderCourse.h"
#include "renderer/utils/RenderSettingSynchronizer.h"
#include "renderer/utils/SynchronizedSettings.h"
#include "utils/EventCounter.h"

namespace Kestal::Nubrix {

using Multipass::PassInitializationData;

namespace {
constexpr int MAIN_BUFFER = 1;
constexpr int BITMAP_WIDTH = 0, BITMAP_HEIGHT = 1;  // of MultipassBitmap::GetInfo
}

// Other sessions get their buffer only in initialize.
FrameBufferHandler::FrameBufferHandler(RenderSession& session) : mSession(session) {
  auto const frame = mFrame.access();
  if (session.isGlobalSession()) fetchFrameBuffer(*frame);
}

FrameBufferHandler::~FrameBufferHandler() { finalize(false); }

// Keeps a pointer that is already known and leaves null if there is no core yet, so callers have
// to test it. The caller holds the frame lock.
void FrameBufferHandler::fetchFrameBuffer(Frame& frame) const {
  if (!frame.buffer && mSession.core) frame.buffer = &mSession.core->getFrameBuffer();
}

// --- copiers ---

void FrameBufferHandler::allocateBuffers(BaseDocument const& document, Render* render) {
  allocateBuffers(Multipass::NubrixMultipassHook::getActiveMultipass(document), render);
}

void FrameBufferHandler::allocateBuffers(Multipass::NubrixMultipassHook* passes, Render* render) {
  // Held across both steps, so that no other thread sees copiers without buffers.
  auto const copiers = mCopiers.access();
  allocateCopiers(passes);
  for (FrameChannelCopier& copier : *copiers) copier.allocBuffer(render);
}

void FrameBufferHandler::allocateCopiers(Multipass::NubrixMultipassHook* passes) {
  auto const copiers = mCopiers.access();
  copiers->clear();
  // Has to be the first entry: copy takes the main buffer from index 0. Without render passes it
  // is the only one.
  copiers->push_back(FrameChannelCopier("Beauty", MAIN_BUFFER, true));
  if (!passes) return;
  for (FrameChannelCopier& copier : passes->allocateCopiers()) copiers->push_back(std::move(copier));
}

void FrameBufferHandler::deallocateCopiers() { mCopiers.access()->clear(); }

void FrameBufferHandler::transferBuffers(FrameBufferHandler& target) {
  // The copiers pass through a local stack so that the two handlers' locks are never held
  // together. Transfers in opposite directions thus cannot block each other. This handler is left
  // with an empty stack.
  Copiers moved;
  {
    auto const copiers = mCopiers.access();
    std::swap(*copiers, moved);
  }
  auto const copiers = target.mCopiers.access();
  *copiers = std::move(moved);
}

// --- start and end of a render ---

void FrameBufferHandler::Frame::setOutput(MultipassBitmap const* output) {
  // Reset first, so that an output without a profile does not inherit the previous one. Without
  // any output the colour mode stays as it was.
  colorProfile = {};
  if (!output) return;
  colorMode = output->GetColourMode();
  // Memory that the host allocates while writing the profile. It is copied into the array and then
  // given back.
  void* block = nullptr;
  int64_t size = 0;
  if (ColorProfile const* profile = output->GetProfile(); profile && profile->WriteProfileToMemory(block, size))
    colorProfile = Array<uint8_t>(ArrayView<uint8_t const>(static_cast<uint8_t const*>(block), size_t(size)));
  HostFree(block);
}

void FrameBufferHandler::initialize(VideoPostStruct& call, RenderRegionDescription const& r) {
  auto const frame = mFrame.access();
  // Counts every start, even one that finds no frame buffer, so a changed serial tells callers
  // that another render has begun.
  ++frame->serial;
  Pixel const size{std::max(1, r.imageWidth), std::max(1, r.imageHeight)};
  // From inclusive bounds counted from the top to half-open ones counted from the bottom. With a
  // height of 100, top 10 and bottom 29 become 70 to 90, which is 20 rows.
  FrameRegion const region{{r.left, size.y - 1 - r.bottom}, {r.right + 1, size.y - r.top}};
  fetchFrameBuffer(*frame);
  if (!frame->buffer) return;

  // An interactive update keeps render passes and copiers as long as the picture has its size.
  bool const changed = !(size == frame->size) || !(region == frame->region) || !(frame->buffer->getSize() == size);
  // The buffer's own size is compared too, since the recorded one alone would not show that the
  // buffer differs.
  bool const update = mSession.isInteractiveUpdate();
  frame->size = size;
  frame->region = region;
  if (!update || changed) frame->buffer->setSizeAndRegion(size, region);
  // Passes depend on the document, not on the size, so an update that only changes the size keeps
  // them.
  if (!update) buildPasses(*frame, *call.document, PassInitializationData::InitializationType::Full);
  frame->setOutput(call.render->GetBuffer(MAIN_BUFFER, -1));
  // Shared data reads buffer and region from this handler, so it can be made only after both are
  // set. A null pointer tells initializeAfter to leave the copiers with what they have.
  initializeAfter(*frame, !update || changed ? makeSharedPtr<FrameChannelCopier::SharedData>(call.render, *this)
                                             : SharedPtr<FrameChannelCopier::SharedData>());
}

void FrameBufferHandler::initialize(MultipassBitmap& bitmap, BaseDocument const& document) {
  auto const frame = mFrame.access();
  ++frame->serial;
  frame->size = {bitmap.GetInfo(BITMAP_WIDTH), bitmap.GetInfo(BITMAP_HEIGHT)};
  frame->region = {{0, 0}, frame->size};
  fetchFrameBuffer(*frame);
  if (!frame->buffer) return;
  frame->buffer->setSizeAndRegion(frame->size, frame->region);
  frame->setOutput(&bitmap);

  auto const copiers = mCopiers.access();
  allocateCopiers(Multipass::NubrixMultipassHook::getActiveMultipass(document));
  // Only post-effect copiers count this up: the beauty copier takes no number and the first pass
  // gets 1.
  int layer = 1;
  for (FrameChannelCopier& copier : *copiers) copier.allocBuffer(&bitmap, layer);
  // Needs the copiers from above, as it hands them to the passes.
  buildPasses(*frame, document, PassInitializationData::InitializationType::CoreOnly);
  initializeAfter(*frame, makeSharedPtr<FrameChannelCopier::SharedData>(&bitmap, *this));
}

void FrameBufferHandler::buildPasses(Frame& frame, BaseDocument const& document,
                                     PassInitializationData::InitializationType type) {
  // Old elements go even if the document has no active multipass to build new ones.
  frame.buffer->clearElements();
  auto const copiers = mCopiers.access();
  if (Multipass::NubrixMultipassHook* passes = Multipass::NubrixMultipassHook::getActiveMultipass(document))
    passes->buildPasses(*frame.buffer, {mSession, type}, *copiers);
}

void FrameBufferHandler::initializeAfter(Frame& frame, SharedPtr<FrameChannelCopier::SharedData> const& shared) {
  // A resumed render skips this whatever the setting says, since it goes on with the picture that
  // is there.
  if (!mSession.flags.load().has(RenderSessionFlag::Resume)) {
    bool const clear = mSession.settings->get(AdditionalSettings::CLEAR_FRAME_BUFFER).toBool();
    frame.buffer->setFullFrame(FrameRegion{{0, 0}, frame.size}, !clear);
  }
  if (!shared) return;
  auto const copiers = mCopiers.access();
  for (FrameChannelCopier& copier : *copiers) copier.initialize(shared);
}

// Copiers that are kept lose target and shared data but not their ids, so they can be initialized
// again. The global session keeps its buffer pointer, and its getters still answer after the end
// of a render.
void FrameBufferHandler::finalize(bool keepCopiers) {
  auto const frame = mFrame.access();
  if (!mSession.isGlobalSession()) frame->buffer = nullptr;
  auto const copiers = mCopiers.access();
  if (keepCopiers)
    for (FrameChannelCopier& copier : *copiers) copier.finalize();
  else
    copiers->clear();
}

// Both results are empty if there is no session, no frame buffer or no bitmap. Otherwise the
// caller has to free the bitmap.
std::pair<AutoPtr<FrameBufferHandler>, MultipassBitmap*> FrameBufferHandler::initializeFromLastSession() {
  SharedPtr<RenderSession> const session = getNubrixPlugin()->globalSession;
  if (!session) return {};
  FrameBufferHandler& last = session->frameBufferHandler;
  AutoPtr<FrameBufferHandler> handler(new FrameBufferHandler(*session));
  handler->nothingRendered = bool(last.nothingRendered);
  // Declared after the handler, so that an early return releases the lock before the handler that
  // contains it is destroyed.
  auto const frame = handler->mFrame.access();
  if (!frame->buffer) return {};
  frame->size = frame->buffer->getSize();
  frame->region = frame->buffer->getRegion();

  // A bitmap in the colours of the last one.
  MultipassBitmap* bitmap = nullptr;
  {
    // The block ends this lock before the last handler's copiers are locked.
    auto const lastFrame = last.mFrame.access();
    bitmap = MultipassBitmap::Alloc(frame->size.x, frame->size.y, lastFrame->colorMode);
    if (!bitmap) return {};
    if (ColorProfile* profile = ColorProfile::Alloc()) {
      Array<uint8_t> const& known = lastFrame->colorProfile;
      if (!known.empty()) profile->ReadProfileFromMemory(known.data(), known.size());
      bitmap->SetProfile(profile);
      ColorProfile::Free(profile);
    }
  }

  auto const copiers = handler->mCopiers.access();
  {
    auto const lastCopiers = last.mCopiers.access();
    // Clones have no target yet; allocBuffer and initialize below bind them to the new bitmap.
    for (FrameChannelCopier const& copier : *lastCopiers) copiers->push_back(copier.getClone());
  }
  auto shared = makeSharedPtr<FrameChannelCopier::SharedData>(bitmap, *handler);
  int layer = 0;
  for (FrameChannelCopier& copier : *copiers) {
    copier.allocBuffer(bitmap, layer);
    copier.initialize(shared);
  }
  return {std::move(handler), bitmap};
}

MultipassBitmap* FrameBufferHandler::copyLastSession(BaseThread* thread, int* seconds) {
  auto [handler, bitmap] = initializeFromLastSession();
  // Set as soon as there is a handler, even if the copy then fails and null is returned.
  if (handler && seconds) *seconds = handler->getRenderTime();
  try {
    if (handler && handler->copy(thread, FrameCopy::EVERYTHING) == RenderResult::Ok) {
      RenderCourse::label(*bitmap, handler->mSession);
      return bitmap;
    }
  } catch (std::exception const&) {
    // The render that has begun meanwhile has other render passes.
  }
  // Reached by every failure, so a half-filled bitmap is not handed out.
  MultipassBitmap::Free(bitmap);
  return nullptr;
}

// --- the picture ---

int FrameBufferHandler::copy(BaseThread* thread, Flags<CopyFlag> flags) try {
  if (nothingRendered) return RenderResult::Ok;
  // 2 + 4 + 8 + 16, the same bits as FrameCopy::EVERYTHING; the preview flag plays no part.
  // FrameCopy::SHOWN is 14 and thus goes through the single tests.
  constexpr Flags<CopyFlag> ALL(30);
  bool const all = (flags & ALL) == ALL;
  // -1 matches no pass, because copiers with a negative index are decided before the comparison.
  int const displayed = flags.has(CopyFlag::VFB_CHANNEL) ? WxFrameBuffer::getInstance()->getDisplayedChannel() : -1;

  auto const copiers = mCopiers.access();
  if (copiers->empty()) return RenderResult::Failed;
  VPBuffer* const mainBuffer = (*copiers)[0].getMainBuffer();
  VPBuffer* const selected = flags.has(CopyFlag::PV_LAYER) && mainBuffer ? mainBuffer->GetSelectedLayer() : nullptr;
  auto isWanted = [&](FrameChannelCopier const& copier) {
    if (all) return true;
    if (copier.getPassIndex() < 0) return flags.has(CopyFlag::BEAUTY);
    return copier.getPassIndex() == displayed || (selected && copier.getTarget() == selected);
  };
  for (FrameChannelCopier& copier : *copiers)
    if (isWanted(copier))
      if (int const result = copier.copy(thread, flags.has(CopyFlag::PREVIEW))) return result;
  return RenderResult::Ok;
} catch (std::bad_alloc const&) { return RenderResult::Failed; }

void FrameBufferHandler::updateDisplay() {
  SharedPtr<IRenderingCore> const core = mSession.getCore();
  if (!core) return;
  // Keeps initialize from changing the size or the passes between the two calls to the core.
  auto const frame = mFrame.access();
  core->reapplyPostProcessing();
  core->refreshDisplay();
  mSession.events->add();
}

void FrameBufferHandler::endReading() {
  --mReaders;
  mReaders.notify_all();
}

// A wait ends when the count differs from the one just read, not when it is zero, hence the loop:
// from 2 to 1 it wakes up, reads 1 and waits again.
void FrameBufferHandler::waitForReaders() const {
  while (int const readers = mReaders) mReaders.wait(readers);
}

// Without a core or progress the answer is false, so copiers do not hold back then.
bool FrameBufferHandler::isPreprocessingGeometry() const {
  Optional<Progress> const progress = mSession.core ? mSession.core->getStats().getProgress() : Optional<Progress>();
  return progress && progress->phase < RenderPhase::FirstPass;
}

// Rounds to the nearest second: 1499 gives 1 and 1500 gives 2.
int FrameBufferHandler::getRenderTime() const { return int((mSession.getFrameTotalTime() + 500) / 1000); }

}
