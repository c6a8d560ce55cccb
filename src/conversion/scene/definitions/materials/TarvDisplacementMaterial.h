/*
 * Describes the parameters of a displacement material in a single section: four fields that
 * converters can address by name and a table of the remaining numbers with their start values.
 */
#pragma once

#include "cinema/NodeTypes.h"
#include "conversion/scene/definitions/Definitions.h"

namespace Conversion::Materials::Tarv {

struct DisplacementMaterial : MaterialDefinition<DisplacementMaterial> {
  static constexpr Int32 TYPE = NodeType::TarvDisplacementMaterial;
  using Definition::Definition;

  struct Displacement : Section<Displacement> {
    /* The section's own number, apart from those of its fields and rows. */
    static constexpr Int32 ID = 1013;
    Texture texture{this, 1012};
    CReal amount{this, 1002};
    /* The level has its own switch, so a waterLevel of 0 is a value and does not mean that there
       is none. */
    Fields::Bool waterLevelOn{this, 1019};
    CReal waterLevel{this, 1020};
    static constexpr Row REST[] = {Whole(1014, 0),      Whole(1030, 0),      Real(1003, 0),       Whole(1043, 0),
                                   Whole(1044, 0),      Switch(1041, false), Switch(1000, false), Switch(1004, false),
                                   Real(1010, 0),       Whole(1005, 0),      Switch(1100, false), Switch(1101, false),
                                   Switch(1042, false), Switch(1011, false), Whole(1040, 0),      Switch(1120, false),
                                   Switch(1045, false), Real(1046, 0),       Real(1047, 0)};
    Carried rest{this, REST};
  } displacement;

  /* Still a tuple, though of one element, so this material can be handled like those with many
     sections. */
  static auto sections(auto& d) { return std::tie(d.displacement); }
};

}
