#pragma once

#include "nubrixcore/Scene.h"
#include "nubrixcore/src/Cameras.h"
#include "nubrixcore/src/Geometry.h"
#include "nubrixcore/src/RenderSettings.h"

namespace Kestal::Nubrix {

class CompiledMaterial;  // MaterialCompile.h

// One placement of a group as the integrator sees it.
struct SceneInstance {
  IInstance const* handle = nullptr;
  IGeometryGroup const* group = nullptr;
  OpaqueHandle source;
  SharedPtr<GroupGeometry> geometry;
  AffineTm objectToWorld, worldToObject;              // at the start of the shutter
  Stack<AffineTm> motion;                             // empty or all samples of the shutter
  Stack<CompiledMaterial const*> materials;           // by material id; an entry is never null
  CompiledMaterial const* defaultMaterial = nullptr;  // for ids outside the list
  int getObjectCount() const { return geometry->objects.size(); }
  ObjectView const& getObject(int index) const { return geometry->objects[index]; }

  CompiledMaterial const& getMaterial(int id) const {
    return *(unsigned(id) < unsigned(materials.size()) ? materials[id] : defaultMaterial);
  }
  AffineTm getObjectToWorld(float time) const;
};

struct SceneSun {
  OpaqueHandle key;
  Sun data;
};
struct SceneEnvironment {
  OpaqueHandle key;  // null: the main environment
  ColorOrMap color;
};
struct SceneLightShader {
  int id = 0;
  ILightShader const* shader = nullptr;
};

// Everything that integrator, lights and maps may ask of the scene while a render runs. Built by SceneStore at the
// start of render(), unchanged until its end, read by all workers without locks.
struct FrozenScene : Noncopyable {
  RenderSettings settings;
  CameraModel camera;
  Stack<SharedPtr<GroupGeometry>> groups;
  Stack<SceneInstance> instances;
  Stack<SceneSun> suns;
  Stack<SceneEnvironment> environments;
  Stack<SceneLightShader> lightShaders;
  IVolumeShader const* atmosphere = nullptr;
  CompiledMaterial const* globalMedium = nullptr;  // null: none
  Optional<ExcludedNodes> mask;                    // objects that it refuses are not rendered
  Geometry geometry{*this};
};

}
