#pragma once

#include "cinema/Types.h"

BaseContainer* WorldPreferences();          // live; null when the host runs without preferences
BaseContainer* WorldPreferences(Int32 id);  // made on demand; null as above
