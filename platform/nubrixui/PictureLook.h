#pragma once

#include <string>

#include "foundation/Optional.h"
#include "nubrixcore/Core.h"

namespace Kestal::Nubrix {

bool isLightSelect(RenderElementData const&);  // a pass that the light mix is made of

// What was baked into the lights of each light-select pass before the picture was rendered; the core only keeps it.
namespace Setting {
constexpr int BakedColor = 10362, BakedIntensity = 10363;
}

// How a picture is shown: its colours, effects and light mix, for samples that are kept.
struct PictureLook {
  Stack<std::pair<int, Property>> settings;  // of the core; ascending ids
  Stack<String> lights;                      // names of the light-select passes that the mix is about

  static PictureLook read(IRenderingCore&);
  static Optional<PictureLook> load(std::string const& file);  // empty: there is none, or it is damaged
  bool save(std::string const& file) const;
  Property find(int setting) const;  // Empty: not there
  bool operator==(PictureLook const&) const = default;
};

}
