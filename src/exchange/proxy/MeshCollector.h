#pragma once

#include <vector>

#include "cinema/Vector.h"
#include "conversion/MeshChannels.h"

class BaseDocument;
class BaseList2D;
class BaseObject;
class PolygonObject;

namespace Kestal::Nubrix {

// A mesh where it stands in the picture, once for every instance that shows it.
struct PlacedMesh {
  PolygonObject* mesh;
  Matrix place;
  InstancePath shownBy;
};

// The meshes that renders make of objects, now. The document's caches are built.
class MeshCollector {
 public:
  // Collecting ends early once the meshes would take more memory than this.
  MeshCollector(BaseDocument& document, int64_t freeMemory) : mDocument(document), mFreeMemory(freeMemory) {}

  // The object without its children. `isPicked`: also when renders leave it out, but not what they leave out below it.
  void add(BaseObject&, bool isPicked);
  bool isTooLarge() const;

  std::vector<PlacedMesh> meshes;
  std::vector<BaseObject*> missing;  // proxies and volumes, whose caches only stand for them in views

 private:
  void visit(BaseObject&, int mode, bool withChildren);
  void followInstance(BaseObject&, int mode);
  void addMesh(PolygonObject&);
  bool isOnRenderedLayer(BaseObject&) const;

  BaseDocument& mDocument;
  int64_t const mFreeMemory;
  int64_t mSize = 0, mCornerCount = 0;
  std::vector<BaseObject*> mPath;  // those being visited, with all above the first
  std::vector<BaseObject*> mPicked;
  BaseList2D const* mPickedLayer = nullptr;  // counts even when it is left out
  InstancePath mShownBy;
  Matrix mToWorld;
};

}
