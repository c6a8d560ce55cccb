/*
 * Keeps a shared texture's answers in the cache that the caller passes, so that another map with
 * the same key reads them instead of evaluating again. Answers are packed into four floats and
 * unpacked on return; without a cache each call evaluates.
 */
#include "materials/maps/SharedShaderMap.h"

namespace Kestal::Nubrix {

namespace {

// Added to the key, so keys of different textures must lie at least 3 apart: the mono of key 10 is
// stored under 11, where a texture with key 11 would look for its colour.
enum Answer { Color, Mono, Bump };

template<class F> Float4 evaluateOnce(MapCache* cache, uint64_t key, F const& evaluate) {
  if (Float4 const* const known = cache ? cache->find(key) : nullptr) return *known;
  // The texture gets the same cache and may add to it, so the result is stored only when it is
  // complete.
  Float4 const value = evaluate();
  if (cache) cache->add(key, value);
  return value;
}

}

RgbAlpha SharedShaderMap::evalColorImpl(IShadeContext const& context, MapCache* cache) const {
  Float4 const value = evaluateOnce(cache, mKey + Color, [&]() -> Float4 {
    RgbAlpha const color = mTexture.evalColor(context, cache);
    return {{color.r, color.g, color.b, color.a}};
  });
  return {{value[0], value[1], value[2]}, value[3]};
}

MonoAlpha SharedShaderMap::evalMonoImpl(IShadeContext const& context, MapCache* cache) const {
  Float4 const value = evaluateOnce(cache, mKey + Mono, [&]() -> Float4 {
    MonoAlpha const mono = mTexture.evalMono(context, cache);
    return {{mono.value, mono.alpha}};
  });
  return {value[0], value[1]};
}

Dir SharedShaderMap::evalBumpImpl(IShadeContext const& context, MapCache* cache) const {
  Float4 const value = evaluateOnce(cache, mKey + Bump, [&]() -> Float4 {
    Dir const bump = mTexture.evalBump(context, cache);
    return {{bump.x, bump.y, bump.z}};
  });
  return {value[0], value[1], value[2]};
}

}
