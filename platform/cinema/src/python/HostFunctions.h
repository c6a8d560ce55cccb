#pragma once

#include <functional>
#include <vector>

#include "cinema/BaseLink.h"
#include "cinema/src/python/Interpreter.h"

std::vector<Interpreter::Method> GetHostFunctions();  // native functions of the module c4d
void AddNodeFunctions(std::vector<Interpreter::Method>& functions);

// Waits without the interpreter lock: what runs there may call Python. False: an exception is pending, of the work or
// because the host ends. Then the work may still run: it owns what it uses.
Bool DoOnMainThread(std::function<void()> const& work);

PyObject* MakeNodeCapsule(BaseLink const& link);  // new reference
BaseLink const* FindNodeLink(PyObject* capsule);  // null: it is something else

extern "C" Interpreter* GetCinemaPython();
