// Any text is read or refused with a message; what was read can be written and read again.
#include "cinema/Json.h"

#include <cstdlib>

extern "C" int LLVMFuzzerTestOneInput(unsigned char const* data, std::size_t size) {
  JsonValue value;
  String error;
  if (!ParseJson(reinterpret_cast<char const*>(data), Int64(size), value, &error)) {
    if (error.IsEmpty()) std::abort();
    return 0;
  }
  std::string const written = WriteJson(value);
  JsonValue again;
  if (!ParseJson(written.data(), Int64(written.size()), again) || WriteJson(again) != written) std::abort();
  return 0;
}
