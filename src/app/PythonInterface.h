#pragma once

#include "cinema/Types.h"

// The plug-in's modules in the host's Python, from its start to its end.
class PythonInterface {
 public:
  static bool initialize();
  static void release();

 private:
  static Bool callPythonCallbacksStatic(void* data, Int32 command, Int32 flags);  // the host's background handler
};
