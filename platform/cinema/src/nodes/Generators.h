#pragma once

#include "cinema/Forward.h"
#include "cinema/Types.h"

Bool TakesInputs(Int32 type);  // generators whose children are only material for their cache
Bool MakesMesh(Int32 type);    // generators whose cache is one mesh, in which nothing is left to build
BaseObject* GetInstanceTarget(BaseObject& instance);  // in its document; null: none
