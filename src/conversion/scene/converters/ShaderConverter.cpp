/*
 * Makes a separate copy of a shader and its inputs in which Tarv's shaders have given way to the
 * host's. ShaderConverter::convert saves the source, copies it and hands the copy to a
 * TarvReplacer, which walks the inputs from the top down, makes replacements and points the links
 * at them. A replacement owns its node at first; once it is linked as an input, the node lies
 * below the top shader of the copy. Replaced shaders stay alive until the walk is over, since
 * inputs may still lie below them; then they are emptied and freed.
 */
#include "conversion/scene/converters/ShaderConverter.h"

#include <iterator>
#include <unordered_map>

#include "conversion/scene/definitions/ShaderCopy.h"
#include "conversion/scene/definitions/Task.h"
#include "conversion/scene/definitions/shaders/CinemaShaders.h"
#include "conversion/scene/definitions/shaders/TarvShaders.h"

namespace Conversion {

using Kestal::makeSharedPtr;
using Kestal::SharedPtr;
using Shaders::Cinema::BitmapShader, Shaders::Cinema::CheckerBoardShader, Shaders::Cinema::ColorShader;
using Shaders::Cinema::FalloffShader, Shaders::Cinema::FilterShader, Shaders::Cinema::LayersShader;
using Shaders::Tarv::AdvBitmapShader;
using Shaders::Tarv::ColorSpace;
using Shaders::Tarv::PowerShader;

namespace {

// The fold stops at the first definition whose TYPE matches, because the assignment yields the new
// pointer, which counts as true. Without a match the plain Shader stands for the node, so shaders
// of unknown types get a definition, too.
template<class... D> SharedPtr<Shader> defineAsOneOf(BaseShader& shader) {
  SharedPtr<Shader> result;
  ((shader.GetType() == D::TYPE && (result = makeSharedPtr<D>(shader))) || ...);
  return result ? result : makeSharedPtr<Shader>(shader);
}

// The definition of the shader's type, over this shader, which it does not own.
SharedPtr<Shader> define(BaseShader& shader) {
  return defineAsOneOf<CheckerBoardShader, ColorShader, BitmapShader, FalloffShader, Shaders::Cinema::FresnelShader,
                       Shaders::Cinema::NormalDirectionShader, Shaders::Cinema::FusionShader, LayersShader,
                       FilterShader, PowerShader, AdvBitmapShader>(shader);
}

// --- what new shaders take from Tarv's ---

void fillChecker(CheckerBoardShader& target, PowerShader const& source) {
  target.board.first = source.checker.first;
  target.board.second = source.checker.second;
}

// The file and how it is read: the same in both of Tarv's bitmaps.
void fillBitmap(BitmapShader& target, auto const& source) {
  // Tarv's blur counts from 1, the host's from 0: 1 becomes 0, and 1.5 becomes 0.5.
  target.basic.blur = source.bitmap.blur - 1;
  target.bitmap.file = source.bitmap.file;
  target.bitmap.exposure = source.bitmap.exposure;
  target.bitmap.exponent = source.bitmap.exponent;
}

void fillPowerBitmap(BitmapShader& target, PowerShader const& source) {
  using enum BitmapShader::ColorProfile;
  fillBitmap(target, source);
  ColorSpace const space = source.bitmap.colorSpace;
  // Color spaces other than these two leave the choice to the profile in the file.
  target.bitmap.profile = space == ColorSpace::Linear ? Linear : space == ColorSpace::Gamma22 ? Srgb : Embedded;
}

void fillFilteredBitmap(FilterShader& target, PowerShader const& source) {
  // The filter only corrects colors, so the file goes into a bitmap shader inside it.
  fillPowerBitmap(target.filter.texture.create<BitmapShader>(), source);
  target.filter.hue = source.bitmap.hue;
  // Percent become an offset around 0: 150 gives 0.5, and 100 gives 0. Brightness below stays a
  // factor, so there 100 gives 1.
  target.filter.saturation = source.bitmap.saturation / 100 - 1;
  target.filter.brightness = source.bitmap.brightness / 100;
  target.filter.exponent = source.bitmap.exponent;
}

void fillCorrectedBitmap(FilterShader& target, AdvBitmapShader const& source) {
  fillBitmap(target.filter.texture.create<BitmapShader>(), source);
  target.filter.hue = source.correction.hue;
  target.filter.saturation = source.correction.saturation;
  target.filter.brightness = source.correction.brightness;
  // A contrast of 1 becomes 0, and 1.2 becomes 0.2.
  target.filter.contrast = source.correction.contrast - 1;
}

void fillFalloff(FalloffShader& target, PowerShader const& source) {
  using enum PowerShader::Falloff::Axis;
  auto const axis = source.falloff.axis.get();
  // With an axis other than these three, the direction stays as a new shader has it.
  if (axis == X) target.falloff.direction = ::Vector(1, 0, 0);
  if (axis == Y) target.falloff.direction = ::Vector(0, 1, 0);
  if (axis == Z) target.falloff.direction = ::Vector(0, 0, 1);
  constexpr Int32 INTERPOLATION = 2;
  target.falloff.gradient.knots() = {{.colour = source.falloff.first, .position = 0, .interpolation = INTERPOLATION},
                                     {.colour = source.falloff.last, .position = 1, .interpolation = INTERPOLATION}};
  target.falloff.gradient.markChanged();
}

// Makes a shader of the host from a loaded definition of Tarv's. The fill function may convert
// inputs and so come back here for another shader. Saving comes last, as it writes what was filled
// in to the node.
template<class Target> SharedPtr<Shader> make(auto const& source, auto const& fill) {
  auto const target = makeSharedPtr<Target>();
  target->basic.name = getConvertedName(source.basic.name);
  fill(*target, source);
  target->save();
  return target;
}

// Replaces Tarv's in a copy that nobody else has yet, and below which all its inputs lie. Circles through them are cut.
class TarvReplacer {
 public:
  explicit TarvReplacer(SharedPtr<Shader> const& copy) : mCopy(copy) {}

  // To be called once: afterwards the lists still hold the addresses of shaders that were freed.
  SharedPtr<Shader> run() {
    SharedPtr<Shader> const converted = convert(*mCopy->getNode());
    // Only a replacement of the top shader still owns its node here. Otherwise the top shader was
    // kept, and the copy itself is the result.
    SharedPtr<Shader> const result = converted->ownsNode() ? converted : mCopy;
    // All inputs move before the first shader is freed. One replaced shader can lie below another,
    // and freeing the upper one would take the lower one and its inputs along.
    for (BaseShader* const tarvs : mReplaced) moveInputs(*tarvs, *result->getNode());
    for (BaseShader* tarvs : mReplaced) {
      // The copy's own node belongs to mCopy, which frees it.
      if (tarvs == mCopy->getNode()) continue;
      tarvs->Remove();
      BaseShader::Free(tarvs);
    }
    return result;
  }

 private:
  // The shader itself, when it is none of Tarv's, or its replacement, which owns its node until that lies somewhere.
  SharedPtr<Shader> convert(BaseShader& shader) {
    // The entry is made before the inputs are visited. If A is Tarv's and leads to B, which leads
    // back to A, then B finds A's entry still empty, and its link to A is cut. A shader with two
    // users is converted once, and both get the same result.
    auto const [entry, isNew] = mConverted.try_emplace(&shader);
    SharedPtr<Shader>& result = entry->second;  // stays where it is
    if (!isNew) return result;
    // A link can still lead to the original, outside the copy. That one belongs to others, so it
    // is neither replaced nor searched.
    if (!isCopied(shader)) return result = define(shader);  // there was no memory for a copy
    SharedPtr<Shader> replacement;
    if (shader.GetType() == PowerShader::TYPE) replacement = convertPower(shader);
    if (shader.GetType() == AdvBitmapShader::TYPE) replacement = convertBitmap(shader);
    if (replacement) {
      mReplaced.push_back(&shader);
      return result = replacement;
    }
    // Set before the inputs are converted, so that a circle of kept shaders finds this definition
    // and stays closed.
    result = define(shader);
    convertInputs(shader);
    return result;
  }

  // Empty: the host has nothing like it.
  SharedPtr<Shader> convertPower(BaseShader& node) {
    using enum PowerShader::Kind;
    PowerShader source(node);
    source.load();
    switch (source.common.kind) {
      case ColorCorrection:
        // Captures this because the input of the correction may be Tarv's as well and goes through
        // convert.
        return make<FilterShader>(source, [this](auto& target, auto& power) { correct(target, power.correction); });
      case Bitmap:
        if (source.bitmap.isFiltered) return make<FilterShader>(source, fillFilteredBitmap);
        return make<BitmapShader>(source, fillPowerBitmap);
      case Falloff:
        return make<FalloffShader>(source, fillFalloff);
      case Layered:
        return make<LayersShader>(source, [this](auto& target, auto& power) { addLayers(target, *power.getNode()); });
      case Checker:
        return make<CheckerBoardShader>(source, fillChecker);
      // The caller then keeps the shader and converts just its inputs.
      default:
        return {};
    }
  }

  static SharedPtr<Shader> convertBitmap(BaseShader& node) {
    AdvBitmapShader source(node);
    source.load();
    if (source.correction.isOn) return make<FilterShader>(source, fillCorrectedBitmap);
    return make<BitmapShader>(source, fillBitmap<AdvBitmapShader>);
  }

  void correct(FilterShader& target, PowerShader::ColorCorrection const& source) {
    target.filter.hue = source.hue;
    target.filter.saturation = source.saturation / 100;
    target.filter.brightness = source.brightness;
    target.filter.contrast = source.contrast;
    target.filter.exponent = source.exponent;
    // Empty without an input, and also when the input is part of a circle that is being cut. Both
    // cases show the plain color instead.
    SharedPtr<Shader> const input = source.input.get() ? convert(*source.input.get()) : SharedPtr<Shader>();
    if (input)
      target.filter.texture.put(input);
    else
      target.filter.texture.create<ColorShader>().color.color = source.color;
  }

  // One parameter for each layer, up to the first that is no link.
  void addLayers(LayersShader& target, BaseShader& source) {
    // Each layer has its values at a fixed distance from its number: the third one, with i = 2,
    // has its link at 72354587, its mode at 72354687 and its opacity at 9002.
    constexpr Int32 INPUT = 72354585, MODE = INPUT + 100, OPACITY = 9000;
    BaseContainer& c = *source.GetDataInstance();
    for (Int32 i = 0; c.GetType(INPUT + i) == DataType::Link; ++i) {
      auto* const input = static_cast<BaseShader*>(c.GetLink(INPUT + i, source.GetDocument(), NodeType::Shader));
      SharedPtr<Shader> const layer = input ? convert(*input) : SharedPtr<Shader>();
      // A layer without a shader is left out, but those after it still count.
      if (!layer) continue;
      target.append(layer, c.GetFloat(OPACITY + i, 1), ShaderConverter::convertBlendMode(c.GetInt32(MODE + i)));
    }
  }

  void convertInputs(BaseShader& shader) {
    BaseContainer& parameters = *shader.GetDataInstance();
    // Setting a link keeps its ID, so the walk by index goes on undisturbed while values change.
    for (Int32 i = 0; GeData const* value = parameters.DataAt(i); ++i)
      if (BaseShader* const input = getShader(*value)) parameters.SetLink(parameters.IdAt(i), convertInput(*input));
    if (shader.IsInstanceOf(NodeType::LayerShader))
      convertLayerInputs(static_cast<LayerShader&>(shader).GetFirstLayer());
  }

  // Layers can be groups, so their children are visited, too.
  void convertLayerInputs(LayerShaderLayer* layer) {
    constexpr Int32 SHADER = 2002;
    for (; layer; layer = layer->GetNext()) {
      GeData value;
      layer->GetParameter(SHADER, value);
      if (BaseShader* const input = getShader(value)) layer->SetParameter(SHADER, GeData(convertInput(*input)));
      convertLayerInputs(layer->GetFirstChild());
    }
  }

  BaseShader* convertInput(BaseShader& input) {
    SharedPtr<Shader> const converted = convert(input);
    // A null link is what cuts a circle.
    if (!converted) return nullptr;
    // From here on the node belongs to the copy. The definition stays in mConverted without owning
    // it, so a second user of the shader just gets the node and does not insert it again.
    if (converted->ownsNode()) mCopy->getNode()->InsertShader(converted->releaseNode());
    return converted->getNode();
  }

  // Others may show them, too.
  static void moveInputs(BaseShader& from, BaseShader& to) {
    // Each input is taken out of its list before it is inserted elsewhere, so the loop ends when
    // both lists are empty.
    while (BaseShader* const input = from.GetFirstShader() ? from.GetFirstShader() : from.GetDown()) {
      input->Remove();
      to.InsertShader(input);
    }
  }

  bool isCopied(BaseShader const& shader) const {
    // Climbs to the parent or, at the top of a list, to the owner of the list. Arriving at the
    // copy's node means the shader lies within; running out of nodes means it does not.
    GeListNode const* node = &shader;
    while (node && node != mCopy->getNode()) node = node->GetUp() ? node->GetUp() : node->GetMain();
    return node;
  }

  static BaseShader* getShader(GeData const& value) {
    return static_cast<BaseShader*>(value.GetLink(nullptr, NodeType::Shader));
  }

  SharedPtr<Shader> const mCopy;
  // Tarv's shaders that have a replacement, to be emptied and freed at the end of run.
  Kestal::Stack<BaseShader*> mReplaced;
  // By the address of the shader in the copy. An empty value means that its conversion has begun
  // but not ended.
  std::unordered_map<BaseShader const*, SharedPtr<Shader>> mConverted;
};

}

SharedPtr<Shader> ShaderConverter::copy(BaseShader const& source) {
  BaseShader* const node = copyWithInputs(source);
  if (!node) return {};
  SharedPtr<Shader> const result = define(*node);
  result->ownNode();
  return result;
}

SharedPtr<Shader> ShaderConverter::convert(SharedPtr<Shader> const& source) {
  if (!source || !source->getNode()) return {};
  // The copy is made from the node, so values changed in the definition have to be there first.
  source->save();
  SharedPtr<Shader> const result = copy(*source->getNode());
  return result ? TarvReplacer(result).run() : result;
}

LayersShader::BlendMode ShaderConverter::convertBlendMode(Int32 mode) {
  using enum LayersShader::BlendMode;
  constexpr LayersShader::BlendMode MODES[] = {Normal,     Overlay, Normal, Normal, Add,    Subtract, Multiply,
                                               Difference, Lighten, Darken, Keep,   Normal, Luminance};
  // Numbers outside the table give Normal; 4 gives Add.
  return mode > 0 && mode < std::ssize(MODES) ? MODES[mode] : Normal;
}

}
