#pragma once

#include <atomic>

#include "nubrixcore/src/scene/SceneStore.h"

namespace Kestal::Nubrix {

// Turns geometry objects into views and acceleration structures. One per core instance. Held frames may outlive it: the
// structures share the Embree device with it.
class GeometryBuilder : public Noncopyable {
 public:
  GeometryBuilder();

  // The object's lists as plain arrays; no copy, no look at the items.
  static ObjectView makeView(IGeometryObject const&);

  // Brings the tree over the instances up to date, and what their geometry lacks. False: cancelled. Throws
  // OutOfMemoryException. Touches nothing but the scene's own data, so it may go on in the background after the render
  // gave up; the next render of the same scene has to wait for it.
  bool build(FrozenScene&, std::atomic<bool> const& cancelled) const;

  int64_t getMemory() const;  // bytes held by acceleration structures

 private:
  struct Device;
  void buildGroup(GroupGeometry&, int quality, bool isShared, std::atomic<bool> const& cancelled) const;
  void buildGroups(FrozenScene const&, std::atomic<bool> const& cancelled) const;
  void buildInstances(FrozenScene&, std::atomic<bool> const& cancelled) const;

  SharedPtr<Device> mDevice;
};

}
