#pragma once

#include "cinema/BaseList2D.h"

// One registered page of the preferences. The node holds its values; it lives as long as the registration.
struct PrefsPage {
  Int32 id = 0, parent = 0, position = 0;
  BaseList2D* node = nullptr;
};
