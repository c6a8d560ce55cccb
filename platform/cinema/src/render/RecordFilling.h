#pragma once

#include <memory>
#include <vector>

#include "cinema/BaseTag.h"
#include "cinema/Memory.h"
#include "cinema/PolygonObject.h"
#include "cinema/RayTypes.h"

struct InstanceStep;

// Arrays from the host's allocator, freed with their owner.
struct HostFreeing {
  void operator()(void const* block) const { HostFree(const_cast<void*>(block)); }
};
template<class T> using HostArray = std::unique_ptr<T[], HostFreeing>;
// zero-filled; null when memory is exhausted or nothing is asked for
template<class T> HostArray<T> MakeHostArray(Int64 count) {
  return HostArray<T>(count > 0 ? static_cast<T*>(HostAllocClear(count * Int64(sizeof(T)))) : nullptr);
}

// Everything behind the pointers of one ray object. The record's own members may be overwritten by renderers, so what
// is to be freed stands here.
struct RecordData {
  std::shared_ptr<void const> geometry;              // the document's points and polygons, shared, not copied
  std::vector<std::shared_ptr<void const>> uvwData;  // the same for UVW tags
  HostArray<Vector> points;                          // none when the object's own points are in world space already
  HostArray<Int16> normals;
  HostArray<UChar> edgeFlags;
  HostArray<CornerVectors const*> uvws;
  HostArray<UInt32 const*> restrictions;
  std::vector<HostArray<UInt32>> restrictionBits;
  HostArray<RayInstance> instance;
  Vector boxCentre, boxRadius;  // in the object's own space
};

// The tags that dress an object: its own, or those of the nearest object above that has any.
struct Dress {
  BaseObject* owner = nullptr;  // of the texture tags; null when there are none
  std::vector<TextureTag*> textures;
  BaseTag* compositing = nullptr;
};
// The texture tags of the nearest object that has some. From the linked object of an instance the way up leads to the
// instance object. `ownerMatrix` tells where the owner stands for the record.
Dress FindDress(BaseObject* object, InstanceStep const* step, Matrix& ownerMatrix);
Vector GetDisplayColour(BaseObject const* object, BaseDocument* document);  // linear; of what has no material

// Bits, colours and buffer ids from the compositing tag, null = defaults.
void FillCompositing(RayObject& record, BaseTag const* tag, BaseDocument const* document);
// Texture slots, UVW and restriction lists. `ownerMatrix` is where the owner of the tags stands for this record. An
// instance that wears the same tags as its source shares the lists; null: no instance.
void FillTextures(RayObject& record, RecordData& data, BaseObject& object, Dress const& dress,
                  Matrix const& ownerMatrix, RayObject const* source);
// Points, polygons, normals, edge flags and bounds. The record's transformation must stand.
void FillPolygons(RayObject& record, RecordData& data, PolygonObject const& object);
void SetTransformation(RayObject& record, Matrix const& matrix);
// Bounds of a box in the space of `matrix`.
void SetBounds(RayObject& record, Matrix const& matrix, Vector const& centre, Vector const& radius);
