/*
 * Finds an unused file name by counting up from 1 between stem and suffix; nothing is created, so
 * the name isn't reserved.
 */
#pragma once

#include "cinema/Files.h"
#include "cinema/String.h"

// "shot.png", else "shot_1.png", "shot_2.png" …
inline Filename GetFreeName(Filename const& wanted) {
  String const suffix = wanted.GetSuffix();
  Filename stem = wanted, name = wanted;
  stem.SetSuffix("");
  for (Int32 i = 1; FileExists(name) || FileExists(name, true); ++i)
    name = stem.GetString() + "_" + IntToString(i) + (suffix.IsEmpty() ? String() : "." + suffix);
  return name;
}
