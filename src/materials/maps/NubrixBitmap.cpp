#include "materials/maps/NubrixBitmap.h"

#include <cmath>

#include "conversion/Converter.h"
#include "materials/maps/C4DPreviewShadeContext.h"
#include "materials/maps/TextureSteps.h"
#include "renderer/MaterialPool.h"
#include "tintora/OverridableShadeContext.h"

namespace Kestal::Nubrix {

namespace {

// A shade point whose coordinates are those of an image.
class ImageShadeContext final : public OverridableShadeContext {
 public:
  ImageShadeContext(IShadeContext const& wrapped, Pos const& uvw, Pos const& width, Dir const& u, Dir const& v)
      : OverridableShadeContext(wrapped), mUvw(uvw), mWidth(width), mTangentU(u), mTangentV(v) {}
  int getHitType() const override { return HitType::Surface; }
  Pos getUvw(int) const override { return mUvw; }
  Pos getDUvw(int) const override { return mWidth; }
  Matrix33 getBumpBase(int) const override {
    Dir const &u = mTangentU, &v = mTangentV, n = mWrapped->getNormal(NormalType::Shading);
    return {{{u.x, v.x, n.x}, {u.y, v.y, n.y}, {u.z, v.z, n.z}}};
  }

 private:
  Pos const mUvw, mWidth;
  Dir const mTangentU, mTangentV;
};

float getChannel(NubrixBitmap::Channel channel, RgbAlpha const& c) {
  switch (channel) {
    case NubrixBitmap::Channel::None:
      return 0;
    case NubrixBitmap::Channel::Alpha:
      return c.a;
    case NubrixBitmap::Channel::Average:
      return c.getRgb().getMean();
    case NubrixBitmap::Channel::Luminance:
      return 0.299f * c.r + 0.587f * c.g + 0.114f * c.b;
  }
  return 0;
}

double invert(double length) { return length != 0 ? 1 / length : 0; }

}

NubrixBitmap::NubrixBitmap(Tiles const& tiles, Config const& config, MaterialPool* pool)
    : mTiles(tiles), mConfig(config), mMultiplier(std::exp2(config.exposure)), mPool(pool) {}

EntityHolder<IMap> NubrixBitmap::getMapVariation(MapVariation variation, SharedPtr<VirtualTexData> texData) const {
  if (mVirtualTexData || !texData) return AbstractCinemaMap::getMapVariation(variation, texData);
  EntityHolder<NubrixBitmap> map = makeEntity<NubrixBitmap>(mTiles, mConfig, mPool);
  map->mVirtualTexData = texData;
  return map;
}

// --- where the image lies ---

NubrixBitmap::Point NubrixBitmap::findPoint(IShadeContext const& context, bool needsTangents) const {
  Point point;
  auto const takeWidthFromCore = [&](int set, double scaleU, double scaleV) {
    Pos const width = context.getDUvw(set);
    point.width = {width.x * float(std::abs(scaleU)), width.y * float(std::abs(scaleV)), 0};
    if (!needsTangents) return;
    Matrix33 const base = context.getBumpBase(set);
    point.tangentU = base.getColumn(0) * float(scaleU);
    point.tangentV = base.getColumn(1) * float(scaleV);
  };
  if (!mPool || !mPool->getSharedTls().getCurrentThreadData()) {  // no render: there is no mapping of the host
    point.uvw = context.getUvw(0);
    takeWidthFromCore(0, 1, 1);
    return point;
  }

  ShaderMapper mapper(*mPool, context, mVirtualTexData.get());
  point.uvw = mapper.resolveTextureMapping(context);
  TexData const* const texData = mapper.getTexData();
  if (context.getHitType() != HitType::Surface || !texData) return point;
  constexpr int UVW = 6;
  if (mapper.getResolver().flags & ObjectTexDataResolver::UvwFromCore) {
    takeWidthFromCore(getUvwSet(*texData), 1, 1);
    return point;
  }
  if (texData->projection == UVW) {
    takeWidthFromCore(getUvwSet(*texData), invert(texData->lenx), invert(texData->leny));
    return point;
  }

  // Other projections are measured by two steps of a pixel along the surface.
  ::Vector const normal = mapper.getChannelData().normal.GetNormalized();
  ::Vector const side = Cross(normal, std::abs(normal.x) < 0.7 ? ::Vector(1, 0, 0) : ::Vector(0, 1, 0)).GetNormalized();
  ::Vector const across = Cross(normal, side);
  double const pixel = context.getPixelToWorldRatio({}, 1);
  TextureSteps const steps(context, mapper);
  ::Vector const a = steps.get(side * pixel), b = steps.get(across * pixel);
  // A texture in a space of its own is measured there in other units.
  if (!mVirtualTexData) point.width = {float(std::hypot(a.x, b.x)), float(std::hypot(a.y, b.y)), 0};
  if (needsTangents) {
    double const turn = a.x * b.y - b.x * a.y < 0 ? -1 : 1;
    point.tangentU = vectorCast<Dir>((side * b.y - across * a.y) * turn);
    point.tangentV = vectorCast<Dir>((across * a.x - side * b.x) * turn);
  }
  return point;
}

TextureMap const* NubrixBitmap::findTile(Pos& uvw) const {
  // The host's v runs downwards, that of images and the numbers of tiles upwards.
  uvw = mConfig.uvTransform.transformPoint({uvw.x, 1 - uvw.y, 0});
  if (mTiles.empty() || !std::isfinite(uvw.x + uvw.y)) return nullptr;
  if (mTiles.size() == 1) return mTiles[0].get();

  auto const takeNumber = [](float& place, int count) {
    float const whole = std::floor(place);
    place -= whole;
    int const number = int(std::fmod(whole, float(count)));
    return number < 0 ? number + count : number;
  };
  int const column = takeNumber(uvw.x, mConfig.columns), row = takeNumber(uvw.y, mConfig.rows);
  return mTiles[row * mConfig.columns + column].get();
}

// --- evaluation by the core ---

// What `evaluate` makes of the image at the point; the result's default where there is none.
template<class Evaluate>
auto NubrixBitmap::evaluate(IShadeContext const& context, bool needsTangents, Evaluate evaluate) const {
  using Result = decltype(evaluate(*mTiles[0], context));
  if (mDetached) return Result();
  Point point = findPoint(context, needsTangents);
  TextureMap const* const tile = findTile(point.uvw);
  if (!tile) return Result();
  float const scaleU = mConfig.uvTransform.m[0][0], scaleV = mConfig.uvTransform.m[1][1];
  Pos const width(point.width.x * std::abs(scaleU), point.width.y * std::abs(scaleV), 0);
  tile->ensurePrepared();
  return evaluate(*tile,
                  ImageShadeContext(context, point.uvw, width, point.tangentU * scaleU, point.tangentV * -scaleV));
}

RgbAlpha NubrixBitmap::getTexel(IShadeContext const& context) const {
  return evaluate(context, false, [](TextureMap const& tile, IShadeContext const& point) {
    return tile.evalColorImpl(point, nullptr);
  });
}
Rgb NubrixBitmap::getColor(RgbAlpha const& texel) const {
  if (mConfig.color == Channel::None) return texel.getRgb() * mMultiplier;
  float const grey = getChannel(mConfig.color, texel) * mMultiplier;
  return {grey, grey, grey};
}

RgbAlpha NubrixBitmap::evalColorImpl(IShadeContext const& context, MapCache*) const {
  return {getColor(getTexel(context)), 1};
}
MonoAlpha NubrixBitmap::evalMonoImpl(IShadeContext const& context, MapCache*) const {
  return {getChannel(mConfig.mono, getTexel(context)) * mMultiplier, 1};
}
Dir NubrixBitmap::evalBumpImpl(IShadeContext const& context, MapCache*) const {
  return evaluate(
             context, true,
             [](TextureMap const& tile, IShadeContext const& point) { return tile.evalBumpImpl(point, nullptr); }) *
         mMultiplier;
}

// --- sampling by the host ---

::Vector NubrixBitmap::evalOutput(ChannelData& data) const {
  constexpr Int32 ALPHA = 4;
  Pos uvw = Converter::toPos(data.position);
  TextureMap const* const tile = findTile(uvw);
  if (!tile) return {};
  tile->ensurePrepared();
  C4DPreviewShadeContext const point(uvw, vectorCast<Dir>(data.delta), C4DPreviewShadeContext::Flag::IsolatedMap);
  RgbAlpha const texel = tile->evalColorImpl(point, nullptr);
  if (!(data.textureFlags & ALPHA)) return Converter::toVector(getColor(texel));
  float const alpha = getChannel(mConfig.alpha, texel) * mMultiplier;
  return {alpha, alpha, alpha};
}

}
