#pragma once

#include "foundation/Stack.h"
#include "materials/maps/AbstractCinemaMap.h"
#include "tintora/TextureMap.h"
#include "tintora/UvwShadeContext.h"

namespace Kestal::Nubrix {

// Lays images on surfaces as the host's texture mapping says. Several images are the tiles of one texture: each covers
// a unit square of the coordinates, and the tiles repeat.
class NubrixBitmap : public EntityClass<NubrixBitmap, AbstractCinemaMap> {
 public:
  // What one number is taken from.
  enum class Channel : int { None = 0, Alpha = 1, Average = 2, Luminance = 3 };
  struct Config {
    Channel mono = Channel::Luminance, alpha = Channel::None;
    Channel color = Channel::None;  // None: the colour itself
    float exposure = 0;             // stops
    int columns = 1, rows = 1;      // of tiles
    AffineTm uvTransform;           // before the tiles are found; v runs upwards
  };
  using Tiles = Stack<EntityHolder<TextureMap>>;  // row by row from the lowest; an empty tile is black

  NubrixBitmap() = default;
  NubrixBitmap(Tiles const&, Config const&, MaterialPool*);  // no pool: for the host alone

  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override;
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override;
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override;
  ::Vector evalOutput(ChannelData&) const override;
  EntityHolder<IMap> getMapVariation(MapVariation, SharedPtr<VirtualTexData>) const override;

  // The bitmap's own alpha as a grey map, for the host's layers and materials; empty: it has none.
  static EntityHolder<IMap> getAlphaMap(EntityHolder<IMap> const& bitmap);

 private:
  class AlphaMap;
  void findPlace(IShadeContext const&, bool needsTangents, TexturePlace&) const;
  TextureMap const* findTile(Pos& uvw) const;  // and the place on it; null: black
  TextureMap const* findTexel(IShadeContext const&, bool needsTangents, TexturePlace&) const;
  RgbAlpha getTexel(IShadeContext const&) const;
  Rgb getColor(RgbAlpha const& texel) const;

  Tiles mTiles;
  Config mConfig;
  float mMultiplier = 1;
  MaterialPool* mPool = nullptr;
  SharedPtr<VirtualTexData> mVirtualTexData;  // set in a variation for another texture space
};

}
