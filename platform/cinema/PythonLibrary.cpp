/*
 * Connects the host with a Python interpreter that sits in a separate library, loaded on demand.
 * StartPython publishes it in gPython; EndPythonScripts and then EndPython take it down. A
 * PythonLibrary object holds the interpreter lock and a scope while a script runs, whereas the
 * static calls go straight to gPython and cope with its absence. Modules of plug-ins come in
 * through InitModule below API 23000 and through PythonMachine from there on.
 */
#include "cinema/PythonLibrary.h"

#include <dlfcn.h>

#include <cstdarg>
#include <filesystem>

#include "cinema/C4DThread.h"
#include "cinema/Console.h"
#include "cinema/HostInfo.h"
#include "cinema/src/HostState.h"
#include "cinema/src/python/Interpreter.h"

namespace {

constexpr Int32 PythonStarted = 1027123, PythonEnds = 1026662;

std::atomic<Interpreter*> gPython{nullptr};  // while it runs

Interpreter* LoadInterpreter() {
  Dl_info info;
  // Finds the file that contains this very function, so that the interpreter's library is looked
  // for beside it and not along the search path.
  if (!dladdr(reinterpret_cast<void const*>(&LoadInterpreter), &info)) return nullptr;
  auto const library = std::filesystem::path(info.dli_fname).replace_filename("libcinemapython.so");
  // Python's own extension modules look for its functions among the global ones.
  void* const handle = dlopen(library.c_str(), RTLD_NOW | RTLD_GLOBAL | RTLD_NODELETE);
  // Without a handle dlsym is not called, so dlerror below still reports why dlopen failed.
  void* const get = handle ? dlsym(handle, "GetCinemaPython") : nullptr;
  if (get) return reinterpret_cast<Interpreter* (*)()>(get)();
  char const* const reason = dlerror();
  GePrint(String("Python not loaded: ") + String(reason ? reason : library.c_str()));
  return nullptr;
}

// Serves both record types, whose fields have the same names in a different order. The table ends
// at a record without a name; a null table gives an empty list.
template<class Record> std::vector<Interpreter::Method> ReadMethods(Record const* record) {
  std::vector<Interpreter::Method> methods;
  for (; record && record->name; ++record)
    methods.push_back({record->name, record->doc ? record->doc : "", record->function, record->flags});
  return methods;
}

}  // namespace

Bool StartPython() {
  if (gPython) return true;
  HostState const* const state = GetHostState();
  if (!state || !state->options.python || state->stopping || !GeIsMainThread()) return false;
  Interpreter* const python = LoadInterpreter();
  if (!python || !python->Start()) return false;
  // Published only after a successful Start, and before the message, so that plug-ins answering it
  // can already use the interpreter.
  gPython = python;
  Host::Get()->Send(PythonStarted);
  return true;
}

void EndPythonScripts() {
  if (!gPython) return;
  // gPython stays set here, so receivers of the message can still give back their Python objects.
  gPython.load()->EndScripts();
  Host::Get()->Send(PythonEnds);
}

void EndPython() {
  // The pointer is cleared before Finish, so newcomers find no interpreter and a second call does
  // nothing.
  if (Interpreter* const python = gPython.exchange(nullptr)) python->Finish();
}

PythonLibrary::PythonLibrary() : mPython(gPython) {
  if (!mPython) return;
  mLock = mPython->Lock();
  // A refused lock clears mPython, so the destructor neither releases a scope nor unlocks what was
  // never locked.
  if (mLock == Interpreter::Refused)
    mPython = nullptr;
  else
    mScope = mPython->NewScope();
}
PythonLibrary::~PythonLibrary() {
  if (!mPython) return;
  // The scope is given back while the lock is still held, since reference counts may only change
  // under it.
  mPython->Release(mScope);
  mPython->Unlock(mLock);
}
PythonLibrary::operator bool() const { return mScope != nullptr; }
Bool PythonLibrary::IsEnding() {
  Interpreter* const python = gPython;
  return !python || python->IsClosed() || IsHostStopping();
}

Bool PythonLibrary::SetVariable(String const& name, GeData const& value) {
  PyObject* const object = ToPython(value);
  Bool const isSet = object && SetVariable(name, object);
  // The converted object is this function's own reference, so it is given back whether or not the
  // variable was set.
  Release(object);
  return isSet;
}
Bool PythonLibrary::SetVariable(String const& name, PyObject* value) {
  return mScope && mPython->SetVariable(mScope, name, value);
}
Bool PythonLibrary::Run(String const& source, String const& file, Int32 flags) {
  return mScope && mPython->Run(mScope, source, file, flags);
}
void PythonLibrary::PrintError() {
  if (mPython) mPython->PrintError();
}

PyObject* PythonLibrary::GetModule(String const& name) {
  Interpreter* const python = gPython;
  return python ? python->GetModule(name) : nullptr;
}
PyObject* PythonLibrary::Keep(PyObject* object) {
  Interpreter* const python = gPython;
  if (python) python->Keep(object);
  return object;
}
Bool PythonLibrary::Parse(PyObject* arguments, PyObject* keywords, char const* format, char const* const* names, ...) {
  Interpreter* const python = gPython;
  va_list targets;
  va_start(targets, names);
  // No early return between va_start and va_end, which must be paired even without an interpreter.
  Bool const fits = python && python->Parse(arguments, keywords, format, names, targets);
  va_end(targets);
  return fits;
}
void PythonLibrary::Release(PyObject* object) {
  Interpreter* const python = gPython;
  if (python) python->Release(object);
}
PyObject* PythonLibrary::ToPython(GeData const& value) {
  Interpreter* const python = gPython;
  return python ? python->ToPython(value) : nullptr;
}
PyObject* PythonLibrary::MakeBool(Bool value) {
  Interpreter* const python = gPython;
  return python ? python->MakeBool(value) : nullptr;
}
Bool PythonLibrary::FromPython(PyObject* value, GeData& result) {
  Interpreter* const python = gPython;
  return python && python->FromPython(value, result);
}

Bool PythonLibrary::InitModule(String const& name, PythonMethodData* methods, String const& doc) {
  // Holds the lock until the function returns, thus also for the release of the module.
  PythonLibrary const library;
  if (!library || GetApiVersion() >= 23000) return false;
  PyObject* const module = library.mPython->CreateModule(name, doc, ReadMethods(methods));
  Bool const isThere = module && library.mPython->RegisterModule(name, module);
  if (!isThere) library.mPython->PrintError();
  Release(module);
  return isThere;
}

// Expects a running interpreter, without a test; functions called by Python have one.
PythonPause::PythonPause() : mState(gPython.load()->Pause()) {}
PythonPause::~PythonPause() { gPython.load()->Resume(mState); }

PythonMachine* PythonMachine::Find(char const* registryName) {
  static PythonMachine machine;
  Int32 const api = GetApiVersion();
  if (!gPython || !registryName || api < 23000) return nullptr;
  // The expected name depends on the API version: 23900 needs the first, 24000 the second. Whoever
  // matches gets the same static object, which is not to be freed.
  String const own = api < 24000 ? "net.maxon.python.virtualmachine.c4dpy37" : "net.maxon.python.virtualmachine.c4dpy3";
  return own == String(registryName) ? &machine : nullptr;
}

namespace {
// A stack, so that nested locks each restore their own state. Every Unlock must follow a Lock on
// the same thread, as it takes the last entry without checking for one.
thread_local std::vector<Int32> gMachineLocks;  // what each Lock of this thread found
}
void PythonMachine::Lock() { gMachineLocks.push_back(gPython.load()->Lock()); }
void PythonMachine::Unlock() {
  gPython.load()->Unlock(gMachineLocks.back());
  gMachineLocks.pop_back();
}
PyObject* PythonMachine::CreateModule(String const& name, String const& doc,
                                      maxon::py::NativePyMethodDef const* methods) {
  return gPython.load()->CreateModule(name, doc, ReadMethods(methods));
}
Bool PythonMachine::RegisterModule(String const& name, PyObject* module) {
  return gPython.load()->RegisterModule(name, module);
}
