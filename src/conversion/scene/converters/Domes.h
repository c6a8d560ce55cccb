#pragma once

#include "conversion/scene/definitions/tags/TarvLightTag.h"
#include "conversion/scene/definitions/tags/TextureTag.h"

// What converters of Tarv's dome lights and the environment of renders have in common.
namespace Conversion {

Tags::Cinema::TextureTag::Projection getProjection(Tags::Tarv::LightTag const& dome);

// What the environment shows. It finds files and links as if it lay in the document, but no list there has it. Empty:
// the host could not make it.
Kestal::SharedPtr<BaseMaterial> makeDomeMaterial(Tags::Tarv::LightTag const& dome, BaseDocument&);

}
