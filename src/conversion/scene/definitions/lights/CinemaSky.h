#pragma once

#include "cinema/NodeTypes.h"
#include "conversion/scene/definitions/Definitions.h"

namespace Conversion::Lights::Cinema {

// The host's sky. What it shows lies in its tags.
struct Sky : ObjectDefinition<Sky> {
  static constexpr Int32 TYPE = Osky;
  using Definition::Definition;

  static auto sections(auto&) { return std::tie(); }
};

}
