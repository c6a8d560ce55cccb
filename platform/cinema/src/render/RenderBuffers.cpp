/*
 * Prepares the float image that a render writes into, adds layers to it and finds them again by
 * type and sub-id. Create has to succeed first, because the other methods use the main image
 * unchecked. A target that is not a multipass bitmap gets a float image of the same size beside
 * it, tied to it by a mirror pointer that lasts until destruction.
 */
#include "cinema/src/render/RenderBuffers.h"

#include "cinema/RenderData.h"
#include "cinema/src/render/BitmapContent.h"

namespace {
constexpr Int32 ImageType = 1, PostEffectType = 111;
constexpr Int32 ImageEntry = 1, PostEffectEntry = 12;  // kinds of multipass entries
constexpr Int32 ColourProfileSetting = 28507, MultipassSetting = 5202, ProfileDataType = 200000266;

// Disabled entries count as absent, and null render data as a list without entries.
Bool HasEntry(RenderData const* renderData, Int32 kind) {
  MultipassEntry const* entry = renderData ? renderData->GetFirstMultipass() : nullptr;
  for (; entry; entry = entry->GetNext()) {
    if (!entry->HasBits(NodeBit::Disabled) && entry->GetData().GetInt32(1000) == kind) return true;
  }
  return false;
}
}

RenderBuffers::~RenderBuffers() {
  // The main image may be the caller's own bitmap and outlive this object. If it is mOwn, it still
  // exists here, since members are destroyed after this body.
  if (mMain) ContentOf(*mMain).mirror = nullptr;
}

Bool RenderBuffers::Create(BaseBitmap* target, BaseContainer const& settings, RenderData const* renderData) {
  // A profile that the target already has wins over the one in the settings.
  if (!target->GetProfile()) {
    GeData const& chosen = settings.GetData(ColourProfileSetting);
    auto const* profile = static_cast<ColorProfile const*>(chosen.GetCustomData(ProfileDataType));
    target->SetProfile(profile ? profile : ColorProfile::GetDefaultSRGB());
  }
  mMain = dynamic_cast<MultipassBitmap*>(target);
  if (!mMain) {
    mOwn.reset(MultipassBitmap::Alloc(target->GetWidth(), target->GetHeight(), ColourMode::RgbaFloat));
    if (!mOwn) return false;
    mMain = mOwn.get();
    mMain->SetProfile(target->GetProfile());
    ContentOf(*mMain).mirror = target;
  }

  // Without multipass mPostEffects stays false, so Find knows only the main image and
  // AddPostEffect merely hands out numbers.
  if (!settings.GetBool(MultipassSetting)) return true;
  mPostEffects = HasEntry(renderData, PostEffectEntry);
  // A bitmap that already carries this layer does not get a second one.
  if (!HasEntry(renderData, ImageEntry) || mMain->FindLayer(ImageType, -1)) return true;
  MultipassBitmap* image = mMain->AddLayer(nullptr, mMain->GetColourMode());
  if (!image) return false;
  ContentOf(*image).pixels = ContentOf(*mMain).pixels;
  image->SetProfile(mMain->GetProfile());
  image->SetParameter(LayerParameter::Name, "Image");
  image->SetParameter(LayerParameter::UserId, ImageType);
  image->SetParameter(LayerParameter::UserSubId, -1);
  return true;
}

VPBuffer* RenderBuffers::Find(Int32 type, Int32 subId) const {
  if (type == ImageType) return mMain;
  return type == PostEffectType && mPostEffects ? mMain->FindLayer(type, subId) : nullptr;
}

Int32 RenderBuffers::AddPostEffect(String const& name, Bool visible) {
  // The number is used up even when no layer is made, so a post gets the same ids with and without
  // multipass; the first is 1.
  const Int32 subId = ++mLastSubId;
  if (!mPostEffects || mMain->FindLayer(PostEffectType, subId)) return subId;
  if (MultipassBitmap* layer = mMain->AddLayer(nullptr, ColourMode::RgbFloat, !visible)) {
    layer->SetParameter(LayerParameter::Name, name);
    layer->SetParameter(LayerParameter::UserId, PostEffectType);
    layer->SetParameter(LayerParameter::UserSubId, subId);
  }
  return subId;
}

void RenderBuffers::Fill(Vector const& colour) {
  const Int32 components = mMain->GetInfo(3), width = mMain->GetWidth();
  const Float32 pixel[] = {Float32(colour.x), Float32(colour.y), Float32(colour.z), 0};
  // One row serves for the whole height. At width 2 with 3 components it holds 6 floats, and the
  // fourth value, 0, is used only with 4 components.
  std::vector<Float32> row;
  for (Int32 x = 0; x < width; x++) row.insert(row.end(), pixel, pixel + components);
  for (Int32 y = 0; y < mMain->GetHeight(); y++) mMain->SetLine(0, y, width, row.data(), 32, false);
}
