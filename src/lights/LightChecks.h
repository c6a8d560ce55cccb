#pragma once

#include <unordered_set>

#include "cinema/BaseMaterial.h"
#include "cinema/BaseObject.h"
#include "foundation/SharedPtr.h"
#include "foundation/Stack.h"

namespace Kestal::Nubrix {

// What gives light in a document: lamps, skies, and objects with materials that do.
enum class LightCheckFlags : int { IgnoreVisibility = 1, ResolveInstances = 2, Children = 4 };
bool emitsLight(BaseObject*);
bool emitsLight(BaseMaterial*);
using SeenObjects = SharedPtr<std::unordered_set<BaseObject*>>;
bool isLightNode(BaseObject*, SeenObjects seen, Flags<LightCheckFlags>);
bool hasLightInCache(BaseObject*, SeenObjects seen, Flags<LightCheckFlags>);

}
