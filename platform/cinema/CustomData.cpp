/*
 * Holds the values behind several custom data types: gradients, splines, object lists, units,
 * priorities, dates, parameter ids and material users. Most of them compare by content and write
 * themselves to a HyperFile as plain numbers and links, lists with their count first. Read has to
 * take the fields in exactly the order of Write, so the two change together. Lists are cleared
 * once their count has been read, so a later failure leaves them partly filled. Index getters
 * answer an index out of range with a default value or null.
 */
#include "cinema/CustomData.h"

#include <algorithm>
#include <cmath>

#include "cinema/BaseTag.h"
#include "cinema/HyperFile.h"

CustomDataType::~CustomDataType() = default;

char const* CustomDataTypeClass::GetResourceSym() { return nullptr; }
CustomProperty const* CustomDataTypeClass::GetProperties() { return nullptr; }
void CustomDataTypeClass::GetDefaultProperties(BaseContainer&) {}

// --- gradient ---

Gradient* Gradient::Alloc() { return new Gradient; }

void Gradient::Free(Gradient*& gradient) {
  delete gradient;
  gradient = nullptr;
}

Int32 Gradient::GetKnotCount() const { return Int32(mKnots.size()); }

GradientKnot Gradient::GetKnot(Int32 index) const {
  return index >= 0 && index < GetKnotCount() ? mKnots[index] : GradientKnot();
}

// Appends without sorting, so the index stays valid until a knot is removed. GetColour copes with
// knots in any order.
Int32 Gradient::InsertKnot(GradientKnot const& knot) {
  mKnots.push_back(knot);
  return GetKnotCount() - 1;
}

void Gradient::FlushKnots() { mKnots.clear(); }

void Gradient::SetKnot(Int32 index, GradientKnot const& knot) {
  if (index >= 0 && index < GetKnotCount()) mKnots[index] = knot;
}

void Gradient::RemoveKnot(Int32 index) {
  if (index >= 0 && index < GetKnotCount()) mKnots.erase(mKnots.begin() + index);
}

Vector Gradient::GetColour(Float position) const {
  // the nearest knots on both sides, whatever their order
  GradientKnot const *left = nullptr, *right = nullptr;
  for (GradientKnot const& knot : mKnots) {
    // Of several knots at one position the last in the list wins on the left and the first on the
    // right. That allows hard edges, and since right lies strictly beyond the position, the
    // division below never meets a zero.
    if (knot.position <= position && (!left || knot.position >= left->position)) left = &knot;
    if (knot.position > position && (!right || knot.position < right->position)) right = &knot;
  }
  if (!left && !right) return {};
  // Outside the knots the colour of the outermost one continues.
  if (!left || !right) return left ? left->colour * left->brightness : right->colour * right->brightness;

  Float t = (position - left->position) / (right->position - left->position);
  // Bends t so that the middle of the blend falls on the bias: with 0.25 the exponent is log 0.5 /
  // log 0.25 = 0.5, and t = 0.25 becomes 0.5. At 0 or 1 the logarithms would break down, and 0.5
  // changes nothing.
  if (left->bias > 0 && left->bias < 1 && left->bias != 0.5) t = std::pow(t, std::log(0.5) / std::log(left->bias));
  constexpr Int32 kSmooth = 2, kLinear = 3;
  // The left knot decides how the stretch up to the next one runs. Smooth eases both ends, so 0.25
  // becomes 0.15625; values other than smooth and linear hold the left colour until the next knot.
  if (left->interpolation == kSmooth)
    t = t * t * (3 - 2 * t);
  else if (left->interpolation != kLinear)
    t = 0;
  // Brightness is blended together with the colour, each knot weighted by its own.
  return left->colour * (left->brightness * (1 - t)) + right->colour * (right->brightness * t);
}

Bool Gradient::operator==(Gradient const& other) const {
  // Compares in list order, so the same knots inserted in a different order make unequal
  // gradients. Passing both ends also catches different lengths.
  return std::equal(mKnots.begin(), mKnots.end(), other.mKnots.begin(), other.mKnots.end(),
                    [](GradientKnot const& a, GradientKnot const& b) {
                      return a.colour == b.colour && a.brightness == b.brightness && a.position == b.position &&
                             a.bias == b.bias && a.index == b.index && a.interpolation == b.interpolation;
                    });
}

Bool Gradient::Write(HyperFile& file) const {
  // After the first failed write the && chain skips the remaining ones, and false reaches the
  // caller.
  Bool written = file.WriteInt32(GetKnotCount());
  for (GradientKnot const& knot : mKnots)
    written = written && file.WriteVector(knot.colour) && file.WriteFloat(knot.brightness) &&
              file.WriteFloat(knot.position) && file.WriteFloat(knot.bias) && file.WriteInt32(knot.index) &&
              file.WriteInt32(knot.interpolation);
  return written;
}

Bool Gradient::Read(HyperFile& file) {
  Int32 count = 0;
  if (!file.ReadInt32(&count)) return false;
  mKnots.clear();
  // A negative count skips the loop and gives an empty gradient.
  for (Int32 i = 0; i < count; ++i) {
    GradientKnot knot;
    if (!file.ReadVector(&knot.colour) || !file.ReadFloat(&knot.brightness) || !file.ReadFloat(&knot.position) ||
        !file.ReadFloat(&knot.bias) || !file.ReadInt32(&knot.index) || !file.ReadInt32(&knot.interpolation))
      return false;
    mKnots.push_back(knot);
  }
  return true;
}

// --- spline ---

SplineData::SplineData() { MakeLinearSplineBezier(); }
SplineData* SplineData::Alloc() { return new SplineData; }

void SplineData::Free(SplineData*& spline) {
  delete spline;
  spline = nullptr;
}

// Replaces the knots of the target; a null target is answered with false.
Bool SplineData::CopyTo(SplineData* dest) const {
  if (dest) dest->mKnots = mKnots;
  return dest != nullptr;
}

Int32 SplineData::GetKnotCount() const { return Int32(mKnots.size()); }

SplineKnot SplineData::GetKnot(Int32 index) const {
  return index >= 0 && index < GetKnotCount() ? mKnots[index] : SplineKnot();
}

Int32 SplineData::InsertKnot(SplineKnot const& knot) {
  // Keeps the knots sorted by x, which the search in GetPoint depends on. A knot at an x already
  // taken goes behind the existing ones, and the returned index tells where it landed.
  auto const place = std::upper_bound(mKnots.begin(), mKnots.end(), knot.position.x,
                                      [](Float x, SplineKnot const& each) { return x < each.position.x; });
  return Int32(mKnots.insert(place, knot) - mKnots.begin());
}

void SplineData::SetKnot(Int32 index, SplineKnot const& knot) {
  if (index < 0 || index >= GetKnotCount()) return;
  // Taking the knot out and inserting it again keeps the order when its x changes, but its index
  // may change too: with knots at 0, 0.5 and 1, setting knot 0 to x = 0.7 puts it at index 1.
  mKnots.erase(mKnots.begin() + index);
  InsertKnot(knot);
}

void SplineData::FlushKnots() { mKnots.clear(); }

void SplineData::MakeLinearSplineBezier(Int32 points) {
  // Two points are the least, because the step divides by points - 1. Three points lie at 0, 0.5
  // and 1 on the diagonal, already in order, so they can be appended directly.
  points = std::max(points, 2);
  mKnots.clear();
  for (Int32 i = 0; i < points; ++i) {
    Float const at = Float(i) / (points - 1);
    mKnots.push_back({.position = {at, at, 0}, .interpolation = CustomSplineKnotInterpolation::Linear});
  }
}

void SplineData::SetInterpolation(CustomSplineKnotInterpolation interpolation) {
  for (SplineKnot& knot : mKnots) knot.interpolation = interpolation;
}

// Returns the given x with the height of the curve there. Without knots the height is 0; before
// the first and from the last knot on it stays at that knot's height.
Vector SplineData::GetPoint(Float x) const {
  if (mKnots.empty()) return {x, 0, 0};
  // Finds the first knot beyond x. Its left neighbour is at or before x, so the width below is
  // positive even where knots share an x.
  auto const right = std::upper_bound(mKnots.begin(), mKnots.end(), x,
                                      [](Float at, SplineKnot const& each) { return at < each.position.x; });
  if (right == mKnots.begin()) return {x, mKnots.front().position.y, 0};
  if (right == mKnots.end()) return {x, mKnots.back().position.y, 0};
  auto const left = std::prev(right);
  Vector const a = left->position, b = right->position;
  Float const width = b.x - a.x;
  if (left->interpolation == CustomSplineKnotInterpolation::Linear)
    return {x, a.y + (b.y - a.y) * (x - a.x) / width, 0};

  // four control points; x must not run backwards between the knots
  Vector c1 = a + left->rightTangent, c2 = b + right->leftTangent;
  // Cubic ignores the stored tangents and derives its own; the interpolations left over use the
  // stored ones, which are offsets from their knots.
  if (left->interpolation == CustomSplineKnotInterpolation::Cubic) {
    auto const slope = [&](auto const& knot) {  // through the neighbours
      // At either end of the spline the knot stands in for its missing neighbour, which gives the
      // slope of the outermost stretch. For (0, 0), (1, 1), (2, 0) the slopes are 1, 0 and -1.
      auto const& before = knot == mKnots.begin() ? *knot : *std::prev(knot);
      auto const& after = std::next(knot) == mKnots.end() ? *knot : *std::next(knot);
      Float const run = after.position.x - before.position.x;
      return run > 0 ? (after.position.y - before.position.y) / run : 0;
    };
    // Control points a third of the width inwards make x run evenly with t, and their heights give
    // the curve the wanted slope at both knots.
    c1 = a + Vector(width / 3, slope(left) * width / 3, 0);
    c2 = b - Vector(width / 3, slope(right) * width / 3, 0);
  }
  // With both control points between the knots, x never falls as t grows, which the bisection
  // below needs. Heights are not limited, so the curve may overshoot.
  c1.x = std::clamp(c1.x, a.x, b.x);
  c2.x = std::clamp(c2.x, a.x, b.x);
  auto const curve = [](Float p0, Float p1, Float p2, Float p3, Float t) {
    Float const s = 1 - t;
    return s * s * s * p0 + 3 * s * s * t * p1 + 3 * s * t * t * p2 + t * t * t * p3;
  };
  Float low = 0, high = 1;
  // Searches for the t at which the curve reaches x, halving the interval each time; 50 rounds
  // narrow it to 2^-50, about the precision of a double.
  for (Int32 i = 0; i < 50; ++i) {
    Float const middle = (low + high) / 2;
    (curve(a.x, c1.x, c2.x, b.x, middle) < x ? low : high) = middle;
  }
  return {x, curve(a.y, c1.y, c2.y, b.y, high), 0};
}

Bool SplineData::operator==(SplineData const& other) const {
  // Knots are sorted by x, so insertion order matters only among those that share an x.
  return std::equal(mKnots.begin(), mKnots.end(), other.mKnots.begin(), other.mKnots.end(),
                    [](SplineKnot const& a, SplineKnot const& b) {
                      return a.position == b.position && a.leftTangent == b.leftTangent &&
                             a.rightTangent == b.rightTangent && a.flags == b.flags &&
                             a.interpolation == b.interpolation && a.selected == b.selected;
                    });
}

Bool SplineData::Write(HyperFile& file) const {
  Bool written = file.WriteInt32(GetKnotCount());
  for (SplineKnot const& knot : mKnots)
    written = written && file.WriteVector(knot.position) && file.WriteVector(knot.leftTangent) &&
              file.WriteVector(knot.rightTangent) && file.WriteInt32(knot.flags) &&
              file.WriteInt32(Int32(knot.interpolation)) && file.WriteBool(knot.selected);
  return written;
}

Bool SplineData::Read(HyperFile& file) {
  Int32 count = 0;
  if (!file.ReadInt32(&count)) return false;
  mKnots.clear();
  for (Int32 i = 0; i < count; ++i) {
    SplineKnot knot;
    Int32 interpolation = 0;
    // A NaN position is refused because it compares false with everything and would break the
    // sorted order.
    if (!file.ReadVector(&knot.position) || !file.ReadVector(&knot.leftTangent) ||
        !file.ReadVector(&knot.rightTangent) || !file.ReadInt32(&knot.flags) || !file.ReadInt32(&interpolation) ||
        !file.ReadBool(&knot.selected) || std::isnan(knot.position.x))
      return false;
    knot.interpolation = CustomSplineKnotInterpolation(interpolation);
    // Goes through InsertKnot, so the knots end up sorted whatever order the file has.
    InsertKnot(knot);
  }
  return true;
}

// --- include/exclude list ---

InExcludeData* InExcludeData::Alloc() { return new InExcludeData; }

void InExcludeData::Free(InExcludeData*& list) {
  delete list;
  list = nullptr;
}

Int32 InExcludeData::GetCount() const { return Int32(mEntries.size()); }

BaseList2D* InExcludeData::ObjectFromIndex(BaseDocument const* doc, Int32 index) const {
  // The link is resolved on each call, so the answer depends on the document and can be null for a
  // valid index.
  return index >= 0 && index < GetCount() ? mEntries[index].link.GetLink(doc) : nullptr;
}

Int32 InExcludeData::FlagsAt(Int32 index) const { return index >= 0 && index < GetCount() ? mEntries[index].flags : 0; }

Int32 InExcludeData::IndexOf(BaseList2D const* node, BaseDocument const* doc) const {
  // A null node gives -1 at once; otherwise it would match the first entry whose link leads
  // nowhere.
  for (Int32 i = 0; node && i < GetCount(); ++i)
    if (ObjectFromIndex(doc, i) == node) return i;
  return -1;
}

Bool InExcludeData::InsertObject(BaseList2D* node, Int32 flags) {
  if (!node) return false;
  // Does not look for duplicates: a node inserted twice has two entries, and IndexOf finds the
  // first.
  Entry& entry = mEntries.emplace_back();
  entry.link.SetLink(node);
  entry.flags = flags;
  return true;
}

Bool InExcludeData::RemoveAt(Int32 index) {
  if (index < 0 || index >= GetCount()) return false;
  mEntries.erase(mEntries.begin() + index);
  return true;
}

void InExcludeData::CopyFrom(InExcludeData const& other, AliasTrans* translation) {
  mEntries = std::vector<Entry>(other.mEntries.size());  // links stay where the translation finds them
  // The translation goes to each link's own copy, while the flags are carried over as they are.
  // Entries added one by one could move in memory as the vector grows.
  for (std::size_t i = 0; i < mEntries.size(); ++i) {
    other.mEntries[i].link.CopyTo(&mEntries[i].link, {}, translation);
    mEntries[i].flags = other.mEntries[i].flags;
  }
}

Bool InExcludeData::operator==(InExcludeData const& other) const {
  return std::equal(mEntries.begin(), mEntries.end(), other.mEntries.begin(), other.mEntries.end(),
                    [](Entry const& a, Entry const& b) { return a.flags == b.flags && a.link.SameTarget(b.link); });
}

Bool InExcludeData::Write(HyperFile& file) const {
  Bool written = file.WriteInt32(GetCount());
  for (Entry const& entry : mEntries) written = written && file.WriteLink(&entry.link) && file.WriteInt32(entry.flags);
  return written;
}

Bool InExcludeData::Read(HyperFile& file) {
  Int32 count = 0;
  if (!file.ReadInt32(&count)) return false;
  mEntries.clear();
  for (Int32 i = 0; i < count; ++i) {
    Entry entry;
    if (!file.ReadLink(&entry.link) || !file.ReadInt32(&entry.flags)) return false;
    mEntries.push_back(entry);
  }
  return true;
}

// --- unit and scale ---

UnitScaleData* UnitScaleData::Alloc() { return new UnitScaleData; }

void UnitScaleData::Free(UnitScaleData*& data) {
  delete data;
  data = nullptr;
}

void UnitScaleData::SetUnitScale(Float scale, DOCUMENT_UNIT unit) {
  mScale = scale;
  mUnit = unit;
}

void UnitScaleData::GetUnitScale(Float& scale, DOCUMENT_UNIT& unit) const {
  scale = mScale;
  unit = mUnit;
}

Bool UnitScaleData::operator==(UnitScaleData const& other) const {
  // Compares the two fields, not the length they stand for: 1 metre and 100 centimetres differ
  // here, though the scale between them is 1.
  return mScale == other.mScale && mUnit == other.mUnit;
}

Bool UnitScaleData::Write(HyperFile& file) const { return file.WriteFloat(mScale) && file.WriteInt32(Int32(mUnit)); }

Bool UnitScaleData::Read(HyperFile& file) {
  Int32 unit = 0;
  if (!file.ReadFloat(&mScale) || !file.ReadInt32(&unit)) return false;
  mUnit = DOCUMENT_UNIT(unit);
  return true;
}

Float CalculateTranslationScale(UnitScaleData const* from, UnitScaleData const* to) {
  // kilometre, metre, centimetre, millimetre, micrometre, nanometre, mile, yard, foot, inch
  constexpr Float kCentimetres[] = {0, 1e5, 100, 1, 0.1, 1e-4, 1e-7, 160934.4, 91.44, 30.48, 2.54};
  auto const size = [&](UnitScaleData const* data) {
    Float scale = 0;
    DOCUMENT_UNIT unit{};
    if (data) data->GetUnitScale(scale, unit);
    // Gives the length of one unit in centimetres, or 0 for a null pointer or a unit outside 1 to
    // 10.
    return Int32(unit) >= 1 && Int32(unit) <= 10 ? scale * kCentimetres[Int32(unit)] : 0;
  };
  Float const source = size(from), target = size(to);
  // From 1 metre to 1 millimetre this is 100 / 0.1 = 1000. If either size is 0 the factor is 1,
  // which leaves lengths unchanged and avoids the division.
  return source != 0 && target != 0 ? source / target : 1;
}

// --- priority, date, parameter id, users of a material ---

GeData PriorityData::ValueAt(Int32 index) const {
  return index >= 0 && index < Int32(mValues.size()) ? GeData(mValues[index]) : GeData();
}

void PriorityData::SetValue(Int32 index, GeData const& value) {
  // Values are kept as whole numbers, and an index out of range is ignored.
  if (index >= 0 && index < Int32(mValues.size())) mValues[index] = value.GetInt32();
}

Bool PriorityData::operator==(PriorityData const& other) const { return mValues == other.mValues; }
Bool PriorityData::Write(HyperFile& file) const { return file.WriteInt32(mValues[0]) && file.WriteInt32(mValues[1]); }
Bool PriorityData::Read(HyperFile& file) { return file.ReadInt32(&mValues[0]) && file.ReadInt32(&mValues[1]); }

DateTime DateTimeData::Get() const { return mTime; }

void DateTimeData::Set(DateTime const& time, Bool setDate, Bool setTime) {
  // Takes over the whole new time first and then puts back the parts that were not to be set. With
  // both switches off the value ends up as it was.
  DateTime const former = std::exchange(mTime, time);
  if (!setDate) mTime.year = former.year, mTime.month = former.month, mTime.day = former.day;
  if (!setTime) mTime.hour = former.hour, mTime.minute = former.minute, mTime.second = former.second;
}

Bool DateTimeData::operator==(DateTimeData const& other) const { return mTime == other.mTime; }

Bool DateTimeData::Write(HyperFile& file) const {
  Bool written = true;
  // The order, year down to second, is that of Read; there is no count because the six parts are
  // fixed.
  for (Int32 const part : {mTime.year, mTime.month, mTime.day, mTime.hour, mTime.minute, mTime.second})
    written = written && file.WriteInt32(part);
  return written;
}

Bool DateTimeData::Read(HyperFile& file) {
  for (Int32* const part : {&mTime.year, &mTime.month, &mTime.day, &mTime.hour, &mTime.minute, &mTime.second})
    if (!file.ReadInt32(part)) return false;
  return true;
}

Bool DescIDData::operator==(DescIDData const& other) const { return id == other.id; }

Bool DescIDData::Write(HyperFile& file) const {
  // The depth goes first, then three numbers for each level.
  Bool written = file.WriteInt32(id.GetDepth());
  for (Int32 i = 0; i < id.GetDepth(); ++i)
    written = written && file.WriteInt32(id[i].id) && file.WriteInt32(id[i].dataType) && file.WriteInt32(id[i].creator);
  return written;
}

Bool DescIDData::Read(HyperFile& file) {
  Int32 depth = 0;
  if (!file.ReadInt32(&depth)) return false;
  // Push appends, so the former levels must be gone before the loop.
  id = {};
  for (Int32 i = 0; i < depth; ++i) {
    IdLevel level;
    if (!file.ReadInt32(&level.id) || !file.ReadInt32(&level.dataType) || !file.ReadInt32(&level.creator)) return false;
    id.Push(level);
  }
  return true;
}

Int32 MaterialAssignData::GetCount() const { return Int32(mTags.size()); }

BaseTag* MaterialAssignData::GetTag(Int32 index, BaseDocument const* doc) const {
  // The cast is unchecked and relies on Append, which accepts nothing but tags.
  return index >= 0 && index < GetCount() ? static_cast<BaseTag*>(mTags[index].GetLink(doc)) : nullptr;
}

void MaterialAssignData::Append(BaseTag* tag) { mTags.emplace_back().SetLink(tag); }

Bool MaterialAssignData::operator==(MaterialAssignData const& other) const {
  // The same tags in another order count as different.
  return std::equal(mTags.begin(), mTags.end(), other.mTags.begin(), other.mTags.end(),
                    [](BaseLink const& a, BaseLink const& b) { return a.SameTarget(b); });
}

// The list is not stored. Both methods still report success, so saving or loading can go on, and
// Read leaves the present list untouched.
Bool MaterialAssignData::Write(HyperFile&) const { return true; }
Bool MaterialAssignData::Read(HyperFile&) { return true; }
