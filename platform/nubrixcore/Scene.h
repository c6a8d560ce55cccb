#pragma once

#include "dataobjects/GeometryObjects.h"
#include "dataobjects/IMaterialHandle.h"
#include "dataobjects/Sun.h"
#include "foundation/Any.h"
#include "kestal/AnimatedType.h"
#include "nubrixcore/CameraData.h"
#include "nubrixcore/LightShader.h"

namespace Kestal::Nubrix {

// In an interactive session the scene stays from render to render, and every call below marks what it changes: that
// alone is read again. So call for what changed and leave the rest; a call that sets what is there already costs
// nothing. Camera, settings, suns and light shaders are read for every render. The core does not see when an entity is
// written after it was handed over: hand over another one (materials, maps) or hand it over again (geometry objects).
// After releaseData() all is read anew.
//
//   moved                      IInstance::setTransform
//   other materials            IInstance::dropMaterials, addMaterial
//   other geometry             IGeometryGroup::setObject, or reset, addObject and the instances anew
//   added, removed             addInstance, reset; IScene::createGeometryGroup, removeGeometryGroup

// one placement of a group
class IInstance {
 public:
  // rows (axis1.x, axis2.x, axis3.x, offset.x), y, z; static value, or T+1 samples spread over the shutter
  virtual void setTransform(AnimatedType<AffineTm> const&) = 0;
  virtual void addMaterial(EntityHolder<IMaterialHandle>) = 0;  // list index = the triangle's material id
  virtual int getMaterialCount() const = 0;
  virtual void dropMaterials() = 0;
  virtual OpaqueHandle getSource() const = 0;  // given to addInstance
  // equal counts; an existing key is replaced
  virtual void setUserProperties(ArrayView<uint64_t const> keys, ArrayView<Any const> values) = 0;
  virtual Any const* getUserProperty(uint64_t key) const = 0;  // null: none
 protected:
  ~IInstance() = default;
};

// geometry shared by its instances
class IGeometryGroup {
 public:
  virtual void addObject(EntityHolder<IGeometryObject>) = 0;
  virtual void setObject(EntityHolder<IGeometryObject>) = 0;  // replaces all objects by this one
  virtual int getObjectCount() const = 0;
  virtual EntityHolder<IGeometryObject> getObject(int index = 0) const = 0;  // empty outside the range
  virtual IInstance* addInstance(AnimatedType<AffineTm> const&, OpaqueHandle source) = 0;
  virtual void reset() = 0;
  virtual void setUserProperties(ArrayView<uint64_t const> keys, ArrayView<Any const> values) = 0;
  virtual Any const* getUserProperty(uint64_t key) const = 0;

 protected:
  ~IGeometryGroup() = default;
};

class IScene {
 public:
  virtual IGeometryGroup* createGeometryGroup() = 0;      // null only by fault injection
  virtual void removeGeometryGroup(IGeometryGroup*) = 0;  // with its instances
  virtual void beginLights() = 0;                         // first call of a full light build: removes all light shaders
  virtual int addLightShader(AutoPtr<ILightShader>) = 0;  // -> light id, unique in the scene
  virtual void removeLightShader(ILightShader*) = 0;      // destroys it

  virtual Optional<Sun> getSun(OpaqueHandle const& key) const = 0;
  virtual void setSun(Sun const&, OpaqueHandle const& key) = 0;  // add or replace
  virtual void removeSun(OpaqueHandle const& key) = 0;

  // null key: the main environment; plain black removes the entry
  virtual void setEnvironment(ColorOrMap const&, OpaqueHandle const& key) = 0;
  virtual Optional<ColorOrMap> getEnvironment(OpaqueHandle const& key) const = 0;
  virtual void clearKeyedEnvironments() = 0;               // all but the main one
  virtual void setAtmosphere(AutoPtr<IVolumeShader>) = 0;  // null: none
  // the medium of that material fills all space; empty: none
  virtual void setGlobalMedium(EntityHolder<IMaterialHandle>) = 0;

  virtual CameraData& getCameraData() = 0;
  virtual void setMask(ExcludedNodes const&, bool keepOutside) = 0;
  virtual void clear() = 0;        // groups, instances, lights, suns, environments, atmosphere, medium, mask
  virtual void releaseData() = 0;  // frees acceleration structures and caches kept for the next render
 protected:
  ~IScene() = default;
};

}
