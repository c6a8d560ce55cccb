#pragma once

#include <map>
#include <memory>
#include <span>
#include <vector>

#include "cinema/PolygonObject.h"
#include "cinema/src/render/RecordFilling.h"
#include "cinema/src/views/ViewScene.h"
#include "cinema/src/views/ViewTexture.h"

// Surfaces as views shade them: snapshots, which nobody's edits change. Made on the main thread, read by any.

// The polygons of a mesh. As long as this lives, an edit gives the mesh another place for them.
struct ViewShape {
  std::shared_ptr<void const> geometry;
  Vector const* points;
  PolygonCorners const* polygons;
  Int32 pointCount, polygonCount;
  std::vector<maxon::Vec3<Float32>> normals;  // four per polygon; none: it is flat
  std::vector<PolygonRun> runs;               // all polygons as one, then short ones
  UInt32 smoothing;                           // the state of what the normals depend on
};

// A material on a surface.
struct ViewCoat {
  BaseMaterial* material;  // as an address; drawing with programs asks it on the main thread
  UInt32 materialState;
  std::shared_ptr<ViewTexture const> texture;  // null: plain
  std::shared_ptr<ViewTexture const> ball;     // the preview of glass and metals, which have no colour of their own
  Vector color;                                // linear
  Float alpha;                                 // without a texture
  Bool isCut;                                  // holes show the coats below; glass shows what is behind the surface
  TexData place;                               // how the texture lies there
  CornerVectors const* uvws;                   // one per polygon; null: none
  std::span<UInt32 const> polygons;            // bits of those that it covers; empty: all
  Bool operator==(ViewCoat const& other) const;
  Bool IsTiled() const { return place.flags & 1; }
  Bool IsEverywhere() const { return polygons.empty() && place.side == 0 && IsTiled(); }
};

struct ViewSurface {
  std::shared_ptr<ViewShape const> shape;
  Matrix place;
  std::vector<ViewCoat> coats;  // the upper one first
  Vector color;                 // linear, where no coat is
  Bool isSelected, isTransparent;
  UInt64 program = 0;    // how its material's program looks that draws it; 0: none does
  UInt32 firstFace = 0;  // each polygon has two
  RecordData data;       // behind the coats' pointers

  Bool IsFloor() const { return !shape->geometry; }  // which nobody edits
  Bool StandsAs(ViewSurface const& other) const { return shape == other.shape && place == other.place; }
  Bool LooksAs(ViewSurface const& other) const {
    return color == other.color && isSelected == other.isSelected && isTransparent == other.isTransparent &&
           program == other.program && coats == other.coats;
  }
};

// What is shown by its edges only.
struct ViewWire {
  std::vector<std::pair<Vector, Vector>> lines;  // in the world
  Vector color;                                  // linear
  Bool isSelected;
};

// Finds the surfaces of a document, and keeps what the next picture can use again.
class ViewSurfaces {
 public:
  std::vector<ViewSurface> Find(BaseDocument& document, RayWalk const& walk);
  std::vector<ViewWire> const& GetWires() const { return mWires; }  // found beside the surfaces

 private:
  struct KeptPicture {
    Int32 bitmap = 0;  // its number
    std::shared_ptr<ViewTexture const> texture;
    void Take(BaseBitmap* shown, BaseDocument const* document);
  };
  struct KeptLook {
    KeptPicture flat, ball;
  };
  std::shared_ptr<ViewShape const> GetShape(PolygonObject const* mesh);
  KeptLook const& GetLook(BaseMaterial& material, BaseDocument const& document);
  void PutOn(ViewSurface& surface, ListedObject const& listed, BaseDocument& document);

  std::vector<ViewWire> mWires;
  // What was used last time, and what is used now.
  std::map<PolygonObject const*, std::shared_ptr<ViewShape const>> mFormerShapes, mShapes;
  std::map<BaseMaterial const*, KeptLook> mFormerLooks, mLooks;
};
