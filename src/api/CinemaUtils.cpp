/*
 * Finds icons among the plug-in's resources and offers small comparisons of matrices and vectors.
 */
#include "api/CinemaUtils.h"

#include <cmath>

#include "cinema/Filename.h"
#include "cinema/HostInfo.h"

BaseBitmap* c4dLoadIcon(char const* name) {
  if (!name) return nullptr;
  BaseBitmap* icon = BaseBitmap::Alloc();
  // Free also clears the pointer, so a failed load returns null.
  if (icon && icon->Init(GeGetPluginPath() + "res" + "images" + name, -1, nullptr) != 1) BaseBitmap::Free(icon);
  return icon;
}

bool C4DMath::matricesEpsEqual(Matrix const& a, Matrix const& b) {
  // One limit holds for all four vectors together: offsets 0.0005 apart give 2.5e-7 and pass,
  // 0.002 gives 4e-6 and fails.
  double squaredDistance = (a.offset - b.offset).GetSquaredLength() + (a.xAxis - b.xAxis).GetSquaredLength() +
                           (a.yAxis - b.yAxis).GetSquaredLength() + (a.zAxis - b.zAxis).GetSquaredLength();
  return squaredDistance <= 1e-6;  // false for a NaN
}

double C4DMath::getAbsMaxComponent(Vector const& v) {
  double larger = std::abs(v.x) > std::abs(v.y) ? v.x : v.y;
  return std::abs(v.z) > std::abs(larger) ? v.z : larger;
}
