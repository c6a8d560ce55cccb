#pragma once

#include <algorithm>
#include <cmath>
#include <limits>

#include "kestal/Geometry.h"
#include "utils/ContainerWrapper.h"

// Lengths of the node editor are units: a node is one wide, and one has 160 pixels at zoom 1. y grows downwards.
namespace Kestal::Nubrix::NodeSystem {

constexpr float PIXELS_PER_UNIT = 160, SMALLEST_ZOOM = 1 / 64.f, LARGEST_ZOOM = 2;
constexpr float NODE_WIDTH = 1;
constexpr float TITLE_HEIGHT = 0.175f;     // the head of a node without its preview
constexpr float PREVIEW_HEIGHT = 0.7f;     // what the preview adds to the head, above the title
constexpr float ROW_HEIGHT = 0.15f;        // of a port
constexpr float CONNECTOR_WIDTH = 0.15f;   // of the strips at both sides that hold the connectors
constexpr float CONNECTOR_INSET = 0.075f;  // of a connector's centre, from the edge and from the top of its row

inline Vector2 operator+(Vector2 a, Vector2 b) { return {a.x + b.x, a.y + b.y}; }
inline Vector2 operator-(Vector2 a, Vector2 b) { return {a.x - b.x, a.y - b.y}; }
inline Vector2 operator*(Vector2 a, float f) { return {a.x * f, a.y * f}; }

// New: empty.
struct Box {
  static constexpr float INFINITE = std::numeric_limits<float>::infinity();
  Vector2 min{INFINITE, INFINITE}, max{-INFINITE, -INFINITE};

  bool isEmpty() const { return !(min.x <= max.x && min.y <= max.y); }
  void extend(Box const& other) {
    min = {std::min(min.x, other.min.x), std::min(min.y, other.min.y)};
    max = {std::max(max.x, other.max.x), std::max(max.y, other.max.y)};
  }
  bool overlaps(Box const& other) const {
    return std::max(min.x, other.min.x) <= std::min(max.x, other.max.x) &&
           std::max(min.y, other.min.y) <= std::min(max.y, other.max.y);
  }
};

// Where units lie among the pixels that are drawn or pointed at.
struct ViewPlacement {
  Vector2 origin;  // the pixel at the upper left, counted from unit (0, 0)
  float scale = PIXELS_PER_UNIT;

  Vector2 toPixels(Vector2 units) const { return units * scale - origin; }
  Vector2 toUnits(Vector2 pixels) const { return (pixels + origin) * (1 / scale); }
};

// Places and zoom come from documents: what no graph can have counts as the preset.
inline double readLength(ConstContainerWrapper node, Int32 id, double preset) {
  constexpr double LARGEST = 1e6;
  double const value = node ? node->GetFloat(id, preset) : preset;
  return std::abs(value) <= LARGEST ? value : preset;
}

}
