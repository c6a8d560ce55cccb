/*
 * Turns the colours, opacities and textures of materials into one preview picture. Load reduces a
 * channel's parameters to a factor and an offset for its texture, AddShader keeps them as a layer
 * with its shaders initialized, and Render adds up the layers at each texel. The baker is itself
 * the scene that the shaders are initialized with, so document and thread are set before the first
 * layer comes. A nested material goes through addMaterialToBaker, which lets it add its own layers
 * to the same baker with its share of the weight.
 */
#include "materials/utils/ChannelBaker.h"

#include <algorithm>

#include "cinema/BaseBitmap.h"
#include "cinema/BaseShader.h"
#include "cinema/C4DThread.h"
#include "cinema/NodeTypes.h"
#include "materials/utils/Channels.h"
#include "plugin/MaterialPlugin.h"
#include "utils/ColorSpace.h"
#include "utils/Converter.h"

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
  // A null shader counts as not ready, so isReady() also tells whether sample() may use the
  // pointer.
  PreparedShader(BaseShader* shader, InitRenderStruct const& scene)
      : mShader(shader),
        mIsDisplay(Kestal::Nubrix::hasDisplayColors(scene)),
        mResult(shader ? shader->InitRender(scene) : Int32(InitRenderResult::NotReady)) {}
  ~PreparedShader() {
    if (mShader) mShader->FreeRender();
  }
  // A copy would call FreeRender a second time for the same InitRender.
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

// Without a container the properties keep what they had. The level goes into the plain colour
// first, so it reaches both the offset and the factor below.
void NubrixChannelProperties::Load(Int32 baseId, ConstContainerWrapper container, BaseDocument* document) {
  if (!container) return;
  Kestal::Nubrix::ColorChannel const ids(baseId);
  shader = static_cast<BaseShader*>(container->GetLink(ids.texture, document, NodeType::Shader));
  color = Converter::toRgb(container->GetVector(ids.color)) * float(container->GetFloat(ids.level, 1));

  // The order is that of the stored numbers, from 0. A texture value t becomes t * scale + add.
  // With colour 0.5, amount 0.25 and t = 0.8, Normal gives 0.2 + 0.375 = 0.575, Subtract 0.8 -
  // 0.125 = 0.675 and MultiplyAndBlend 0.1 + 0.375 = 0.475.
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
    // An unknown mode shows the texture unchanged.
    default:
      add = {}, scale = WHITE;
  }
}

// Scales all three, so that the opacity drops to 40 percent with a texture as well as without. It
// has to follow Load, which sets them anew.
void NubrixChannelProperties::MakeGlass() {
  constexpr float SEEN = 0.4f;
  color = color * SEEN;
  add = add * SEEN;
  scale = scale * SEEN;
}

// A colour and its opacity, ready to be sampled.
class ChannelBaker::Layer {
 public:
  // The opacity's shader is initialized only when the colour's texture is ready, which relies on
  // mTexture being declared before mOpacity. In the other cases getPixel takes the opacity's plain
  // colour.
  Layer(NubrixChannelProperties const& color, NubrixChannelProperties const& alpha, double weight,
        InitRenderStruct const& scene)
      : mColor(color),
        mAlpha(alpha),
        mFactor(float(weight)),
        mTexture(color.shader, scene),
        mOpacity(mTexture.isReady() ? alpha.shader : nullptr, scene) {}

  // A colour without a shader is a success here, though its PreparedShader reports that it is not
  // ready.
  Int32 getResult() const { return mColor.shader ? toBakerResult(mTexture.getResult()) : Int32(Done); }
  Rgb getPixel(ChannelData& at) const {
    float const plainAlpha = mAlpha.color.getMean() * mFactor;
    if (!mColor.shader) return withAlpha(mColor.color * mFactor, plainAlpha);
    // The weight comes before the clamp: t = 0.8, scale 0.25, add 0.375 and weight 0.5 give
    // 0.2875.
    Rgb const color = clampColor((mTexture.sample(at) * mColor.scale + mColor.add) * mFactor);
    if (!mOpacity.isReady()) return withAlpha(color, std::clamp(plainAlpha, 0.f, 1.f));
    float const alpha = mOpacity.sample(at).getMean() * mAlpha.scale.getMean() + mAlpha.add.getMean();
    return withAlpha(color, std::clamp(alpha * mFactor, 0.f, 1.f));
  }

 private:
  static Rgb withAlpha(Rgb const& color, float alpha) { return {color.r, color.g, color.b, alpha}; }

  NubrixChannelProperties const mColor, mAlpha;
  float const mFactor;
  PreparedShader const mTexture, mOpacity;
};

ChannelBaker::ChannelBaker(BaseDocument* document, BaseThread* thread) : InitRenderStruct(document) {
  this->thread = thread;
}
// Defined here because the header only declares Layer, and deleting the layers needs the complete
// type.
ChannelBaker::~ChannelBaker() = default;

Int32 ChannelBaker::AddShader(NubrixChannelProperties const& color, NubrixChannelProperties const& alpha,
                              double weight) {
  // The constructor already initializes the shaders. If that fails, the layer goes at the end of
  // this call and frees them.
  auto layer = std::make_unique<Layer>(color, alpha, weight, *this);
  Int32 const result = layer->getResult();
  if (result == Done) mLayers.push_back(std::move(layer));
  return result;
}

Int32 ChannelBaker::Render(BaseBitmap& bitmap) const {
  // The opacity lies first, so the same row, in steps of a whole texel, also serves as a row of
  // opacities.
  struct Texel {
    float alpha = 0, r = 0, g = 0, b = 0;
  };
  int const width = bitmap.GetWidth(), height = bitmap.GetHeight();
  BaseBitmap* const opacity = bitmap.GetInternalAlpha();
  std::vector<Texel> row(width);
  ChannelData at{};
  at.normal = {0, 0, 1};
  at.delta = {1.0 / width, 1.0 / height, 0};  // a texel: shaders blur what is smaller
  at.scale = 1;
  at.time = time.Get();
  for (int y = 0; y < height; ++y) {
    // Tested once a row; the rows written before a break stay in the bitmap.
    if (thread && thread->TestBreak()) return UserBreak;
    for (int x = 0; x < width; ++x) {
      // The centre of the texel: with a width of 4, x runs from 0.125 to 0.875.
      at.position = {(x + 0.5) / width, (y + 0.5) / height, 0};
      Texel sum;
      // The layers are added without another clamp, so the weights decide whether a sum stays
      // within 1. Without layers the pixel is black and has no opacity.
      for (auto const& layer : mLayers) {
        Rgb const pixel = layer->getPixel(at);
        sum.alpha += pixel.a, sum.r += pixel.r, sum.g += pixel.g, sum.b += pixel.b;
      }
      row[x] = sum;
    }
    if (opacity) opacity->WriteRow(0, y, width, row.data(), sizeof(Texel), ColourMode::AlphaFloat);
    bitmap.WriteRow(0, y, width, row.data(), sizeof(Texel), ColourMode::RgbaFloat);
  }
  return Done;
}

void ChannelBaker::MarkDirty(BaseBitmap* bitmap) {
  if (bitmap) bitmap->Changed();
}

namespace Kestal::Nubrix {

Int32 addMaterialToBaker(BaseDocument* document, ChannelBaker& baker, BaseMaterial* material, double weight) {
  constexpr int DEEPEST = 6;
  BaseNubrixMaterial const* const own = BaseNubrixMaterial::nubrixMaterialCast(material);
  // The limit also ends circles: a material that contains itself is entered six times, then counts
  // as white.
  if (!own || baker.depth == DEEPEST) {
    NubrixChannelProperties const white{.color = NubrixChannelProperties::WHITE};
    return baker.AddShader(white, white, weight);
  }
  ++baker.depth;
  Int32 const result = own->bakeGlPreview(*material, document, baker, weight);
  // Taken back after the nested material, so that its neighbours start from the same depth.
  --baker.depth;
  return result;
}

}
