#pragma once

#include "foundation/Stack.h"
#include "foundation/StaticArray.h"
#include "kestal/Color.h"

namespace Kestal {

class Curve {
 public:
  enum class Interpolation : int { Smooth = 0, Linear = 1, Bezier = 4 };
  Curve() = default;  // no points: the identity
  Curve(ArrayView<Vector2 const> points, Interpolation);
  // left, right, absolute
  Curve(ArrayView<Vector2 const> points, ArrayView<StaticArray<Vector2, 2> const> tangentPoints, Interpolation);
  // One list, as settings keep curves: the points, then the two tangent points of each, if there are any.
  static Curve fromList(ArrayView<Vector2 const>, Interpolation);
  Stack<Vector2> toList() const;

  float operator()(float) const;  // the ends are held
  ArrayView<Vector2 const> getPoints() const { return mPoints; }
  ArrayView<StaticArray<Vector2, 2> const> getTangentPoints() const { return mTangentPoints; }
  Interpolation getInterpolation() const { return mInterpolation; }
  bool operator==(Curve const&) const = default;

 private:
  Stack<Vector2> mPoints;
  Stack<StaticArray<Vector2, 2>> mTangentPoints;
  Interpolation mInterpolation = Interpolation::Bezier;
};

enum class CurveChannel : int { All = 0, Red = 1, Green = 2, Blue = 3 };
// the channel's curve, then All
class ColorCurve {
 public:
  ColorCurve() = default;
  explicit ColorCurve(StaticArray<Curve, 4, CurveChannel> curves) : mCurves(std::move(curves)) {}
  Rgb operator()(Rgb const&) const;
  Curve const& getCurve(CurveChannel channel) const { return mCurves[channel]; }
  bool operator==(ColorCurve const&) const = default;

 private:
  StaticArray<Curve, 4, CurveChannel> mCurves;
};
class SerializationVisitor;
void serializeValue(SerializationVisitor&, Curve&);
void serializeValue(SerializationVisitor&, ColorCurve&);

}
