/*
 * Bundles picked atoms with a callback and the caller's own data.
 */
#pragma once

#include "cinema/Types.h"

struct PickSessionDataStruct {
  AtomArray* picked;
  void (*callback)(int flags, PickSessionDataStruct const* session);
  void* userData;
  Bool multi;
};
