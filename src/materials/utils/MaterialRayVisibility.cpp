/*
 * Condenses the visibility switches of an object into one byte for each core ray type, read from
 * its compositing tag or from the host's ray object.
 */
#include "materials/utils/MaterialRayVisibility.h"

#include "cinema/BaseObject.h"
#include "cinema/RayTypes.h"
#include "tags/CompositingTag.h"

namespace Kestal::Nubrix {

MaterialRayVisibility::MaterialRayVisibility(BaseObject const& object, CastShadowsHandling handling) {
  // Without a tag the member defaults stay, so each ray type sees the object.
  if (BaseTag const* tag = CompositingTag::GetCompositing(const_cast<BaseObject*>(&object)))
    *this = CompositingTag::getVisibility(tag, handling);
}

MaterialRayVisibility::MaterialRayVisibility(RayObject const& object, CastShadowsHandling handling) {
  constexpr int REFRACTED = 2, REFLECTED = 4;
  *this = {object.switch1017 && (handling == CastShadowsHandling::Ignore || object.switch1000),
           bool(object.rayVisibility & REFLECTED), bool(object.rayVisibility & REFRACTED), bool(object.switch1002)};
}

}
