/*
 * Bakes the shaders of a material into bitmaps for the OpenGL views, away from the thread that
 * draws. tryStart copies the material into a document of its own, notes the shaders' change counts
 * and starts the thread. Main bakes one texture after the other, sets the bit of each finished one
 * in mFinished and then has the host redraw. The drawing thread fetches them with tryGetTexture,
 * which clears the bits; no new run starts before all are fetched or dropped.
 */
#include "utils/TextureBakingThread.h"

#include <algorithm>

#include "cinema/BaseLink.h"
#include "cinema/BaseMaterial.h"
#include "cinema/HostInfo.h"
#include "cinema/NodeMessages.h"
#include "cinema/NodeTypes.h"
#include "kestal/MainThread.h"
#include "materials/NubrixMaterialParameters.h"
#include "materials/utils/ChannelBaker.h"

namespace Kestal::Nubrix::OpenGL {

namespace {

// What each slot is for, and the parameter that links its shader.
struct Channel {
  GLTextureType type;
  Int32 parameter;
};
// The row of a channel is also its slot in MaterialTextureCache, so the number of rows must match
// COUNT there.
constexpr Channel CHANNELS[] = {{DiffuseTexture, GeneralMaterial::Diffuse.texture},
                                {ReflectionTexture, GeneralMaterial::Reflection.texture},
                                {GlossinessTexture, GeneralMaterial::ReflectionGlossiness.texture},
                                {TranslucencyTexture, GeneralMaterial::Translucency.texture},
                                {AlphaTexture, GeneralMaterial::Opacity.texture},
                                {BumpTexture, GeneralMaterial::BumpShader},
                                {DisplacementTexture, GeneralMaterial::DisplacementShader}};
// Other types may be requested and get a bitmap, but are never reported as finished.
constexpr GLTextureType BAKED[] = {DiffuseTexture, ReflectionTexture, GlossinessTexture, AlphaTexture};

// Takes a single bit, not a mask: AlphaTexture gives 4, while a combination is not found and gives
// 7, one past the last slot.
int getSlot(GLTextureType type) {
  return int(std::ranges::find(CHANNELS, type, &Channel::type) - std::begin(CHANNELS));
}

}

Int32 getShaderParameter(GLTextureType type) { return CHANNELS[getSlot(type)].parameter; }

BaseShader* getBaseShader(Int32 parameter, BaseDocument* document, BaseContainer const* container) {
  return container ? static_cast<BaseShader*>(container->GetLink(parameter, document, NodeType::Shader)) : nullptr;
}

// At least 1, because 0 in BitmapCache::dirty means that a slot is out of date or has no shader.
UInt32 getChangeCount(BaseShader const& shader) {
  return std::max(1u, shader.GetDirty(Dirty::Data) + shader.GetHDirty(HDirty::Shaders));
}

bool isTextureDirty(BitmapCache const& slot, GlSetUniformParametersMsg const& message, Int32 parameter,
                    BaseContainer const* container) {
  BaseShader const* const shader = getBaseShader(parameter, message.document, container);
  return shader && getChangeCount(*shader) != slot.dirty;
}

Int32 getGlslVersion() {
  constexpr Int32 GRAPHICS = 1, GLSL_VERSION = 1040;
  static Int32 const version = GetMachineFeatures(GRAPHICS).GetInt32(GLSL_VERSION);
  return version;
}

bool bakeBitMap(int width, int height, BaseShader* shader, BaseDocument* document, BaseBitmap& bitmap,
                BaseThread* thread) {
  if (!shader || bitmap.Init(width, height) != 1) return false;
  bitmap.AddChannel(true, false);
  NubrixChannelProperties const texture{.shader = shader}, opaque{.color = NubrixChannelProperties::WHITE}, black;
  ChannelBaker baker(document, thread);
  // When the shader cannot be added, black is baked instead, and the result still counts as baked.
  if (baker.AddShader(texture, opaque, 1) != ChannelBaker::Done) baker.AddShader(black, opaque, 1);
  return baker.Render(bitmap) == ChannelBaker::Done;
}

// --- Textures

void BitmapCache::tryAllocate() {
  if (!bitmap) bitmap.reset(BaseBitmap::Alloc());
  shown = 0;
}
// Assigning an empty cache frees the bitmap; releaseBitmapCaches relies on this.
BitmapCache& BitmapCache::operator=(BitmapCache&& other) noexcept {
  bitmap = std::move(other.bitmap);
  dirty = std::exchange(other.dirty, 0);
  shown = 0;
  return *this;
}

BitmapCache& MaterialTextureCache::get(GLTextureType type) { return mSlots[getSlot(type)]; }

void MaterialTextureCache::reallocateBitmapCaches(UInt32 types) {
  for (Channel const& channel : CHANNELS)
    if (types & channel.type) get(channel.type).tryAllocate();
}
void MaterialTextureCache::releaseBitmapCaches(UInt32 types) {
  for (Channel const& channel : CHANNELS)
    if (types & channel.type) get(channel.type) = {};
}
void MaterialTextureCache::clearDirtyFlags() {
  // A slot that is already cleared keeps its shown count; without the test, a second call would
  // overwrite it with 0.
  for (BitmapCache& slot : mSlots)
    if (slot.dirty) slot.shown = std::exchange(slot.dirty, 0);
}
void MaterialTextureCache::setDirtyFlags(GlSetUniformParametersMsg const& message) {
  BaseContainer const* const parameters = message.material->GetDataInstance();
  for (auto const& [type, parameter] : CHANNELS) {
    if (!get(type).bitmap) continue;
    BaseShader const* const shader = getBaseShader(parameter, message.document, parameters);
    get(type).dirty = shader ? getChangeCount(*shader) : 0;
  }
}

// --- The thread

TextureBakingThread::~TextureBakingThread() {
  // The thread works on mDocument, so it has to end before the document is freed.
  End(true);
  BaseDocument::Free(mDocument);
}

bool TextureBakingThread::prepareBakingDocument(GlSetUniformParametersMsg const& message,
                                                BaseMaterial const& material) {
  BaseDocument::Free(mDocument);
  constexpr Int32 LARGEST = 31;
  // The size comes as an exponent: 10 gives 1024 pixels.
  mSize = 1 << (message.textureSize & LARGEST);
  mDocument = BaseDocument::Alloc();
  AliasTrans links;
  mMaterial = mDocument ? material.GetClone(COPYFLAGS::NoPreview, &links) : nullptr;
  if (!mMaterial) return false;
  links.Translate(false);
  // Path, settings and time are taken over so that relative image paths and animated shaders give
  // what they give in the original.
  mDocument->SetDocumentPath(message.document->GetDocumentPath());
  *mDocument->GetDataInstance() = *message.document->GetDataInstance();
  mDocument->SetTime(message.document->GetTime());
  // From here the document owns the clone, and freeing it invalidates mMaterial.
  mDocument->InsertMaterial(mMaterial);
  return true;
}

bool TextureBakingThread::tryStart(GlSetUniformParametersMsg const& message, BaseMaterial const& material,
                                   UInt32 types) {
  if (mIsBaking || mFinished) return false;
  End(true);  // it may still be on its way out
  if (!prepareBakingDocument(message, material)) return false;
  mRequested = types;
  mBaked.reallocateBitmapCaches(types);
  // Notes the counts at the time of the copy, so an edit made during the baking shows up as a
  // difference in isTextureDirty.
  mBaked.setDirtyFlags(message);
  // Set before Start, since a quick run could otherwise clear it first and leave it true for good.
  mIsBaking = true;
  if (Start()) return true;
  mIsBaking = false;
  return false;
}

void TextureBakingThread::Main() {
  try {
    bakeTextures();
  } catch (std::bad_alloc const&) {}  // the coarse ones stay
  BaseDocument::Free(mDocument);

  // The views fetch what is finished. After a failure they would only ask for the same again.
  bool const isShown = mFinished && !TestBreak();
  // Comes after the reading of mFinished, because deallocateAllTextures may empty that as soon as
  // this is false.
  mIsBaking = false;
  if (isShown) executeInMainThread([] { EventAdd(); });
}

void TextureBakingThread::bakeTextures() {
  // Nobody may have asked for the size of its images since it was read.
  mMaterial->Message(NodeMessage::Changed);
  BaseContainer const* const parameters = mMaterial->GetDataInstance();
  // The larger size wins: exponent 8 from the message and 10 in the material give 1024.
  int const size = std::max(mSize, 1 << parameters->GetInt32(CommonMaterial::TextureExponent));
  for (GLTextureType const type : BAKED) {
    if (!(mRequested & type)) continue;
    BaseShader* const shader = getBaseShader(getShaderParameter(type), mDocument, parameters);
    // The bit is set after the bitmap is complete, as it hands the slot over to the drawing
    // thread.
    if (bakeBitMap(size, size, shader, mDocument, *mBaked.get(type).bitmap, this)) mFinished |= type;
    if (TestBreak()) return;
  }
}

bool TextureBakingThread::tryGetTexture(GLTextureType type, BitmapCache& target) {
  if (!(mFinished & type)) return false;
  target = std::move(mBaked.get(type));
  // Atomic, because the thread may be setting the bit of another texture meanwhile.
  mFinished &= ~UInt32(type);
  return true;
}

void TextureBakingThread::deallocateAllTextures() {
  // During a run the slots belong to the thread; finished textures then stay until a later call.
  if (mIsBaking) return;
  mBaked.releaseBitmapCaches(mFinished.exchange(0));
}

}
