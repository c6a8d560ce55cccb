// Layers and folders, blended from the bottom up.
#include <algorithm>

#include "materials/maps/AbstractCinemaMap.h"
#include "materials/maps/NubrixBitmap.h"
#include "materials/replacements/ShaderReplacements.h"
#include "renderer/MaterialPool.h"

namespace Kestal::Nubrix {

namespace {

// How a layer b changes the colour a below it. The modes differ in numbers only, whose meaning the kind says.
struct BlendMode {
  enum Kind { Components, Sums, Lightness, Level, Mask };
  Int32 id;
  Kind kind;
  float c[11];

  Rgb blend(Rgb const& a, Rgb const& b, float opacity) const;

 private:
  Rgb blendComponents(Rgb const& a, Rgb const& b) const;
  Rgb blendSums(Rgb const& a, Rgb const& b) const;
  Rgb blendLightness(Rgb const& a, Rgb const& b) const;
};

constexpr BlendMode NORMAL{1, BlendMode::Components, {-1, 1, 0, 0, -1, 1}};
constexpr BlendMode BLEND_MODES[] = {
    NORMAL,
    {2, BlendMode::Components, {-1, 0, 1, 0, -1, 0, 1}},  // a x b
    {3, BlendMode::Components, {0, 1, -1, 0, 0, 1, -1}},  // the same of what is missing to white
    // both, by the colour below or by the layer, and a weaker form
    {4, BlendMode::Components, {-1, 0, 1, 0, 1, 2, -2, -1, 1, 0, 0.5f}},
    {5, BlendMode::Components, {-1, 0, 1, 0, 1, 2, -2, -1, 0, 1, 0.5f}},
    {6, BlendMode::Components, {-1, 0.5f, 1, 0, 0, 1.5f, -1, -0.5f, 1, 0, 0.5f}},
    {7, BlendMode::Lightness, {1, 0, 1, -1}},                        // lighter
    {8, BlendMode::Lightness, {1, 0, 0, -1}},                        // darker
    {9, BlendMode::Sums, {0, 0, 0, 0, -1, 1, 0, 0, 1, -1}},          // the darker colour
    {10, BlendMode::Sums, {0, 0, 0, 0, -1, 1, 0, 0, -1, 1}},         // the lighter colour
    {11, BlendMode::Sums, {0, 0, 0, 0, 0, 1, 0, 0, 0, 0, -1}},       // a + b
    {12, BlendMode::Components, {0, -1, 0, 0, 0, -1}},               // a - b
    {13, BlendMode::Components, {-2, 1, 0, 0, 0, -1, 0, 0, 1, -1}},  // |a - b|
    {14, BlendMode::Components, {0, 1, -2, 0, 0, 1, -2}},            // a + b - 2ab
    {15, BlendMode::Components, {}},                                 // these two change nothing
    {16, BlendMode::Components, {}},
    {17, BlendMode::Lightness, {0, 1}},                         // b, as light as a
    {18, BlendMode::Sums, {0, 0, 0, 0, 0, 0, 0, 1, 0, 0, -1}},  // a, as bright as b
    {19, BlendMode::Level, {}},
    {20, BlendMode::Mask, {}}};

constexpr float TINY = 1.1920929e-7f;

float getLightness(Rgb const& c) { return (std::max({c.r, c.g, c.b}) + std::min({c.r, c.g, c.b})) / 2; }

// One of two polynomials for each component, by the component itself.
Rgb BlendMode::blendComponents(Rgb const& a, Rgb const& b) const {
  auto const blend = [&](float x, float y) {
    float const* const p = c[8] * x + c[9] * y < c[10] ? c : c + 4;
    return x + p[0] * x + p[1] * y + p[2] * x * y + p[3];
  };
  return {blend(a.r, b.r), blend(a.g, b.g), blend(a.b, b.b)};
}

// One formula for the whole colour, by how bright both are; or the colour below, as bright as the layer.
Rgb BlendMode::blendSums(Rgb const& a, Rgb const& b) const {
  float const meanA = a.getMean(), meanB = b.getMean();
  bool const isOn = 3 * (c[8] * meanA + c[9] * meanB) > c[10];
  Rgb const hue = meanA < TINY ? Rgb(1, 1, 1) : a * (1 / meanA);
  Rgb const result = a + (hue * meanB - a) * c[7];
  return isOn ? result + a * c[4] + b * c[5] : result;
}

// One of the colours with another lightness; its strength of colour is kept in proportion.
Rgb BlendMode::blendLightness(Rgb const& a, Rgb const& b) const {
  float const lightnessA = getLightness(a), lightnessB = getLightness(b);
  float const own = c[0] * lightnessA + c[1] * lightnessB;
  float const wanted = lightnessA + c[2] * lightnessB + c[3] * lightnessA * lightnessB;
  float const ownReach = 1 - std::abs(1 - 2 * own), reach = 1 - std::abs(1 - 2 * wanted);
  float const scale = ownReach < 0.001f ? 1 : reach / ownReach;
  return Rgb(wanted, wanted, wanted) + (a * c[0] + b * c[1] - Rgb(own, own, own)) * scale;
}

// A soft step from black to white where the colour below reaches the layer's brightness.
float getLevel(Rgb const& a, Rgb const& b, float opacity) {
  float const edge = b.getMean() * opacity, width = 1 - opacity;
  float const place = width < TINY ? float(a.r >= edge) : std::clamp((a.r - edge) / width, 0.f, 1.f);
  return place * place * (3 - 2 * place);
}

Rgb BlendMode::blend(Rgb const& a, Rgb const& b, float opacity) const {
  if (kind == Level) {
    float const level = getLevel(a, b, opacity);
    return {level, level, level};
  }
  Rgb const full = kind == Sums ? blendSums(a, b) : kind == Lightness ? blendLightness(a, b) : blendComponents(a, b);
  Rgb const result = a + (full - a) * opacity;
  return {std::clamp(result.r, 0.f, 1.f), std::clamp(result.g, 0.f, 1.f), std::clamp(result.b, 0.f, 1.f)};
}

struct Layer {
  BlendMode const* mode = &NORMAL;
  float opacity = 1;
  ColorOrMap::Evaluator texture{ColorOrMap()};            // black without one
  ColorOrMap::Evaluator alpha{ColorOrMap(Rgb(1, 1, 1))};  // where the texture lets the layers below through
  bool isFolder = false;
  Stack<Layer> children;  // of a folder, the lowest first
};

}

// All that an evaluation keeps lies on the stack of its thread.
class LayerMap final : public EntityClass<LayerMap, AbstractCinemaMap> {
 public:
  LayerMap() = default;
  explicit LayerMap(Stack<Layer> layers) : mLayers(std::move(layers)) {}

  RgbAlpha evalColorImpl(IShadeContext const& context, MapCache* cache) const override {
    return {blendLayers(mLayers, context, cache), 1};
  }
  MonoAlpha evalMonoImpl(IShadeContext const& context, MapCache* cache) const override {
    return {blendLayers(mLayers, context, cache).getMean(), 1};
  }

 private:
  static Rgb blendLayers(Stack<Layer> const& layers, IShadeContext const& context, MapCache* cache) {
    Rgb result;
    float mask = 1;  // of the layers above it in the same folder
    for (Layer const& layer : layers) {
      if (layer.mode->kind == BlendMode::Mask) {
        mask = getMask(layer, context, cache);
        continue;
      }
      RgbAlpha const color = layer.isFolder ? RgbAlpha(blendLayers(layer.children, context, cache), 1)
                                            : layer.texture.evalColor(context, cache);
      float const alpha = color.a * layer.alpha.evalMono(context, cache).value;
      result = layer.mode->blend(result, color.getRgb(), layer.opacity * alpha * mask);
    }
    return result;
  }
  static float getMask(Layer const& layer, IShadeContext const& context, MapCache* cache) {
    if (layer.isFolder) return blendLayers(layer.children, context, cache).getMean();
    MonoAlpha const mask = layer.texture.evalMono(context, cache);
    return mask.value * mask.alpha;
  }

  Stack<Layer> mLayers;
};

namespace {

enum LayerKind : Int32 { Folder = 1, Shader = 2 };
namespace LayerParameter {
constexpr Int32 Active = 1000, Mode = 2000, Opacity = 2001, Texture = 2002, FirstChild = 2003;
}

GeData getValue(LayerShaderLayer const& layer, Int32 id, GeData const& preset) {
  GeData value;
  return layer.GetParameter(id, value) ? value : preset;
}

// The first layer of the host lies on top.
Stack<Layer> readLayers(LayerShaderLayer const* first, BaseNubrixShader::BuildShaderData const& request) {
  using namespace LayerParameter;
  Stack<Layer> layers;
  for (LayerShaderLayer const* source = first; source; source = source->GetNext()) {
    Int32 const kind = source->GetType();
    if ((kind != Folder && kind != Shader) || !getValue(*source, Active, true).GetBool()) continue;

    Layer layer;
    Int32 const id = getValue(*source, Mode, NORMAL.id).GetInt32();
    auto const mode = std::ranges::find(BLEND_MODES, id, &BlendMode::id);
    if (mode != std::end(BLEND_MODES)) layer.mode = mode;
    layer.opacity = float(getValue(*source, Opacity, 1.0).GetFloat());
    if (kind == Folder) {
      layer.isFolder = true;
      void* const child = getValue(*source, FirstChild, {}).GetPointer();
      layer.children = readLayers(static_cast<LayerShaderLayer*>(child), request);
    } else if (BaseList2D* const texture = getValue(*source, Texture, {}).GetLink(request.document, NodeType::Shader)) {
      layer.texture = ColorOrMap::Evaluator(ColorOrMap(request.pool->getShader(
          static_cast<BaseShader*>(texture), request.thread, request.flags, request.properties)));
      if (EntityHolder<IMap> const alpha = NubrixBitmap::getAlphaMap(layer.texture.map))
        layer.alpha = ColorOrMap::Evaluator(ColorOrMap(alpha));
    }
    layers.push_back(std::move(layer));
  }
  std::reverse(layers.begin(), layers.end());
  return layers;
}

}

EntityHolder<IMap> LayerShaderReplacement::buildMap(BaseNubrixShader::BuildShaderData const& request,
                                                    BaseShader* shader) const {
  return makeEntity<LayerMap>(readLayers(static_cast<LayerShader*>(shader)->GetFirstLayer(), request));
}

}
