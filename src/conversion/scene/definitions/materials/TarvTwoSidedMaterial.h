/*
 * Describes a material that links to two others, one for the front and one for the back, with a
 * translucency between them. Numbers such as 2100 also occur in the standard material with another
 * meaning, so they hold for this node type alone.
 */
#pragma once

#include "cinema/NodeTypes.h"
#include "conversion/scene/definitions/Definitions.h"

namespace Conversion::Materials::Tarv {

struct TwoSidedMaterial : MaterialDefinition<TwoSidedMaterial> {
  static constexpr Int32 TYPE = NodeType::TarvTwoSidedMaterial;
  using Definition::Definition;

  struct Sides : Section<Sides> {
    MaterialLink front{this, 2100}, back{this, 2101};
    Fields::Color translucency{this, 2102};
    Texture translucencyTexture{this, 2104};
    static constexpr Row REST[] = {Real(2103, 0), Real(2105, 0), Whole(2106, 0)};
    Carried rest{this, REST};
  } sides;

  static auto sections(auto& d) { return std::tie(d.sides); }
};

}
