/*
 * Allocates the host's light, gives it a hard shadow and its colour, turns three general switches
 * off and stores the owner's pointer; the caller owns the result.
 */
#include "lights/HostLight.h"

#include "cinema/NodeTypes.h"
#include "lights/LightParameters.h"

namespace Kestal::Nubrix {

BaseObject* allocHostLight(NodeData& owner, Int32 ownerType, ::Vector const& color, bool isShownInViewport) {
  namespace Host = HostLightParameter;
  constexpr Int32 GENERAL_SWITCHES[] = {90006, 90007, 90008}, HARD_SHADOW = 2, HIDDEN = 1;
  BaseObject* const light = BaseObject::Alloc(Olight);
  if (!light) return nullptr;
  BaseContainer& target = *light->GetDataInstance();
  target.SetPointer(ownerType, &owner);
  for (Int32 const id : GENERAL_SWITCHES) target.SetInt32(id, 0);
  target.SetInt32(Host::Shadow, HARD_SHADOW);
  target.SetVector(Host::Colour, color);
  // Only the editor mode changes, so a light hidden this way still counts in the render.
  if (!isShownInViewport) light->SetEditorMode(HIDDEN);
  return light;
}

}
