/*
 * Declares how a material gets the default values of a reflection layer at baseId.
 */
#pragma once

#include "cinema/BaseContainer.h"

void WriteReflectionLayerDefaults(BaseContainer& material, Int32 baseId);
