#pragma once

// The plug-in's modules in the host's Python. Not built yet: there are none.
class PythonInterface {
 public:
  static bool initialize() { return false; }
  static void release() {}
};
