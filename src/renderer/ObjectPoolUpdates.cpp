// What changed since the last picture of an interactive render, brought into the core scene that it keeps.
#include "renderer/ObjectPool.h"

using namespace Kestal::Nubrix;

// Not built yet: an interactive render has no objects.
int ObjectPool::UpdateGeometryInteractive(RenderFrameData&) { return 0; }
void ObjectPool::UpdateLightsInteractive(RenderFrameData&) {}
