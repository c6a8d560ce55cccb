#pragma once

#include "cinema/Vector.h"

// How much a surface with this noise as its height is bent at the point: against the slope, per noise cell.
Vector SampleNoiseBump(BaseShader&, ChannelData&);
