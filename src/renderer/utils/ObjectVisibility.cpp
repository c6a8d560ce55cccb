/*
 * Decides whether an object appears in a render, from its resolved render mode, its generator
 * switch, its layer and its control bit. Code that walks a hierarchy hands down the mode it has
 * resolved so far, while the overloads without a mode climb the parents themselves. The visibility
 * checks need a resolved mode: AsParent hides an object just as off does.
 */
#include "renderer/utils/ObjectVisibility.h"

#include "cinema/BaseObject.h"
#include "cinema/NodeTypes.h"
#include "renderer/utils/RayObjectHelpers.h"

namespace Kestal::Nubrix {

namespace {

enum RenderMode : int { On = 0, AsParent = 2 };

}

bool ObjectVisibility::isOnRenderedLayer(BaseObject& object, BaseDocument* document) {
  LayerData const* layer = object.GetLayerData(document ? document : object.GetDocument(), false);
  return !layer || layer->render;
}

int ObjectVisibility::resolveRenderMode(BaseObject& object, int parentMode) {
  int const mode = object.GetRenderMode();
  return mode == AsParent ? parentMode : mode;
}

int ObjectVisibility::resolveRenderMode(BaseObject& object) {
  // The first mode that is not AsParent wins: 2, 2, 1 going upward gives 1, and a chain of nothing
  // but 2 ends as On.
  for (BaseObject* current = getTopGenerator(&object); current; current = current->GetUp())
    if (int const mode = current->GetRenderMode(); mode != AsParent) return mode;
  return On;
}

bool ObjectVisibility::isControlObject(BaseObject& object) {
  if (!object.HasBits(NodeBit::Control)) return false;
  // What a perfect sphere has in its cache counts as a control object only when the sphere has the
  // bit itself.
  BaseObject* sphere = object.GetCacheParent();
  return !isPerfectSphere(sphere) || sphere->HasBits(NodeBit::Control);
}

bool ObjectVisibility::showsLinkedObject(BaseObject& instance, BaseDocument* document) {
  return !isControlObject(instance) && instance.GetDeformMode() && isOnRenderedLayer(instance, document);
}

bool ObjectVisibility::isVisible(BaseObject& object, int mode, BaseDocument* document) {
  return mode == On && object.GetDeformMode() && isOnRenderedLayer(object, document);
}
bool ObjectVisibility::isVisible(BaseObject& object, BaseDocument* document) {
  return isVisible(object, resolveRenderMode(object), document);
}
bool ObjectVisibility::isVisibleAndRenderable(BaseObject& object, int mode, BaseDocument* document) {
  return !isControlObject(object) && isVisible(object, mode, document);
}
bool ObjectVisibility::isVisibleAndRenderable(BaseObject& object, BaseDocument* document) {
  return !isControlObject(object) && isVisible(object, document);
}

}
