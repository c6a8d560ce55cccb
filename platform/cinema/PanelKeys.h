#pragma once

#include "cinema/Types.h"

// Keys of a description's entries that few have; the others stand in DescKey.
namespace PanelKey {
constexpr Int32 Tip = 8009;            // String: explains the parameter where the pointer rests
constexpr Int32 FormerChoices = 8008;  // container: those choices that a menu shows only while they are chosen
constexpr Int32 CurveRun = 8007;       // CustomSplineKnotInterpolation: how a curve runs whatever its knots say
}
