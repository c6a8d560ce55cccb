#pragma once

#include "cinema/BaseList2D.h"

// The layer that a node stands on, in the given document or else its own; null: on none there.
BaseList2D* GetLayer(BaseList2D const&, BaseDocument const* = nullptr);
