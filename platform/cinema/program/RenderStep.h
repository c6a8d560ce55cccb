#pragma once

#include <chrono>
#include <string>

#include "cinema/BaseDocument.h"
#include "cinema/program/Arguments.h"

enum class StepResult { Done, Failed, TimeOut };

// Renders the active settings of the document into an image file, off the main thread, while the main loop turns.
StepResult RenderToFile(BaseDocument* document, std::string const& image, Arguments const& arguments,
                        std::chrono::steady_clock::time_point deadline, std::string& error);
// The same for every frame that the arguments ask for; of a range each image has its frame's number in its name.
StepResult RenderFrames(BaseDocument* document, std::string const& image, Arguments const& arguments,
                        std::chrono::steady_clock::time_point deadline, std::string& error);
