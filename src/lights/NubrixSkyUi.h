#pragma once

#include "cinema/Description.h"
#include "conversion/ContainerConverter.h"
#include "foundation/Optional.h"
#include "tintora/SkyMap.h"

namespace Kestal::Nubrix {

// The parameters that the sky tag, the sky object and the sky shader share (SkyParameters.h): their way into the core
// and back, into descriptions, and the sun that belongs to them. Reading is for any thread, the rest for the main one.
class NubrixSkyUi {
 public:
  static SkyMap::SkyMapData readSkyParams(BaseList2D*, Int32 multiplierId, CinemaColorProfile);
  static void writeSkyParams(SkyMap::SkyMapData const&, BaseList2D*, CinemaColorProfile, Int32 multiplierId);

  // The sky tag's parameters as some other node's own; false: there is no sky tag.
  static bool fillSkyDescription(Description&, Int32 creatorId, Int32 parentGroupId, bool skipMultiplier);
  static void handleDescriptionVisibility(Description&, ConstContainerWrapper const&, Int32 nodeType);

  // The sun linked in a sky, else the fallback, even an empty one, else the document's first.
  static BaseObject* getSunForNode(BaseList2D*, Optional<BaseObject*> const& fallback);
  static void fillSunParamsForNode(BaseList2D*, Optional<BaseObject*> const& fallback, SkyMap::SkyMapData&);
  // Copies the sun's parameters into the node, for when it finds no sun.
  static void includeSunParams(BaseList2D*, double intensityScale, BaseObject* sun);
};

}
