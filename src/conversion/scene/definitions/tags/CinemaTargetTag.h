/*
 * Describes the host's target tag as a single section: two object links, which state no default
 * here, and one switch that starts on and is carried in a table.
 */
#pragma once

#include "cinema/NodeTypes.h"
#include "conversion/scene/definitions/Definitions.h"

namespace Conversion::Tags::Cinema {

// Turns its object towards another.
struct TargetTag : TagDefinition<TargetTag> {
  static constexpr Int32 TYPE = NodeType::TargetTag;
  using Definition::Definition;

  struct Target : Section<Target> {
    ObjectLink target{this, 1001}, up{this, 1002};
    static constexpr Row REST[] = {Switch(1003, true)};
    Carried rest{this, REST};
  } target;

  static auto sections(auto& d) { return std::tie(d.target); }
};

}
