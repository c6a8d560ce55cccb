/*
 * Estimates what the picture and its passes will need, compares that with free memory and swap,
 * and reports an error when it does not fit.
 */
#include "renderer/utils/PictureMemory.h"

#include "foundation/StringUtils.h"
#include "kestal/Str.h"
#include "kestal/SystemMemory.h"
#include "utils/Logging.h"

namespace Kestal::Nubrix {

bool hasMemoryForPicture(IRenderingCore& core, Pixel former, bool hasLayers) {
  constexpr int64_t ALWAYS_THERE = 256 << 20, LAYER_PIXEL = 3 * sizeof(float);
  IFrameBuffer& frameBuffer = core.getFrameBuffer();
  Pixel const size = frameBuffer.getSize();
  int const passes = frameBuffer.getElementCount();
  FrameBufferMemory const memory = core.getMemory();
  int64_t needed = memory.elements;
  if (!(size == former)) needed += memory.beauty;  // else it is in use, and not free
  // One more than the passes is counted, at 12 bytes a pixel: 9 passes at 1920 x 1080 need
  // 248,832,000 bytes. The cast comes first so that the product is made in 64 bits.
  if (hasLayers) needed += int64_t(passes + 1) * size.x * size.y * LAYER_PIXEL;
  int64_t const free = getFreeMemory() + getFreeSwap();
  // Up to 256 MB is accepted however little is free.
  if (needed <= std::max(ALWAYS_THERE, free)) return true;

  String text = "There is not enough memory for the picture";
  if (passes > 0) text << L" and its " << toStr(passes) << L" passes";
  text << L": " << toStr(size.x) << L" x " << toStr(size.y) << L" pixels need " << Str::getFormattedMemorySize(needed)
       << L", and " << Str::getFormattedMemorySize(free) << L" are free. Render it smaller";
  if (passes > 0) text << L", or with fewer passes";
  reportError(text + L".");
  return false;
}

}
