// Importers of maps that no shader of the renderer stands for: they become shaders of the host, where a texture in
// their colours needs it with the renderer's own around them.
#include <algorithm>
#include <cmath>

#include "cinema/CustomData.h"
#include "cinema/NodeTypes.h"
#include "materials/maps/C4DShaderMap.h"
#include "materials/maps/SimpleMaps.h"
#include "materials/utils/CinemaNoiseParameters.h"
#include "materials/utils/SlotImport.h"
#include "tintora/CellularMap.h"
#include "tintora/ColorCorrectMap.h"
#include "tintora/ConstantColorMap.h"
#include "tintora/MaxFalloffMap.h"
#include "tintora/MixMap.h"
#include "tintora/NoiseMap.h"
#include "utils/CustomTypes.h"
#include "utils/DocumentUtils.h"

namespace Kestal::Nubrix {

namespace {

namespace GradientParameter {
constexpr Int32 Input = 1002, Colors = 1003;
}
namespace FalloffParameter {
constexpr Int32 Direction = 1001, Space = 1002, Colors = 1004;
enum Spaces : Int32 { ObjectSpace = 2000, WorldSpace = 2001, CameraSpace = 2002 };
}
namespace FresnelParameter {
constexpr Int32 Physical = 1010, Ior = 1011;
}
::Vector const BLACK, WHITE(1, 1, 1);

// --- What the importers share

// A host shader as an input: what imports the whole copies it.
ColorOrMap wrap(BaseShader* shader) { return {makeEntity<ExternalColorMixMap>(shader, MixInfo())}; }

// From one colour or texture to another, as the amount says.
EntityHolder<IMap> blend(ColorOrMap const& from, ColorOrMap const& to, ColorOrMap const& amount) {
  auto const mix = makeEntity<MixMap>();
  mix->data.mode = MixMap::Mode::Blend;
  mix->data.clamp = false;
  mix->data.inputA = from;
  mix->data.inputB = to;
  mix->data.amount = amount;
  return mix;
}

// Without a texture that is switched off.
ColorOrMap getUsed(ColorOrMap const& value) { return value.hasMap() ? value : ColorOrMap(value.color); }

// Spreads the knots evenly from 0 to 1: two colours lie at 0 and 1, three at 0, 0.5 and 1.
GeData makeLinearGradient(std::initializer_list<::Vector> colors) {
  Gradient gradient;
  Float position = 0;
  for (::Vector const& color : colors) {
    gradient.InsertKnot({.colour = color, .position = position});
    position += 1 / Float(colors.size() - 1);
  }
  return GeData(CustomType::Gradient, gradient);
}

// Colours in place of a shader's brightness.
BaseShader* colorize(BaseShader const& input, std::initializer_list<::Vector> colors) {
  BaseShader* const result = BaseShader::Alloc(NodeType::GradientShader);
  if (!result) return nullptr;
  result->GetDataInstance()->SetData(GradientParameter::Colors, makeLinearGradient(colors));
  // Links a clone, so the input stays with the caller and may be freed once this returns.
  linkShader(*result, GradientParameter::Input, input.GetClone(COPYFLAGS::None));
  return result;
}

// --- Noises

// The core's coordinates grow with their transformation, the host's noise with its scale.
void importNoiseScaling(BaseContainer& noise, float size, EntityHolder<UvMapper> const& mapper, BaseDocument* document,
                        ImportSettings const& settings) {
  using namespace CinemaNoise;
  constexpr float CELLS_ACROSS_UV = 10, UNITS_TO_CELLS = 0.1f;
  UvMapper::UvMapperData const defaults;
  UvMapper::UvMapperData const& data = mapper ? mapper->data : defaults;
  // Converts a length of the map to the document's unit and then to noise scale: if settings.scale
  // and the document's scale are equal, the factor is 0.1 and a size of 20 gives 2.
  float const lengths = settings.scale / float(getDocumentToMmUnitScale(document)) * UNITS_TO_CELLS;
  Int32 space = TextureSpace;
  float factor = 1;
  switch (data.mode.get()) {
    case UvMapper::Mode::uvw:
      space = UvSpace;
      // A size of 0.1 in UV gives a noise scale of 1.
      factor = CELLS_ACROSS_UV;
      break;
    case UvMapper::Mode::world:
      space = WorldSpace;
      factor = lengths;
      break;
    case UvMapper::Mode::local:
      factor = lengths;
      break;
    default:
      break;
  }
  noise.SetInt32(Space, space);
  noise.SetFloat(Scale, factor * size);
  // The length of a row's first three entries is the tiling along that axis, and the host takes
  // the inverse: row (2, 0, 0) gives 0.5. A zero row gives 0 instead of a division by zero.
  // Rotation and the offset in r[3] are not carried over.
  auto const getScale = [transform = data.uvTransform.get()](int row) {
    float const(&r)[4] = transform.m[row];
    Float const tiling = getLength(Pos(r[0], r[1], r[2]));
    return tiling > 0 ? 1 / tiling : 0;
  };
  noise.SetVector(RelativeScale, {getScale(0), getScale(1), getScale(2)});
}

// Sets up a host noise with the map's plain colours in it. If a colour has a texture, the noise
// becomes a black and white mask instead and serves as the amount of a blend, which goes back
// through importMap().
BaseShader* importNoise(EntityHolder<NoiseMap> const& map, BaseDocument* document, ImportSettings const& settings) {
  using namespace CinemaNoise;
  AutoAlloc<BaseShader> noise(NodeType::NoiseShader);
  if (!noise) return nullptr;
  NoiseMap::Data const& data = map->data;
  BaseContainer& c = *noise->GetDataInstance();
  bool const isFractal = data.type.get() == NoiseMap::Type::FRACTAL;
  // Types other than FRACTAL all become Regular, which gets no octaves.
  c.SetInt32(Kind, isFractal ? Turbulence : Regular);
  if (isFractal) c.SetFloat(Octaves, data.levels.get());
  c.SetFloat(LowClip, data.minThreshold.get());
  c.SetFloat(HighClip, data.maxThreshold.get());
  importNoiseScaling(c, data.size.get(), data.uvMapper.get(), document, settings);

  ColorOrMap const first = getUsed(data.color1.get()), last = getUsed(data.color2.get());
  bool const hasTexture = first.map || last.map;
  c.SetVector(Color1, hasTexture ? BLACK : toDocumentColor(first.color, document, settings));
  c.SetVector(Color2, hasTexture ? WHITE : toDocumentColor(last.color, document, settings));
  // Release() hands the noise to the caller. With a texture it stays owned here and is freed on
  // return, after importMap() has dealt with the blend.
  if (!hasTexture) return noise.Release();
  return MaterialImporter::importMap(blend(first, last, wrap(noise)), document, settings);
}

// Has three ways out: textures need two masks and two blends, a middle colour off the average
// needs a gradient over the noise, and otherwise the noise carries low and high itself.
BaseShader* importCells(EntityHolder<CellularMap> const& map, BaseDocument* document, ImportSettings const& settings) {
  using namespace CinemaNoise;
  AutoAlloc<BaseShader> noise(NodeType::NoiseShader);
  if (!noise) return nullptr;
  // The host's round cells are bright inside, the core's dark.
  CellularMap::Data const& data = map->data;
  bool const isChips = data.shape.get() == CellularMap::CellShape::CHIPS;
  Int32 const High = isChips ? Color2 : Color1, Low = isChips ? Color1 : Color2;
  BaseContainer& c = *noise->GetDataInstance();
  c.SetInt32(Kind, isChips ? Chips : Cells);
  // Black and white are the input the gradients expect; only the last way out replaces them.
  c.SetVector(High, WHITE);
  c.SetVector(Low, BLACK);
  importNoiseScaling(c, data.size.get(), data.uvMapper.get(), document, settings);

  ColorOrMap const high = getUsed(data.highColor.get()), mid = getUsed(data.midColor.get()),
                   low = getUsed(data.lowColor.get());
  if (high.map || mid.map || low.map) {
    // The darker half of the noise leads from low to middle, the brighter one on to high.
    BaseShader *darker = colorize(*noise, {BLACK, WHITE, WHITE}), *brighter = colorize(*noise, {BLACK, BLACK, WHITE});
    // At noise 0 both masks are black and low shows; at 0.5 darker is white and brighter still
    // black, which gives mid; at 1 both are white, which gives high.
    ColorOrMap const lower(blend(low, mid, wrap(darker)));
    BaseShader* const result = MaterialImporter::importMap(blend(lower, high, wrap(brighter)), document, settings);
    // The masks belong to this function, so they are freed here, but not before importMap() is
    // done with the maps that refer to them.
    BaseShader::Free(darker);
    BaseShader::Free(brighter);
    return result;
  }

  Rgb const bend = mid.color - (high.color + low.color) * 0.5f;
  ::Vector const first = toDocumentColor(low.color, document, settings),
                 last = toDocumentColor(high.color, document, settings);
  if (std::max({std::abs(bend.r), std::abs(bend.g), std::abs(bend.b)}) > 0.005f)
    return colorize(*noise, {first, toDocumentColor(mid.color, document, settings), last});
  c.SetVector(High, last);
  c.SetVector(Low, first);
  return noise.Release();
}

// --- Falloff

using Falloff = MaxFalloffMap;

// Mixes a side's colour with its map by amount. Without a usable map that is plain arithmetic:
// colour 1, map colour 0 and amount 0.25 give 0.75. Otherwise the slot builds the value from map,
// colour and amount.
ColorOrMap getSide(auto const& side) {
  ColorOrMap const map = side.map.get();
  float const amount = side.amount.get();
  C4DColorMixedMapSlot slot;
  slot.mColor = side.color.get();
  slot.mMixAmount = amount;
  if (!map.hasMap()) return slot.mColor * (1 - amount) + map.color * amount;
  slot.mMap = map.map;
  return slot.toColorOrMap(C4DColorMixedMapSlot::ConversionFlag::Simplify);
}

struct FalloffAxis {
  Float x, y, z;
  Int32 space;
};
// Null: the host has no such direction.
FalloffAxis const* findAxis(Falloff::Direction direction) {
  using namespace FalloffParameter;
  // Indexed by the value of Direction, so the order has to match that enum. The fourth entry is
  // empty; its space 0 is none of the Spaces and makes findAxis() return null, as does an index
  // beyond the table.
  static constexpr FalloffAxis AXES[] = {
      {0, 0, 1, CameraSpace}, {1, 0, 0, CameraSpace}, {0, 1, 0, CameraSpace}, {},
      {1, 0, 0, ObjectSpace}, {0, 1, 0, ObjectSpace}, {0, 0, 1, ObjectSpace}, {1, 0, 0, WorldSpace},
      {0, 1, 0, WorldSpace},  {0, 0, 1, WorldSpace}};
  size_t const index = size_t(direction);
  return index < std::size(AXES) && AXES[index].space ? &AXES[index] : nullptr;
}

// Returns null for what the host cannot show, so that importMap() asks further importers and at
// last keeps the map in an ImportedShader. Otherwise plain colours go into the falloff's gradient,
// while textures, a curve or Fresnel make the falloff the amount of a blend from near to far.
BaseShader* importFalloff(EntityHolder<Falloff> const& map, BaseDocument* document, ImportSettings const& settings) {
  // What the host can show
  Falloff::Data const& data = map->data;
  Falloff::Type const type = data.type.get();
  FalloffAxis const* const axis = findAxis(data.direction.get());
  bool const isFresnel = type == Falloff::Type::fresnel, isTwoSided = type == Falloff::Type::perpendicular_parallel;
  if (!axis || (!isFresnel && !isTwoSided && type != Falloff::Type::towards_away)) return nullptr;
  // The Fresnel shader gets an index but no direction below, so only camera_z with iorOn passes.
  if (isFresnel && (data.direction.get() != Falloff::Direction::camera_z || !data.fresnel.iorOn.get())) return nullptr;

  // Its colours lie in the shader itself when they are plain.
  AutoAlloc<BaseShader> falloff(isFresnel ? NodeType::FresnelShader : NodeType::FalloffShader);
  if (!falloff) return nullptr;
  ColorOrMap const near = getSide(data.near), far = getSide(data.far);
  Curve const curve = data.mixingCurve.get();
  // Fresnel counts as mixed since no colours are set in its shader; a curve does since it has to
  // bend the amount before the colours come in.
  bool const isCurved = !curve.getPoints().empty(), isMixed = near.map || far.map || isFresnel || isCurved;
  BaseContainer& c = *falloff->GetDataInstance();
  if (isFresnel) {
    c.SetBool(FresnelParameter::Physical, true);
    c.SetFloat(FresnelParameter::Ior, data.fresnel.ior.get());
  } else {
    ::Vector const first = isMixed ? BLACK : toDocumentColor(near.color, document, settings),
                   last = isMixed ? WHITE : toDocumentColor(far.color, document, settings);
    // Two-sided puts first at 0, last at 0.5 and first again at 1, so both ends look alike.
    c.SetData(FalloffParameter::Colors,
              isTwoSided ? makeLinearGradient({first, last, first}) : makeLinearGradient({first, last}));
    c.SetVector(FalloffParameter::Direction, {axis->x, axis->y, axis->z});
    c.SetInt32(FalloffParameter::Space, axis->space);
  }
  if (!isMixed) return falloff.Release();

  ColorOrMap amount = wrap(falloff);
  if (isCurved) {
    auto const bent = makeEntity<ColorCorrectMap>();
    bent->data.input = amount;
    bent->data.curvesOn = true;
    bent->data.curves = ColorCurve(StaticArray<Curve, 4, CurveChannel>{{curve}});
    amount = ColorOrMap(bent);
  }
  return MaterialImporter::importMap(blend(near, far, amount), document, settings);
}

// --- Maps that stand for something of the host already

template<class Map> BaseShader* importHostShader(EntityHolder<Map> const& map, BaseDocument*, ImportSettings const&) {
  // The shader stays with the map, so the caller gets a clone. A map without one gives null, and
  // importMap() goes on to the next importer.
  BaseShader* const shader = map->getShader();
  return shader ? shader->GetClone(COPYFLAGS::None) : nullptr;
}
BaseShader* importConstant(EntityHolder<ConstantColorMap> const& map, BaseDocument* document,
                           ImportSettings const& settings) {
  return createCinemaColorShader(map->data.color.get(), document, settings);
}
BaseShader* importColor(EntityHolder<SimpleColorMap> const& map, BaseDocument* document,
                        ImportSettings const& settings) {
  return createCinemaColorShader(map->getColor(), document, settings);
}

}

void MaterialImporter::registerCommonImporters() {
  // The importers above depend on this entry: wrap() puts their masks into an ExternalColorMixMap,
  // and importHostShader() clones them from it.
  registerImporter<ExternalColorMixMap>(&importHostShader<ExternalColorMixMap>);
  registerImporter<C4DShaderMap>(&importHostShader<C4DShaderMap>);
  registerImporter<ConstantColorMap>(&importConstant);
  registerImporter<SimpleColorMap>(&importColor);
  registerImporter<NoiseMap>(&importNoise);
  registerImporter<CellularMap>(&importCells);
  registerImporter<MaxFalloffMap>(&importFalloff);
}

}
