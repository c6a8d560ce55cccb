#pragma once

#include "images/ImageLibrary.h"

namespace Images {

// Begins a picture in a format of the image library, which is not loaded for the usual PNG files. The content outlives
// the writer. Problem: it cannot be written so.
std::unique_ptr<Writer> startPicture(std::string const& format, FileHeader const&, Content&);

// Problem: what writes such pictures is missing here. Worth asking before a render that takes hours.
void checkWriter(std::string const& format, FileHeader const&);

}
