/*
 * Stores the error's text as a UTF-8 std::string when it is made, so what() has nothing left to
 * convert.
 */
#include "kestal/Exception.h"

#include "foundation/String.h"

namespace Kestal {

Exception::Exception(StringView text) : mText(String(text).toUtf8()) {}

StopException::StopException(char const* file, int line) : mText(std::string(file) + ":" + std::to_string(line)) {}

void Detail::throwStopException(char const* file, int line) { throw StopException(file, line); }

}
