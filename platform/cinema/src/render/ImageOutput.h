#pragma once

#include "cinema/MultipassBitmap.h"

// Writes the files that the render settings ask for. `frame` is the number to put into the names, -1 for a single
// picture. False when one could not be written; the console then names it.
Bool SaveRenderedImages(const MultipassBitmap& image, const BaseContainer& settings, BaseDocument* document,
                        Int32 frame);
