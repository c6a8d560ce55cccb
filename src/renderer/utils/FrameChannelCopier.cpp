/*
 * Reads one channel of the core's frame buffer, converts its colours and writes it line by line
 * into a host buffer. allocBuffer settles the ids of that buffer, initialize finds it by them and
 * prepares the conversion, copy may then run repeatedly, and finalize drops the target. Copiers of
 * one render share the region and a single line of floats, so they have to copy one after another;
 * FrameBufferHandler sees to that with its lock.
 */
#include "renderer/utils/FrameChannelCopier.h"

#include <utility>

#include "cinema/C4DThread.h"
#include "kestal/Color.h"
#include "renderer/utils/FrameBufferHandler.h"

namespace Kestal::Nubrix {

namespace {

constexpr int MAIN = 1, POST_EFFECT = 111;  // buffer types
constexpr int HEIGHT = 1, COMPONENTS = 3;   // of MultipassBitmap::GetInfo
constexpr int POST_EFFECT_LAYER = 28;       // a kind of layer

// Pixels that the core allocated.
struct PixelRows {
  float const* pixels = nullptr;
  int rowLength = 0;
  void* owned = nullptr;
  ~PixelRows() { kestalFree(owned); }
};

}

// Buffer and region are taken once, here; a later change in the handler needs new shared data.
FrameChannelCopier::SharedData::SharedData(VPBuffer* mainBuffer, FrameBufferHandler& handler)
    : mainBuffer(mainBuffer), handler(&handler), frameBuffer(handler.getFrameBuffer()), region(handler.getRegion()) {
  // An inverted region counts as empty, and copy then does nothing.
  width = std::max(0, region.max.x - region.min.x);
  height = std::max(0, region.max.y - region.min.y);
  // Room for four floats per pixel: a width of 640 takes 2560.
  line.resize(4 * width, false);
}

FrameChannelCopier::SharedData::SharedData(Render* render, FrameBufferHandler& handler)
    : SharedData(render->GetBuffer(MAIN, -1), handler) {
  this->render = render;
}

FrameChannelCopier::FrameChannelCopier(::String name, int bufferId, bool wantsAlpha)
    : mName(std::move(name)), mWantsAlpha(wantsAlpha), mBufferId(bufferId) {}

// The member initializers have set the converter to null by now, so the assignment has nothing
// invalid to free.
FrameChannelCopier::FrameChannelCopier(FrameChannelCopier&& other) noexcept { *this = std::move(other); }

FrameChannelCopier& FrameChannelCopier::operator=(FrameChannelCopier&& other) noexcept {
  if (this == &other) return *this;
  mPassIndex = other.mPassIndex;
  mName = other.mName;
  mWantsAlpha = other.mWantsAlpha;
  mTargetHasAlpha = other.mTargetHasAlpha;
  mBufferId = other.mBufferId;
  mBufferSubId = other.mBufferSubId;
  // Target and converter are taken from the source, so that only one of the two copiers ever frees
  // the converter.
  mTarget = std::exchange(other.mTarget, nullptr);
  ColorProfileConvert::Free(mConverter);
  mConverter = std::exchange(other.mConverter, nullptr);
  mShared = std::move(other.mShared);
  mComponents = other.mComponents;
  return *this;
}

FrameChannelCopier::~FrameChannelCopier() { ColorProfileConvert::Free(mConverter); }

// Takes over what identifies the channel, but no target, converter or sub id: those belong to one
// particular output.
FrameChannelCopier FrameChannelCopier::getClone() const {
  FrameChannelCopier clone(mName, mBufferId, mWantsAlpha);
  clone.mPassIndex = mPassIndex;
  return clone;
}

bool FrameChannelCopier::allocBuffer(Render* render) {
  if (!render) return false;
  // The host chooses the sub id here, and initialize needs it to find the buffer again. The main
  // buffer exists already.
  if (mBufferId == POST_EFFECT) mBufferSubId = render->AllocateBufferFX(POST_EFFECT, mName, 32, true);
  return mBufferId == MAIN || mBufferId == POST_EFFECT;
}

bool FrameChannelCopier::allocBuffer(MultipassBitmap* bitmap, int& layerCounter) {
  if (!bitmap || mBufferId != POST_EFFECT) return bitmap && mBufferId == MAIN;
  // Used up even if the layer cannot be added, so later layers never get the same number.
  mBufferSubId = layerCounter++;
  MultipassBitmap* layer = bitmap->AddLayer(nullptr, ColourMode::RgbFloat);
  if (!layer) return false;
  // These two ids are what FindLayer looks for in initialize.
  layer->SetParameter(LayerParameter::UserId, mBufferId);
  layer->SetParameter(LayerParameter::UserSubId, mBufferSubId);
  return true;
}

bool FrameChannelCopier::initialize(SharedPtr<SharedData> const& shared) {
  if (!shared) return false;
  mShared = shared;
  VPBuffer* const main = shared->mainBuffer;
  if (mBufferId == MAIN)
    mTarget = main;
  else if (shared->render)
    mTarget = shared->render->GetBuffer(mBufferId, mBufferSubId);
  else
    mTarget = main ? main->FindLayer(mBufferId, mBufferSubId) : nullptr;
  // The shared data is already set here, but copy also tests the target and so does nothing for
  // this channel.
  if (!mTarget) return false;

  if (mBufferId == POST_EFFECT) {
    mTarget->SetParameter(LayerParameter::Name, mName);
    mTarget->SetParameter(LayerParameter::IsSaved, 1);
    mTarget->SetParameter(LayerParameter::Kind, POST_EFFECT_LAYER);
    // Must come before the converter is prepared, which reads the target's profile.
    if (main) mTarget->SetProfile(main->GetProfile());
  } else {
    mTarget->SetParameter(LayerParameter::Name, "rgba");
  }
  mComponents = mTarget->GetInfo(COMPONENTS);
  // Two floats are one colour value with alpha, four are RGB with alpha; one or three have none.
  mTargetHasAlpha = mComponents == 2 || mComponents > 3;
  int const mode = mComponents <= 2 ? ColourMode::AlphaFloat : ColourMode::RgbFloat;

  ColorProfileConvert::Free(mConverter);
  mConverter = ColorProfileConvert::Alloc();
  if (!mConverter) return false;
  // A conversion that cannot be prepared is no failure: fillLine then copies the colours as they
  // are.
  if (!mConverter->Prepare(ColourMode::RgbFloat, ColorProfile::GetDefaultLinearRGB(), mode, mTarget->GetProfile()))
    ColorProfileConvert::Free(mConverter);
  return true;
}

void FrameChannelCopier::finalize() {
  mShared.reset();
  mTarget = nullptr;
  ColorProfileConvert::Free(mConverter);
}

int FrameChannelCopier::copy(BaseThread* thread, bool preview) {
  // Nothing to do counts as success, so the handler goes on with its other copiers.
  if (!mShared || !mTarget || !mShared->width || mShared->handler->isPreprocessingGeometry()) return RenderResult::Ok;
  auto isBroken = [&] { return thread && thread->TestBreak(); };
  if (isBroken()) return RenderResult::UserBreak;

  IFrameBuffer& frameBuffer = *mShared->frameBuffer;
  FrameRegion const& region = mShared->region;
  // Alpha is requested only if the channel wants it and the target has a place for it.
  int const output = ReadFlag::Picture | ReadFlag::Linear | (mWantsAlpha && mTargetHasAlpha ? ReadFlag::Alpha : 0);
  RegionPreview<Rgb> shown;
  PixelRows rows;
  if (preview) {
    shown = frameBuffer.readPreview(mPassIndex, 1, output, region);
    if (!shown.width || !shown.height) return RenderResult::Ok;
    shown = std::move(shown).getFullResolution();
    // Points into shown, so it is taken after the last assignment to it, and shown has to live
    // until the lines are written.
    rows.pixels = &shown.pixels.data()->r;
    rows.rowLength = shown.fullWidth;
  } else {
    PixelBlock const block = frameBuffer.readRegion(mPassIndex, output | ReadFlag::Final, region);
    rows.pixels = block.pixels;
    rows.owned = block.pixels;
    rows.rowLength = block.rowLength;
  }
  // Reading can take a while; a break noticed here leaves the target untouched.
  if (isBroken()) return RenderResult::UserBreak;
  if (!rows.pixels) return RenderResult::Ok;

  // Back to rows counted from the top: a target height of 100 and a region that ends at 90 give
  // row 10 for the first line.
  int const firstRow = mTarget->GetInfo(HEIGHT) - region.max.y;
  for (int row = 0; row < mShared->height; ++row) {
    // Widened to 64 bits before multiplying, since the offset in floats can exceed an int in large
    // pictures.
    fillLine(rows.pixels + int64_t(4) * rows.rowLength * row);
    mTarget->SetLine(region.min.x, firstRow + row, mShared->width, mShared->line.data(), 32, false);
  }
  return RenderResult::Ok;
}

// Four floats per pixel into as many as the target has, alpha last.
void FrameChannelCopier::fillLine(float const* source) {
  float* const line = mShared->line.data();
  // Alpha is not a colour: a target of four floats has three, one of two floats has one.
  int const colours = mComponents - (mTargetHasAlpha ? 1 : 0);
  if (mConverter) mConverter->ConvertRow(source, line, mShared->width, 1, mTargetHasAlpha ? 1 : 0);
  for (int x = 0; x < mShared->width; ++x) {
    float* const pixel = line + x * mComponents;
    // At most three values are taken, as the fourth of the source is alpha.
    if (!mConverter) std::copy_n(source + 4 * x, std::min(colours, 3), pixel);
    // Alpha goes past the colour conversion unchanged and is written after it, into the last float
    // of the pixel.
    if (mTargetHasAlpha) pixel[mComponents - 1] = source[4 * x + 3];
  }
}

}
