/*
 * Looks the image library up by name at the first get(), keeps what it returns, and turns a failed
 * lookup into a Problem.
 */
#include "images/ImageLibrary.h"

#include <atomic>

#include "foundation/LateLibrary.h"

namespace Images {
namespace {

std::atomic<bool> gIsLoaded = false;

ImageLibrary& load() {
  try {
    void* const get = Kestal::findLateFunction(reinterpret_cast<void*>(&load), "libimagelibrary.so", "getImageLibrary");
    gIsLoaded = true;
    return *reinterpret_cast<ImageLibrary* (*)()>(get)();
  } catch (std::runtime_error const& reason) {
    throw Problem("the image library cannot be loaded: " + std::string(reason.what()));
  }
}

}

ImageLibrary& ImageLibrary::get() {
  static ImageLibrary& library = load();  // when it throws, the next call tries again
  return library;
}

void ImageLibrary::endThreads() {
  // Asked first, as get() would otherwise load the library merely to stop its threads.
  if (gIsLoaded) get().stopThreads();
}

}
