#pragma once

#include "images/ImageLibrary.h"

namespace Images {

// Throws what is wrong with the header of an OpenEXR file before its library sees it, which makes room for all that a
// header promises.
void checkExrHeader(Content&);

}
