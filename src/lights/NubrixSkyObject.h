#pragma once

#include "cinema/BaseTag.h"
#include "cinema/ObjectData.h"
#include "foundation/Optional.h"
#include "materials/utils/MaterialRayVisibility.h"
#include "plugin/PluginIds.h"
#include "tintora/IMap.h"

namespace Kestal::Nubrix {

// The renderer's sky object. Not built yet: the host knows no such object, and of its environments there is only the
// one that comes with a texture tag.
class NubrixSkyObject : public ObjectData {
 public:
  static constexpr Int32 PLUGIN_ID = ObjectType::Sky;
  enum class EnvironmentType : int { Color = 0, PhysicalSky = 1, Shader = 2, Material = 3 };
  struct BuiltMap {
    ColorOrMap map;
    BaseMaterial* material = nullptr;  // made for the map, in the caller's list
  };

  EnvironmentType getEnvironmentType() const;
  TextureTag* getAttachedMaterial() const;  // the last texture tag, or null
  MaterialRayVisibility getVisibility() const;
  BaseObject* getAttachedSun(Optional<BaseObject*> const& /* fallback */) const { return nullptr; }
  bool hasAtmosphericShader() const { return false; }
  BuiltMap buildMap(MaterialPool&, BaseThread*, GeListHead* /* materials */,
                    Optional<BaseObject*> const& /* mainSun */) const {
    return {};
  }
};

}
