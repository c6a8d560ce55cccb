#pragma once

#include <initializer_list>

#include "cinema/BaseContainer.h"

// How the columns and rows of a window's group share its room, in the container that the host keeps this in.
namespace GroupWeights {

constexpr Int32 Columns = 2000, Rows = 3000;  // their number; behind it their shares

inline void set(BaseContainer& weights, Int32 direction, std::initializer_list<Float> shares) {
  weights.SetInt32(direction, Int32(shares.size()));
  for (Float const share : shares) weights.SetFloat(++direction, share);
}

// The user's own ones are kept.
inline void setDefaults(BaseContainer& weights, Float left, Float right) {
  if (weights.GetInt32(Columns) > 0) return;
  set(weights, Columns, {left, right});
  set(weights, Rows, {100});
}

}
