#pragma once

#include "conversion/scene/definitions/Animation.h"
#include "conversion/scene/definitions/lights/NubrixSun.h"
#include "conversion/scene/definitions/tags/NubrixSkyTag.h"
#include "conversion/scene/definitions/tags/TarvLightTag.h"

// What converters of suns and the suns of renders have in common.
namespace Conversion {

// The new sun is for the light's place in the document. It shines along the light's axis in the world, however the
// objects above them are turned.
void fillSun(Lights::Nubrix::Sun&, Object& light, Fields::Color const& color);
// What becomes a sun or a sky turns by itself alone: the animation of the objects above is lost.
void noteTurnsFromAbove(BaseObject& light, Animation&);

bool isTarvSun(BaseTag&);
// Whether the camera is one of Tarv's that exposes as real ones do. Then its sun is as bright as the real one.
bool hasPhysicalCamera(BaseDocument&);
CReal const& getIntensity(Tags::Tarv::LightTag const& sun, BaseDocument&);
void fillSky(Tags::Nubrix::SkyTag&, Tags::Tarv::LightTag const& sun);

}
