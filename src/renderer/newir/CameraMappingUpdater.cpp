#include "renderer/newir/CameraMappingUpdater.h"

#include <algorithm>

namespace Kestal::Nubrix {

// Not built yet: no object is known to depend on a camera.
void CameraMappingUpdater::update(ChangeTracker&) {}

void CameraMappingUpdater::clear() {
  mObjectsOfCamera.clear();
  mCamerasOfObject.clear();
}

bool CameraMappingUpdater::isConsistent() const {
  auto const hasMirrors = [](auto const& pairs, auto const& mirrors) {
    return std::ranges::all_of(pairs, [&](auto const& pair) {
      auto const [first, last] = mirrors.equal_range(pair.second);
      return std::any_of(first, last, [&](auto const& mirror) { return mirror.second == pair.first; });
    });
  };
  return hasMirrors(mObjectsOfCamera, mCamerasOfObject) && hasMirrors(mCamerasOfObject, mObjectsOfCamera);
}

}
