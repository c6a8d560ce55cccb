#pragma once

#include "cinema/Animation.h"

// What a curve with keys says at a time: linear between numbers and colours, else the value of the last key.
GeData GetValueAt(AnimationCurve const&, BaseTime const&);
