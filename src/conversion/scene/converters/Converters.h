#pragma once

#include "conversion/scene/definitions/Task.h"

// Makers of tasks for the factory, which lists them in its tables. Each is defined in the source named above it.
namespace Conversion {

using TaskPtr = Kestal::SharedPtr<Task>;
using ImplicitTaskPtr = Kestal::SharedPtr<ImplicitTask>;

// --- materials ---

// CinemaMaterial.cpp
TaskPtr convertCinemaMaterial(Document&, BaseMaterial&);
ImplicitTaskPtr renderCinemaMaterial(BaseMaterial&, Kestal::Nubrix::MaterialPool*, BaseThread*);
// CinemaHair.cpp
TaskPtr convertCinemaHair(Document&, BaseMaterial&);
ImplicitTaskPtr renderCinemaHair(BaseMaterial&, Kestal::Nubrix::MaterialPool*, BaseThread*);
// TarvAdvancedMaterial.cpp
TaskPtr convertTarvAdvanced(Document&, BaseMaterial&);
ImplicitTaskPtr renderTarvAdvanced(BaseMaterial&, Kestal::Nubrix::MaterialPool*, BaseThread*);
// TarvTwoSidedMaterial.cpp
TaskPtr convertTarvTwoSided(Document&, BaseMaterial&);
ImplicitTaskPtr renderTarvTwoSided(BaseMaterial&, Kestal::Nubrix::MaterialPool*, BaseThread*);
// TarvDisplacementMaterial.cpp
TaskPtr convertTarvDisplacement(Document&, BaseMaterial&);
ImplicitTaskPtr renderTarvDisplacement(BaseMaterial&, Kestal::Nubrix::MaterialPool*, BaseThread*);
// TarvStandardMaterial.cpp
TaskPtr convertTarvStandard(Document&, BaseMaterial&);
ImplicitTaskPtr renderTarvStandard(BaseMaterial&, Kestal::Nubrix::MaterialPool*, BaseThread*);

// --- objects by a tag of theirs ---

// CinemaSun.cpp
TaskPtr convertCinemaSun(Document&, BaseObject&, BaseTag&);
// TarvCompositing.cpp
TaskPtr convertTarvCompositing(Document&, BaseObject&, BaseTag&);
// CinemaCamera.cpp: a camera with Tarv's camera tag; one without a tag of a renderer
TaskPtr convertTarvCamera(Document&, BaseObject&, BaseTag&);
TaskPtr convertCinemaCamera(Document&, BaseObject&);

// --- lights ---

// TarvPlainLights.cpp: omni, spot and parallel lights; ambient ones
TaskPtr convertTarvPlainLight(Document&, BaseObject&, BaseTag&);
TaskPtr convertTarvAmbientLight(Document&, BaseObject&, BaseTag&);
// TarvLightShaders.cpp: omni and spot lights; parallel ones
ImplicitTaskPtr renderTarvPointLight(Kestal::Nubrix::ManualRayLight const&, BaseTag&, Kestal::Nubrix::MaterialPool*,
                                     BaseThread*);
ImplicitTaskPtr renderTarvParallelLight(Kestal::Nubrix::ManualRayLight const&, BaseTag&, Kestal::Nubrix::MaterialPool*,
                                        BaseThread*);
// TarvInfinityLight.cpp
TaskPtr convertTarvInfinityLight(Document&, BaseObject&, BaseTag&);
ImplicitTaskPtr renderTarvInfinityLight(Kestal::Nubrix::ManualRayLight const&, BaseTag&, Kestal::Nubrix::MaterialPool*,
                                        BaseThread*);
// TarvAreaLight.cpp
TaskPtr convertTarvAreaLight(Document&, BaseObject&, BaseTag&);
ImplicitTaskPtr renderTarvAreaLight(Kestal::Nubrix::ManualRayLight const&, BaseTag&, Kestal::Nubrix::MaterialPool*,
                                    BaseThread*);
// CinemaAreaLight.cpp: the host's own area lights, in renders
ImplicitTaskPtr renderCinemaAreaLight(Kestal::Nubrix::ManualRayLight const&, Kestal::Nubrix::MaterialPool*,
                                      BaseThread*);

}
