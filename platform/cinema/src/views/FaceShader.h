#pragma once

#include <memory>
#include <span>

#include "cinema/VolumeData.h"
#include "cinema/src/views/ViewSurface.h"

// What shines on everything in a view.
struct ViewLights {
  std::vector<RayLight> lights;
  Float ambient;  // from everywhere, a little more from above
};

// How one face after the other looks. Each thread has its own.
class FaceShader {
 public:
  FaceShader(BaseView::Projection const& view, ViewLights const& lights);
  void Take(ViewSurface const& surface, UInt32 face);  // counted within the surface
  // At a place in the picture; linear.
  Vector Shade(Float x, Float y, Float& alpha);

 private:
  // A value that runs evenly over the face: divided by that of 1, it is the one at a pixel.
  struct Run {
    Float perColumn = 0, perRow = 0, start = 0;
    void Add(Vector const& corner, Float value) {
      perColumn += corner.x * value, perRow += corner.y * value, start += corner.z * value;
    }
    Float At(Float x, Float y) const { return perColumn * x + perRow * y + start; }
  };
  struct Coat {
    ViewCoat const* coat;
    Bool isEven;
    Run u, v;
  };
  struct Volume {
    VolumeData* data = VolumeData::Alloc();
    Volume() = default;
    Volume(Volume const&) = delete;
    ~Volume() { VolumeData::Free(data); }
  };
  Vector GetColor(Float x, Float y, Float scale, Float& alpha) const;
  Bool Find(Coat const& coat, Float x, Float y, Float scale, Vector& uv, Float& reach) const;
  Vector GetPosition(Float x, Float y) const;

  BaseView::Projection const& mView;
  ViewLights const& mLights;
  Volume mVolume;

  ViewSurface const* mSurface = nullptr;
  Run mOne, mPosition[3], mNormal[3];
  Vector mFlatNormal;
  std::vector<Coat> mCoats;
};

// The texture's place on three corners of a polygon, when it runs evenly between them: flat, cubic and by coordinates.
Bool GetEvenUvs(ViewCoat const& coat, Int32 polygon, std::array<Int32, 3> const& corners, Vector const world[3],
                Vector const& normal, VolumeData const& volume, Vector uvs[3]);
