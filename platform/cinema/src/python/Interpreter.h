#pragma once

#include <cstdarg>
#include <string>
#include <vector>

#include "cinema/PythonLibrary.h"

// The interpreter lies in a library of its own, which the host loads when somebody first wants Python. Between Start
// and Finish everything but Lock needs the lock.
class Interpreter {
 public:
  struct Method {
    std::string name, doc;
    void* function;
    Int32 flags;
  };

  virtual Bool Start() = 0;  // main thread; false also after scripts that never ended
  // Main thread, without the lock. Scripts get one second, in the second half of which they are interrupted; then those
  // that are left never run Python again.
  virtual void EndScripts() = 0;
  virtual void Finish() = 0;
  virtual Bool IsClosed() const = 0;  // since EndScripts; any thread

  static constexpr Int32 Refused = -1;
  virtual Int32 Lock() = 0;  // any thread, also again on the same one; Refused: scripts have to end
  virtual void Unlock(Int32 before) = 0;
  virtual void* Pause() = 0;  // gives back a lock that Python took itself
  virtual void Resume(void* state) = 0;

  virtual PyObject* NewScope() = 0;
  virtual void Keep(PyObject* object) = 0;
  virtual void Release(PyObject* object) = 0;
  virtual Bool Parse(PyObject* arguments, PyObject* keywords, char const* format, char const* const* names,
                     va_list targets) = 0;
  virtual Bool SetVariable(PyObject* scope, String const& name, PyObject* value) = 0;
  virtual Bool Run(PyObject* scope, String const& source, String const& file, Int32 flags) = 0;
  virtual void PrintError() = 0;

  virtual PyObject* GetModule(String const& name) = 0;
  virtual PyObject* CreateModule(String const& name, String const& doc, std::vector<Method> methods) = 0;
  virtual Bool RegisterModule(String const& name, PyObject* module) = 0;

  virtual PyObject* ToPython(GeData const& value) = 0;
  virtual PyObject* MakeBool(Bool value) = 0;
  virtual Bool FromPython(PyObject* value, GeData& result) = 0;

 protected:
  ~Interpreter() = default;
};

void EndPythonScripts();  // steps of Host::Stop; nothing happens when Python never started
void EndPython();
