/*
 * Translates a colour slot between the host's parameters and two renderer forms, ColorOrMap and
 * MaterialMapSlot, in both directions. Host parameters enter through the container constructors,
 * the second of which adds the texture and then adapts the slot to its type. The mix modes all
 * come down to texture times multiplier plus addend, as getArithmetic computes it. toColorOrMap
 * wraps the texture in that arithmetic, and the constructor from ColorOrMap solves it backwards
 * for a mode, amount, colour and multiplier that give the same result. Modes and cases must
 * therefore be changed on both sides together.
 */
#include "materials/utils/C4DColorMixedMapSlot.h"

#include <algorithm>
#include <cmath>

#include "cinema/BaseShader.h"
#include "cinema/Colour.h"
#include "cinema/NodeTypes.h"
#include "renderer/MaterialPool.h"
#include "tintora/ColorMathMap.h"
#include "tintora/ConstantColorMap.h"
#include "utils/ColorSpace.h"
#include "utils/Converter.h"

namespace Kestal::Nubrix {

namespace {

using MixMode = C4DColorMixedMapSlot::MixMode;
using Interpolation = MaterialMapSlot::Interpolation;
// NEARLY judges whether amounts and multipliers are 0 or 1, EXACT whether channels are equal or
// black. CLOSE is wider, for colours compared after a division or against a separately stored
// tint.
constexpr float NEARLY = 1e-4f, EXACT = 1e-6f, CLOSE = 1e-3f;
Rgb const WHITE{1, 1, 1};

bool isClose(Rgb const& a, Rgb const& b, float tolerance) {
  return std::abs(a.r - b.r) <= tolerance && std::abs(a.g - b.g) <= tolerance && std::abs(a.b - b.b) <= tolerance;
}
bool isBlack(Rgb const& c) { return isClose(c, Rgb(), EXACT); }
float getLargest(Rgb const& c) { return std::max({c.r, c.g, c.b}); }
float getLargestMagnitude(Rgb const& c) { return std::max({std::abs(c.r), std::abs(c.g), std::abs(c.b)}); }
// The upper bound leaves room for rounding after a division; the lower one is strict, so a
// negative channel fails.
bool isUnit(Rgb const& c) { return std::min({c.r, c.g, c.b}) >= 0 && getLargest(c) <= 1.000001f; }

// Moves brightness above 1 from the colour into the multiplier: (2, 1, 0.5) becomes (1, 0.5, 0.25)
// with multiplier 2. The multiplier is replaced, not multiplied, so it must still be 1 when this
// is called.
void normalise(C4DColorMixedMapSlot& slot) {
  float const largest = getLargest(slot.mColor);
  if (largest <= 1) return;
  slot.mMultiplier = largest;
  slot.mColor = slot.mColor * (1 / largest);
}

}

C4DColorMixedMapSlot::C4DColorMixedMapSlot(BaseContainer const& c, ColorMapIdSet const& ids, bool isDisplay) {
  if (ids.colorId > 0) {
    // A parameter that is not a vector is read as a number and becomes a grey.
    if (c.GetType(ids.colorId) == DataType::Vector) {
      mColor = Converter::toRgb(c.GetVector(ids.colorId));
    } else {
      float const value = float(c.GetFloat(ids.colorId));
      mColor = {value, value, value};
    }
  }
  // Scaling has to come before the conversion to linear, as the curve is not proportional: 0.5
  // scaled by 0.5 gives 0.25, or about 0.051 linear, while the reverse order would give about
  // 0.107. The multiplier is not converted.
  if (ids.colorScaleId) scaleColor(float(c.GetFloat(ids.colorScaleId, 1)));
  if (isDisplay) mColor = Converter::toRgb(TransformColor(Converter::toVector(mColor), SrgbToLinear));
  if (ids.multiplierId > 0) mMultiplier = float(c.GetFloat(ids.multiplierId, 1));

  bool const isLinked = ids.shaderId > 0 && c.GetBaseLink(ids.shaderId);
  // Without a linked texture, or for the other slot types, the mode stays Normal and the amount 1,
  // whatever the container holds for them.
  if (!isLinked || ids.mixModeId <= 0 || ids.slotType != MapSlotType::Mixed) return;
  mMixMode = c.GetInt32(ids.mixModeId);
  if (ids.mixAmountId > 0) mMixAmount = float(c.GetFloat(ids.mixAmountId, 1));
}

C4DColorMixedMapSlot::C4DColorMixedMapSlot(MaterialPool& pool, ConstContainerWrapper const& container,
                                           ColorMapIdSet const& ids, Flags<ShaderFlag> flags, BaseThread* thread,
                                           MapProperties properties) {
  if (!container) return;
  BaseContainer const& c = *container;
  bool const isDisplay =
      !flags.has(ShaderFlag::NoColorConversion) && hasDisplayColors(pool.getColorProfile(), pool.isLinearWorkflow());
  *this = C4DColorMixedMapSlot(c, ids, isDisplay);
  if (mMixMode < 0 || mMixMode > int(MixMode::MultiplyMix)) mMixMode = int(MixMode::Normal);
  if (ids.shaderId <= 0) return;
  if (BaseList2D* shader = c.GetLink(ids.shaderId, pool.getDocument(), NodeType::Shader))
    mMap = pool.getShader(static_cast<BaseShader*>(shader), thread, flags, properties);
  // This must follow the loading of the texture, because switchSlotType does nothing while mMap is
  // empty.
  switchSlotType(ids.slotType);
}

C4DColorMixedMapSlot& C4DColorMixedMapSlot::scaleColor(float factor) {
  mColor = mColor * factor;
  return *this;
}

void C4DColorMixedMapSlot::switchSlotType(MapSlotType type) {
  if (!mMap) return;
  // Turns the colour's mean v into texture * (v - 1) + 1: a black texel gives 1 and a white one
  // gives v. With v = 0.3 the amount is -0.7. The mean must be taken before the colour is
  // overwritten with white.
  if (type == MapSlotType::WhiteToValue) {
    mMixMode = int(MixMode::Add);
    mMixAmount = mColor.getMean() - 1;
    mColor = WHITE;
  } else if (type == MapSlotType::TextureTimesColor) {
    // With the amount at 1, as the container constructor leaves it for this type, the addend
    // vanishes and texture times colour remains.
    mMixMode = int(MixMode::MultiplyMix);
  }
}

// An example in Normal mode: amount 0.25, colour 0.8 and multiplier 2 give a factor of 0.5 and an
// addend of 0.8 * 0.75 * 2 = 1.2. Modes outside the enum keep the initial factor 1 and addend 0,
// so the texture passes with mMultiplier alone.
C4DColorMixedMapSlot::Arithmetic C4DColorMixedMapSlot::getArithmetic() const {
  Arithmetic result;
  float const m = mMixAmount;
  Rgb const &c = mColor, amount{m, m, m};
  switch (MixMode(mMixMode)) {
    case MixMode::Normal:
      result = {amount, c * (1 - m)};
      break;
    case MixMode::Add:
      result = {amount, c};
      break;
    case MixMode::Subtract:
      result.addend = c * -m;
      break;
    case MixMode::Multiply:
      result.multiplier = c * m;
      break;
    case MixMode::MultiplyMix:
      result = {c * m, c * (1 - m)};
      break;
  }
  return {result.multiplier * mMultiplier, result.addend * mMultiplier};
}

ColorOrMap C4DColorMixedMapSlot::toColorOrMap(Flags<ConversionFlag> flags) const {
  float const k = mMultiplier, m = mMixAmount;
  ColorOrMap result(mColor * k);
  if (!mMap) return result;

  // Does the texture contribute, and does it need arithmetic?
  bool active = true, plain;
  auto const mode = MixMode(mMixMode);
  // At amount 0 Normal, Add and MultiplyMix leave the plain colour and Multiply leaves black.
  // Subtract takes nothing away from the texture, so there, as with unknown modes, the texture
  // still counts.
  if (std::abs(m) <= NEARLY) {
    if (mode == MixMode::Multiply) result.color = Rgb();
    active = mode == MixMode::Subtract || mMixMode < 0 || mMixMode > int(MixMode::MultiplyMix);
    plain = std::abs(k - 1) <= NEARLY;
  } else {
    plain = std::abs(k - 1) <= NEARLY && std::abs(m - 1) <= NEARLY && mode == MixMode::Normal;
  }
  // A texture without effect is dropped, and one that needs no arithmetic is passed on bare.
  // Without Simplify the arithmetic is built even then, which keeps the texture in the result.
  if (flags.has(ConversionFlag::Simplify) && (!active || plain)) {
    if (active) result.map = mMap;
    return result;
  }

  auto const [multiplier, addend] = getArithmetic();
  auto math = makeEntity<ColorMathMap>();
  math->data.input = ColorOrMap(mMap);
  math->data.multiplier.rgb = multiplier;
  math->data.multiplier.bump = Dir(multiplier.r, multiplier.g, multiplier.b);
  math->data.additiveConstant = addend;
  result.map = math;
  // A texture without effect stays attached but switched off; the constructor from ColorOrMap
  // finds it again and gives it amount 0.
  result.useMap = active;
  return result;
}

EntityHolder<IMap> C4DColorMixedMapSlot::toMap(Flags<ConversionFlag> flags) const {
  ColorOrMap const value = toColorOrMap(flags);
  // The map is used even if toColorOrMap switched it off: its factor is then about zero, so its
  // addend still yields the right colour. Without a map the colour is wrapped, so callers get a
  // map in both cases.
  if (value.map) return value.map;
  auto constant = makeEntity<ConstantColorMap>();
  constant->data.color = value.color;
  return constant;
}

C4DColorMixedMapSlot::C4DColorMixedMapSlot(ColorOrMap const& source) : mColor(source.color) {
  if (!source.map) return;
  mMap = source.map;
  auto const math = dynamicPointerCast<ColorMathMap>(source.map);
  if (!source.useMap) {  // the texture stays, without effect
    mMixAmount = 0;
    if (math && math->data.input.get().map) mMap = math->data.input.get().map;
    return;
  }
  // Anything but plain, uninverted arithmetic is kept whole as the texture, in Normal mode with
  // amount 1.
  if (!math || math->data.invert.get()) return;

  // Undo the arithmetic of toColorOrMap: L times the input plus N.
  ColorOrMap const input = math->data.input.get();
  Rgb const L = math->data.multiplier.rgb.get(), N = math->data.additiveConstant.get();
  mMap = input.map;
  // Arithmetic on a constant needs no texture and is folded into one colour.
  if (!mMap) {
    mColor = L * input.color + N;
    return;
  }
  // A grey factor L fits several modes, tried in turn: pure multiplier, Subtract, Normal, Add. The
  // amount set first is the one Normal needs; the other branches replace it.
  if (std::abs(L.r - L.g) <= EXACT && std::abs(L.r - L.b) <= EXACT) {
    mMixAmount = L.r;
    if (isBlack(N)) {
      mMixAmount = 1;
      mMultiplier = L.r;
    } else if (L.r > EXACT && isUnit(N * (-1 / L.r))) {
      mMixMode = int(MixMode::Subtract);
      mMixAmount = 1;
      mMultiplier = L.r;
      mColor = N * (-1 / L.r);
    } else if (L.r < 1 && isUnit(N * (1 / (1 - L.r)))) {
      mColor = N * (1 / (1 - L.r));
    } else {
      mMixMode = int(MixMode::Add);
      // Dividing by the largest value brings amount and colour down to at most 1: L = 0.5 and N =
      // 3 give multiplier 3, amount 1/6 and colour 1. The floor of 1 leaves small values unscaled.
      float const largest = std::max({L.r, getLargest(N), 1.f});
      mMultiplier = largest;
      mMixAmount = L.r / largest;
      mColor = N * (1 / largest);
    }
    return;
  }
  if (isBlack(N)) {
    mMixMode = int(MixMode::MultiplyMix);
    mColor = L;
    normalise(*this);
    return;
  }
  // MultiplyMix has L = C * m and N = C * (1 - m), so L must be the same multiple of N in all
  // channels. If it is not, no mode fits and the whole arithmetic map becomes the texture. N is
  // not black here, so the division holds.
  float const ratio = getLargestMagnitude(L) / getLargestMagnitude(N);
  if (!isClose(L, N * ratio, CLOSE)) {
    mMap = source.map;
    return;
  }
  mMixMode = int(MixMode::MultiplyMix);
  // For L = (0.6, 0.3, 0) and N = (0.2, 0.1, 0) the ratio is 3, the amount 0.75 and the colour
  // (0.8, 0.4, 0). The colour comes from L or N depending on the ratio, so that the divisor is not
  // close to zero.
  mMixAmount = ratio / (1 + ratio);
  mColor = ratio >= 0.5f ? L * (1 / mMixAmount) : N * (1 / (1 - mMixAmount));
  normalise(*this);
}

C4DColorMixedMapSlot::C4DColorMixedMapSlot(MaterialMapSlot const& slot)
    : mMultiplier(slot.amount), mMixAmount(slot.mix), mMap(slot.map) {
  if (Rgb const* color = slot.value.getIf<Rgb>())
    mColor = *color;
  else if (float const* number = slot.value.getIf<float>())
    mColor = {*number, *number, *number};

  auto multiplyBy = [this](Rgb const& tint) {
    mMixMode = int(MixMode::Multiply);
    mColor = tint;
  };
  switch (slot.interpolation) {
    case Interpolation::Replace:
      mMixAmount = 1;
      break;
    case Interpolation::Mix:
      if (isClose(slot.tint, WHITE, EXACT)) break;
      // The way back writes MultiplyMix with equal value and tint, and this recognises it. A black
      // value beside another tint can only carry its colour in the tint, hence Multiply.
      if (!isClose(slot.tint, mColor, CLOSE) && isBlack(mColor))
        multiplyBy(slot.tint);
      else
        mMixMode = int(MixMode::MultiplyMix);
      break;
    case Interpolation::Add:
      // Multiply is written as Add with a black value and the colour as tint. An Add slot with
      // black and a white tint also lands here, with the same result: texture times amount.
      if (isBlack(mColor))
        multiplyBy(slot.tint);
      else
        mMixMode = int(MixMode::Add);
      break;
    case Interpolation::Subtract:
      // The slot means amount * (mix * T - value). Normally mix is drawn out: amount 2, mix 0.5
      // and value 0.2 become multiplier 1 and colour 0.4. With mix near 0 that would divide by
      // zero, so the negated colour is added instead.
      if (std::abs(slot.mix) < 1e-5f) {
        mMixMode = int(MixMode::Add);
        mColor = mColor * -1;
      } else {
        mMixMode = int(MixMode::Subtract);
        mMixAmount = 1;
        mMultiplier = slot.amount * slot.mix;
        mColor = mColor * (1 / slot.mix);
      }
      break;
  }
}

C4DColorMixedMapSlot::operator MaterialMapSlot() const {
  auto make = [this](Rgb const& value, Rgb const& tint, Interpolation interpolation, float mix) {
    return MaterialMapSlot(value, mMap, true, tint, mMultiplier, interpolation, mix);
  };
  if (!mMap) return make(mColor, WHITE, Interpolation::Mix, mMixAmount);
  switch (MixMode(mMixMode)) {
    case MixMode::Normal:
      return make(mColor, WHITE, Interpolation::Mix, mMixAmount);
    case MixMode::Add:
      return make(mColor, WHITE, Interpolation::Add, mMixAmount);
    case MixMode::Subtract:
      // Subtract weights the colour and not the texture, so the amount goes into the value and the
      // mix is 1. Converting back yields the weighted colour with amount 1.
      return make(mColor * mMixAmount, WHITE, Interpolation::Subtract, 1);
    case MixMode::Multiply:
      return make(Rgb(), mColor, Interpolation::Add, mMixAmount);
    case MixMode::MultiplyMix:
      return make(mColor, mColor, Interpolation::Mix, mMixAmount);
  }
  return make(mColor, WHITE, Interpolation::Replace, 1);
}

// The bump counts as enabled only once a shader is linked and the pool has made a map of it; each
// earlier return leaves it off. A null container is allowed, and a missing strength reads as 1.
BumpData parseC4DBumpSlot(MaterialPool& pool, ContainerWrapper const& container, int shaderId, int strengthId,
                          BaseThread* thread) {
  BumpData bump;
  bump.enabled = false;
  BaseList2D* const shader = container ? container->GetLink(shaderId, pool.getDocument(), NodeType::Shader) : nullptr;
  if (!shader) return bump;
  bump.intensity = float(container->GetFloat(strengthId, 1));
  Flags<ShaderFlag> const flags = Flags(ShaderFlag::NoColorConversion) | ShaderFlag::InitializeShader;
  EntityHolder<IMap> const map =
      pool.getShader(static_cast<BaseShader*>(shader), thread, flags, {MapProperties::Standard | MapProperties::Bump});
  if (!map) return bump;
  bump.enabled = true;
  bump.map = ColorOrMap(map);
  return bump;
}

}
