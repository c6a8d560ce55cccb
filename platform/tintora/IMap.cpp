/*
 * Holds what maps have in common: a small cache for one shading point, preparation on first use,
 * and evaluators that answer from a constant or a map. An evaluator with a map first makes sure
 * that it is prepared, then forwards the call. Preparation runs under a lock, because several
 * threads may reach the same map at once.
 */
#include "tintora/IMap.h"

#include <bit>

#include "tintora/MapMath.h"

namespace Kestal {

String const& IMap::CLASS_NAME = Entity::registerAbstractClass(EntityClassInfo::make<IMap>());

Float4 const* MapCache::find(uint64_t key) const {
  // If a key was added twice, the first entry answers.
  for (int i = 0; i < mCount; ++i)
    if (mEntries[i].key == key) return &mEntries[i].value;
  return nullptr;
}

void MapCache::add(uint64_t key, Float4 const& value) {
  if (mCount < CAPACITY) mEntries[mCount++] = {key, value};
}

Optional<OptimizedMap> IMap::tryToOptimize() const { return {}; }

void IMap::ensurePrepared() const {
  // Acquire pairs with the release below: a thread that sees true also sees all that
  // prepareForRendering wrote.
  if (mPrepared.load(std::memory_order_acquire)) return;
  std::lock_guard lock(mLock);
  // Another thread may have finished the work while this one waited for the lock.
  if (mPrepared.load(std::memory_order_relaxed)) return;
  prepareForRendering();
  // Set last, so if prepareForRendering throws, the flag stays false and the next caller tries
  // again.
  mPrepared.store(true, std::memory_order_release);
}

void IMap::invalidatePreparation() const { mPrepared.store(false, std::memory_order_release); }

ColorOrMap::Evaluator::Evaluator() {
  float unset = std::bit_cast<float>(0x7FA00000);
  constantColor = RgbAlpha(Rgb(unset, unset, unset), unset);
}

ColorOrMap::Evaluator::Evaluator(ColorOrMap const& source)
    : constantColor(source.color, source.color.a), constantMono{source.color.getMean(), source.color.a} {
  // Colours are opaque unless they say otherwise: a map of plain colours would not show on a surface.
  if (source.color.a == 0) constantColor.a = constantMono.alpha = 1;
  // A map that is switched off is left out, and the constant answers.
  if (source.hasMap()) map = source.map;
}

RgbAlpha ColorOrMap::Evaluator::evalColor(IShadeContext const& context, MapCache* cache) const {
  if (!map) return constantColor;
  map->ensurePrepared();
  return map->evalColorImpl(context, cache);
}

MonoAlpha ColorOrMap::Evaluator::evalMono(IShadeContext const& context, MapCache* cache) const {
  if (!map) return constantMono;
  map->ensurePrepared();
  return map->evalMonoImpl(context, cache);
}

Dir ColorOrMap::Evaluator::evalBump(IShadeContext const& context, MapCache* cache) const {
  if (!map) return {};
  map->ensurePrepared();
  return map->evalBumpImpl(context, cache);
}

void serializeValue(SerializationVisitor& visitor, ColorOrMap& value) {
  visitor.value(L"color", value.color);
  visitor.value(L"map", value.map);
  visitor.value(L"useMap", value.useMap);
}

}
