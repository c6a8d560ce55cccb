#pragma once

#include "cinema/CustomData.h"
#include "foundation/Expected.h"
#include "foundation/String.h"
#include "kestal/Curve.h"

namespace Kestal::Nubrix {

// Splines of the host's parameters and the core's curves.
Expected<GeData> getDefaultSpline();  // a straight line upwards
Expected<Curve> splineToCurve(GeData const&);
GeData curveToSpline(Curve const&);

}
