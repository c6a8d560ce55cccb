#include "images/ImageLibrary.h"

#include <dlfcn.h>

#include <atomic>
#include <filesystem>

namespace Images {
namespace {

std::atomic<bool> gIsLoaded = false;

// It lies beside this library.
ImageLibrary& load() {
  Dl_info own;
  if (!dladdr(reinterpret_cast<void const*>(&load), &own)) throw Problem("the image library cannot be found");
  auto const file = std::filesystem::path(own.dli_fname).replace_filename("libimagelibrary.so");
  void* const handle = dlopen(file.c_str(), RTLD_NOW | RTLD_LOCAL | RTLD_NODELETE);
  void* const get = handle ? dlsym(handle, "getImageLibrary") : nullptr;
  if (!get) {
    char const* const reason = dlerror();
    throw Problem("the image library cannot be loaded: " + std::string(reason ? reason : file.c_str()));
  }
  gIsLoaded = true;
  return *reinterpret_cast<ImageLibrary* (*)()>(get)();
}

}

ImageLibrary& ImageLibrary::get() {
  static ImageLibrary& library = load();  // when it throws, the next call tries again
  return library;
}

void ImageLibrary::endThreads() {
  if (gIsLoaded) get().stopThreads();
}

}
