/*
 * Declares a parser that can change settings from one text line.
 */
#pragma once

#include "nubrixcore/Settings.h"

namespace Kestal::Nubrix::Conf {
bool parseLine(StringView line, ISettings& settings);
}
