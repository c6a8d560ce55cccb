#pragma once

#include <utility>
#include <variant>
#include <vector>

#include "cinema/PythonLibrary.h"
#include "foundation/Stack.h"

namespace Kestal::Nubrix {

enum class ModuleVisibility {
  RuntimeCode,  // a variable that only the module's own code sees
  Module        // an attribute of the module too
};

// A module of the plug-in in the host's Python: native functions, constants and Python code, which run in one scope in
// the order in which they were registered. Main thread only.
class PythonModule : public Noncopyable {
 public:
  virtual ~PythonModule();

  template<class T> static bool registerModule() { return addModule(new T); }
  static void releaseModules();

 protected:
  using PlainFunction = PyObject* (*)(PyObject* self);
  using PositionalFunction = PyObject* (*)(PyObject* self, PyObject* arguments);
  using KeywordFunction = PyObject* (*)(PyObject* self, PyObject* arguments, PyObject* keywords);

  // Registers what the module has; its name and documentation.
  virtual std::pair<::String, ::String> doRegister() = 0;

  void registerMethod(PlainFunction function, ::String const& name, ::String const& documentation);
  void registerMethod(KeywordFunction function, ::String const& name, ::String const& documentation);
  void registerConstant(::String const& name, GeData const& value, ModuleVisibility visibility);
  void registerRuntimeCode(::String const& source);

 private:
  struct MethodInfo {
    ::String name, documentation;
    std::variant<PlainFunction, PositionalFunction, KeywordFunction> function;
  };
  struct ConstantInfo {
    ::String name;
    GeData value;
    ModuleVisibility visibility;
  };
  struct CodeInfo {
    ::String source;
  };

  static bool addModule(PythonModule* module);
  bool initializeModule();
  void buildMethodTable();
  bool createModule(::String const& name, ::String const& documentation);
  bool fillModule(::String const& name);
  static bool add(PythonLibrary& python, ConstantInfo const& constant);
  static bool add(PythonLibrary& python, CodeInfo const& code);

  Stack<MethodInfo> mMethods;
  Stack<std::variant<ConstantInfo, CodeInfo>> mContent;
  // What the host's Python reads; ends with an empty record.
  std::vector<PythonMethodData> mMethodTable;
  std::vector<maxon::py::NativePyMethodDef> mNativeTable;

  static Stack<PythonModule*> sModules;
};

}
