#pragma once

#include <memory>
#include <span>

#include "cinema/VolumeData.h"
#include "cinema/src/views/ViewSurface.h"

// What shines on everything in a view.
struct ViewLights {
  std::vector<RayLight> lights;
  Float ambient;            // from everywhere, a little more from above
  Bool isDocuments = true;  // false: it has none, and one shines from the camera
};

// Half of a polygon, in the world.
struct ViewFace {
  ViewFace(ViewSurface const& surface, UInt32 face);  // counted within the surface
  // The texture's place on its corners, when it runs evenly between them: flat, cubic and by coordinates.
  Bool GetEvenUvs(ViewCoat const& coat, VolumeData const& volume, Vector uvs[3]) const;
  Bool IsCoveredBy(ViewCoat const& coat) const;

  Int32 polygon;
  std::array<Int32, 3> corners;
  Vector points[3], normal, normals[3];  // of length 1
};

// How one face after the other looks. Each thread has its own.
class FaceShader {
 public:
  FaceShader(BaseView::Projection const& view, ViewLights const& lights);
  void Take(ViewSurface const& surface, UInt32 face);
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
  struct Look {
    Vector color, mirrored;  // what the lights shine on, and what shows already how it is lit
    Float alpha;
  };
  Look GetLook(Float x, Float y, Float scale, Vector const& position, Vector const& normal) const;
  Bool Find(Coat const& coat, Float x, Float y, Float scale, Vector& uv, Float& reach) const;
  Vector GetPosition(Float x, Float y) const;

  BaseView::Projection const& mView;
  ViewLights const& mLights;
  Volume mVolume;

  ViewSurface const* mSurface = nullptr;
  Run mOne, mPosition[3], mNormal[3];
  Vector mFlatNormal;
  Float mSide = 1;  // -1: its back is seen
  std::vector<Coat> mCoats;
};
