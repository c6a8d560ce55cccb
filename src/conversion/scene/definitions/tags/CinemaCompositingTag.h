/*
 * Describes the host's compositing tag as one section of typed parameters, each bound to a
 * parameter id and a default. The flags and the colour are members that other code can address one
 * by one, while the remaining parameters sit in a constant table that a single member holds. The
 * tag hands out its section by reference, so the same function serves constant and mutable
 * definitions.
 */
#pragma once

#include "cinema/NodeTypes.h"
#include "conversion/scene/definitions/Definitions.h"
#include "tags/CompositingTagParameters.h"

namespace Conversion::Tags::Cinema {

namespace Compositing = Kestal::Nubrix::HostCompositingParameter;

// The host's own tag that says which rays see an object.
struct CompositingTag : TagDefinition<CompositingTag> {
  static constexpr Int32 TYPE = NodeType::CompositingTag;
  using Definition::Definition;

  struct Visible : Section<Visible> {
    Fields::Bool toCamera{this, Compositing::SeenByCamera, true};
    Fields::Bool castsShadows{this, Compositing::CastsShadows, true};
    Fields::Bool receivesShadows{this, Compositing::ReceivesShadows, true};
    Fields::Bool toOthers{this, Compositing::SeenByOthers, true};
    Fields::Bool inReflections{this, Compositing::SeenByReflection, true};
    Fields::Bool throughRefractions{this, Compositing::SeenByRefraction, true};
    Fields::Bool hasColor{this, Compositing::HasColor, false};
    Fields::Color color{this, Compositing::Color, 0.};
    // The ids written as plain numbers follow their own order, not a numeric one. Each row gives
    // its default in the kind of its parameter: on or off, whole or real.
    static constexpr Row REST[] = {Switch(Compositing::SeenByRays, true),
                                   Switch(1126, true),
                                   Switch(1004, false),
                                   Switch(1145, false),
                                   Switch(1127, true),
                                   Switch(1142, true),
                                   Switch(1005, true),
                                   Whole(1006, 0),
                                   Whole(1007, 2),
                                   Real(1016, 0.1)};
    Carried rest{this, REST};
  } visible;

  static auto sections(auto& d) { return std::tie(d.visible); }
};

}
