#pragma once

#include "cinema/NodeTypes.h"
#include "conversion/scene/definitions/Definitions.h"

namespace Conversion::Lights::Cinema {

// The host's sky. What it shows lies in its tags.
struct Sky : ObjectDefinition<Sky> {
  static constexpr Int32 TYPE = Osky;
  using Definition::Definition;

  // Its switch says nothing to renders.
  static void hide(BaseObject* sky) {
    constexpr Int32 OFF = 1;
    if (sky) sky->SetRenderMode(OFF);
  }

  static auto sections(auto&) { return std::tie(); }
};

}
