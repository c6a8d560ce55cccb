#pragma once

#include <dlfcn.h>

#include <filesystem>
#include <stdexcept>
#include <string>

namespace Kestal {

// A function of a library of ours that is loaded only now, since it brings much with it that few need, and is never let
// go. It lies beside the one that `neighbour` is of. std::runtime_error: why it cannot be loaded, with the file's name.
inline void* findLateFunction(void const* neighbour, char const* library, char const* function) {
  Dl_info place;
  if (!dladdr(neighbour, &place)) throw std::runtime_error(std::string(library) + " cannot be found");
  auto const file = std::filesystem::path(place.dli_fname).replace_filename(library);
  void* const handle = dlopen(file.c_str(), RTLD_NOW | RTLD_LOCAL | RTLD_NODELETE);
  if (void* const found = handle ? dlsym(handle, function) : nullptr) return found;
  char const* const reason = dlerror();
  throw std::runtime_error(reason ? reason : file.c_str());
}

}
