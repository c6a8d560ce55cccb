#pragma once

#include "cinema/Forward.h"
#include "dataobjects/Sun.h"
#include "foundation/Optional.h"
#include "foundation/SharedPtr.h"
#include "foundation/Stack.h"
#include "materials/utils/MaterialRayVisibility.h"
#include "tintora/SkyMap.h"

// The suns of a document, whatever kind they are, and the skies that they bring. Not built yet: documents have none.
namespace Conversion::Environment {

struct FakeSky {
  bool found = false;  // all else counts only then
  Kestal::Rgb color;
  Kestal::EntityHolder<Kestal::SkyMap> map;
  bool mapEnabled = true;
  BaseObject* source = nullptr;                  // the light that the sky comes from
  Kestal::SharedPtr<BaseMaterial> domeMaterial;  // instead of colour and map
  Kestal::Nubrix::MaterialRayVisibility visibility;
};

// The main sun, or null; all of them go into the list.
inline BaseObject* collectAllSuns(BaseDocument&, Kestal::Stack<BaseObject*>* /* suns */) { return nullptr; }
inline void sunData(BaseObject& /* sun */, Kestal::Nubrix::Sun&) {}
inline FakeSky fakeSky(Kestal::Optional<Kestal::Nubrix::Sun>&, BaseObject* /* mainSun */, BaseDocument&) { return {}; }

}
