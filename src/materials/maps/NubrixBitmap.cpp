/*
 * Finds the place of a shading point on one of several image tiles and reads colour, grey, bump or
 * alpha there. For the core, findTexel takes coordinates from findPlace, has findTile transform
 * them and pick the tile, then prepares the tile for reading. The host enters through evalOutput
 * with coordinates of its own and shares findTile and the choice of channel. Where no tile is
 * found, the answer is black or zero.
 */
#include "materials/maps/NubrixBitmap.h"

#include <cmath>

#include "cinema/AlphaSampling.h"
#include "materials/maps/C4DPreviewShadeContext.h"
#include "materials/maps/TextureSteps.h"
#include "renderer/MaterialPool.h"
#include "tintora/MapMath.h"
#include "utils/Converter.h"

namespace Kestal::Nubrix {

namespace {

// A point on an image; also what a ray meets that leaves the scene.
class ImageShadeContext final : public UvwShadeContext {
 public:
  using UvwShadeContext::UvwShadeContext;
  int getHitType() const override { return HitType::Surface; }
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
      return MapMath::brightness(c.getRgb());
  }
  // Reached only with a number outside the enumeration, which counts like None.
  return 0;
}

}

// The exposure becomes a factor once, here: 0 stops give 1, 1 stop gives 2 and -1 gives 0.5.
NubrixBitmap::NubrixBitmap(Tiles const& tiles, Config const& config, MaterialPool* pool)
    : mTiles(tiles), mConfig(config), mMultiplier(std::exp2(config.exposure)), mPool(pool) {}

// The variation is a new map with the same tiles and settings; this one stays as it is. A map that
// has a texture space already keeps it and leaves the answer to the base class.
EntityHolder<IMap> NubrixBitmap::getMapVariation(MapVariation variation, SharedPtr<VirtualTexData> texData) const {
  if (mVirtualTexData || !texData) return AbstractCinemaMap::getMapVariation(variation, texData);
  EntityHolder<NubrixBitmap> map = makeEntity<NubrixBitmap>(mTiles, mConfig, mPool);
  map->mVirtualTexData = texData;
  return map;
}

// --- where the image lies ---

void NubrixBitmap::findPlace(IShadeContext const& context, bool needsTangents, TexturePlace& place) const {
  // This test has to come before the mapper is built, which stops when the thread has no entry.
  // The core's first set of coordinates then serves unchanged.
  if (!mPool || mPool->getSharedTls().getEntries().empty()) {  // no render: there is no mapping of the host
    Matrix33 const base = needsTangents ? context.getBumpBase(0) : Matrix33();
    place = {context.getUvw(0), context.getDUvw(0), base.getColumn(0), base.getColumn(1)};
    return;
  }
  PlaceDetail const detail = needsTangents ? PlaceDetail::Tangents : PlaceDetail::Width;
  // The quick way needs no mapper but reads only the texture data that apply at the point, so a
  // map with a texture space of its own must not take it.
  if (!mVirtualTexData && findPlaceOnMesh(*mPool, context, detail, place)) return;
  // The thread's state goes back when the mapper ends on return; the place is filled by value and
  // outlasts it.
  ShaderMapper mapper(*mPool, context, mVirtualTexData.get());
  place = findTexturePlace(context, mapper, needsTangents);
}

TextureMap const* NubrixBitmap::findTile(Pos& uvw) const {
  // The host's v runs downwards, that of images and the numbers of tiles upwards.
  auto const& m = mConfig.uvTransform.m;
  // The flip comes before the transform, so the transform works with v upwards: the host's v of
  // 0.25 enters as 0.75.
  float const u = uvw.x, v = 1 - uvw.y;
  uvw = {m[0][0] * u + m[0][1] * v + m[0][3], m[1][0] * u + m[1][1] * v + m[1][3], 0};
  // Infinite coordinates or NaN must not get as far as the conversion to int below. One test of
  // the sum catches them in either coordinate.
  if (mTiles.empty() || !std::isfinite(uvw.x + uvw.y)) return nullptr;
  // A single tile gets its coordinates unreduced, so what lies outside 0 to 1 is up to the texture
  // map.
  if (mTiles.size() == 1) return mTiles[0].get();

  // Leaves the fraction in place and returns the tile's number, from 0 to count - 1. With 3
  // columns, -0.25 has the floor -1, leaves 0.75 and gives -1 + 3 = 2. The remainder is taken as a
  // float, since a far coordinate would not fit an int.
  auto const takeNumber = [](float& place, int count) {
    float const whole = std::floor(place);
    place -= whole;
    int const number = int(std::fmod(whole, float(count)));
    return number < 0 ? number + count : number;
  };
  int const column = takeNumber(uvw.x, mConfig.columns), row = takeNumber(uvw.y, mConfig.rows);
  // With 3 columns, row 1 and column 2 lead to index 5, so the stack must hold columns x rows
  // entries.
  return mTiles[row * mConfig.columns + column].get();
}

// --- evaluation by the core ---

// The place on the tile, which is ready for its evaluation. Null: there is none.
TextureMap const* NubrixBitmap::findTexel(IShadeContext const& context, bool needsTangents, TexturePlace& place) const {
  if (mDetached) return nullptr;
  findPlace(context, needsTangents, place);
  TextureMap const* const tile = findTile(place.uvw);
  if (!tile) return nullptr;
  float const scaleU = mConfig.uvTransform.m[0][0], scaleV = mConfig.uvTransform.m[1][1];
  // A mirroring transform has a negative scale, but a width must stay positive.
  place.width = {place.width.x * std::abs(scaleU), place.width.y * std::abs(scaleV), 0};
  tile->ensurePrepared();
  return tile;
}

RgbAlpha NubrixBitmap::getTexel(IShadeContext const& context) const {
  TexturePlace place;
  TextureMap const* const tile = findTexel(context, false, place);
  return tile ? tile->evalColorAt(context, place.uvw, place.width) : RgbAlpha();
}
Rgb NubrixBitmap::getColor(RgbAlpha const& texel) const {
  if (mConfig.color == Channel::None) return texel.getRgb() * mMultiplier;
  float const grey = getChannel(mConfig.color, texel) * mMultiplier;
  return {grey, grey, grey};
}

// The alpha given back is 1 even where the image is transparent; the image's own alpha comes out
// through a channel or AlphaMap.
RgbAlpha NubrixBitmap::evalColorImpl(IShadeContext const& context, MapCache*) const {
  return {getColor(getTexel(context)), 1};
}
MonoAlpha NubrixBitmap::evalMonoImpl(IShadeContext const& context, MapCache*) const {
  return {getChannel(mConfig.mono, getTexel(context)) * mMultiplier, 1};
}
Dir NubrixBitmap::evalBumpImpl(IShadeContext const& context, MapCache*) const {
  TexturePlace place;
  TextureMap const* const tile = findTexel(context, true, place);
  if (!tile) return {};
  place.tangentU = place.tangentU * mConfig.uvTransform.m[0][0];
  // The minus belongs to the flip of v in findTile: the tangent has to point to where the image's
  // v grows, not the host's.
  place.tangentV = place.tangentV * -mConfig.uvTransform.m[1][1];
  return tile->evalBumpImpl(ImageShadeContext(context, place), nullptr) * mMultiplier;
}

// Shares ownership of the bitmap and looks up the texel through it, so colour and alpha come from
// the same place on the same tile.
class NubrixBitmap::AlphaMap final : public EntityClass<AlphaMap, IMap> {
 public:
  AlphaMap() = default;
  explicit AlphaMap(EntityHolder<NubrixBitmap> bitmap) : mBitmap(std::move(bitmap)) {}
  RgbAlpha evalColorImpl(IShadeContext const& context, MapCache* cache) const override {
    float const alpha = evalMonoImpl(context, cache).value;
    return {{alpha, alpha, alpha}, 1};
  }
  MonoAlpha evalMonoImpl(IShadeContext const& context, MapCache*) const override {
    return {getChannel(mBitmap->mConfig.alpha, mBitmap->getTexel(context)), 1};
  }
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override { return {}; }
  void prepareForRendering() const override {}

 private:
  EntityHolder<NubrixBitmap> mBitmap;
};

EntityHolder<IMap> NubrixBitmap::getAlphaMap(EntityHolder<IMap> const& bitmap) {
  auto const own = dynamicPointerCast<NubrixBitmap>(bitmap);
  if (!own || own->mConfig.alpha == Channel::None) return {};
  return makeEntity<AlphaMap>(own);
}

// --- sampling by the host ---

::Vector NubrixBitmap::evalOutput(ChannelData& data) const {
  Pos uvw = Converter::toPos(data.position);
  TextureMap const* const tile = findTile(uvw);
  if (!tile) return {};
  tile->ensurePrepared();
  C4DPreviewShadeContext const point(uvw, vectorCast<Dir>(data.delta), C4DPreviewShadeContext::Flag::IsolatedMap);
  RgbAlpha const texel = tile->evalColorImpl(point, nullptr);
  // The host asks for colour and alpha in separate calls and tells them apart by this flag; alpha
  // goes out as grey.
  if (!(data.textureFlags & AlphaSampling::Asked)) return Converter::toVector(getColor(texel));
  float const alpha = getChannel(mConfig.alpha, texel) * mMultiplier;
  return {alpha, alpha, alpha};
}

}
