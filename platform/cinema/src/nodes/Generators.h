#pragma once

#include "cinema/Types.h"

Bool TakesInputs(Int32 type);  // generators whose children are only material for their cache
