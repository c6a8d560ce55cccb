#pragma once

#include "kestal/DataSource.h"
#include "tintora/IMap.h"
#include "tintora/UvMapper.h"

namespace Kestal {

class TextureImage;  // the loaded image, shared by all maps of one source and gamma

class TextureMap : public EntityClass<TextureMap, IMap> {
 public:
  enum class InterpolationMode : int { Linear, Cubic, Nearest };
  enum class Transformation : int { Crop = 0, Place = 1 };
  struct Data : DataObject<Data> {
    Property<EntityHolder<IDataSource>> dataSource{"dataSource"};
    Property<EntityHolder<UvMapper>> uvMapper{"uvMapper"};  // a new map makes its own
    Property<InterpolationMode> interpolation{"interpolation", InterpolationMode::Linear};
    // footprints below this share of a texel are not filtered
    Property<float> filterThreshold{"filterThreshold", 0.01f};
    Property<bool> regionEnabled{"regionEnabled", false};
    Property<Transformation> transformation{"transformation", Transformation::Crop};
    Property<Vector2> regionStart{"regionStart", Vector2()};
    Property<Vector2> regionEnd{"regionEnd", Vector2(1, 1)};
    // false: texels as they are, and slopes a pixel wide, as hosts sample their images
    Property<bool> filtered{"filtered", true};
    Property<Optional<float>> gamma{"gamma"};     // empty: integer images sRGB, float images linear
    Property<int> monoSource{"monoSource", 0};    // 0 average, 1 alpha, 2 brightness for the eye, 3 none (0)
    Property<int> bumpSource{"bumpSource", 0};    // 0 as monoSource, 1 average
    Property<int> colorSource{"colorSource", 0};  // 0 RGB; as grey: 1 alpha, 2 average, 3 brightness for the eye
    Property<int> alphaSource{"alphaSource", 0};  // 0 image alpha, 1 average, 2 none (1)
  } data;
  // error names the file and the reason; that of damaged pixels comes when they are read
  struct Texture {
    bool loaded = false;
    String error;
    int width = 0, height = 0;
  };
  TextureMap();
  // Whoever asks first, from any thread, opens the file and has its pixels read meanwhile, once per source and gamma in
  // the process.
  Texture getTexture() const;
  bool waitForImage(int64_t ms) const;  // false: it is still being read
  // The preparation waits for the pixels. Or else the map may show grey until it is prepared again.
  bool showsGreyMeanwhile = false;
  enum class Shown : int { Nothing, Grey, Image };
  Shown getShown() const { return mShown; }  // by the last preparation; any thread

  // For whoever knows the point's coordinates and how far they move across a pixel; prepared
  RgbAlpha evalColorAt(IShadeContext const&, Pos const& uvw, Pos const& dUvw) const;
  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override;
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override;
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override;
  void prepareForRendering() const override;

 private:
  struct Prepared {
    SharedPtr<TextureImage> image;
    EntityHolder<UvMapper> mapper;
    bool repeatsU = true, repeatsV = true;
    InterpolationMode interpolation = InterpolationMode::Linear;
    Transformation transformation = Transformation::Crop;
    bool regionEnabled = false;
    Vector2 regionStart, regionEnd{1, 1};
    float filterThreshold = 0;
    bool filtered = true, isBlurred = false;
    int monoSource = 0, bumpSource = 0, colorSource = 0, alphaSource = 0;
  };
  struct Place;
  bool locate(IShadeContext const&, Place&) const;
  bool locate(IShadeContext const&, UvMapper::Result const&, Place&) const;
  float getFilterShare(IShadeContext const&) const;
  RgbAlpha selectChannels(RgbAlpha const& texel) const;
  RgbAlpha lookUp(Place const&) const;
  mutable Prepared mPrepared;
  SharedPtr<TextureImage> getImage() const;
  mutable SimpleLock mImageLock;
  mutable SharedPtr<TextureImage> mImage;
  mutable std::atomic<Shown> mShown{Shown::Nothing};
};

}
