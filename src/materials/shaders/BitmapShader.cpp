// An image, or a set of images that are the tiles of one texture.
#include <algorithm>

#include "cinema/AlphaSampling.h"
#include "cinema/C4DThread.h"
#include "cinema/Description.h"
#include "cinema/Files.h"
#include "cinema/NodeMessages.h"
#include "cinema/NodeTypes.h"
#include "foundation/Guarded.h"
#include "kestal/Image.h"
#include "materials/maps/SimpleMaps.h"
#include "materials/shaders/BitmapParameters.h"
#include "materials/shaders/BitmapTexture.h"
#include "nubrix/utils/VDPool.h"
#include "plugin/PluginIds.h"
#include "plugin/PluginRegister.h"
#include "renderer/MaterialPool.h"
#include "renderer/materials/AwaitedImages.h"
#include "renderer/materials/ShaderMaps.h"
#include "renderer/tr/AssetHelper.h"
#include "utils/Converter.h"
#include "utils/DocumentUtils.h"
#include "utils/Logging.h"
#include "utils/PanelEntries.h"

namespace Kestal::Nubrix {

namespace {

using namespace BitmapParameter;

// What was found out about the file when a map was last built of it.
struct ImageFacts {
  int width = 0, height = 0;   // of a single image; 0: unknown
  NubrixBitmap::Tiles images;  // held, so that the next render need not read them again
};
using SharedFacts = Guarded<ImageFacts, RecursiveLock>;

// Each row names a value of the region and the one that shares a side of the image with it. The
// panel, changeUnit and setRegion walk this table, so a start and its size must name each other.
constexpr struct RegionValue {
  Int32 id, partner;  // a start and a size
  bool isVertical;
} REGION[] = {{RegionU, RegionWidth, false},
              {RegionV, RegionHeight, true},
              {RegionWidth, RegionU, false},
              {RegionHeight, RegionV, true}};

// Judged by the name alone: the file is not opened, so a missing one with a known ending passes.
bool isImageFile(Filename const& file) {
  Io::Path path;
  Converter::convertPath(file, path);
  return file.IsSet() && getImageFormatFromFileName(path);
}

// Keeps the parameters consistent while they are edited and builds a NubrixBitmap from them.
// buildMap records the size and the tiles it loaded through setFacts; the summary and the region's
// units read them from there, so they must cope with an unknown size until a map has been built.
class BitmapShader final : public NubrixShaderPlugin<BitmapShader, ShaderType::Bitmap> {
 public:
  static constexpr Default DEFAULTS[] = {
      {Filtering, 0},   {Gamma, 0},     {Exposure, 0.0},    {CustomGamma, 1.0},  {RegionMode, 0},  {RegionUnit, 0},
      {RegionU, 0.0},   {RegionV, 0.0}, {RegionWidth, 1.0}, {RegionHeight, 1.0}, {AlphaSource, 0}, {MonoSource, 3},
      {ColorSource, 0}, {TileMode, 0},  {OffsetU, 0.0},     {OffsetV, 0.0},      {SizeU, 1.0},     {SizeV, 1.0}};

  static Bool registerPlugin() { return registerShader("xnubrixbitmap", 1); }

  Bool Read(GeListNode* node, HyperFile* file, Int32 level) override {
    Bool const wasRead = NubrixShaderPlugin::Read(node, file, level);
    // Files before level 1 had no patterns of the user's own among the ways to number tiles.
    BaseContainer& c = getParameters(node);
    bool const hasTiles = c.GetInt32(TileMode) > 0 || !c.GetString(Pattern).IsEmpty();
    // A stored 2 becomes 3, and a 0 with a pattern becomes 1. A 0 without a pattern means a single
    // image and stays.
    if (level < 1 && c.GetType(TileMode) == DataType::Integer && hasTiles)
      c.SetInt32(TileMode, c.GetInt32(TileMode) + 1);
    return wasRead;
  }
  // A render works with copies: what they find out is for the document's shader, too.
  Bool CopyTo(NodeData* dest, GeListNode* source, GeListNode* destNode, COPYFLAGS flags, AliasTrans* trans) override {
    // Passing on findFacts() and not mFacts lets a copy of a copy still share the record of the
    // first shader.
    static_cast<BitmapShader*>(dest)->mFactsOfSource = findFacts();
    return NubrixShaderPlugin::CopyTo(dest, source, destNode, flags, trans);
  }

  Bool Message(GeListNode*, Int32 type, void* data) override;
  Bool GetDDescription(GeListNode*, Description*, DESCFLAGS_DESC&) override;
  bool isEnabled(Int32 id, BaseContainer const&) const override;
  Bool GetDParameter(GeListNode*, DescID const&, GeData&, DESCFLAGS_GET&) override;
  Bool SetDParameter(GeListNode*, DescID const&, GeData const&, DESCFLAGS_SET&) override;

  Int32 GetRenderInfo(BaseShader* shader) override {
    // Without a shader, or with an alpha source of 0, the host is offered no alpha; Output
    // delivers it otherwise.
    bool const hasAlpha = shader && getParameters(shader).GetInt32(AlphaSource) > 0;
    return ShaderInfo::BitmapShader | (hasAlpha ? AlphaSampling::Offered : 0);
  }
  Int32 InitRender(BaseShader*, InitRenderStruct const&) override;
  Vector Output(BaseShader*, ChannelData*) override;
  Bool GetGLImageSize(BaseShader*, BaseDocument*, Int32 exponent, Bool exact, Int32* width, Int32* height) override;
  EntityHolder<IMap> buildMap(BuildShaderData const&) override;
  Int32 initializeExternalRender(BaseShader*, InitRenderStruct const&) override;
  static BaseShader* importShader(EntityHolder<TextureMap> const&, BaseDocument*, ImportSettings const&);

 private:
  static BaseContainer& getParameters(GeListNode* node) { return *static_cast<BaseList2D*>(node)->GetDataInstance(); }
  // Gives the source's record while that one exists, else the shader's own. The result is a strong
  // reference, so the record cannot vanish while the caller works with it.
  SharedPtr<SharedFacts> findFacts() const {
    SharedPtr<SharedFacts> const source = mFactsOfSource.lock();
    return source ? source : mFacts;
  }
  // Returns a copy, so the lock is released before the caller uses the facts, and the copy holds
  // the tiles for as long as it lives.
  ImageFacts getFacts() const {
    auto const facts = findFacts();
    auto const access = facts->access();
    return *access;
  }
  // Replaces the whole record, so tiles that only it held are released. It may be the source's
  // record, which is how a render's findings get to the document's shader.
  void setFacts(ImageFacts const& found) const {
    auto const facts = findFacts();
    auto const access = facts->access();
    *access = found;
  }
  ::String getSummary(BaseContainer const&) const;

  // Tiles
  Filename findFile(Io::Path const& name) const {  // not set: there is none
    Filename file;
    Converter::convertPath(TextureFinder({.document = GetNode()->GetDocument()}).find(name), file);
    return file;
  }
  Filename findShownFile(BaseContainer const& c) const {
    Io::Path name;
    Converter::convertPath(c.GetFilename(File), name);
    return findFile(name);
  }
  static void detectPattern(BaseContainer&);
  bool showFirstTile(BaseContainer&) const;
  void collectTiles(AssetData&, BaseContainer const&) const;

  // Region
  int countPixels(RegionValue const&) const;
  void changeUnit(BaseContainer&, Int32 unit) const;
  void setRegion(BaseContainer&, RegionValue const&, double value) const;

  void takeOverFormer(GeListNode*, void* data) const;

  ColorOrMap::Evaluator mAlpha{ColorOrMap()};  // while the core renders
  SharedPtr<SharedFacts> const mFacts = makeSharedPtr<SharedFacts>();
  // Weak, so that a copy does not keep the record of a deleted shader alive. SetDParameter empties
  // it.
  WeakPtr<SharedFacts> mFactsOfSource;
};

// --- Parameters

Bool BitmapShader::GetDDescription(GeListNode* node, Description* description, DESCFLAGS_DESC& flags) {
  if (!node || !NubrixShaderPlugin::GetDDescription(node, description, flags)) return false;
  bool const isInPixels = getParameters(node).GetInt32(RegionUnit) == Pixels;
  PanelEntries const entries(*description);
  for (RegionValue const& value : REGION) entries.set(value.id, DescKey::Step, isInPixels ? 1 : 0.01);
  entries.setName(RegionU, isInPixels ? "X" : "U");
  entries.setName(RegionV, isInPixels ? "Y" : "V");
  return true;
}

bool BitmapShader::isEnabled(Int32 id, BaseContainer const& c) const {
  bool const isSingle = c.GetInt32(TileMode) == 0;
  switch (id) {
    case Reload:
    case OpenFile:
    case RevealFile:
      return isImageFile(c.GetFilename(File));
    case CustomGamma:
      return c.GetInt32(Gamma) == Custom;
    case RegionUnit:
      // Place works in Uv, to which SetDParameter converts the region when that mode is chosen, so
      // the unit is locked.
      return isSingle && c.GetInt32(RegionMode) != Place;
    case RegionMode:
    case RegionU:
    case RegionV:
    case RegionWidth:
    case RegionHeight:
      return isSingle;
  }
  return true;
}

::String BitmapShader::getSummary(BaseContainer const& c) const {
  Filename const file = c.GetFilename(File);
  if (!file.IsSet()) return "[No bitmap file loaded]";
  if (!isImageFile(file)) return "[Invalid bitmap file]";
  Io::Path path;
  Converter::convertPath(file, path);
  ::String summary;
  // The format can be dereferenced because isImageFile has already found one for this name.
  Converter::ConvertString(getImageFormatDescriptor(*getImageFormatFromFileName(path)).name, summary);
  ImageFacts const facts = getFacts();
  // The size stays unknown until a map of a single image has been built; the format then stands
  // alone.
  if (facts.width > 0) summary += " " + IntToString(facts.width) + "x" + IntToString(facts.height);
  return summary;
}

Bool BitmapShader::GetDParameter(GeListNode* node, DescID const& id, GeData& value, DESCFLAGS_GET& flags) {
  Int32 const shown = id[0].id;
  // These three are not read from the container under their own ids: the summary is put together
  // on demand and the tiling is derived from the size.
  if (node && (shown == Summary || shown == TilingU || shown == TilingV)) {
    BaseContainer const& c = getParameters(node);
    if (shown == Summary)
      value = getSummary(c);
    else
      value = getTiling(c.GetFloat(shown == TilingU ? SizeU : SizeV, 1));
    // Tells the host that the value is already there, so that the base class need not look it up.
    flags |= DESCFLAGS_GET::Got;
  }
  return NubrixShaderPlugin::GetDParameter(node, id, value, flags);
}

Bool BitmapShader::SetDParameter(GeListNode* node, DescID const& id, GeData const& value, DESCFLAGS_SET& flags) {
  if (!node) return NubrixShaderPlugin::SetDParameter(node, id, value, flags);
  BaseContainer& c = getParameters(node);
  // The facts must be read before the link to the source is cut and written after it, when
  // findFacts leads to the shader's own record.
  ImageFacts const known = getFacts();  // an edited copy goes its own way
  mFactsOfSource = {};
  setFacts(known);
  bool isStored = false;  // here, and not by the host
  switch (Int32 const set = id[0].id) {
    case File:
      // The size and tiles belong to the former file. Only the shader's own record is cleared, as
      // the link to the source is already cut.
      setFacts({});
      c.Remove(Pattern);  // it named the files of another texture
      // A single image is left to the host to store. With tiles the name is stored at once,
      // because detectPattern reads it from the container. If the first tile is not found,
      // isStored stays false and the host stores the chosen file.
      if (c.GetInt32(TileMode) == 0) break;
      c.SetFilename(File, value.GetFilename());
      detectPattern(c);
      isStored = showFirstTile(c);
      break;
    case TileMode:
      // Going back to a single image keeps the pattern, which is renumbered if tiles are chosen
      // again.
      if (value.GetInt32() == 0) break;
      // Without a pattern the kind is detected from the file's name. It is marked as stored so
      // that the chosen value does not overwrite what was detected.
      if (c.GetString(Pattern).IsEmpty()) {
        detectPattern(c);
        showFirstTile(c);
        isStored = true;
      } else {
        ::String const renumbered = readPattern(c).modifyPatternType(value.GetInt32());
        // An empty answer leaves the pattern as it was.
        if (!renumbered.IsEmpty()) c.SetString(Pattern, renumbered);
      }
      break;
    case Pattern:
      if (c.GetInt32(TileMode) == 0) break;
      // Must be stored first, as the next steps read the pattern from the container. The mode then
      // follows from what was typed.
      c.SetString(Pattern, value.GetString());
      showFirstTile(c);
      c.SetInt32(TileMode, readPattern(c).getKind());
      isStored = true;
      break;
    case RegionMode:
      if (value.GetInt32() == Place) changeUnit(c, Uv);
      break;
    case RegionUnit:
      // changeUnit stores the unit itself after comparing it with the former one, which it needs
      // to see whether to convert.
      changeUnit(c, value.GetInt32());
      isStored = true;
      break;
    case TilingU:
    case TilingV:
      // getTiling serves both ways, from size to tiling in GetDParameter and back here, so it has
      // to be its own inverse.
      c.SetFloat(set == TilingU ? SizeU : SizeV, getTiling(value.GetFloat()));
      isStored = true;
      break;
    default:
      // With NoRegionClamp a region value is not touched here and goes to the host as given.
      for (RegionValue const& entry : REGION)
        if (entry.id == set && !Has(flags, DESCFLAGS_SET::NoRegionClamp)) {
          setRegion(c, entry, value.GetFloat());
          isStored = true;
        }
  }
  // The base class is called in any case; this flag tells it that the container already has its
  // final value.
  if (isStored) flags |= DESCFLAGS_SET::Set;
  return NubrixShaderPlugin::SetDParameter(node, id, value, flags);
}

// Along the side of the image that the value lies on.
int BitmapShader::countPixels(RegionValue const& entry) const {
  // Keeps the result above 0, as changeUnit divides by it. With an unknown size 0.25 becomes 250
  // pixels and converts back to 0.25.
  constexpr int SIZE_OF_UNKNOWN = 1000;
  ImageFacts const facts = getFacts();
  int const pixels = entry.isVertical ? facts.height : facts.width;
  return pixels > 0 ? pixels : SIZE_OF_UNKNOWN;
}

void BitmapShader::changeUnit(BaseContainer& c, Int32 unit) const {
  Int32 const former = c.GetInt32(RegionUnit);
  c.SetInt32(RegionUnit, unit);
  // Choosing the same unit again must not scale the values a second time.
  if (former == unit) return;
  for (RegionValue const& entry : REGION) {
    double const pixels = countPixels(entry), value = c.GetFloat(entry.id);
    // On an image 2048 pixels wide a start of 0.25 becomes 512, and 512 becomes 0.25 on the way
    // back.
    c.SetFloat(entry.id, unit == Pixels ? value * pixels : value / pixels);
  }
}

// The region ends at the image's edge: the start and the size give way to each other.
void BitmapShader::setRegion(BaseContainer& c, RegionValue const& entry, double value) const {
  double const limit = c.GetInt32(RegionUnit) == Pixels ? countPixels(entry) : 1;
  value = std::min(value, limit);
  c.SetFloat(entry.id, value);
  // The value just set wins. In Uv a start of 0.7 beside a size of 0.5 passes the limit of 1, so
  // the size shrinks to 0.3; a new size pushes the start back in the same way.
  if (value + c.GetFloat(entry.partner) > limit) c.SetFloat(entry.partner, limit - value);
}

// --- Tiles

void BitmapShader::detectPattern(BaseContainer& c) {
  // Works from File, which must be stored before the call. The pattern is put together from the
  // name's prefix, the standard pattern of the detected kind and the extension. A kind of 0 sets
  // the mode back to a single image.
  FilePatternParser::Naming const naming = FilePatternParser::detectFilePattern(c.GetFilename(File));
  c.SetInt32(TileMode, naming.kind);
  c.SetString(Pattern, naming.prefix + FilePatternParser::getStandardPattern(naming.kind) + naming.extension);
}

// The file that the user sees is the first tile; false: there is none.
bool BitmapShader::showFirstTile(BaseContainer& c) const {
  // The tile at 0, 0 is generated from the pattern. File changes only if that tile is found, and
  // it receives the generated name, not the path where the search found it.
  Io::Path const first = readPattern(c).generateFileName(0, 0);
  if (!findFile(first).IsSet()) return false;
  Filename file;
  Converter::convertPath(first, file);
  c.SetFilename(File, file);
  return true;
}

// --- Messages

Bool BitmapShader::Message(GeListNode* node, Int32 type, void* data) {
  if (!node) return NubrixShaderPlugin::Message(node, type, data);
  BaseContainer& c = getParameters(node);
  if (type == NodeMessage::Command && data) {
    Int32 const pressed = static_cast<DescriptionCommand*>(data)->id[0].id;
    if (pressed == Reload) return true;
    // The second argument decides between opening the file and only showing it in its folder.
    if (pressed == OpenFile || pressed == RevealFile) return ShowInFinder(findShownFile(c), pressed == OpenFile);
  }
  if (type == NodeMessage::InitialChannel) {
    takeOverFormer(node, data);
    return true;
  }
  constexpr int FILES[] = {File};
  if (AssetHelper(*node).handleMessage(type, data, c, FILES)) {
    // Comes after the helper has dealt with File, so that collectTiles can see what is already
    // listed.
    if (type == NodeMessage::CollectAssets && data) collectTiles(*static_cast<AssetData*>(data), c);
    return true;
  }
  return NubrixShaderPlugin::Message(node, type, data);
}

// A texture needs all its tiles, wherever the document goes.
void BitmapShader::collectTiles(AssetData& assets, BaseContainer const& c) const {
  if (c.GetInt32(TileMode) == 0) return;
  for (Io::Path const& tile : TileFiles(c, TextureFinder({.document = GetNode()->GetDocument()})).files) {
    Filename file;
    Converter::convertPath(tile, file);
    // Searches the whole list, so a tile that is already there, for example through File, is not
    // added twice.
    bool const isKnown = std::ranges::any_of(assets.entries, [&](AssetEntry const& e) { return e.name == file; });
    if (file.IsSet() && !isKnown) assets.Add(file, GetNode(), File, false, -1, {}, {});
  }
}

// The shader takes the image of the one whose place it takes, which is then no longer needed.
void BitmapShader::takeOverFormer(GeListNode* node, void* data) const {
  // What follows changes the scene, which the host permits on the main thread only.
  if (!GeIsMainThread()) return;
  // The host leaves a link to the former shader under FormerShader. It is read once and then
  // removed, so that it does not stay among the parameters.
  HandleInitialChannel(node, FormerShader, NodeMessage::InitialChannel, data);
  BaseContainer& c = getParameters(node);
  auto* const former = static_cast<BaseShader*>(c.GetLink(FormerShader, nullptr, NodeType::Shader));
  c.Remove(FormerShader);
  if (!former) return;

  // The ids read below have their meaning only in the host's own bitmap shader; other shaders give
  // nothing.
  if (former->IsInstanceOf(NodeType::BitmapShader)) {
    BaseContainer const& image = *former->GetDataInstance();
    c.SetFilename(File, image.GetFilename(HostBitmapParameter::File));
    c.SetFloat(Exposure, image.GetFloat(HostBitmapParameter::Exposure));
    c.SetInt32(Gamma, image.GetInt32(HostBitmapParameter::Profile));
  }
  // The former shader goes whether or not an image was taken from it.
  removeLater(*former);
}

// --- For the host's viewport

// The host's own shader finds out the size without reading the image.
Bool BitmapShader::GetGLImageSize(BaseShader* shader, BaseDocument* document, Int32 exponent, Bool exact, Int32* width,
                                  Int32* height) {
  // A temporary shader that is not inserted into the document and is freed on return; it is null
  // if the host cannot allocate it.
  AutoAlloc<BaseShader> image(NodeType::BitmapShader);
  if (!shader || !image) return false;
  image->GetDataInstance()->SetFilename(HostBitmapParameter::File, findShownFile(getParameters(shader)));
  return image->GetGLImageSize(document, exponent, exact, width, height);
}

// --- In the host's shaders

Int32 BitmapShader::InitRender(BaseShader* shader, InitRenderStruct const& init) {
  // The base class has to run first, because the alpha map is taken from mEvaluator right after
  // it.
  Int32 const result = NubrixShaderPlugin::InitRender(shader, init);
  mAlpha.map = NubrixBitmap::getAlphaMap(mEvaluator.map);
  return result;
}

Vector BitmapShader::Output(BaseShader* shader, ChannelData* data) {
  // Only the marker shows that customData points to a VolumeDataContext; without it the cast below
  // would not be valid.
  bool const isForCore = data->vd && data->vd->customId == VolumeDataContext::MARKER && data->vd->customData;
  auto const* const context = isForCore ? static_cast<VolumeDataContext*>(data->vd->customData) : nullptr;
  // An alpha needs the host's question for it, an alpha map and the core's context with a shade
  // context. If one is lacking, the base class answers.
  if (!(data->textureFlags & AlphaSampling::Asked) || !mAlpha.map || !context || !context->shadeContext)
    return NubrixShaderPlugin::Output(shader, data);
  float const alpha = mAlpha.evalMono(*context->shadeContext, context->mapCache).value;
  return {alpha, alpha, alpha};
}

// --- The core's map

EntityHolder<IMap> BitmapShader::buildMap(BuildShaderData const& request) {
  auto* const shader = static_cast<BaseShader*>(GetNode());
  if (!shader) return {};
  BaseContainer const& c = *shader->GetDataInstance();
  LoadedImages const images = loadImages(request, c);
  // Requests without a pool, such as that of initializeExternalRender, neither report problems nor
  // register images.
  if (request.pool && !images.problem.empty()) reportWarning(describeShader(*shader) + images.problem);
  if (request.pool) request.pool->getImages().add(*shader, images.tiles);
  // The only entry can be null, so its texture is read only after this check. Several tiles have
  // no common size, and the facts then say unknown.
  bool const isSingle = images.tiles.size() == 1 && images.tiles[0];
  TextureMap::Texture const single = isSingle ? images.tiles[0]->getTexture() : TextureMap::Texture();
  // Written after loading, so the tiles of the former build stay held until the new ones are
  // there.
  setFacts({single.width, single.height, images.tiles});

  using Flag = MaterialPool::Flag;
  // Both flags are needed: the export then gets a map from makeStandalone in place of a
  // NubrixBitmap.
  bool const isExported = request.pool && request.pool->getFlags().has(Flag::NoHostShading) &&
                          request.pool->getFlags().has(Flag::ExportShaders);
  if (isExported && images.tiles.size() > 1)
    reportWarning(describeShader(*shader) + " cannot be exported whole: only its first tile is");
  // Without tiles the result is empty; otherwise it is made of the first tile and the parameters,
  // without the pool or the grid.
  if (isExported) return images.tiles.empty() ? EntityHolder<IMap>() : makeStandalone(images.tiles[0], c);
  NubrixBitmap::Config config = readConfig(c);
  // The grid is known only once the images are loaded, so it is filled in after the parameters are
  // read.
  config.columns = images.columns;
  config.rows = images.rows;
  return makeEntity<NubrixBitmap>(images.tiles, config, request.pool);
}

Int32 BitmapShader::initializeExternalRender(BaseShader*, InitRenderStruct const& init) {
  // The request has a document but no pool, so buildMap cannot take its branch for exports.
  mEvaluator = ColorOrMap::Evaluator(ColorOrMap(buildMap({.document = init.document})));
  return InitRenderResult::Ok;
}

BaseShader* BitmapShader::importShader(EntityHolder<TextureMap> const& map, BaseDocument*,
                                       ImportSettings const& settings) {
  BaseShader* shader = BaseShader::Alloc(PLUGIN_ID);
  // Free also sets the pointer to null, so a texture that cannot be imported gives null and leaves
  // no shader behind.
  if (shader && !importTexture(*map, settings, *shader->GetDataInstance())) BaseShader::Free(shader);
  return shader;
}

}

template<> void registerNode<ShaderType::Bitmap>() { getPluginRegister().registerNubrixPlugin<BitmapShader>(); }

}
