#include "materials/utils/ChannelBaker.h"

#include <algorithm>

#include "cinema/BaseBitmap.h"
#include "cinema/BaseShader.h"
#include "cinema/C4DThread.h"
#include "cinema/NodeTypes.h"
#include "conversion/Converter.h"
#include "materials/utils/Channels.h"
#include "plugin/MaterialPlugin.h"
#include "utils/ColorSpace.h"

using Kestal::Rgb;

namespace {

Int32 toBakerResult(Int32 initResult) {
  switch (initResult) {
    case InitRenderResult::Ok:
      return ChannelBaker::Done;
    case InitRenderResult::AssetMissing:
      return ChannelBaker::AssetMissing;
    case InitRenderResult::UserBreak:
      return ChannelBaker::UserBreak;
    default:
      return ChannelBaker::Failed;
  }
}

// A shader ready to be sampled, until the end of the scope. Its colours are those that the document would store.
class PreparedShader {
 public:
  PreparedShader(BaseShader* shader, InitRenderStruct const& scene)
      : mShader(shader),
        mIsDisplay(Kestal::Nubrix::hasDisplayColors(scene)),
        mResult(shader ? shader->InitRender(scene) : Int32(InitRenderResult::NotReady)) {}
  ~PreparedShader() {
    if (mShader) mShader->FreeRender();
  }
  PreparedShader(PreparedShader const&) = delete;
  PreparedShader& operator=(PreparedShader const&) = delete;

  Int32 getResult() const { return mResult; }
  bool isReady() const { return mResult == InitRenderResult::Ok; }
  Rgb sample(ChannelData& at) const {
    return Converter::toRgb(Kestal::Nubrix::changeColorSpace(mShader->Sample(&at), false, mIsDisplay));
  }

 private:
  BaseShader* mShader;
  bool mIsDisplay;
  Int32 mResult;
};

Rgb clampColor(Rgb const& c) {
  return {std::clamp(c.r, 0.f, 1.f), std::clamp(c.g, 0.f, 1.f), std::clamp(c.b, 0.f, 1.f)};
}

}

void NubrixChannelProperties::Load(Int32 baseId, ConstContainerWrapper container, BaseDocument* document) {
  if (!container) return;
  Kestal::Nubrix::ColorChannel const ids(baseId);
  shader = static_cast<BaseShader*>(container->GetLink(ids.texture, document, NodeType::Shader));
  color = Converter::toRgb(container->GetVector(ids.color)) * float(container->GetFloat(ids.level, 1));

  enum Mode { Normal, Add, Subtract, Multiply, MultiplyAndBlend };
  float const amount = float(container->GetFloat(ids.amount, 1));
  Rgb const amounts(amount, amount, amount);
  switch (container->GetInt32(ids.mode)) {
    case Normal:
      add = color * (1 - amount), scale = amounts;
      break;
    case Add:
      add = color, scale = amounts;
      break;
    case Subtract:
      add = color * -amount, scale = WHITE;
      break;
    case Multiply:
      add = {}, scale = color * amount;
      break;
    case MultiplyAndBlend:
      add = color * (1 - amount), scale = color * amount;
      break;
    default:
      add = {}, scale = WHITE;
  }
}

ChannelBaker::ChannelBaker(BaseDocument* document, BaseThread* thread, int width, int height)
    : InitRenderStruct(document), mWidth(width), mHeight(height), mTexels(width * height) {
  this->thread = thread;
}

Int32 ChannelBaker::AddShader(NubrixChannelProperties const& color, NubrixChannelProperties const& alpha,
                              double weight) {
  float const plainAlpha = alpha.color.getMean(), factor = float(weight);
  if (!color.shader) {
    for (Texel& texel : mTexels) add(texel, color.color * factor, plainAlpha * factor);
    return Done;
  }

  PreparedShader const texture(color.shader, *this);
  if (!texture.isReady()) return toBakerResult(texture.getResult());
  PreparedShader const opacity(alpha.shader, *this);
  float const opacityAdd = alpha.add.getMean(), opacityScale = alpha.scale.getMean();

  ChannelData at{};
  at.normal = {0, 0, 1};
  at.scale = 1;
  Texel* texel = mTexels.begin();
  for (int y = 0; y < mHeight; ++y) {
    if (thread && thread->TestBreak()) return UserBreak;
    for (int x = 0; x < mWidth; ++x, ++texel) {
      at.position = {double(x) / mWidth, double(y) / mHeight, 0};
      Rgb const rgb = texture.sample(at) * color.scale + color.add;
      float const a = opacity.isReady() ? opacity.sample(at).getMean() * opacityScale + opacityAdd : plainAlpha;
      add(*texel, clampColor(rgb * factor), std::clamp(a * factor, 0.f, 1.f));
    }
  }
  return Done;
}

Bool ChannelBaker::Render(BaseBitmap* bitmap) const {
  if (!bitmap) return false;
  BaseBitmap* const alpha = bitmap->GetInternalAlpha();
  for (int y = 0; y < mHeight; ++y) {
    Texel const* const row = mTexels.begin() + size_t(y) * mWidth;
    if (alpha) alpha->WriteRow(0, y, mWidth, row, sizeof(Texel), ColourMode::AlphaFloat);
    bitmap->WriteRow(0, y, mWidth, row, sizeof(Texel), ColourMode::RgbaFloat);
  }
  return true;
}

void ChannelBaker::MarkDirty(BaseBitmap* bitmap) {
  if (bitmap) bitmap->Changed();
}

namespace Kestal::Nubrix {

Int32 addMaterialToBaker(BaseDocument* document, ChannelBaker& baker, BaseMaterial* material, double weight) {
  constexpr int DEEPEST = 6;
  BaseNubrixMaterial const* const own = BaseNubrixMaterial::nubrixMaterialCast(material);
  if (!own || baker.depth == DEEPEST) {
    NubrixChannelProperties const white{.color = NubrixChannelProperties::WHITE};
    return baker.AddShader(white, white, weight);
  }
  ++baker.depth;
  Int32 const result = own->bakeGlPreview(*material, document, baker, weight);
  --baker.depth;
  return result;
}

}
