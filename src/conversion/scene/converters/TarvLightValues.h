#pragma once

#include "conversion/scene/definitions/tags/CinemaTextureTag.h"
#include "conversion/scene/definitions/tags/TarvLightTag.h"
#include "materials/utils/MaterialRayVisibility.h"

// What the values of Tarv's area lights are in this renderer. They only read the document, on any thread.
namespace Conversion {

// The radiance of the light's surface, whatever unit the light counts in.
void setRadiance(CReal& target, Tags::Tarv::LightTag const&, BaseDocument&);
void setColor(Fields::Color& target, Tags::Tarv::LightTag const&);
Float getDirectionality(Tags::Tarv::LightTag const&);

// Of domes
Tags::Cinema::TextureTag::Projection getProjection(Tags::Tarv::LightTag const&);
Kestal::Nubrix::MaterialRayVisibility getDomeVisibility(Tags::Tarv::LightTag const&);
Kestal::SharedPtr<Shader> getDomeTexture(Tags::Tarv::LightTag const&);  // empty: none

}
