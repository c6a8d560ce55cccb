#pragma once

#include "cinema/Forward.h"
#include "dataobjects/Sun.h"
#include "foundation/Optional.h"
#include "foundation/SharedPtr.h"
#include "foundation/Stack.h"
#include "materials/utils/MaterialRayVisibility.h"
#include "tintora/SkyMap.h"

namespace Kestal::Nubrix {
class SunCandidates;
}

// The suns of a document, whatever kind they are, and the skies that they bring: the renderer's sun objects, and host
// lights that the host's sun tag or Tarv's light tag makes suns. They leave the document alone.
namespace Conversion::Environment {

struct FakeSky {
  bool found = false;  // all else counts only then
  Kestal::Rgb color;
  Kestal::EntityHolder<Kestal::SkyMap> map;
  bool mapEnabled = true;
  BaseObject* source = nullptr;                  // the light that the sky comes from
  Kestal::SharedPtr<BaseMaterial> domeMaterial;  // instead of colour and map
  int domeProjection = 0;                        // of its textures
  Kestal::Nubrix::MaterialRayVisibility visibility;
};

bool isSun(BaseObject const&);  // also when it is hidden or off
// The first sun that renders show, or null; all of them go into the list, in the order of the document. Who asks
// often keeps the candidates.
BaseObject* collectAllSuns(BaseDocument&, Kestal::Stack<BaseObject*>* suns,
                           Kestal::Nubrix::SunCandidates* candidates = nullptr);
uint32_t countChanges(BaseObject const& light);  // another number after any change to what its light or sky hangs on
// Objects that are no sun write nothing.
void sunData(BaseObject& sun, Kestal::Nubrix::Sun&);
// The sky that the main sun brings when it is one of Tarv's, else that of the first dome light.
FakeSky fakeSky(Kestal::Optional<Kestal::Nubrix::Sun>&, BaseObject* mainSun, BaseDocument&,
                Kestal::Nubrix::SunCandidates* = nullptr);

// Which light's sky that is.
struct ShownSky {
  BaseObject const* light = nullptr;  // null: none
  bool isWhole = false;               // for all rays, so that they see no other
};
ShownSky findShownSky(BaseDocument&);

}
