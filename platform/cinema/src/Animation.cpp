// Curves of nodes: keys over time for one parameter each.
#include "cinema/Animation.h"

#include <algorithm>
#include <cmath>

#include "cinema/BaseObject.h"
#include "cinema/Curves.h"
#include "cinema/src/NodeCore.h"
#include "cinema/src/NodeExtras.h"

namespace {

// Mixes two values of the same type. Types that differ or have no case here give the earlier
// value, so their curves move in steps. Integers are rounded: halfway from 1 to 4 is 2.5, which
// becomes 3.
GeData Blend(GeData const& a, GeData const& b, Float weight) {
  if (a.GetType() != b.GetType()) return a;
  switch (a.GetType()) {
    case DataType::Integer:
      return Int32(std::lround(a.GetFloat() + (b.GetFloat() - a.GetFloat()) * weight));
    case DataType::Real:
      return a.GetFloat() + (b.GetFloat() - a.GetFloat()) * weight;
    case DataType::Vector:
      return a.GetVector() + (b.GetVector() - a.GetVector()) * weight;
  }
  return a;
}

// The first key holds before it, the last one after it.
GeData ValueAt(std::vector<NodeCore::Key> const& keys, Float seconds) {
  // Finds the first key later than the time, so exactly on a key that key becomes `last` and its
  // value comes out with weight 0. With keys at 1 and 3 seconds, a time of 1.5 gives the weight
  // 0.25. The keys must be sorted by time.
  auto const next = std::upper_bound(keys.begin(), keys.end(), seconds,
                                     [](Float time, NodeCore::Key const& key) { return time < key.time.Get(); });
  // Callers must not pass an empty list: begin() would equal end() here, and front() would have
  // nothing to read.
  if (next == keys.begin()) return keys.front().value;
  if (next == keys.end()) return keys.back().value;
  auto const last = std::prev(next);
  Float const length = next->time.Get() - last->time.Get();
  return Blend(last->value, next->value, length > 0 ? (seconds - last->time.Get()) / length : 0);
}

}  // namespace

// Makes the curve if the node has none for this id, and keeps its keys sorted, as the binary
// searches here and in ValueAt need. An id without any level is refused.
Bool BaseList2D::SetKey(DescID const& id, BaseTime const& time, GeData const& value) {
  if (id.GetDepth() == 0) return false;
  auto& curves = NodeCore::MakeExtras(*this).curves;
  auto curve = std::find_if(curves.begin(), curves.end(), [&](NodeCore::Curve const& each) { return each.id == id; });
  if (curve == curves.end()) curve = curves.insert(curve, {id, {}});

  auto& keys = curve->keys;
  auto const key = std::lower_bound(keys.begin(), keys.end(), time.Get(),
                                    [](NodeCore::Key const& each, Float wanted) { return each.time.Get() < wanted; });
  // One key per time: a second one at exactly the same time replaces the value, so ValueAt does
  // not meet keys with no distance between them.
  if (key != keys.end() && key->time.Get() == time.Get())
    key->value = value;
  else
    keys.insert(key, {time, value});
  NodeCore::TellParts(*this);
  NodeCore::RaiseUpwards(this, NodeCore::Animation);
  return true;
}

void BaseList2D::ClearKeys() {
  if (!mExtras || mExtras->curves.empty()) return;
  mExtras->curves.clear();
  NodeCore::RaiseUpwards(this, NodeCore::Animation);
}

// Answers by reference, so nodes without extras share one empty list that lives as long as the
// program.
std::vector<NodeCore::Curve> const& NodeCore::GetCurves(BaseList2D const& node) {
  static std::vector<Curve> const kNone;
  return node.mExtras ? node.mExtras->curves : kNone;
}

void NodeCore::SetCurves(BaseList2D& node, std::vector<Curve> curves) {
  // Clearing a node that has no extras must not create them.
  if (curves.empty() && !node.mExtras) return;
  MakeExtras(node).curves = std::move(curves);
  TellParts(node);
  RaiseUpwards(&node, Animation);
}

void NodeCore::EvaluateCurves(BaseList2D& node, BaseTime const& time) {
  if (!node.mExtras) return;
  for (std::size_t i = 0; i < node.mExtras->curves.size(); ++i) {  // the node may add curves meanwhile
    Curve const& curve = node.mExtras->curves[i];
    // The id is copied and the value computed before the call: if SetParameter adds a curve, the
    // vector may move and `curve` would dangle. For the same reason the loop counts an index and
    // asks for the size each time.
    if (!curve.keys.empty()) node.SetParameter(DescID(curve.id), ValueAt(curve.keys, time.Get()));
  }
}

std::vector<AnimationCurve> const& GetAnimation(BaseList2D const& node) { return NodeCore::GetCurves(node); }
GeData GetValueAt(AnimationCurve const& curve, BaseTime const& time) { return ValueAt(curve.keys, time.Get()); }
void SetAnimation(BaseList2D& node, std::vector<AnimationCurve> curves) {
  NodeCore::SetCurves(node, std::move(curves));
}
void KeepAsKeys(BaseList2D& node, Int32 parameter, BaseTime const& now) {
  // Loops over a copy, since SetKey changes the node's own list. Only the first level of the id is
  // compared, so curves for a part of the parameter get their key, too. Curves without keys stay
  // empty.
  for (AnimationCurve const& curve : std::vector(GetAnimation(node))) {
    GeData value;
    if (curve.id[0].id == parameter && !curve.keys.empty() && node.GetParameter(curve.id, value))
      node.SetKey(curve.id, now, value);
  }
}
// Keeps an object at its place in the world after it got another parent. Call it when the object
// already hangs below the new one, which is read from GetUp().
void KeepPlace(BaseObject& object, BaseObject const* formerParent) {
  constexpr Int32 Position = 903, Rotation = 904, Scale = 905;
  BaseObject const* const parent = object.GetUp();
  if (parent == formerParent) return;
  // Leads from the former parent's space to the new one's; no parent counts as the world itself.
  // With the former parent at x = 100 and the new one at x = 30 it shifts by 70: a local 5 becomes
  // 75, and both make 105 in the world.
  Matrix const change = ~(parent ? parent->GetMg() : Matrix()) * (formerParent ? formerParent->GetMg() : Matrix());
  object.SetMl(change * object.GetMl());
  std::vector<AnimationCurve> curves = GetAnimation(object);
  if (curves.empty()) return;
  // Keys that turn or scale it stay, and then it must not move in another direction: a car would drive sideways.
  constexpr Float Exact = 1e-9;
  // The sum of how far the three axes are from the unit axes: nearly zero means that the change
  // only moves, so keys for rotation and scale remain true.
  bool const isShift = (change.xAxis - Vector(1, 0, 0)).GetLength() + (change.yAxis - Vector(0, 1, 0)).GetLength() +
                           (change.zAxis - Vector(0, 0, 1)).GetLength() <
                       Exact;
  if (!isShift && std::ranges::any_of(curves, [](AnimationCurve const& curve) {
        return curve.id[0].id == Rotation || curve.id[0].id == Scale;
      }))
    return;
  for (AnimationCurve& curve : curves)
    for (AnimationKey& key : curve.keys)
      if (curve.id[0].id == Position && key.value.GetType() == DataType::Vector)
        key.value = change * key.value.GetVector();
  SetAnimation(object, std::move(curves));
}
