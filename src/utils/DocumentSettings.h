#pragma once

#include "cinema/Types.h"

// Settings of the host's documents.
namespace Kestal::Nubrix::DocumentSettings {

constexpr Int32 General = 2;  // the container that holds them, for GetSettingsInstance
constexpr Int32 ColourProfile = 2101, LinearWorkflow = 2102, ObjectColour = 2112, Unit = 2117, AssetFolder = 50012;
constexpr Int32 UnitType = 200000275;  // custom type of `Unit`

}
