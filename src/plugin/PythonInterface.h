#pragma once

// The plug-in's modules in the host's Python, from its start to its end.
class PythonInterface {
 public:
  static bool initialize();
  static void release();
};
