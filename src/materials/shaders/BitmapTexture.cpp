/*
 * Translates between the parameters of a shader and the textures of the core, in both directions.
 * On the way in, loadImages resolves file names through a TextureFinder, with TileFiles laying out
 * a set of tiles, and turns each file into a texture; readConfig reads channels, exposure and
 * placement separately, and makeStandalone writes that configuration into a loaded texture. On the
 * way back, importTexture undoes these steps with the same selector tables and getTiling. A change
 * to a formula in one direction therefore needs its counterpart in the other.
 */
#include "materials/shaders/BitmapTexture.h"

#include <algorithm>
#include <cmath>

#include "cinema/Files.h"
#include "kestal/Image.h"
#include "materials/shaders/BitmapParameters.h"
#include "renderer/MaterialPool.h"
#include "renderer/RenderFrameData.h"
#include "renderer/RenderSession.h"
#include "renderer/tr/AssetHelper.h"
#include "tintora/ColorMathMap.h"
#include "utils/C4DFileDataSource.h"
#include "utils/C4DFileInputStream.h"
#include "utils/Converter.h"

namespace Kestal::Nubrix {

namespace {

using namespace BitmapParameter;
using Channel = NubrixBitmap::Channel;

// Selectors of the core's texture for the channels of the shader; 0 stands for those that it lacks.
struct Selector {
  Channel channel;
  int value;
};
// Searched by channel on the way to the core and by value on the way back, so both must stay
// unique within a table.
constexpr Selector MONO[] = {{Channel::Average, 0}, {Channel::Alpha, 1}, {Channel::Luminance, 2}, {Channel::None, 3}};
constexpr Selector COLOR[] = {{Channel::None, 0}, {Channel::Alpha, 1}, {Channel::Average, 2}, {Channel::Luminance, 3}};
constexpr Selector ALPHA[] = {{Channel::Alpha, 0}, {Channel::Average, 1}, {Channel::None, 2}};

// ALPHA, for example, has no entry for Luminance, so that channel becomes 0, which importChannel
// reads back as Alpha.
int toSelector(std::span<Selector const> known, Channel channel) {
  auto const found = std::ranges::find(known, channel, &Selector::channel);
  return found == known.end() ? 0 : found->value;
}
// A selector that the table doesn't know leaves the parameter as it was.
void importChannel(BaseContainer& parameters, Int32 id, std::span<Selector const> known, int selector) {
  for (Selector const& one : known)
    if (one.value == selector) parameters.SetInt32(id, Int32(one.channel));
}

}

// Its own inverse, so it serves for size to scale and for scale to size: 0.25 gives 4, and 4 gives
// 0.25. The sign is kept, and sizes near zero give 0 instead of a division by zero.
double getTiling(double size) { return std::abs(size) < 1e-5 ? 0 : 1 / size; }

// --- files ---

TextureFinder::TextureFinder(BaseNubrixShader::BuildShaderData const& request) {
  if (request.document) mFolder = AssetHelper::getSearchFolder(*request.document);
  // A request may come without a pool, and a pool without a session; mCall then stays null.
  RenderSession const* const session = request.pool ? request.pool->getSession() : nullptr;
  if (session) mCall = session->frameData.videoPostStruct;
}

// A browser URL passes without a test of its existence, so one that can't be read shows up only
// when loadImages loads it.
Io::Path TextureFinder::find(Io::Path const& name) const {
  Io::Path const path = AssetHelper::generateTexturePath(mFolder, name, mCall);
  Filename file;
  Converter::convertPath(path, file);
  return FileExists(file) || Io::isBrowserUrl(file) ? path : Io::Path();
}

String TextureFinder::describe() const {
  if (!mFolder.IsSet()) return {};
  return "; it is looked for in \"" + Converter::convertString(mFolder.GetString()) + "\"";
}

FilePatternParser readPattern(BaseContainer const& parameters) {
  Filename const file = parameters.GetFilename(File);
  ::String const stored = parameters.GetString(Pattern);
  FilePatternParser pattern;
  // Without a stored pattern the name of the chosen file serves as one. The folder comes from the
  // chosen file in both cases.
  pattern.parsePattern(stored.IsEmpty() ? file.GetFileString() : stored, file.GetDirectory());
  return pattern;
}

// A count of 0 or less is open and is found by probing. Tiles missing within the counted range
// stay in the list as empty paths, so tile (u, v) is at v * columns + u: with 3 known columns and
// the second file missing, the row is still three entries long.
TileFiles::TileFiles(BaseContainer const& parameters, TextureFinder const& finder) {
  FilePatternParser const pattern = readPattern(parameters);
  // UDIM numbers run 1001 + u + 10 * v, so an eleventh column would already be the first tile of
  // the next row.
  int const mostColumns = pattern.hasUdim() ? 10 : 100, mostRows = 100;
  // A direction that the pattern doesn't count in is fixed at 1; probing it would find the same
  // file again and again up to the limit.
  int const knownColumns = pattern.countsInU() ? std::min(parameters.GetInt32(TilesU), mostColumns) : 1;
  int const knownRows = pattern.countsInV() ? std::min(parameters.GetInt32(TilesV), mostRows) : 1;
  auto const find = [&](int u, int v) {
    // Both names are kept, because the found one is empty for a missing file and the message still
    // has to name it.
    Io::Path const name = pattern.generateFileName(u, v), file = finder.find(name);
    return std::pair(name, file);
  };
  auto const add = [&](std::pair<Io::Path, Io::Path> const& found) {
    if (found.second.empty() && firstMissing.empty()) firstMissing = found.first;
    files.push_back(found.second);
  };

  // The first row tells how long all are.
  for (int u = 0; u < (knownColumns > 0 ? knownColumns : mostColumns); ++u) {
    auto const found = find(u, 0);
    // The very first tile is added even when it is missing. So there is at least one column, and
    // firstMissing has a name to report.
    if (found.second.empty() && u > 0 && knownColumns <= 0) break;
    add(found);
  }
  columns = files.size();
  for (int v = 1; v < (knownRows > 0 ? knownRows : mostRows); ++v) {
    auto const first = find(0, v);
    // Only the first tile of a row decides whether an open count ends here; gaps further along are
    // kept as missing tiles.
    if (first.second.empty() && knownRows <= 0) break;
    add(first);
    for (int u = 1; u < columns; ++u) add(find(u, v));
    ++rows;
  }
}

// --- from the parameters to the core ---

// Its image is read meanwhile.
static EntityHolder<TextureMap> loadTexture(Io::Path const& path, BaseContainer const& parameters, bool isTile) {
  // The image
  auto const map = makeEntity<TextureMap>();
  // mimeType only views the text held by this variable, which must therefore outlive its use
  // below.
  Optional<String> const type = getImageMimeTypeFromFileName(path);
  Optional<StringView> const mimeType = type ? Optional<StringView>(*type) : Optional<StringView>();
  if (Io::C4DFileInputStream::hasAccessibleFilePath(path))
    map->data.dataSource = makeEntity<FileDataSource>(path, mimeType);
  else
    map->data.dataSource = makeEntity<Io::C4DFileDataSource>(path, mimeType);
  // Automatic leaves the core's own default in place.
  Int32 const gamma = parameters.GetInt32(Gamma);
  if (gamma != Automatic)
    map->data.gamma = gamma == Linear    ? 1.f
                      : gamma == Display ? DisplayGamma
                                         : float(parameters.GetFloat(CustomGamma, 1));
  // Needs the data source set above; its size is used for the blur and for regions in pixels.
  TextureMap::Texture const texture = map->getTexture();

  // How it is read. Tiles end at their edges.
  map->data.interpolation = TextureMap::InterpolationMode(parameters.GetInt32(Filtering));
  UvMapper::UvMapperData& mapping = map->data.uvMapper.get()->data;
  // The core's blur starts at 1, which importTexture takes off again. With a height of 1024,
  // BlurByHeight 0.5 and Blur 2, this is 64 + 2 + 1 = 67.
  mapping.blur = float(parameters.GetFloat(BlurByHeight) * 0.125 * texture.height + parameters.GetFloat(Blur) + 1);
  if (isTile) mapping.wrapU = mapping.wrapV = UvMapper::WrapMode::Clamp;

  Int32 const region = parameters.GetInt32(RegionMode);
  // A region would apply to every tile separately, so sets of tiles ignore it.
  if (isTile || (region != Crop && region != Place)) return map;
  bool const isInPixels = region == Crop && parameters.GetInt32(RegionUnit) == Pixels;
  // Only a crop can be given in pixels: 500 of 2000 pixels become 0.25. An image without a known
  // size counts as 1000 pixels, which avoids a division by zero.
  auto const toShare = [&](Int32 id, int pixels) {
    double const value = parameters.GetFloat(id);
    return isInPixels ? value / (pixels > 0 ? pixels : 1000) : value;
  };
  double const u = toShare(RegionU, texture.width), v = toShare(RegionV, texture.height);
  map->data.regionEnabled = true;
  map->data.transformation = region == Crop ? TextureMap::Transformation::Crop : TextureMap::Transformation::Place;
  map->data.regionStart = Vector2(float(u), float(v));
  // The parameters hold a size, the core an end: a start of 0.25 and a width of 0.5 end at 0.75.
  map->data.regionEnd =
      Vector2(float(u + toShare(RegionWidth, texture.width)), float(v + toShare(RegionHeight, texture.height)));
  return map;
}

// A tile that is missing or can't be read becomes a null entry, so the others keep their places.
// Only the first problem is reported.
LoadedImages loadImages(BaseNubrixShader::BuildShaderData const& request, BaseContainer const& parameters) {
  LoadedImages images;
  Filename const name = parameters.GetFilename(File);
  if (!name.IsSet()) {
    images.problem = " has no image file";
    return images;
  }

  // Find the files
  TextureFinder const finder(request);
  Stack<Io::Path> files;
  if (parameters.GetInt32(TileMode) != 0) {
    TileFiles const tiles(parameters, finder);
    images.columns = tiles.columns;
    images.rows = tiles.rows;
    files = tiles.files;
    if (!tiles.firstMissing.empty())
      images.problem = tiles.firstMissing.nativeStr() + ": There is no such file" + finder.describe();
  } else {
    Io::Path path;
    Converter::convertPath(name, path);
    Io::Path const found = finder.find(path);
    // A path that wasn't found is kept as it is, so that loading it fails and the texture supplies
    // the error text.
    files.push_back(found.empty() ? path : found);
  }

  // Load them
  int shown = 0;
  for (Io::Path const& file : files) {
    // A set that comes down to one file is treated as a plain image, with its wrapping and region.
    EntityHolder<TextureMap> map =
        file.empty() ? EntityHolder<TextureMap>() : loadTexture(file, parameters, files.size() > 1);
    TextureMap::Texture const texture = map ? map->getTexture() : TextureMap::Texture();
    if (map && !texture.loaded) {
      // The search folder is added only when the file can't be found; for one that exists but
      // fails to load it would mislead.
      if (images.problem.empty())
        images.problem = texture.error + (finder.find(file).empty() ? finder.describe() : String());
      map = {};
    }
    if (map && request.pool) map->showsGreyMeanwhile = request.pool->getFlags().has(MaterialPool::Flag::Interactive);
    if (map) ++shown;
    images.tiles.push_back(map);
  }
  if (images.problem.empty()) return images;
  auto const toText = [](int number) { return Converter::convertString(IntToString(number)); };
  // With 3 of 4 tiles loaded, the text begins " shows only 3 of 4 tiles. " and the first problem
  // follows.
  images.problem = (shown == 0 ? String(" shows no image. ")
                               : " shows only " + toText(shown) + " of " + toText(files.size()) + " tiles. ") +
                   images.problem;
  return images;
}

NubrixBitmap::Config readConfig(BaseContainer const& parameters) {
  auto const getChannel = [&](Int32 id, Channel preset) {
    // Stored numbers outside the enumeration are forced into it, which relies on None being its
    // lowest value and Luminance its highest.
    return Channel(std::clamp(parameters.GetInt32(id, Int32(preset)), Int32(Channel::None), Int32(Channel::Luminance)));
  };
  NubrixBitmap::Config config;
  config.mono = getChannel(MonoSource, Channel::Luminance);
  config.color = getChannel(ColorSource, Channel::None);
  config.alpha = getChannel(AlphaSource, Channel::None);
  config.exposure = float(parameters.GetFloat(Exposure));

  double const scaleU = getTiling(parameters.GetFloat(SizeU, 1)), scaleV = getTiling(parameters.GetFloat(SizeV, 1));
  // The result is u' = (u - OffsetU) / SizeU: with size 0.5 and offset 0.25 the scale is 2 and the
  // shift -0.5, so u = 0.25 lands on 0. The offset in v has the opposite sign.
  auto& m = config.uvTransform.m;
  m[0][0] = float(scaleU);
  m[0][3] = float(-parameters.GetFloat(OffsetU) * scaleU);
  m[1][1] = float(scaleV);
  m[1][3] = float(parameters.GetFloat(OffsetV) * scaleV);
  return config;
}

// Writes into the given texture itself, not into a copy, so the caller's texture changes too.
EntityHolder<IMap> makeStandalone(EntityHolder<TextureMap> const& texture, BaseContainer const& parameters) {
  if (!texture) return {};
  NubrixBitmap::Config const config = readConfig(parameters);
  texture->data.monoSource = toSelector(MONO, config.mono);
  texture->data.bumpSource = 1;
  texture->data.colorSource = toSelector(COLOR, config.color);
  texture->data.alphaSource = toSelector(ALPHA, Channel::None);  // renders have no other

  // The host's v runs downwards.
  AffineTm transform = config.uvTransform;
  // Replaces v by 1 - v, so s * v + t becomes -s * v + (s + t). The shift must be changed first,
  // while the scale still has its old sign: scale 2 and shift 0.5 become -2 and 2.5.
  transform.m[1][3] += transform.m[1][1];
  transform.m[1][1] *= -1;
  texture->data.uvMapper.get()->data.uvTransform = transform;

  if (std::abs(config.exposure) < 1e-5f) return texture;
  auto const exposed = makeEntity<ColorMathMap>();
  // Exposure counts in stops: 1 doubles the values, -1 halves them.
  float const factor = std::exp2(config.exposure);
  exposed->data.input = ColorOrMap(texture);
  exposed->data.multiplier.rgb = Rgb(factor, factor, factor);
  exposed->data.multiplier.bump = Dir(factor, factor, factor);
  return exposed;
}

// --- and back ---

bool importTexture(TextureMap const& map, ImportSettings const& settings, BaseContainer& parameters) {
  // The image
  if (EntityHolder<IDataSource> const source = map.data.dataSource.get()) {
    auto const onDisk = dynamicPointerCast<FileDataSource>(source);
    auto const ofHost = dynamicPointerCast<Io::C4DFileDataSource>(source);
    // Other sources have no path to store. This is decided before any parameter is written.
    if (!onDisk && !ofHost) return false;
    Filename file;
    Converter::convertPath(onDisk ? onDisk->data.path.get() : ofHost->data.path.get(), file);
    if (file.IsSet()) parameters.SetFilename(File, file);
  }
  Optional<float> const gamma = map.data.gamma.get();
  // Dereferences the optional, so it may be called only after the test for a missing gamma.
  auto const isGamma = [&](float value) { return std::abs(*gamma - value) <= 1e-4f; };
  Int32 const choice = !gamma ? Automatic : isGamma(1) ? Linear : isGamma(DisplayGamma) ? Display : Custom;
  parameters.SetInt32(Gamma, choice);
  if (choice == Custom) parameters.SetFloat(CustomGamma, *gamma);

  // How it is read
  parameters.SetInt32(Filtering, Int32(map.data.interpolation.get()));
  importChannel(parameters, MonoSource, MONO, map.data.monoSource.get());
  importChannel(parameters, ColorSource, COLOR, map.data.colorSource.get());
  importChannel(parameters, AlphaSource, ALPHA, map.data.alphaSource.get());

  bool const isCropped = map.data.transformation.get() == TextureMap::Transformation::Crop;
  Vector2 const start = map.data.regionStart.get(), end = map.data.regionEnd.get();
  parameters.SetInt32(RegionMode, !map.data.regionEnabled.get() ? WholeImage : isCropped ? Crop : Place);
  // The core holds shares of the image, which toShare passes on unchanged when the unit isn't
  // pixels.
  parameters.SetInt32(RegionUnit, Uv);
  parameters.SetFloat(RegionU, start.x);
  parameters.SetFloat(RegionV, start.y);
  parameters.SetFloat(RegionWidth, end.x - start.x);
  parameters.SetFloat(RegionHeight, end.y - start.y);

  EntityHolder<UvMapper> const mapper = map.data.uvMapper.get();
  if (!mapper) return true;
  parameters.SetFloat(Blur, mapper->data.blur.get() - 1);

  // Where it lies; a v that runs downwards is the host's own
  if (settings.flags & ImportSettings::IgnoreUvTransform) return true;
  AffineTm const transform = mapper->data.uvTransform.get();
  // The length of a row drops its sign, so a flipped v still gives a positive scale.
  auto const getScale = [&](int row) {
    float const(&r)[4] = transform.m[row];
    return double(getLength(Pos(r[0], r[1], r[2])));
  };
  double const scaleU = getScale(0), scaleV = getScale(1);
  // Undoes the flip of makeStandalone: scale -2 and shift 2.5 give 0.5 again. A positive scale
  // adds nothing.
  double const shiftU = transform.m[0][3], shiftV = transform.m[1][3] + std::min(transform.m[1][1], 0.f);
  auto const getOffset = [](double shift, double scale) {
    // Whole tiles make no difference to a repeating image, so a shift of 2.5 counts as 0.5; at
    // scale 2 that is an offset of 0.25.
    double const inTile = std::fmod(shift, 1);
    return scale < 1e-5 ? inTile : inTile / scale;
  };
  parameters.SetFloat(OffsetU, -getOffset(shiftU, scaleU));
  parameters.SetFloat(OffsetV, getOffset(shiftV, scaleV));
  parameters.SetFloat(SizeU, getTiling(scaleU));
  parameters.SetFloat(SizeV, getTiling(scaleV));
  return true;
}

}
