/*
 * Describes Tarv's compositing tag as three sections for visibility, surface and matte. The first
 * names its six flags, the second is only a table, and the third names a colour with its switch
 * and carries the others.
 */
#pragma once

#include "cinema/NodeTypes.h"
#include "conversion/scene/definitions/Definitions.h"

namespace Conversion::Tags::Tarv {

struct CompositingTag : TagDefinition<CompositingTag> {
  static constexpr Int32 TYPE = NodeType::TarvCompositingTag;
  using Definition::Definition;

  struct Visible : Section<Visible> {
    Fields::Bool toCamera{this, 1100, true};
    /* The id 1550 stands apart from its neighbours 1100 to 1104, so the ids cannot be counted up
       from the first. */
    Fields::Bool castsShadows{this, 1101, true}, receivesShadows{this, 1550, true};
    Fields::Bool toOthers{this, 1102, true}, inReflections{this, 1103, true}, throughRefractions{this, 1104, true};
    static constexpr Row REST[] = {Real(1105, 1)};
    Carried rest{this, REST};
  } visible;

  struct Surface : Section<Surface> {
    static constexpr Row REST[] = {Real(1126, 1), Real(1127, 1), Real(1128, 1), Real(1129, 1)};
    Carried rest{this, REST};
  } surface;

  struct Matte : Section<Matte> {
    /* Off by default, like its counterpart in the host's tag. */
    Fields::Bool hasColor{this, 1130, false};
    Fields::Color color{this, 1134, 0.};
    static constexpr Row REST[] = {Real(1131, 1), Switch(1132, false), Switch(1133, false), Real(1135, 1),
                                   Real(1136, 1), Real(1137, 1),       Real(1138, 1)};
    Carried rest{this, REST};
  } matte;

  static auto sections(auto& d) { return std::tie(d.visible, d.surface, d.matte); }
};

}
