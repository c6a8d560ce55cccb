/*
 * Builds a module in the host's Python from what a subclass registers. Registering only queues:
 * initializeModule() first collects everything through doRegister(), then turns the functions into
 * tables, creates the module from these, and last runs the constants and code pieces in one
 * interpreter scope. Python reads names and functions from the tables, so a module object stays in
 * sModules until releaseModules() deletes it together with them.
 */
#include "api/PythonModule.h"

#include "cinema/Memory.h"
#include "plugin/HostVersion.h"

namespace Kestal::Nubrix {

namespace {

constexpr Int32 ONE_STATEMENT = 256, STATEMENTS = 257;
constexpr char const* SOURCE_NAME = "GePython";

// How Python calls a function, in the order of the function kinds.
constexpr Int32 CALL_FLAGS[] = {4, 1, 3};

// Returning the value lets module code use expose() as a decorator. A value without a __name__,
// such as a number, needs the name argument.
constexpr char const* PRELUDE =
    "def expose(value, name=None):\n"
    "    setattr(module, name or value.__name__, value)\n"
    "    if callable(value):\n"
    "        value.__module__ = module.__name__\n"
    "    return value\n";

// Hosts before R23 make modules from the classic table.
bool hasPythonMachine() { return getHostVersion().getRelease() >= 23; }
// Asked only where hasPythonMachine() holds, so the second name stands for releases after 23.
char const* getMachineName() {
  return getHostVersion().getRelease() == 23 ? "net.maxon.python.virtualmachine.c4dpy37"
                                             : "net.maxon.python.virtualmachine.c4dpy3";
}

}

Stack<PythonModule*> PythonModule::sModules;

PythonModule::~PythonModule() {
  // mNativeTable points to the same strings, so they are freed through this table alone.
  for (PythonMethodData const& method : mMethodTable) {
    HostFree(method.name);
    HostFree(method.doc);
  }
}

bool PythonModule::addModule(PythonModule* module) {
  // Kept also when it fails: Python may know its functions already.
  sModules.push_back(module);
  return module->initializeModule();
}

void PythonModule::releaseModules() {
  // This frees the tables and strings that Python reads, so no function of a module may be called
  // or looked up afterwards.
  for (PythonModule* module : sModules) delete module;
  sModules.dealloc();
}

void PythonModule::registerMethod(PlainFunction function, ::String const& name, ::String const& documentation) {
  mMethods.push_back({name, documentation, function});
}
void PythonModule::registerMethod(KeywordFunction function, ::String const& name, ::String const& documentation) {
  mMethods.push_back({name, documentation, function});
}
void PythonModule::registerConstant(::String const& name, GeData const& value, ModuleVisibility visibility) {
  mContent.push_back(ConstantInfo{name, value, visibility});
}
void PythonModule::registerRuntimeCode(::String const& source) { mContent.push_back(CodeInfo{source}); }

bool PythonModule::initializeModule() {
  auto const [name, documentation] = doRegister();
  // Queued behind all that doRegister() added, so it replaces a __doc__ that the module's own code
  // has set. It also makes mContent non-empty, so fillModule() runs for a module that has nothing
  // but functions and a documentation.
  if (!documentation.IsEmpty()) registerConstant("__doc__", documentation, ModuleVisibility::Module);
  buildMethodTable();
  // The order matters: fillModule() looks the module up by its name, which works only once
  // createModule() has registered it.
  return createModule(name, documentation) && (mContent.empty() || fillModule(name));
}

void PythonModule::buildMethodTable() {
  for (MethodInfo const& method : mMethods) {
    // The pointer loses its type here, and the variant's index keeps the way to call it: a
    // KeywordFunction has index 2 and gets the flags 3, a PlainFunction has index 0 and gets 4.
    void* function = std::visit([](auto pointer) { return reinterpret_cast<void*>(pointer); }, method.function);
    mMethodTable.push_back(
        {method.name.NewCString(), method.documentation.NewCString(), function, CALL_FLAGS[method.function.index()]});
  }
  // The empty record has to come before the second loop, which copies it and so ends the native
  // table too.
  mMethodTable.emplace_back();
  for (PythonMethodData const& method : mMethodTable)
    mNativeTable.push_back({method.name, method.function, method.flags, method.doc});
  mMethods.dealloc();
}

bool PythonModule::createModule(::String const& name, ::String const& documentation) {
  if (!hasPythonMachine()) return PythonLibrary::InitModule(name, mMethodTable.data(), documentation);
  PythonMachine* machine = PythonMachine::Find(getMachineName());
  if (!machine) return false;
  // No path returns between here and Unlock(), otherwise the interpreter would stay locked.
  machine->Lock();
  PyObject* module = machine->CreateModule(name, documentation, mNativeTable.data());
  bool isRegistered = module && machine->RegisterModule(name, module);
  if (!isRegistered) PythonLibrary().PrintError();
  PythonLibrary::Release(module);
  machine->Unlock();
  return isRegistered;
}

bool PythonModule::fillModule(::String const& name) {
  PythonLibrary python;
  if (!python) return false;
  PyObject* module = PythonLibrary::GetModule(name);
  // The prelude and the constants refer to the variable "module", so it is set before any code
  // runs.
  bool isReady = module && python.SetVariable("module", module) && python.Run(PRELUDE, SOURCE_NAME, STATEMENTS);
  PythonLibrary::Release(module);
  if (!isReady) {
    python.PrintError();
    return false;
  }
  // A piece that fails does not keep the others out.
  for (auto const& piece : mContent)
    if (!std::visit([&](auto const& content) { return add(python, content); }, piece)) python.PrintError();
  return true;
}

bool PythonModule::add(PythonLibrary& python, ConstantInfo const& constant) {
  if (constant.visibility == ModuleVisibility::RuntimeCode) return python.SetVariable(constant.name, constant.value);
  // "constant" and "name" are ordinary variables of the shared scope. Each constant of the module
  // overwrites them, so runtime code cannot keep values of its own under these names.
  return python.SetVariable("constant", constant.value) && python.SetVariable("name", GeData(constant.name)) &&
         python.Run("setattr(module, name, constant)", SOURCE_NAME, ONE_STATEMENT);
}

bool PythonModule::add(PythonLibrary& python, CodeInfo const& code) {
  return python.Run(code.source, SOURCE_NAME, STATEMENTS);
}

}
