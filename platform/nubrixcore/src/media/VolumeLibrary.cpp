/*
 * Finds the volume library on the first successful call of get() and returns the same instance
 * from then on; a std::runtime_error on the way becomes an OpenVdbException.
 */
#include "nubrixcore/src/media/VolumeLibrary.h"

#include "foundation/LateLibrary.h"

namespace Kestal::Nubrix {

static VolumeLibrary& load() {
  try {
    void* const get = findLateFunction(reinterpret_cast<void*>(&load), "libvolumes.so", "getVolumeLibrary");
    return *reinterpret_cast<VolumeLibrary* (*)()>(get)();
  } catch (std::runtime_error const& reason) {
    throw OpenVdbException(L"The library of volumes cannot be loaded: " + String::fromUtf8(reason.what()));
  }
}

VolumeLibrary& VolumeLibrary::get() {
  static VolumeLibrary& library = load();  // when it throws, the next call tries again
  return library;
}

}
