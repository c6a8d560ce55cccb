#pragma once

#include "cinema/GeData.h"

using PyObject = struct _object;  // as in <Python.h>
// both texts from HostAlloc
struct PythonMethodData {
  char* name = nullptr;
  char* doc = nullptr;
  void* function = nullptr;
  Int32 flags = 0;
};
// R23, S24, R25 builds
namespace maxon {
namespace py {
struct NativePyMethodDef {
  char const* name;
  void* function;
  Int32 flags;
  char const* doc;
};
}
}

// Main thread, after Host::Launch: loads the interpreter and tells the plug-ins. Until then the host has none of it.
Bool StartPython();  // true also when it runs already

// takes the interpreter lock and a fresh scope; the destructor gives both back. False also when the host ends: then
// only the main thread still comes in.
class PythonLibrary {
 public:
  PythonLibrary();
  ~PythonLibrary();
  PythonLibrary(PythonLibrary const&) = delete;
  explicit operator bool() const;
  static Bool IsEnding();  // any thread: what waits for a script had better give up
  Bool SetVariable(String const& name, GeData const& value);
  Bool SetVariable(String const& name, PyObject* value);
  // 257 statements, 256 one statement; false = exception pending
  Bool Run(String const& source, String const& file, Int32 flags);
  void PrintError();                               // to the console, clears it
  static PyObject* GetModule(String const& name);  // new reference or null
  static Bool InitModule(String const& name, PythonMethodData* methods, String const& doc);  // R20, R21, S22 builds
  static PyObject* ToPython(GeData const& value);
  static PyObject* MakeBool(Bool value);  // GeData knows only numbers
  static Bool FromPython(PyObject* value, GeData& result);
  static PyObject* Keep(PyObject* object);  // one reference more
  static void Release(PyObject* object);    // gives a reference back; null is fine
  // Arguments of a function that Python calls; the format is the interpreter's own ("|ii"), the names end with null.
  // False: they do not fit, and nothing is pending.
  static Bool Parse(PyObject* arguments, PyObject* keywords, char const* format, char const* const* names, ...);

 private:
  class Interpreter* mPython;
  PyObject* mScope = nullptr;
  Int32 mLock = 0;
};
// For functions that Python calls, around all that waits: render threads want the interpreter lock meanwhile.
class PythonPause {
 public:
  PythonPause();
  ~PythonPause();
  PythonPause(PythonPause const&) = delete;

 private:
  void* mState;
};
// R23, S24, R25 builds
class PythonMachine {
 public:
  static PythonMachine* Find(char const* registryName);  // null under another host's name
  void Lock();
  void Unlock();
  PyObject* CreateModule(String const& name, String const& doc, maxon::py::NativePyMethodDef const* methods);
  Bool RegisterModule(String const& name, PyObject* module);
};
