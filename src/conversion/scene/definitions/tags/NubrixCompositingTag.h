/*
 * Describes a compositing tag as one section: four flags for the kinds of rays that see an object,
 * all on by default, and a table with the values carried beside them.
 */
#pragma once

#include "conversion/scene/definitions/Definitions.h"
#include "plugin/PluginIds.h"
#include "tags/CompositingTagParameters.h"

namespace Conversion::Tags::Nubrix {

namespace CompositingParameter = Kestal::Nubrix::CompositingParameter;

// Says which rays see an object.
struct CompositingTag : TagDefinition<CompositingTag> {
  static constexpr Int32 TYPE = Kestal::Nubrix::TagType::Compositing;
  using Definition::Definition;

  struct Visible : Section<Visible> {
    Fields::Bool directly{this, CompositingParameter::SeenByCamera, true};
    Fields::Bool inReflections{this, CompositingParameter::SeenByReflection, true};
    Fields::Bool throughRefractions{this, CompositingParameter::SeenByRefraction, true};
    Fields::Bool byOthers{this, CompositingParameter::SeenByOthers, true};
    // Shadow casting is a row here but a named member in the host's and in Tarv's tag, so code
    // that handles all three cannot address it the same way.
    static constexpr Row REST[] = {Switch(CompositingParameter::CastsShadows, true),
                                   Whole(CompositingParameter::RenderElementsShow, CompositingParameter::AsMaterial)};
    Carried rest{this, REST};
  } visible;

  static auto sections(auto& d) { return std::tie(d.visible); }
};

}
