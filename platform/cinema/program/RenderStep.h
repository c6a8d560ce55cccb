#pragma once

#include <string>

#include "cinema/BaseDocument.h"
#include "cinema/program/Arguments.h"
#include "cinema/program/ExitCode.h"
#include "cinema/program/Watchdog.h"

// Renders the active settings of the document into an image file, off the main thread, while the main loop turns: every
// frame that the arguments ask for; of a range each image has its frame's number in its name. Ended from outside, it
// saves the picture so far. The error is set unless the answer is Done.
ExitCode RenderFrames(BaseDocument* document, std::string const& image, Arguments const& arguments, Watchdog& watchdog,
                      std::string& error);
