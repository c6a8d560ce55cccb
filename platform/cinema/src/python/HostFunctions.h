#pragma once

#include <vector>

#include "cinema/src/python/Interpreter.h"

std::vector<Interpreter::Method> GetHostFunctions();  // native functions of the module c4d
