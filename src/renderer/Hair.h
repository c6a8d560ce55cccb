#pragma once

#include "cinema/RayTypes.h"
#include "dataobjects/IMaterialHandle.h"
#include "nubrix/Forward.h"

class BaseObject;

namespace Kestal::Nubrix {

// Hair of a ray object. Its strands are not built yet; what is hair can be told, and gets the right switches.
class Hair : public Polymorphic {
 public:
  static bool isHair(BaseObject const&);  // a hair object, or the dummy in its cache that stands for it in a render
  static bool isHair(RayObject const&);
  // The hair object that stands behind it; null: none.
  static BaseObject* getHair(BaseObject&);
  static BaseObject* getHair(RayObject const&);
  static void initializeCompositingFlags(RayObject&);
  static void generateGeometry(RenderFrameData&) {}
  static EntityHolder<IMaterialHandle> createHairMaterial(MaterialPool&, ManualRayObject const&);
  // false: no hairs were generated for the object
  static bool parseGeometry(VolumeData&, MaterialPool&, ManualRayObject const&, IGeometryGroup&, BaseThread*) {
    return false;
  }
};

}
