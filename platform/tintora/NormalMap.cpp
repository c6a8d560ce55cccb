/*
 * Turns a colour-coded normal into a bump vector, which is the change to add to the surface
 * normal. decode undoes gamma, flips and swapped channels for both the colour and the bump. After
 * that asInHost selects between two readings: one that uses the decoded components as they are,
 * and one that normalizes them and applies the multipliers. The methods rely on mPrepared, so
 * prepareForRendering comes first.
 */
#include "tintora/NormalMap.h"

#include "tintora/MapMath.h"

namespace Kestal {

void NormalMap::prepareForRendering() const {
  mPrepared.input = ColorOrMap::Evaluator(data.normalMap.get());
  mPrepared.multiplier = data.normalMultiplier.get();
  mPrepared.asInHost = data.asInHost.get();
  mPrepared.channel = data.mapChannel.get();
  mPrepared.flipR = data.flipR.get();
  mPrepared.flipG = data.flipG.get();
  mPrepared.swapRg = data.swapRg.get();
  mPrepared.gamma = data.gammaCorrection.get();
  mPrepared.additionalMultiplier = data.additionalBumpMultiplier.get();
  mPrepared.finalMultiplier = data.finalMultiplier.get();
  // At multiplier 0 an empty input takes the map's place, so a map without effect is not
  // evaluated.
  mPrepared.additional =
      ColorOrMap::Evaluator(mPrepared.additionalMultiplier != 0 ? data.additionalBumpMap.get() : ColorOrMap());
}

Rgb NormalMap::decode(IShadeContext const& context, MapCache* cache) const {
  RgbAlpha color = mPrepared.input.evalColor(context, cache);
  // Gamma comes before the flips, since 1 - c of a raised value differs from the raised 1 - c.
  if (mPrepared.gamma != 1) {
    float g = mPrepared.gamma;
    Float4 raised = powApprox(Float4{{color.r, color.g, color.b, color.a}}, Float4{{g, g, g, g}});
    color = RgbAlpha(Rgb(raised[0], raised[1], raised[2]), raised[3]);
  }
  if (mPrepared.flipR) color.r = 1 - color.r;
  if (mPrepared.flipG) color.g = 1 - color.g;
  // Swapping comes last, so flipR means the image's red: r = 0.2 and g = 0.6 with flipR and swapRg
  // end as r = 0.6 and g = 0.8.
  if (mPrepared.swapRg) std::swap(color.r, color.g);
  return color.getRgb();
}

RgbAlpha NormalMap::evalColorImpl(IShadeContext const& context, MapCache* cache) const {
  Rgb c = decode(context, cache);
  if (mPrepared.asInHost) return MapMath::finite(RgbAlpha(c, 1));
  float m = mPrepared.multiplier;
  // Scales the distance from the flat normal (0.5, 0.5, 1): a multiplier of 2 turns red 0.6 into
  // 0.7 and blue 0.9 into 0.8, and 0 gives the flat colour.
  return MapMath::finite(RgbAlpha({0.5f + m * (c.r - 0.5f), 0.5f + m * (c.g - 0.5f), 1 + m * (c.b - 1)}, 1));
}
MonoAlpha NormalMap::evalMonoImpl(IShadeContext const& context, MapCache* cache) const {
  return mPrepared.asInHost ? MapMath::meanOf(evalColorImpl(context, cache)) : mPrepared.input.evalMono(context, cache);
}

Dir NormalMap::evalBumpImpl(IShadeContext const& context, MapCache* cache) const {
  Dir additional = mPrepared.additional.evalBump(context, cache) * mPrepared.additionalMultiplier;
  Rgb c = decode(context, cache);
  if (mPrepared.asInHost) {
    Matrix33 const base = context.getBumpBase(mPrepared.channel);
    // Normalized, so the directions of U and V count but not the scale of the mapping.
    Dir const u = MapMath::normalized(base.getColumn(0)), v = MapMath::normalized(base.getColumn(1));
    Dir const normal = context.getNormal(NormalType::Host);
    // Flat (0.5, 0.5, 1) makes all three terms zero. The decoded vector keeps its length, and
    // neither multiplier nor finalMultiplier acts here.
    return MapMath::finite(additional + u * (2 * c.r - 1) + v * (2 * c.g - 1) + normal * (c.b - 1));
  }

  Dir normal = context.getNormal(NormalType::Shading);
  // Mid grey (0.5, 0.5, 0.5) decodes to length 0, and the division then gives NaN.
  Dir decoded(2 * c.r - 1, 2 * c.g - 1, 2 * c.b - 1), tangent = decoded * (1 / getLength(decoded));

  Dir term;
  // A colour that holds no direction leaves term at its default, so just the additional bump
  // remains.
  if (std::isfinite(tangent.x) && std::isfinite(tangent.y) && std::isfinite(tangent.z)) {
    Matrix33 base = context.getBumpBase(mPrepared.channel);
    Dir u = MapMath::normalized(base.getColumn(0)), v = MapMath::normalized(base.getColumn(1));
    Dir bent = MapMath::normalized(u * tangent.x - v * tangent.y + normal * tangent.z);
    // The difference from the normal is scaled, not the bent normal itself, so a flat texel adds
    // nothing at any multiplier.
    term = (bent - normal) * mPrepared.multiplier;
  }
  // The additional bump is also brought to a difference between unit vectors, so both parts are
  // alike in kind before they are summed and scaled.
  return MapMath::finite((MapMath::normalized(normal + additional) - normal + term) * mPrepared.finalMultiplier);
}

}
