#pragma once

#include "cinema/Types.h"

// The host's own pictures for buttons, 32 pixels wide. The caller's; null: no button has one under this id.
BaseBitmap* DrawButtonIcon(Int32 id);
