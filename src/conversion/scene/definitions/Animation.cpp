/*
 * Carries animation curves from replaced nodes to their successors. Adding a source collects its
 * curves and pairs each with the field that has its parameter. Moving to a target then looks up
 * the origin of each target field and copies the matching curves under the new parameter, scaled
 * by the field's factor. Sources therefore have to be added before anything is moved. Curves that
 * no target has picked up by the time of the report are named in one warning.
 */
#include "conversion/scene/definitions/Animation.h"

#include <algorithm>

#include "cinema/Description.h"
#include "foundation/StringUtils.h"
#include "utils/Converter.h"
#include "utils/Logging.h"

namespace Conversion {

namespace {

// No description names them.
constexpr std::pair<Int32, char const*> PLACE[] = {{903, "Position"}, {904, "Rotation"}, {905, "Scale"}};

// Gives null for an id outside the table, so callers also use it to test whether a parameter is
// part of an object's place.
auto const* findPlace(Int32 id) {
  auto const* const entry = std::ranges::find(PLACE, id, &std::pair<Int32, char const*>::first);
  return entry == std::end(PLACE) ? nullptr : entry;
}

// Only numbers and vectors are scaled; keys of other types, such as switches, keep their values.
void scale(GeData& value, Float factor) {
  if (value.GetType() == DataType::Real) value = value.GetFloat() * factor;
  if (value.GetType() == DataType::Vector) value = value.GetVector() * factor;
}

// Keys are relative to the frozen place of an object, which a conversion leaves out: its whole place is the same.
void freezeAs(BaseObject const& source, BaseObject& target) {
  target.SetFrozenPos(source.GetFrozenPos());
  target.SetFrozenScale(source.GetFrozenScale());
  target.SetFrozenRot(source.GetFrozenRot());
  target.SetRelPos(source.GetRelPos());
  target.SetRelScale(source.GetRelScale());
  target.SetRelRot(source.GetRelRot());
}

// The name comes from the table of places, then from the description of the node's type. If
// neither has one, the number itself serves as the name, so the result is not empty.
Kestal::String getParameterName(BaseList2D const& node, Int32 id) {
  if (auto const* const place = findPlace(id)) return Kestal::String::fromUtf8(place->second);
  AutoAlloc<Description> description;
  BaseContainer const* const entry =
      description && description->LoadDescription(node.GetType()) ? description->GetParameterI(DescID(id)) : nullptr;
  ::String const name = entry ? entry->GetString(DescKey::Name) : ::String();
  return name.IsEmpty() ? Kestal::toStr(id) : Converter::convertString(name);
}

}

// The first level of a curve's id picks the field, so the curves for x, y and z of a vector all
// get the same one. Curves without a field are kept too, because they have to be reported. With
// stays set, nothing counts as lost.
void Animation::addSource(BaseList2D* node, FieldList const& fields, bool stays) {
  if (!node) return;
  for (AnimationCurve const& curve : GetAnimation(*node)) {
    auto const field = std::ranges::find(fields, curve.id[0].id, &Fields::Field::getId);
    mCurves.push_back({node, curve, field == fields.end() ? nullptr : *field, !stays});
  }
}

void Animation::moveTo(BaseList2D* node, FieldList const& fields) {
  if (!node) return;
  // The target's present curves are the starting point, as the whole set is written back at the
  // end and those left out would disappear.
  std::vector<AnimationCurve> curves = GetAnimation(*node);
  bool isMoved = false;
  for (Fields::Field const* const field : fields) {
    auto const& [source, factor] = field->getOrigin();
    // Fields that follow nothing, or have no parameter id of their own, can't take a curve.
    if (!source || !field->getId()) continue;
    for (Curve& each : mCurves) {
      if (each.field != source) continue;
      // A copy is changed, not the collected curve, since several target fields may follow the
      // same source, each with its own factor.
      AnimationCurve curve = each.curve;
      // Only the first level is exchanged. The deeper ones stay, so a curve for the y of a vector
      // still drives the y.
      curve.id.SetLevel(0, {field->getId()});
      for (AnimationKey& key : curve.keys) scale(key.value, factor);
      // A curve that the target already has for this parameter gives way, so that no parameter
      // ends up with two.
      std::erase_if(curves, [&](AnimationCurve const& former) { return former.id == curve.id; });
      curves.push_back(std::move(curve));
      each.isLost = false;
      isMoved = true;
      // The casts rely on both nodes being objects whenever a place is animated. Several curves of
      // one place repeat the call with the same result.
      if (findPlace(field->getId())) freezeAs(static_cast<BaseObject&>(*each.node), static_cast<BaseObject&>(*node));
    }
  }
  if (isMoved) SetAnimation(*node, std::move(curves));
}

bool Animation::isMoving(Fields::Field const& field) const {
  // This holds for collected curves whether or not a target has taken them over yet.
  return std::ranges::find(mCurves, &field, &Curve::field) != mCurves.end();
}

void Animation::addLoss(BaseList2D const& of, Int32 parameter) {
  Kestal::String const name = getParameterName(of, parameter);
  if (std::ranges::find(mLosses, name) == mLosses.end()) addLoss(name);
}

void Animation::reportLosses(BaseList2D const& converted) const {
  // The work is done on a copy, so the noted losses stay unchanged and come first in the message.
  Kestal::Stack<Kestal::String> names = mLosses;
  for (Curve const& each : mCurves) {
    if (!each.isLost) continue;
    // Only the first level gives the name, so lost curves for x, y and z of a position appear as
    // one entry. The source node is read here and must still exist.
    Kestal::String const name = getParameterName(*each.node, each.curve.id[0].id);
    if (std::ranges::find(names, name) == names.end()) names.push_back(name);
  }
  if (names.empty()) return;
  Kestal::Nubrix::reportWarning(Converter::convertString(converted.GetLabel()) + " has lost the animation of " +
                                Kestal::Str::listToStr(names, L", ", L" and "));
}

}
