#pragma once

#include "nubrixcore/Core.h"

namespace Kestal::Nubrix {

struct SceneSun {
  OpaqueHandle key;
  Sun data;
};
struct SceneEnvironment {
  OpaqueHandle key;  // null: the main environment
  ColorOrMap color;
};

// A scene as its caller described it, but for what only the caller's process can work out.
struct SceneContents {
  // A user property that is a plain number: random choices and masks by object hang on them.
  struct Number {
    uint64_t key = 0;
    Variant<uint32_t, uint64_t, Rgb> value;
  };
  struct Placement {
    AnimatedType<AffineTm> transform;
    OpaqueHandle source;
    Stack<Number> numbers;
    Stack<EntityHolder<IMaterialHandle>> materials;
  };
  struct Group {
    Stack<EntityHolder<IGeometryObject>> objects;
    Stack<Placement> placements;
  };
  CameraData camera;
  Stack<SceneSun> suns;
  Stack<SceneEnvironment> environments;
  bool hasAtmosphere = false;  // that of the first sky with one
  EntityHolder<IMaterialHandle> globalMedium;
  Optional<ExcludedNodes> mask;
  bool keepOutsideMask = false;
  Stack<Group> groups;
  int lightShaderCount = 0;  // which are not among the contents
};

// Replaces the file, whole or not at all: a failure throws and names it. Gives what had to be left out, in words.
Stack<String> writeSceneFile(Io::Path const&, SceneContents, ISettings const&, IFrameBuffer const&,
                             ISceneExportConfig const&);

}
