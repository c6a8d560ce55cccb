#pragma once

#include <array>
#include <vector>

#include "cinema/BaseContainer.h"
#include "cinema/BaseLink.h"
#include "cinema/DescID.h"

class CustomDataType {
 public:
  virtual ~CustomDataType();
};
// type 1 Bool flag, 15 Int32, 19 Float, 130 String; ends with {-1, nullptr, 0}; also used by parameter GUIs
struct CustomProperty {
  Int32 key;
  char const* identifier;
  Int32 type;
};
class CustomDataTypeClass : public BaseData {
 public:
  virtual Int32 GetId() = 0;
  virtual CustomDataType* AllocData() = 0;     // null when out of memory
  virtual void FreeData(CustomDataType*) = 0;  // null allowed
  virtual Bool CopyData(CustomDataType const* src, CustomDataType* dst, AliasTrans*) = 0;
  virtual Int32 Compare(CustomDataType const* a, CustomDataType const* b) = 0;  // 0 equal
  virtual Bool WriteData(CustomDataType const*, HyperFile*) = 0;
  virtual Bool ReadData(CustomDataType*, HyperFile*, Int32 level) = 0;  // level = disk level at the time of writing
  virtual char const* GetResourceSym();                                 // name in description files; null = none
  virtual CustomProperty const* GetProperties();            // flags a description file may set on the parameter
  virtual void GetDefaultProperties(BaseContainer& entry);  // start values of a description entry of this type
};
CustomDataTypeClass* FindCustomDataType(Int32 id);  // null when unknown
// behind the public register call; keeps the object
Bool AddCustomDataType(CustomDataTypeClass*, String const& name, Int32 info, Int32 diskLevel);

// trivially copyable
struct GradientKnot {
  Vector colour;
  Float brightness = 1;
  Float position = 0;
  Float bias = 0.5;
  Int32 index = 0;
  Int32 interpolation = 3;
};
// 1000481; knots in insertion order
class Gradient : public CustomDataType {
 public:
  static Gradient* Alloc();
  static void Free(Gradient*&);
  Int32 GetKnotCount() const;
  GradientKnot GetKnot(Int32) const;
  Int32 InsertKnot(GradientKnot const&);
  void FlushKnots();
  void SetKnot(Int32, GradientKnot const&);
  void RemoveKnot(Int32);
  Vector GetColour(Float position) const;  // between neighbours by position; ends hold; no knots: black

  Bool operator==(Gradient const&) const;
  Bool Write(HyperFile&) const;
  Bool Read(HyperFile&);

 private:
  std::vector<GradientKnot> mKnots;
};
enum class CustomSplineKnotInterpolation : Int32 { Bezier = 0, Linear = 1, Cubic = 2 };
// tangents relative to the position
struct SplineKnot {
  Vector position, leftTangent, rightTangent;
  Int32 flags = 0;
  CustomSplineKnotInterpolation interpolation{};
  Bool selected = false;
};
// 1009060; knots sorted by x; a new one runs from (0,0) to (1,1)
class SplineData : public CustomDataType {
 public:
  SplineData();
  static SplineData* Alloc();
  static void Free(SplineData*&);
  Bool CopyTo(SplineData* dest) const;
  Int32 GetKnotCount() const;
  SplineKnot GetKnot(Int32) const;
  Int32 InsertKnot(SplineKnot const&);
  void SetKnot(Int32, SplineKnot const&);
  void FlushKnots();
  void MakeLinearSplineBezier(Int32 points = 2);         // (0,0) … (1,1), evenly spaced, interpolation 1
  void SetInterpolation(CustomSplineKnotInterpolation);  // on every knot
  Vector GetPoint(Float x) const;                        // (x, y, 0); ends hold; many threads at once

  Bool operator==(SplineData const&) const;
  Bool Write(HyperFile&) const;
  Bool Read(HyperFile&);

 private:
  std::vector<SplineKnot> mKnots;
};
// Ordered list of (link, Int32 flags)
class InExcludeData : public CustomDataType {
 public:
  static constexpr Int32 ID = 1009290;

  static InExcludeData* Alloc();
  static void Free(InExcludeData*&);
  Int32 GetCount() const;
  // null document: whatever the link reaches; null when it does not resolve
  BaseList2D* ObjectFromIndex(BaseDocument const* doc, Int32 index) const;
  Int32 FlagsAt(Int32 index) const;
  Int32 IndexOf(BaseList2D const*, BaseDocument const*) const;  // -1 = not listed
  Bool InsertObject(BaseList2D*, Int32 flags);                  // at the end
  Bool RemoveAt(Int32 index);

  void CopyFrom(InExcludeData const&, AliasTrans*);
  Bool operator==(InExcludeData const&) const;
  Bool Write(HyperFile&) const;
  Bool Read(HyperFile&);

 private:
  struct Entry {
    BaseLink link;
    Int32 flags = 0;
  };
  std::vector<Entry> mEntries;
};
enum class DOCUMENT_UNIT : Int32 {
  Kilometre = 1,
  Metre = 2,
  Centimetre = 3,
  Millimetre = 4,
  Micrometre = 5,
  Nanometre = 6,
  Mile = 7,
  Yard = 8,
  Foot = 9,
  Inch = 10
};
// 200000275; new = 1.0 centimetre
class UnitScaleData : public CustomDataType {
 public:
  static UnitScaleData* Alloc();
  static void Free(UnitScaleData*&);
  void SetUnitScale(Float scale, DOCUMENT_UNIT);
  void GetUnitScale(Float& scale, DOCUMENT_UNIT& unit) const;

  Bool operator==(UnitScaleData const&) const;
  Bool Write(HyperFile&) const;
  Bool Read(HyperFile&);

 private:
  Float mScale = 1;
  DOCUMENT_UNIT mUnit = DOCUMENT_UNIT::Centimetre;
};
// factor from -> to: 1 cm to 1 mm = 10; null or zero scale: 1
Float CalculateTranslationScale(UnitScaleData const* from, UnitScaleData const* to);
// 1009369; 0 group, 1 offset
class PriorityData : public CustomDataType {
 public:
  GeData ValueAt(Int32 index) const;
  void SetValue(Int32 index, GeData const&);

  Bool operator==(PriorityData const&) const;
  Bool Write(HyperFile&) const;
  Bool Read(HyperFile&);

 private:
  std::array<Int32, 2> mValues{};
};
// 1009398
class DateTimeData : public CustomDataType {
 public:
  DateTime Get() const;
  void Set(DateTime const&, Bool setDate, Bool setTime);

  Bool operator==(DateTimeData const&) const;
  Bool Write(HyperFile&) const;
  Bool Read(HyperFile&);

 private:
  DateTime mTime;
};
// 1000486; a description entry naming another parameter
class DescIDData : public CustomDataType {
 public:
  DescID id;

  Bool operator==(DescIDData const&) const;
  Bool Write(HyperFile&) const;
  Bool Read(HyperFile&);
};
// 200000027; a material's parameter 200000029, built on each read from the texture tags that use it
class MaterialAssignData : public CustomDataType {
 public:
  Int32 GetCount() const;
  BaseTag* GetTag(Int32, BaseDocument const*) const;

  void Append(BaseTag*);  // the material builds the list
  Bool operator==(MaterialAssignData const&) const;
  Bool Write(HyperFile&) const;  // nothing: the list is built anew
  Bool Read(HyperFile&);

 private:
  std::vector<BaseLink> mTags;
};
