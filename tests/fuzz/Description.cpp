// Any description file gives a description or names its fault.
#include <cstdlib>

#include "cinema/src/Resources.h"

extern "C" int LLVMFuzzerTestOneInput(unsigned char const* data, std::size_t size) {
  JsonValue value;
  if (!ParseJson(reinterpret_cast<char const*>(data), Int64(size), value)) return 0;
  // Includes resolve to nothing, so the result depends on the input bytes alone.
  auto const include = [](String const&) -> SharedDescription { return nullptr; };
  Description description;
  DescriptionFaults faults;
  // Success and an empty error must go together. The entries are browsed after a failure too, so a
  // partly read description has to be consistent.
  if (ParseDescription(value, include, description, faults) != faults.error.IsEmpty()) std::abort();

  BaseContainer* entry = nullptr;
  DescID id, group;
  for (description.BrowseInit(); description.GetNext(&entry, id, group);)
    if (!entry || description.GetParameterI(id) != entry) std::abort();
  return 0;
}
