#pragma once

#include "cinema/BaseList2D.h"

class BaseTag : public BaseList2D {
 public:
  CINEMA_NODE(BaseTag)
  static BaseTag* Alloc(Int32 type);
  BaseObject* GetObject() const;  // null when on none
};
// per-element data of an object: 5600 points, 5604 polygons, 5672 segments
class DataTag : public BaseTag {
 public:
  Int32 GetDataCount() const;
  void const* GetDataAddressR() const;  // Vector, PolygonCorners, SplineSegment
};
// one per polygon
struct CornerVectors {
  Vector a, b, c, d;
};
// 5671
class UVWTag : public DataTag {
 public:
  static UVWTag* Alloc(Int32 polygons);
  CornerVectors const* GetDataAddressR() const;
  CornerVectors* EditData();
};
// 5711
class NormalTag : public DataTag {
 public:
  static NormalTag* Alloc(Int32 polygons);
  CornerVectors const* GetDataAddressR() const;
  CornerVectors* EditData();
};
// 9000021
class VertexMapTag : public DataTag {
 public:
  static VertexMapTag* Alloc(Int32 points);
  Float32 const* GetDataAddressR() const;
  Float32* EditData();
};
// 5673 polygon selection
class SelectionTag : public BaseTag {
 public:
  BaseSelect* GetBaseSelect() const;
};
// 5616
class TextureTag : public BaseTag {
 public:
  BaseMaterial* GetMaterial(Bool ignoreDocument = false) const;  // false: only a material of the tag's own document
  void SetMaterial(BaseMaterial*);                               // null allowed
  Matrix GetMl() const;
  void SetMl(Matrix const&);  // texture matrix
};
