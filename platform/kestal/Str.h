#pragma once

#include "foundation/String.h"

namespace Kestal::Str {
String toHexadecimal(uint64_t, bool prefix);                // lower case, no padding; true puts "0x" in front
String getFormattedMemorySize(int64_t bytes);               // "1.5 GB": 1024 steps, one decimal from KB on
String getFormattedTime(int64_t ms, StringView separator);  // L":" gives "1:02:03"
String camelCaseToTitleCase(StringView);                    // "GoldOldRough" → "Gold Old Rough"
int levenshteinDistance(StringView, StringView);
// legal file stem: separators, ":*?\"<>|" and control characters → '_', no leading or trailing dot or blank, never
// empty
String escapeFilename(StringView);
String toLower(StringView);
std::string toAscii(StringView, char replacement);  // callers use '_' and '?'
String quote(StringView);                           // in double quotes, inner ones and backslashes escaped
}
