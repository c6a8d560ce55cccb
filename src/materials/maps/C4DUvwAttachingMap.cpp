/*
 * Looks up the place on the texture once and hands it to an inner map as the coordinates of the
 * shade point. Host shaders inside that map are made to use the same coordinates, through flags
 * and channel data that are changed for the time of the evaluation and then put back. The three
 * eval methods differ only in what they ask of the inner map.
 */
#include "materials/maps/C4DUvwAttachingMap.h"

#include "materials/maps/TextureSteps.h"
#include "renderer/MaterialPool.h"

namespace Kestal::Nubrix {

C4DUvwAttachingMap::C4DUvwAttachingMap(MaterialPool& pool, EntityHolder<IMap> const& inner)
    : mInner(ColorOrMap(inner)), mPool(&pool) {}

EntityHolder<IMap> C4DUvwAttachingMap::attach(MaterialPool& pool, EntityHolder<IMap> const& map) {
  // With this flag the map comes back without a wrapper.
  if (pool.getFlags().has(MaterialPool::Flag::NoHostShading)) return map;
  return makeEntity<C4DUvwAttachingMap>(pool, map);
}

template<class Evaluate>
auto C4DUvwAttachingMap::evaluate(IShadeContext const& context, bool needsTangents, Evaluate evaluate) const {
  // In these cases the inner map gets the context as it is, and the pool is not touched.
  if (mDetached || !mPool || context.getHitType() != HitType::Surface) return evaluate(context);

  ShaderMapper mapper(*mPool, context, nullptr);
  TexturePlace const place = findTexturePlace(context, mapper, needsTangents);
  ChannelData& channel = mapper.getChannelData();
  ObjectTexDataResolver& resolver = mapper.getResolver();
  // A copy, because the channel itself is a reference and changes below. Restoring it afterwards
  // lets such maps nest.
  ChannelData const outerChannel = channel;
  int const outerFlags = resolver.flags;

  // Host shaders inside take their coordinates from the point that the inner map hands on.
  TexData const* const texData = ShaderMapper::resolveTexData(*mPool, context, resolver);
  channel.vd = mapper.getVolumeData();
  channel.textureFlags = texData ? texData->flags : 1;
  // Added to the flags that are already set, after the place has been found.
  resolver.flags |= ObjectTexDataResolver::UvwFromCore;
  auto const result = evaluate(C4DUvwShadeContext(context, place));
  resolver.flags = outerFlags;
  channel = outerChannel;
  return result;
}

RgbAlpha C4DUvwAttachingMap::evalColorImpl(IShadeContext const& context, MapCache* cache) const {
  return evaluate(context, false, [&](IShadeContext const& point) { return mInner.evalColor(point, cache); });
}
MonoAlpha C4DUvwAttachingMap::evalMonoImpl(IShadeContext const& context, MapCache* cache) const {
  return evaluate(context, false, [&](IShadeContext const& point) { return mInner.evalMono(point, cache); });
}
// Bump is the one case that asks for tangents along with the place.
Dir C4DUvwAttachingMap::evalBumpImpl(IShadeContext const& context, MapCache* cache) const {
  return evaluate(context, true, [&](IShadeContext const& point) { return mInner.evalBump(point, cache); });
}

}
