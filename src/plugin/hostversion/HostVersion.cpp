/*
 * Hands out one constant, made from CINEMA_API at compile time.
 */
#include "plugin/HostVersion.h"

HostVersion const& getHostVersion() {
  static constexpr HostVersion version{CINEMA_API};
  return version;
}
