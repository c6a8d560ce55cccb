/*
 * Describes the host's texture tag as one section that joins a material, a projection and a table
 * of carried mapping values. The material goes through the tag's own accessors, the others through
 * parameter ids.
 */
#pragma once

#include "cinema/NodeTypes.h"
#include "conversion/scene/definitions/Definitions.h"
#include "utils/TextureTagParameters.h"

namespace Conversion::Tags::Cinema {

namespace Host = Kestal::Nubrix::TextureParameter;

// Gives an object a material.
struct TextureTag : TagDefinition<TextureTag> {
  static constexpr Int32 TYPE = NodeType::TextureTag;
  using Definition::Definition;

  // The enumerators count from 0 to 7, so Flat is 2 and Uvw is 6. Inserting or reordering one
  // shifts the numbers behind it.
  enum class Projection : Int32 { Spherical, Cylindrical, Flat, Cubic, Frontal, Spatial, Uvw, ShrinkWrap };
  struct Mapping : Section<Mapping> {
    // The leading :: is needed, as the bare name means the definition around it.
    static BaseMaterial* getMaterial(::TextureTag const& tag) { return tag.GetMaterial(); }
    Fields::Property<BaseMaterial*, ::TextureTag, getMaterial, &::TextureTag::SetMaterial> material{this};
    Enum<Projection> projection{this, Host::Projection};
    static constexpr Row REST[] = {Whole(Host::Side, 0),         Switch(Host::Flag1009, false),
                                   Switch(Host::Flag1, true),    Switch(Host::Flag2, false),
                                   Switch(Host::Flag1200, true), Real(Host::OffsetU, 0),
                                   Real(Host::LengthU, 1),       Whole(1014, 1),
                                   Whole(Host::RepeatU, 0),      Real(Host::OffsetV, 0),
                                   Real(Host::LengthV, 1),       Whole(1015, 1),
                                   Whole(Host::RepeatV, 0)};
    Carried rest{this, REST};
  } mapping;

  static auto sections(auto& d) { return std::tie(d.mapping); }
};

}
