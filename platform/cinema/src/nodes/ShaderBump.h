/*
 * Declares a function that makes a vector from a shader and channel data.
 */
#pragma once

#include "cinema/Vector.h"

Vector SampleHeightGradient(BaseShader&, ChannelData&);
