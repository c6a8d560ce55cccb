#pragma once

#include "conversion/scene/definitions/Task.h"

// Makers of tasks for the factory, which lists them in its tables. Each is defined in the source of its name, where no
// other is given.
namespace Conversion {

using TaskPtr = Kestal::SharedPtr<Task>;
using ImplicitTaskPtr = Kestal::SharedPtr<ImplicitTask>;

// --- in documents ---

using ConvertMaterial = TaskPtr(Document&, BaseMaterial&);
ConvertMaterial convertCinemaMaterial, convertCinemaHair;
ConvertMaterial convertTarvAdvanced, convertTarvTwoSided, convertTarvDisplacement, convertTarvStandard;

using ConvertByTag = TaskPtr(Document&, BaseObject&, BaseTag&);  // the tag says what the object is
ConvertByTag convertCinemaSun, convertTarvCompositing;
ConvertByTag convertTarvAreaLight, convertTarvInfinityLight;
// PlainLights.cpp: omni and spot; parallel; ambient
ConvertByTag convertTarvPointLight, convertTarvParallelLight, convertTarvAmbientLight;
ConvertByTag convertTarvCamera;  // CinemaCamera.cpp

TaskPtr convertCinemaCamera(Document&, BaseObject&);  // without a tag of a renderer

// --- in renders ---

using RenderMaterial = ImplicitTaskPtr(BaseMaterial&, Kestal::Nubrix::MaterialPool*, BaseThread*);
RenderMaterial renderCinemaMaterial, renderCinemaHair;
RenderMaterial renderTarvAdvanced, renderTarvTwoSided, renderTarvDisplacement, renderTarvStandard;

using RenderTarvLight = ImplicitTaskPtr(Kestal::Nubrix::ManualRayLight const&, BaseTag&, Kestal::Nubrix::MaterialPool*,
                                        BaseThread*);
RenderTarvLight renderTarvAreaLight, renderTarvInfinityLight;
RenderTarvLight renderTarvPointLight, renderTarvParallelLight;  // PlainLights.cpp: omni and spot; parallel

using RenderLight = ImplicitTaskPtr(Kestal::Nubrix::ManualRayLight const&, Kestal::Nubrix::MaterialPool*, BaseThread*);
RenderLight renderCinemaAreaLight;
RenderLight renderCinemaLight;  // PlainLights.cpp: as the host shows it

}
