/*
 * Supplies the element type with which container tests detect leaks, double destruction and badly
 * handled copy failures.
 */
#pragma once

#include <stdexcept>
#include <utility>

// An element that counts the living ones and can fail while it is copied.
struct Counted {
  static inline int alive = 0, copiesUntilFailure = -1;

  int value = 0;
  Counted(int value = 0) : value(value) { ++alive; }
  Counted(Counted const& other) : value(other.value) {
    // Throws before counting, since no destructor runs for an object whose constructor failed. The
    // counter is then negative, so later copies succeed.
    if (copiesUntilFailure-- == 0) throw std::runtime_error("cannot be copied");
    ++alive;
  }
  Counted(Counted&& other) noexcept : value(std::exchange(other.value, -1)) { ++alive; }
  Counted& operator=(Counted const&) = default;
  Counted& operator=(Counted&& other) noexcept {
    value = std::exchange(other.value, -1);
    return *this;
  }
  ~Counted() {
    value = -2;
    --alive;
  }
  bool operator==(Counted const& other) const { return value == other.value; }
};
