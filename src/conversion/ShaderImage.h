#pragma once

#include "cinema/BaseShader.h"
#include "kestal/Bitmap.h"
#include "kestal/Color.h"

namespace MaterialConverter {
// The shader as an image of size x size pixels, or of its own size when it holds a bitmap. False: it cannot be sampled.
bool ShaderToApertureShape(BaseDocument*, BaseShader*, Kestal::BitmapImpl<Kestal::Rgb, true>& bitmap, int size);
}
