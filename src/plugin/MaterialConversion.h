#pragma once

#include "plugin/MaterialPlugin.h"

// The buttons of a material that make another kind of material from it.
void convertMaterial(BaseNubrixMaterial&, BaseMaterial&, Int32 command);
