/*
 * Renders a layer shader by blending its layers from the bottom up. InitRender has to come first:
 * it turns the active layers of the list into a tree of plain values, prepared shaders and
 * gradients. Output then only reads that tree for each point, and FreeRender empties it. Folders
 * are blended by themselves and then count as one layer, while adjustments change the colour
 * reached so far.
 */
#include "cinema/AlphaSampling.h"
#include "cinema/src/nodes/ColourMath.h"
#include "cinema/src/nodes/LayerList.h"
#include "cinema/src/nodes/ParameterTable.h"
#include "cinema/src/nodes/ShaderInputs.h"

namespace {
// The values are the kinds of the layer list, in the order of its table there. Kinds 9 and 10 have
// no name here and end in the default case of Adjust.
enum LayerKind : Int32 { Folder = 1, ShaderLayer, Contrast, Hsl, Posterize, Colorize, Clamp, Clip };
enum BlendMode : Int32 { Mask = 20 };
constexpr Int32 listId = 1001;

Vector const white(1, 1, 1);

template<class F> Vector ByComponent(Vector const& a, Vector const& b, F const& f) {
  return {f(a.x, b.x), f(a.y, b.y), f(a.z, b.z)};
}
Float Sum(Vector const& c) { return c.x + c.y + c.z; }

// The colour with another lightness; its strength of colour is kept in proportion.
Vector WithLightness(Vector const& colour, Float wanted) {
  // The divisor is the room for colour at a lightness, largest at 0.5. Going from 0.5 to 0.75
  // halves it from 1 to 0.5, and the distance from grey with it. Near black and white it
  // approaches 0, hence the fixed scale of 1.
  Float const own = Lightness(colour), divisor = 1 - std::abs(1 - 2 * own);
  Float const scale = divisor < 0.001 ? 1 : (1 - std::abs(1 - 2 * wanted)) / divisor;
  return white * wanted + (colour - white * own) * scale;
}

// What full opacity adds to the result a when the layer b lies on it.
Vector Difference(Int32 mode, Vector const& a, Vector const& b) {
  // Blend scales the result by the opacity and adds it to a, so each case is the blended colour
  // minus a. In mode 2, 0.5 on 0.5 gives -0.25, which leads to 0.25 at full opacity. Modes 19 and
  // 20 are handled in Blend and do not get here.
  Float const la = Lightness(a), lb = Lightness(b);
  switch (mode) {
    case 2:
      return a * b - a;
    case 3:
      return b - a * b;
    case 4:
      return ByComponent(a, b, [](Float x, Float y) { return x < 0.5 ? x * y - x : x + 2 * y - 2 * x * y - 1; });
    case 5:
      return ByComponent(a, b, [](Float x, Float y) { return y < 0.5 ? x * y - x : x + 2 * y - 2 * x * y - 1; });
    case 6:
      // The halves meet: at x = 0.5 both lead to y.
      return ByComponent(a, b, [](Float x, Float y) { return x < 0.5 ? 0.5 * y + x * y - x : 1.5 * y - x * y - 0.5; });
    case 7:
      return WithLightness(a, la + lb - la * lb) - a;
    case 8:
      return WithLightness(a, la * (1 - lb)) - a;
    case 9:
      // One of the two colours is taken whole; components are not mixed.
      return Sum(b) < Sum(a) ? b - a : Vector();
    case 10:
      return Sum(b) > Sum(a) ? b - a : Vector();
    case 11:
      return b;
    case 12:
      return -b;
    case 13:
      return ByComponent(a, b, [](Float x, Float y) { return std::abs(x - y) - x; });
    case 14:
      return b - a * b * 2;
    case 15:
    case 16:
      return {};
    case 17:
      return WithLightness(b, la) - a;
    case 18:
      // Scales a to the mean of b: with means of 0.4 and 0.2, a is halved. Black has no mean to
      // divide by and becomes grey.
      return (Mean(a) > 0 ? a / Mean(a) : white) * Mean(b) - a;
    default:
      return b - a;
  }
}

// One layer, ready to sample.
struct PreparedLayer {
  Int32 kind = 0, mode = 1, steps = 5;
  Float opacity = 1;
  BaseShader* shader = nullptr;
  bool hasAlpha = false;
  std::vector<PreparedLayer> children;  // bottom first
  Vector values;                        // 2000, 2001, 2002 of an adjustment
  Bool colourise = false;
  std::shared_ptr<LinearGradient> gradient;
};

class LayerShaderData : public ShaderData {
 public:
  Int32 InitRender(BaseShader* shader, InitRenderStruct const& render) override {
    // Inputs of an earlier start are released first, and the document is set before Prepare, which
    // resolves links with it.
    mInputs.Free();
    mDocument = shader->GetDocument();
    auto const* list =
        static_cast<LayerList const*>(shader->GetDataInstance()->FindCustomData(listId, LayerList::type));
    Int32 result = InitRenderResult::Ok;
    mLayers = list ? Prepare(list->GetFirst(), render, result) : std::vector<PreparedLayer>();
    return result;
  }
  void FreeRender(BaseShader*) override {
    mInputs.Free();
    mLayers.clear();
  }
  Vector Output(BaseShader*, ChannelData* point) override { return Blend(mLayers, point); }

 private:
  static GeData Value(LayerShaderLayer const& layer, Int32 id) {
    GeData value;
    layer.GetParameter(id, value);
    return value;
  }

  std::vector<PreparedLayer> Prepare(LayerShaderLayer const* first, InitRenderStruct const& render, Int32& result) {
    std::vector<PreparedLayer> layers;
    for (LayerShaderLayer const* layer = first; layer; layer = layer->GetNext()) {
      // An inactive folder is left out with everything in it, so its shaders are not prepared
      // either.
      if (!Value(*layer, 1000).GetBool()) continue;
      PreparedLayer& out = layers.emplace_back();
      out.kind = layer->GetType();
      if (out.kind == Folder || out.kind == ShaderLayer) {
        out.mode = Value(*layer, 2000).GetInt32();
        out.opacity = Value(*layer, 2001).GetFloat();
      } else {
        out.values = {Value(*layer, 2000).GetFloat(), Value(*layer, 2001).GetFloat(), Value(*layer, 2002).GetFloat()};
        // At least 1, because Adjust divides by it.
        out.steps = std::max(1, Value(*layer, 2000).GetInt32());
        out.colourise = Value(*layer, 2003).GetBool();
      }
      if (out.kind == Folder) out.children = Prepare(layer->GetFirstChild(), render, result);
      if (out.kind == ShaderLayer)
        out.shader = mInputs.Prepare(static_cast<BaseShader*>(Value(*layer, 2002).GetLink(mDocument, NodeType::Shader)),
                                     render, result);
      out.hasAlpha = out.shader && out.shader->GetRenderInfo() & AlphaSampling::Offered;
      if (out.kind == Colorize) {
        out.gradient = std::make_shared<LinearGradient>();
        out.gradient->Prepare(Value(*layer, 2001), render);
      }
    }
    // The list has its top layer first, but blending starts at the bottom. Each folder's children
    // are turned round in their own call.
    std::reverse(layers.begin(), layers.end());
    return layers;
  }

  static Vector Blend(std::vector<PreparedLayer> const& layers, ChannelData* point) {
    // Each level starts from black with a mask of 1, so an adjustment or mask inside a folder does
    // not reach the layers outside.
    Vector a;
    Float mask = 1;  // of the layers above a mask
    for (PreparedLayer const& layer : layers) {
      if (layer.kind != Folder && layer.kind != ShaderLayer) {
        a = Adjust(layer, a);
        continue;
      }
      Vector const b = layer.kind == Folder ? Blend(layer.children, point) : SampleOr(layer.shader, point, {});
      // With opacity 0.5, mask 0.5 and alpha 1, a quarter of the difference is added.
      Float const alpha = GetAlpha(layer, *point), t = layer.opacity * mask * alpha;
      // A new mask replaces the one before it and ignores its own opacity.
      if (layer.mode == Mask)
        mask = Mean(b) * alpha;
      else if (layer.mode == 19)
        a = Threshold(a, b, t);
      else
        a = Clamp01(a + Difference(layer.mode, a, b) * t);
    }
    return a;
  }

  // The point is taken by value so that the request for alpha does not stick to later samples.
  static Float GetAlpha(PreparedLayer const& layer, ChannelData point) {
    if (!layer.hasAlpha) return 1;
    point.textureFlags |= AlphaSampling::Asked;
    return Mean(layer.shader->Sample(&point));
  }

  static Vector Threshold(Vector const& a, Vector const& b, Float t) {
    // Only the first component of a counts. With a.x 0.6, Mean(b) 0.5 and t 0.5 the edge is 0.7,
    // smoothed to 0.784. At t = 1 a hard step avoids the division by zero.
    Float const edge = t < 1 ? std::clamp((a.x - t * Mean(b)) / (1 - t), 0.0, 1.0) : a.x >= Mean(b) ? 1 : 0;
    return white * (edge * edge * (3 - 2 * edge));
  }

  static Vector Adjust(PreparedLayer const& layer, Vector const& a) {
    Float const low = layer.values.x, high = layer.values.y;
    switch (layer.kind) {
      case Contrast:
        return AdjustContrast(a, low, high) * layer.values.z;
      case Hsl:
        return ShiftHsl(a, layer.values.x, layer.values.y, layer.values.z, layer.colourise);
      case Posterize:
        // With 5 steps 0.33 becomes 0.4; from 0 to 1 there are six levels.
        return ByComponent(a, a, [&](Float x, Float) { return std::round(x * layer.steps) / layer.steps; });
      case Colorize:
        return layer.gradient->At(Mean(a));
      case Clamp:
        // If the limits are crossed, the upper one wins.
        return ByComponent(a, a, [&](Float x, Float) { return std::min(std::max(x, low), high); });
      case Clip:
        // Stretches the range to 0 to 1: between 0.2 and 0.7, 0.45 becomes 0.5. An empty or
        // reversed range leaves the colour alone.
        return high > low ? Clamp01((a - white * low) / (high - low)) : a;
      default:
        return a;  // distorter and transform change where a layer is sampled, which stays as it is
    }
  }

  ShaderInputs mInputs;
  BaseDocument* mDocument = nullptr;
  std::vector<PreparedLayer> mLayers;
};

constexpr Parameter layerShaderParameters[] = {Table::P(listId, Parameter::LayerList, "Layers")};
}

LayerShaderLayer* LayerShader::GetFirstLayer() const {
  auto* list = static_cast<LayerList*>(
      const_cast<LayerShader*>(this)->GetDataInstance()->FindCustomData(listId, LayerList::type));
  return list ? list->GetFirst() : nullptr;
}

void RegisterLayerShader() {
  // The type of the list is registered before the node whose parameter uses it.
  RegisterLayerListType();
  RegisterHostNode({.type = NodeType::LayerShader,
                    .base = NodeType::Shader,
                    .name = "Layer",
                    .parameters = layerShaderParameters,
                    .alloc = Make<LayerShaderData>,
                    .create = Create<LayerShader>});
}
