/*
 * Decides which of the stacked texture tags show at a point and mixes layers by their amounts. The
 * blend maps and the exit opacity map share state in the resolver of the calling thread: a tag
 * that covers the point sets the covered flag and, on a surface hit, attaches its texture mapping
 * for the maps evaluated after it. The exit opacity map reads that flag later, so both must run on
 * the same thread and in this order. LayeredMapC4D needs none of this state, while the
 * displacement map attaches a mapping for a single evaluation and then resets it.
 */
#include "materials/maps/MaterialStackMaps.h"

#include <algorithm>

#include "renderer/MaterialPool.h"

namespace Kestal::Nubrix {

namespace {

// mSide takes the side from the texture data as a plain number and is compared with these values,
// so their order must not change.
enum Side : uint8_t { BothSides, FrontOnly, BackOnly };

RgbAlpha toGrey(MonoAlpha const& value) { return {Rgb(value.value, value.value, value.value), 1}; }

// Any thread that shades has its resolver; null when the pool does not render.
ObjectTexDataResolver* findResolver(MaterialPool const& pool) {
  SharedMaterialTLS::SharedData const* const entry = pool.getSharedTls().getCurrentThreadData();
  return entry ? entry->resolver : nullptr;
}

// Whether a texture tag covers the point, as the coverages that were asked there say.
bool& getCovered(ObjectTexDataResolver& resolver, IShadeContext const& context) {
  // The result refers to the resolver's own record, so that callers can write the flag as well as
  // read it.
  return resolver.getActiveMapping(vectorCast<::Vector>(context.getWorldPosition())).isCovered;
}

float clampToUnit(float value) { return std::clamp(value, 0.f, 1.f); }

// A weight of a layer: the map's part is limited before it is mixed with the constant, and the result again.
float getAmount(MaterialMapSlot::Evaluator const& slot, IShadeContext const& context, MapCache* cache) {
  // A plain constant is returned without the limits that the textured cases get.
  if (!slot.map) return slot.constantMono;
  // evalMonoImpl is called directly on the map, so the preparation has to happen here first.
  slot.map->ensurePrepared();
  MonoAlpha const value = slot.map->evalMonoImpl(context, cache);
  // The map's alpha scales the weight. With Mix, a tinted value of 0.8, alpha 0.5 and weight 1
  // over a constant of 0.2 give 0.4 + 0.1 = 0.5.
  float const tinted = clampToUnit(slot.multiplier[3] * value.value), weight = value.alpha * slot.weight;
  switch (MaterialMapSlot::Interpolation(slot.type)) {
    // The weight, and with it the map's alpha, has no effect here.
    case MaterialMapSlot::Interpolation::Replace:
      return tinted;
    case MaterialMapSlot::Interpolation::Mix:
      return clampToUnit(tinted * weight + slot.constantMono * (1 - weight));
    case MaterialMapSlot::Interpolation::Add:
      return clampToUnit(slot.constantMono + tinted * weight);
    case MaterialMapSlot::Interpolation::Subtract:
      return clampToUnit(tinted * weight - slot.constantMono);
  }
  KESTAL_STOP();
}

// From the top down, until nothing shines through. `evaluate` gives the value of one layer.
template<class Value, class Evaluate>
Value blendLayers(Stack<MaterialMapSlot::Evaluator> const& amounts, IShadeContext const& context, MapCache* cache,
                  Evaluate evaluate) {
  constexpr float NOTHING = 1e-6f;
  Value result{};
  float rest = 1;
  for (int i = amounts.size() - 1; i >= 0 && rest >= NOTHING; --i) {
    float const amount = getAmount(amounts[i], context, cache);
    // A layer with practically no amount is skipped before its value is evaluated.
    if (amount <= NOTHING) continue;
    // Each layer gets only what those above let through: a top amount of 0.25 takes a quarter, a
    // full layer beneath it takes 0.75, and then rest is 0 and the loop ends. A rest left over
    // after the lowest layer is not distributed, so the sum is then weaker.
    result = result + evaluate(i) * (rest * amount);
    rest *= 1 - amount;
  }
  return result;
}

}

// --- MaterialStackBlendMap

MaterialStackBlendMap::MaterialStackBlendMap() : EntityClass(nullptr) {}

// Covers every point that it is asked for while a resolver exists: the defaults of the other
// fields mean both sides and no limits.
MaterialStackBlendMap::MaterialStackBlendMap(ShaderMappingHelper const& helper, int mappingIndex, int texDataIndex)
    : EntityClass(helper.pool), mBlend(MaterialMapSlot(Rgb(1, 1, 1))), mMapping{mappingIndex, texDataIndex} {}

MaterialStackBlendMap::MaterialStackBlendMap(ShaderMappingHelper const& helper, TexData const& texData,
                                             int mappingIndex, int texDataIndex, bool clearsActive,
                                             MaterialMapSlot::Evaluator const& blend)
    : EntityClass(helper.pool),
      mBlend(blend),
      mMapping{mappingIndex, texDataIndex},
      mSide(texData.side),
      mClearsActive(clearsActive) {
  constexpr int TILED = 1;
  bool const isTiled = texData.flags & TILED;
  // A limit of 0 or less means endless in that direction. Without the flag the texture is held to
  // the single tile from 0 to 1; with it, repeats of 3 and 0 allow u from 0 to 3 and any v.
  mLimitU = isTiled ? texData.repeatU : 1;
  mLimitV = isTiled ? texData.repeatV : 1;
  mUnbounded = mLimitU <= 0 && mLimitV <= 0;
}

RgbAlpha MaterialStackBlendMap::evalColorImpl(IShadeContext const& context, MapCache* cache) const {
  return toGrey(evalMonoImpl(context, cache));
}

MonoAlpha MaterialStackBlendMap::evalMonoImpl(IShadeContext const& context, MapCache* cache) const {
  ObjectTexDataResolver* const resolver = mDetached || !mPool ? nullptr : findResolver(*mPool);
  // Without a resolver there is no flag to write and no mapping to attach, so the tag counts as
  // transparent.
  if (!resolver) return {0, 1};
  if (!isCovered(context)) {
    // Only a map made with clearsActive resets what an earlier evaluation left in the flag. The
    // others must leave it alone, or they would wipe out the coverage by a tag that was asked
    // before them.
    if (mClearsActive) getCovered(*resolver, context) = false;
    return {0, 1};
  }
  // The tag's opacity and the maps of its material are evaluated next: with the tag's mapping.
  getCovered(*resolver, context) = true;
  // This has to come before mBlend is evaluated, whose textures may need the mapping. The mapping
  // stays attached after the return.
  if (context.getHitType() == HitType::Surface) ShaderMapper::attachMapping(context, *resolver, mMapping);
  return {mBlend.evalMono(context, cache), 1};
}

bool MaterialStackBlendMap::isCovered(IShadeContext const& context) const {
  // The side is tested first because it needs no texture mapping.
  if (mSide == Side::FrontOnly && context.isBacksideHit()) return false;
  if (mSide == Side::BackOnly && !context.isBacksideHit()) return false;
  if (mUnbounded) return true;
  // The tag's own mapping is passed in, since it is not attached until this test has succeeded.
  ShaderMapper mapper(*mPool, context, nullptr, &mMapping);
  mapper.resolveTextureMapping(context);
  auto isInside = [](double coordinate, double limit) {
    // Both borders count as inside, so with a limit of 1 the coordinates 0 and 1 are covered.
    return limit <= 0 || (coordinate >= 0 && coordinate <= limit);
  };
  ::Vector const& uvw = mapper.getChannelData().position;
  return isInside(uvw.x, mLimitU) && isInside(uvw.y, mLimitV);
}

// --- MaterialStackExitOpacityMap

MaterialStackExitOpacityMap::MaterialStackExitOpacityMap() : EntityClass(nullptr) {}
MaterialStackExitOpacityMap::MaterialStackExitOpacityMap(MaterialPool& pool) : EntityClass(&pool) {}

RgbAlpha MaterialStackExitOpacityMap::evalColorImpl(IShadeContext const& context, MapCache* cache) const {
  return toGrey(evalMonoImpl(context, cache));
}
MonoAlpha MaterialStackExitOpacityMap::evalMonoImpl(IShadeContext const& context, MapCache*) const {
  ObjectTexDataResolver* const resolver = mDetached || !mPool ? nullptr : findResolver(*mPool);
  // A tag whose opacity is 0 still counts as covering, because the flag is set before the opacity
  // is evaluated. Without a resolver the answer is 0, as for a covered point.
  return {resolver && !getCovered(*resolver, context) ? 1.f : 0.f, 1};
}

// --- LayeredMapC4D

LayeredMapC4D::LayeredMapC4D(Stack<MaterialMapSlot> const& values, Stack<MaterialMapSlot> const& amounts) {
  // Entry i of both stacks forms one layer, so there must be at least as many values as amounts.
  for (MaterialMapSlot const& value : values) mValues.push_back(MaterialMapSlot::Evaluator(value));
  for (MaterialMapSlot const& amount : amounts) mAmounts.push_back(MaterialMapSlot::Evaluator(amount));
}

RgbAlpha LayeredMapC4D::evalColorImpl(IShadeContext const& context, MapCache* cache) const {
  return {blendLayers<Rgb>(mAmounts, context, cache, [&](int i) { return mValues[i].evalColor(context, cache); }), 1};
}
MonoAlpha LayeredMapC4D::evalMonoImpl(IShadeContext const& context, MapCache* cache) const {
  return {blendLayers<float>(mAmounts, context, cache, [&](int i) { return mValues[i].evalMono(context, cache); }), 1};
}

// --- DisplacmentMappingAttachmentMap

DisplacmentMappingAttachmentMap::DisplacmentMappingAttachmentMap(MaterialMapSlot::Evaluator const& slot,
                                                                 MaterialPool& pool, int mappingIndex, int texDataIndex)
    : mSlot(slot), mPool(&pool), mMapping{mappingIndex, texDataIndex} {}

template<class Evaluate>
auto DisplacmentMappingAttachmentMap::evaluateAttached(IShadeContext const& context, Evaluate evaluate) const {
  // Unlike the blend map, this attaches the mapping for every type of hit. Without a resolver the
  // slot is evaluated with no mapping attached.
  ObjectTexDataResolver* const resolver = mPool ? findResolver(*mPool) : nullptr;
  if (resolver) ShaderMapper::attachMapping(context, *resolver, mMapping);
  auto const result = evaluate();
  // The reset comes after the result is computed, so that maps evaluated later do not pick up the
  // mapping of this displacement.
  if (resolver) resolver->resetActiveMapping();
  return result;
}

RgbAlpha DisplacmentMappingAttachmentMap::evalColorImpl(IShadeContext const& context, MapCache* cache) const {
  return {evaluateAttached(context, [&] { return mSlot.evalColor(context, cache); }), 1};
}
MonoAlpha DisplacmentMappingAttachmentMap::evalMonoImpl(IShadeContext const& context, MapCache* cache) const {
  return {evaluateAttached(context, [&] { return mSlot.evalMono(context, cache); }), 1};
}

}
