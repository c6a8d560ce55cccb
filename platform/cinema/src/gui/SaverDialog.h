#pragma once

#include "cinema/BaseList2D.h"

// Asks for the settings of an export, in the saver's own node. False: cancelled. Without an interface, or if there is
// nothing to choose, it goes on as it is. Main thread.
Bool AskSaverSettings(BaseList2D& settings);
