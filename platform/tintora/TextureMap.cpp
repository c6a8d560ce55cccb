#include "tintora/TextureMap.h"

#include <bit>

#include "tintora/MapMath.h"
#include "tintora/TextureImage.h"

namespace Kestal {

static float selectMono(int source, RgbAlpha const& texel) {
  switch (source) {
    case 1:
      return texel.a;
    case 2:
      return MapMath::brightness(texel.getRgb());
    case 3:
      return 0;
  }
  return MapMath::meanOf(texel).value;
}

static Rgb selectColor(int source, RgbAlpha const& texel) {
  switch (source) {
    case 1:
      return MapMath::grey(texel.a);
    case 2:
      return MapMath::grey(MapMath::meanOf(texel).value);
    case 3:
      return MapMath::grey(MapMath::brightness(texel.getRgb()));
  }
  return texel.getRgb();
}

// The image's own alpha, its brightness, or none.
static float selectAlpha(int source, RgbAlpha const& texel) {
  return source == 0 ? texel.a : source == 1 ? MapMath::meanOf(texel).value : 1;
}

// A number from 0 to 1 that looks random from one place to the next, but not from one rounding to another: the same
// texture may be laid out in two ways.
static float scatter(float u, float v) {
  constexpr float CELLS = 1 << 14;
  uint32_t bits = uint32_t(int(u * CELLS)) * 0x9e3779b1u ^ uint32_t(int(v * CELLS)) * 0x85ebca6bu;
  bits = (bits ^ bits >> 15) * 0x2c1b3c6du;
  return float(bits >> 8) * 0x1p-24f;
}

// Where a panorama is looked up for a place at `v`, between two of its rows. Rows are rings that widen away from the
// poles: blended as on a flat picture, the sun in the first one would give a twelfth more light than its pixels have.
static float getPlaceInSky(float v, float rows) {
  float const row = std::min(v, 1 - v) * rows - 0.5f;
  if (!(row > 0)) return v;
  float const ring = std::floor(row), part = row - ring;
  return v + std::copysign(part * (1 - part) / (4 * (ring + 1) * rows), 0.5f - v);
}

struct TextureMap::Place {
  float u = 0, v = 0, size = 0;
  Pos pixel;  // how far u and v move across one
  TextureImage::Wrap wrap;
};

TextureMap::TextureMap() { data.uvMapper = makeEntity<UvMapper>(); }

SharedPtr<TextureImage> TextureMap::getImage() const {
  std::lock_guard lock(mImageLock);
  if (!mImage) mImage = TextureImage::load(data.dataSource.get(), data.gamma.get());
  return mImage;
}

TextureMap::Texture TextureMap::getTexture() const {
  SharedPtr<TextureImage> const image = getImage();
  String const& error = image->getError();
  return {error.empty(), error, image->width, image->height};
}

bool TextureMap::waitForImage(int64_t ms) const { return getImage()->waitFor(ms); }

void TextureMap::prepareForRendering() const {
  // The file may have changed since the last preparation: TextureImage's own cache decides whether it is read again.
  SharedPtr<TextureImage> former;  // in the cache as long as somebody holds it
  {
    std::lock_guard lock(mImageLock);
    std::swap(former, mImage);
  }
  SharedPtr<TextureImage> const image = getImage();
  bool const isGrey = showsGreyMeanwhile && !image->waitFor(0);
  mPrepared.image = isGrey ? TextureImage::getStandIn() : image->wait() ? image : SharedPtr<TextureImage>();
  mPrepared.mapper = data.uvMapper.get();
  if (!mPrepared.mapper) mPrepared.mapper = makeEntity<UvMapper>();
  mPrepared.mapper->prepareForRendering();
  mPrepared.repeatsU = mPrepared.mapper->data.wrapU.get() == UvMapper::WrapMode::Repeat;
  mPrepared.repeatsV = mPrepared.mapper->data.wrapV.get() == UvMapper::WrapMode::Repeat;
  mPrepared.interpolation = data.interpolation.get();
  mPrepared.transformation = data.transformation.get();
  mPrepared.regionEnabled = data.regionEnabled.get();
  mPrepared.regionStart = data.regionStart.get();
  mPrepared.regionEnd = data.regionEnd.get();
  mPrepared.filterThreshold = data.filterThreshold.get();
  mPrepared.filtered = data.filtered.get();
  mPrepared.isBlurred = mPrepared.mapper->data.blur.get() > 1;
  mPrepared.monoSource = data.monoSource.get();
  mPrepared.bumpSource = data.bumpSource.get();
  mPrepared.colorSource = data.colorSource.get();
  mPrepared.alphaSource = data.alphaSource.get();
  mShown = isGrey ? Shown::Grey : Shown::Image;
}

// Where the point lies on the image; false: nothing is there.
bool TextureMap::locate(IShadeContext const& context, Place& place) const {
  return mPrepared.image && locate(context, mPrepared.mapper->map(context), place);
}

// How much of a pixel's width the filter has. Mirrors and lenses may enlarge what they show: there only images that
// somebody blurs are read as coarsely as the pixel says.
float TextureMap::getFilterShare(IShadeContext const& context) const {
  constexpr float ENLARGED = 1 / 16.f;
  if (!mPrepared.filtered || !context.isFiltered()) return 0;
  bool const mayBeEnlarged =
      context.getRayDepth() > 0 && context.getRayType() != RayType::normal && context.getHitType() == HitType::Surface;
  return mayBeEnlarged && !mPrepared.isBlurred ? ENLARGED : 1;
}

bool TextureMap::locate(IShadeContext const& context, UvMapper::Result const& mapped, Place& place) const {
  if (!mapped.inside || !std::isfinite(mapped.uvw.x + mapped.uvw.y)) return false;
  // The footprint in shares of the image's longer side. A long thin one reads its narrower side times four: the
  // camera's own samples smooth the rest.
  float const columns = float(mPrepared.image->width), rows = float(mPrepared.image->height);
  float const longer = std::max(columns, rows);
  float const du = mapped.dUvw.x * columns / longer, dv = mapped.dUvw.y * rows / longer;
  float const wide = std::max(du, dv), narrow = std::min(du, dv);
  place.size = std::isfinite(wide) ? std::min(wide, narrow * 4) : 0;
  place.pixel = mapped.dUvw;
  place.u = mapped.uvw.x;
  place.v = mapped.uvw.y;
  if (place.u < 0 || place.u > 1) place.u -= std::floor(place.u);
  if (place.v < 0 || place.v > 1) place.v -= std::floor(place.v);
  place.wrap = {mPrepared.repeatsU, mPrepared.repeatsV};
  if (context.getHitType() == HitType::Environment) {
    place.size = narrow;   // a round look at the zenith is only drawn out on the picture
    place.wrap.v = false;  // zenith and nadir are no neighbours
    if (mPrepared.interpolation == InterpolationMode::Linear) place.v = getPlaceInSky(place.v, rows);
  }

  if (mPrepared.regionEnabled) {
    Vector2 const start = mPrepared.regionStart, end = mPrepared.regionEnd;
    float width = end.x - start.x, height = end.y - start.y;
    if (mPrepared.transformation == Transformation::Crop) {
      place.u = MapMath::clamp01(start.x + place.u * width);
      place.v = MapMath::clamp01(start.y + place.v * height);
      place.size *= std::max(std::abs(width), std::abs(height));
    } else {
      place.u = (place.u - start.x) / width;
      place.v = (place.v - start.y) / height;
      if (!(place.u >= 0 && place.u <= 1 && place.v >= 0 && place.v <= 1)) return false;
      place.size /= std::min(std::abs(width), std::abs(height));
    }
    place.wrap = {false, false};
  }
  place.size *= getFilterShare(context);
  if (place.size * longer < mPrepared.filterThreshold) place.size = 0;
  // Filters between two levels of the image take one or the other from sample to sample, which costs half.
  place.size *= 0.75f + 0.75f * scatter(place.u, place.v);
  return true;
}

RgbAlpha TextureMap::lookUp(Place const& place) const {
  TextureImage const& image = *mPrepared.image;
  if (place.size * float(image.width) <= 1) {
    if (mPrepared.interpolation == InterpolationMode::Nearest) return image.sampleNearest(place.u, place.v);
    if (mPrepared.interpolation == InterpolationMode::Cubic) return image.sampleCubic(place.u, place.v, place.wrap);
  }
  return image.sample(place.u, place.v, place.size, place.wrap);
}

RgbAlpha TextureMap::selectChannels(RgbAlpha const& texel) const {
  return {selectColor(mPrepared.colorSource, texel), selectAlpha(mPrepared.alphaSource, texel)};
}

RgbAlpha TextureMap::evalColorAt(IShadeContext const& context, Pos const& uvw, Pos const& dUvw) const {
  Place place;
  bool const isThere = mPrepared.image && locate(context, mPrepared.mapper->mapCoordinates(uvw, dUvw), place);
  return selectChannels(isThere ? lookUp(place) : RgbAlpha());
}

RgbAlpha TextureMap::evalColorImpl(IShadeContext const& context, MapCache*) const {
  Place place;
  return selectChannels(locate(context, place) ? lookUp(place) : RgbAlpha());
}

MonoAlpha TextureMap::evalMonoImpl(IShadeContext const& context, MapCache*) const {
  Place place;
  RgbAlpha const texel = locate(context, place) ? lookUp(place) : RgbAlpha();
  return {selectMono(mPrepared.monoSource, texel), selectAlpha(mPrepared.alphaSource, texel)};
}

Dir TextureMap::evalBumpImpl(IShadeContext const& context, MapCache*) const {
  Place place;
  if (!locate(context, place)) return {};

  // Slope of the height over one texel of the level that is read, in the measure of the host's shaders: the same
  // picture in more texels is no flatter.
  constexpr float SLOPE_SCALE = 0.01f, SHORTEST = 1e-5f;
  AffineTm const placed = mPrepared.mapper->data.uvTransform.get();
  float const texel = 1 / float(mPrepared.image->getLevelWidth(place.size));
  float const stepU = mPrepared.filtered ? texel : std::copysign(place.pixel.x, placed.m[0][0]),
              stepV = mPrepared.filtered ? texel : std::copysign(place.pixel.y, placed.m[1][1]);
  int const source = mPrepared.bumpSource == 1 ? 0 : mPrepared.monoSource;
  auto move = [](float at, float step, bool isRepeated) {
    float const moved = at + step;
    return isRepeated && (moved < 0 || moved > 1) ? moved - std::floor(moved) : MapMath::clamp01(moved);
  };
  auto heightAt = [&](float du, float dv) {
    Place moved = place;
    moved.u = move(place.u, du, place.wrap.u);
    moved.v = move(place.v, dv, place.wrap.v);
    return selectMono(source, lookUp(moved));
  };
  float const height = heightAt(0, 0);
  auto getSlope = [&](float step, float there) {
    return std::abs(step) >= SHORTEST ? (there - height) / step * SLOPE_SCALE : 0;
  };
  float const du = getSlope(stepU, heightAt(stepU, 0)), dv = getSlope(stepV, heightAt(0, stepV));
  if (du == 0 && dv == 0) return {};

  // The image may be turned or mirrored in the coordinates.
  Matrix33 const base = context.getBumpBase(0);
  Dir const u = MapMath::normalized(base.getColumn(0)), v = MapMath::normalized(base.getColumn(1));
  auto getAcross = [&](float alongU, float alongV) {
    float const length = std::hypot(alongU, alongV);
    return u * (alongU / length) + v * (alongV / length);
  };
  Dir const bump = getAcross(placed.m[0][0], placed.m[0][1]) * -du - getAcross(placed.m[1][0], placed.m[1][1]) * dv;
  return MapMath::finite(bump);
}

}
