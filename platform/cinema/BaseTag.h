#pragma once

#include "cinema/BaseLink.h"
#include "cinema/BaseList2D.h"
#include "cinema/SharedArray.h"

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
  void const* GetDataAddressR() const;                    // Vector, PolygonCorners, SplineSegment
  virtual std::shared_ptr<void const> ShareData() const;  // keeps the elements as they are now, at their address

 protected:
  friend class BaseObject;
  // where the elements are: the tag's own array, or that of the object whose geometry it shows
  virtual Int32 GetElements(void const*& first) const;

 private:
  BaseObject const* mHolder = nullptr;
};
// elements of one kind, shared between copies until one side edits them
template<class T> class ArrayTag : public DataTag {
 public:
  Bool Resize(Int32 count) { return mElements.Resize(count); }
  Bool Assign(std::vector<T> const& elements) { return mElements.Assign(elements); }
  std::shared_ptr<void const> ShareData() const override { return mElements.Share(); }
  void CopyClassState(BaseList2D& dest, COPYFLAGS, AliasTrans*) const override {
    static_cast<ArrayTag&>(dest).mElements = mElements;
  }
  Bool WriteClassState(HyperFile& file) const override { return mElements.Write(file); }
  Bool ReadClassState(HyperFile& file, Int32) override { return mElements.Read(file); }

 protected:
  Int32 GetElements(void const*& first) const override {
    first = mElements.Read();
    return mElements.GetCount();
  }
  SharedArray<T> mElements;
};
// one per polygon
struct CornerVectors {
  Vector a, b, c, d;
};
// 5671
class UVWTag : public ArrayTag<CornerVectors> {
 public:
  static UVWTag* Alloc(Int32 polygons);
  CornerVectors const* GetDataAddressR() const;
  CornerVectors* EditData();
};
// 5711
class NormalTag : public ArrayTag<CornerVectors> {
 public:
  static NormalTag* Alloc(Int32 polygons);
  CornerVectors const* GetDataAddressR() const;
  CornerVectors* EditData();
};
// 9000021
class VertexMapTag : public ArrayTag<Float32> {
 public:
  static VertexMapTag* Alloc(Int32 points);
  Float32 const* GetDataAddressR() const;
  Float32* EditData();
};
// 5673 polygon selection
class SelectionTag : public BaseTag {
 public:
  BaseSelect* GetBaseSelect() const { return mSelection; }

  SelectionTag();
  ~SelectionTag() override;
  void CopyClassState(BaseList2D& dest, COPYFLAGS, AliasTrans*) const override;
  Bool WriteClassState(HyperFile&) const override;
  Bool ReadClassState(HyperFile&, Int32 level) override;

 private:
  BaseSelect* mSelection;
};
// 5616
class TextureTag : public BaseTag {
 public:
  static constexpr Int32 MaterialLink = 1010;                    // parameter with the link to it
  BaseMaterial* GetMaterial(Bool ignoreDocument = false) const;  // false: only a material of the tag's own document
  void SetMaterial(BaseMaterial*);                               // null allowed
  Matrix GetMl() const;
  void SetMl(Matrix const&);  // texture matrix

  void CopyClassState(BaseList2D& dest, COPYFLAGS, AliasTrans*) const override;
  Bool WriteClassState(HyperFile&) const override;
  Bool ReadClassState(HyperFile&, Int32 level) override;
  Bool ClassMessage(Int32 type, void* data) override;

 private:
  Matrix mMatrix{{}, {100, 0, 0}, {0, 100, 0}, {0, 0, 100}};
};
