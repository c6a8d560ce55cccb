/*
 * Runs an embedded Python inside the host: starts it, runs source code, builds modules, turns
 * values into Python objects and back, and shuts it down in bounded time. Start leaves the
 * interpreter lock free, and other threads enter through Lock and leave through Unlock. EndScripts
 * closes that door, waits for those inside and interrupts them; Finish then takes Python down
 * unless some were left. Values pass through ToPython and FromPython, which call themselves for
 * nested containers and look up the script-side classes in the module c4d.
 */
#define PY_SSIZE_T_CLEAN
#include "cinema/src/python/Interpreter.h"

#include <Python.h>

#include <atomic>
#include <chrono>
#include <csignal>
#include <limits>
#include <list>
#include <memory>
#include <thread>

#include "cinema/BaseContainer.h"
#include "cinema/C4DThread.h"
#include "cinema/Console.h"
#include "cinema/src/python/HostFunctions.h"

namespace {

struct Dropper {
  // unique_ptr calls this only for pointers that are not null, so the plain DECREF is enough. The
  // interpreter lock must be held whenever a Reference ends.
  void operator()(PyObject* object) const { Py_DECREF(object); }
};
using Reference = std::unique_ptr<PyObject, Dropper>;

PyObject* ToText(String const& text) {
  std::string const utf8 = text.ToUtf8();
  // Malformed bytes become replacement characters, so bad text alone does not make this fail.
  return PyUnicode_DecodeUTF8(utf8.data(), Py_ssize_t(utf8.size()), "replace");
}

Bool ReadText(PyObject* text, String& result) {
  Py_ssize_t size = 0;
  char const* const utf8 = PyUnicode_AsUTF8AndSize(text, &size);
  // A failure, for instance at a lone surrogate, leaves the result as it was and the exception
  // pending.
  if (utf8) result = String::FromUtf8(utf8, size);
  return utf8 != nullptr;
}

// sys.exit() and sys.exit(0) end a script as its last line does. Others are failures like any exception.
Bool IsPlainExit() {
  if (!PyErr_ExceptionMatches(PyExc_SystemExit)) return false;
  PyObject *type, *value, *trace;
  // Fetching takes the exception away, and normalizing makes sure that the value is an instance
  // with a code to ask for. Restoring it afterwards lets the caller still clear or print it. An
  // exit with 0 or None is plain, one with 3 or a text is not.
  PyErr_Fetch(&type, &value, &trace);
  PyErr_NormalizeException(&type, &value, &trace);
  Reference const code(PyObject_GetAttrString(value, "code"));
  Bool const isPlain = code && (code.get() == Py_None || (PyLong_Check(code.get()) && !PyObject_IsTrue(code.get())));
  PyErr_Restore(type, value, trace);
  return isPlain;
}

// The name tells these capsules from the nameless ones that carry bare pointers; FromPython picks
// the case by it.
constexpr char CustomCapsule[] = "c4d.GeData";

constexpr char HostModuleCode[] =
#include "c4d.py.inc"
    ;

Reference GetHostClass(char const* name) {
  Reference const module(PyImport_ImportModule("c4d"));
  return Reference(module ? PyObject_GetAttrString(module.get(), name) : nullptr);
}
template<class... Arguments> PyObject* MakeHostValue(char const* name, char const* format, Arguments... arguments) {
  Reference const type = GetHostClass(name);
  return type ? PyObject_CallFunction(type.get(), format, arguments...) : nullptr;
}
Bool IsHostValue(PyObject* value, char const* name) {
  Reference const type = GetHostClass(name);
  // IsInstance answers -1 on an error, which must not count as a yes.
  return type && PyObject_IsInstance(value, type.get()) == 1;
}

// Python would take over a Ctrl+C that nobody handles, and then nothing would end the program.
void KeepInterrupt() {
  struct sigaction current;
  // Whoever already handles or ignores the signal keeps that. Otherwise the new handler puts the
  // default back and raises the signal again, so that it ends the process as usual.
  if (sigaction(SIGINT, nullptr, &current) != 0 || current.sa_handler != SIG_DFL) return;
  std::signal(SIGINT, [](int number) {
    std::signal(number, SIG_DFL);
    std::raise(number);
  });
}

Bool Initialize() {
  PyPreConfig before;
  // This has to come before the configuration below, as it settles the text encoding: UTF-8,
  // whatever the locale says.
  PyPreConfig_InitIsolatedConfig(&before);
  before.utf8_mode = 1;
  if (PyStatus_Exception(Py_PreInitialize(&before))) return false;
  PyConfig config;
  PyConfig_InitIsolatedConfig(&config);
  config.buffered_stdio = 0;  // in order with the console's lines
  PyStatus const status = Py_InitializeFromConfig(&config);
  PyConfig_Clear(&config);
  if (PyStatus_Exception(status)) GePrint(String("Python did not start: ") + (status.err_msg ? status.err_msg : ""));
  return !PyStatus_Exception(status);
}

class Python311 final : public Interpreter {
 public:
  Bool Start() override {
    // After scripts were abandoned the main thread still holds the lock and the old interpreter
    // still exists, so there is nothing to start anew.
    if (mIsAbandoned) return false;
    mIsClosed = false;
    KeepInterrupt();
    if (!Initialize()) return false;
    // The thread that imports it first is the main one to Python.
    if (!Reference(PyImport_ImportModule("threading")) || !MakeHostModule()) PrintError();
    // Gives the lock back and keeps the main thread's state for EndScripts and Finish. From here
    // on the main thread, too, has to go through Lock.
    mMain = PyEval_SaveThread();
    return true;
  }

  void EndScripts() override {
    using Clock = std::chrono::steady_clock;
    constexpr std::chrono::milliseconds Patience(500), Pause(50);
    auto const start = Clock::now();
    // The first interruption comes after 500 ms and the next ones at 550, 600 and so on until 1000
    // ms. One is not enough, as a script can catch the exception and go on.
    auto interruption = start + Patience;
    // Closed before the wait for the lock, so that no other threads come in from outside while
    // those inside are counted down.
    mIsClosed = true;
    PyEval_RestoreThread(mMain);
    while (AreScriptsLeft() && Clock::now() < start + 2 * Patience) {
      if (Clock::now() >= interruption) {
        InterruptScripts();
        interruption += Pause;
      }
      // Scripts can only reach their end, or meet the exception, while this thread is without the
      // lock.
      PyThreadState* const state = PyEval_SaveThread();
      std::this_thread::sleep_for(std::chrono::milliseconds(2));
      PyEval_RestoreThread(state);
    }
    // With the lock kept, nobody else comes back into Python while the host goes down.
    mIsAbandoned = AreScriptsLeft();
    // The state that this saves is the one in mMain, so Finish can restore it from there.
    if (!mIsAbandoned) PyEval_SaveThread();
  }

  void Finish() override {
    if (mIsAbandoned) return;
    PyEval_RestoreThread(mMain);
    Py_FinalizeEx();
    // Only after finalizing, because function objects point into these tables until then.
    mModules.clear();
  }

  Bool IsClosed() const override { return mIsClosed; }

  Int32 Lock() override {
    ++mUsers;  // first: who passes the door is waited for
    // If the test came before the count, EndScripts could close the door and see no users between
    // the two. The main thread and threads that hold the lock already may enter even when closed,
    // so that calls out of running Python can finish.
    if (!mIsClosed || GeIsMainThread() || PyGILState_Check()) return PyGILState_Ensure();
    --mUsers;
    return Refused;
  }
  void Unlock(Int32 before) override {
    // The lock goes first and the count after it: when EndScripts sees zero, this thread has
    // really left Python.
    PyGILState_Release(PyGILState_STATE(before));
    --mUsers;
  }
  void* Pause() override { return PyEval_SaveThread(); }
  void Resume(void* state) override { PyEval_RestoreThread(static_cast<PyThreadState*>(state)); }

  PyObject* NewScope() override {
    PyObject* const scope = PyDict_New();
    Reference const name(PyUnicode_FromString("__main__"));
    // With this name, blocks under a test for "__main__" run as they do in a script started
    // directly. The dictionary takes references of its own.
    if (scope && name) PyDict_SetItemString(scope, "__name__", name.get());
    if (scope) PyDict_SetItemString(scope, "__builtins__", PyEval_GetBuiltins());
    return scope;
  }
  void Keep(PyObject* object) override { Py_XINCREF(object); }
  void Release(PyObject* object) override { Py_XDECREF(object); }

  Bool Parse(PyObject* arguments, PyObject* keywords, char const* format, char const* const* names,
             va_list targets) override {
    if (PyArg_VaParseTupleAndKeywords(arguments, keywords, format, const_cast<char**>(names), targets)) return true;
    // The caller learns of a mismatch by the result alone; no exception stays pending.
    PyErr_Clear();
    return false;
  }

  Bool SetVariable(PyObject* scope, String const& name, PyObject* value) override {
    Reference const key(ToText(name));
    return key && value && PyDict_SetItem(scope, key.get(), value) == 0;
  }

  Bool Run(PyObject* scope, String const& source, String const& file, Int32 flags) override {
    std::string const text = source.ToUtf8();
    if (text.find('\0') != std::string::npos) {  // the compiler would take what stands before it for the whole
      PyErr_SetString(PyExc_ValueError, "source code cannot contain null bytes");
      return false;
    }
    Reference const name(ToText(file));
    // The text is UTF-8 already, so a coding line in the source must not have it decoded
    // differently.
    PyCompilerFlags options{PyCF_SOURCE_IS_UTF8 | PyCF_IGNORE_COOKIE, PY_MINOR_VERSION};
    Reference const code(name ? Py_CompileStringObject(text.c_str(), name.get(), flags, &options, -1) : nullptr);
    if (!code) return false;
    // The scope serves as globals and locals at once, so functions find what the script defines at
    // its top level. The result of the evaluation is dropped.
    if (Reference(PyEval_EvalCode(code.get(), scope, scope))) return true;
    if (!IsPlainExit()) return false;
    PyErr_Clear();
    return true;
  }

  // Python's own printer would end the process at a SystemExit.
  void PrintError() override {
    PyObject *type, *value, *trace;
    PyErr_Fetch(&type, &value, &trace);
    if (!type) return;
    PyErr_NormalizeException(&type, &value, &trace);
    // Fetching handed over all three references, and these release them on every path. The trace
    // may be null, which is why None stands in for it below.
    Reference const ownType(type), ownValue(value), ownTrace(trace);
    Reference const module(PyImport_ImportModule("traceback"));
    Reference const lines(
        module ? PyObject_CallMethod(module.get(), "format_exception", "OOO", type, value, trace ? trace : Py_None)
               : nullptr);
    Reference const nothing(PyUnicode_FromString(""));
    Reference const joined(lines && nothing ? PyUnicode_Join(nothing.get(), lines.get()) : nullptr);
    String text;
    if (!joined || !ReadText(joined.get(), text)) text = "Python: an exception that cannot be shown";
    // Formatting can fail itself, and its exception must not stay pending for the next call into
    // Python.
    PyErr_Clear();
    // One newline at the end is cut off. For an empty text last is -1, and the test stops before
    // it reads a character.
    if (Int64 const last = text.GetLength() - 1; last >= 0 && text[last] == '\n') text.Delete(last, 1);
    GePrint(text);
  }

  PyObject* GetModule(String const& name) override {
    Reference const key(ToText(name));
    return key ? PyImport_Import(key.get()) : nullptr;
  }

  // Functions read their records to the end of the interpreter, which outlives the tables of plug-ins.
  PyObject* CreateModule(String const& name, String const& doc, std::vector<Method> methods) override {
    // The strings move to their final place before the table takes pointers to their characters. A
    // short string may keep its characters inside itself, so moving it later would leave those
    // pointers dangling.
    Module& module = mModules.emplace_back(Module{name.ToUtf8(), doc.ToUtf8(), std::move(methods), {}, {}});
    for (Method const& method : module.methods)
      module.table.push_back(
          {method.name.c_str(), reinterpret_cast<PyCFunction>(method.function), method.flags, method.doc.c_str()});
    // Python finds the end of the table by this empty record.
    module.table.push_back({});
    module.definition = {PyModuleDef_HEAD_INIT,
                         module.name.c_str(),
                         module.doc.c_str(),
                         -1,
                         module.table.data(),
                         nullptr,
                         nullptr,
                         nullptr,
                         nullptr};
    return PyModule_Create(&module.definition);
  }

  Bool RegisterModule(String const& name, PyObject* module) override {
    std::string const path = name.ToUtf8();
    if (!module || PyDict_SetItemString(PyImport_GetModuleDict(), path.c_str(), module) != 0) return false;
    // For "c4d.utils" the dot is at 3: the parent is "c4d" and gets an attribute "utils". The
    // parent has to be importable by then.
    std::size_t const dot = path.rfind('.');
    if (dot == std::string::npos) return true;
    Reference const parent(PyImport_ImportModule(path.substr(0, dot).c_str()));
    return parent && PyObject_SetAttrString(parent.get(), path.c_str() + dot + 1, module) == 0;
  }

  PyObject* ToPython(GeData const& value) override {
    switch (value.GetType()) {
      case DataType::None:
        Py_RETURN_NONE;
      case DataType::Integer:
      case DataType::Integer64:
        return PyLong_FromLongLong(value.GetInt64());
      case DataType::Real:
        return PyFloat_FromDouble(value.GetFloat());
      case DataType::String:
        return ToText(value.GetString());
      case DataType::Filename:
        return ToText(value.GetFilename().GetString());
      case DataType::Pointer:
        if (!value.GetPointer()) Py_RETURN_NONE;  // no capsule holds null
        // The capsule has no name and no destructor: it owns nothing, and FromPython knows it by
        // the missing name.
        return PyCapsule_New(value.GetPointer(), nullptr, nullptr);
      case DataType::Vector: {
        Vector const vector = value.GetVector();
        return MakeHostValue("Vector", "ddd", vector.x, vector.y, vector.z);
      }
      case DataType::Time:
        return MakeHostValue("BaseTime", "dd", value.GetTime().GetNumerator(), value.GetTime().GetDenominator());
      case DataType::Container:
        // The copy lives until the whole expression is evaluated, so the reference into it holds
        // during the conversion.
        return ToContainer(*GeData(value).FindContainer());
      case DataType::Link: {
        if (!value.GetLink(nullptr)) Py_RETURN_NONE;
        // The format N hands the capsule's reference to the new object instead of adding another.
        return MakeHostValue("Node", "N", MakeNodeCapsule(*value.GetBaseLink()));
      }
    }
    // Scripts can only hand it on.
    return PyCapsule_New(new GeData(value), CustomCapsule, [](PyObject* capsule) {
      delete static_cast<GeData*>(PyCapsule_GetPointer(capsule, CustomCapsule));
    });
  }

  PyObject* MakeBool(Bool value) override { return PyBool_FromLong(value); }

  Bool FromPython(PyObject* value, GeData& result) override {
    if (!value) return false;
    if (value == Py_None) {
      result = GeData();
    } else if (PyLong_Check(value)) {
      long long const number = PyLong_AsLongLong(value);
      // -1 is a valid number as well as the sign of an error, so only a pending exception decides.
      // Numbers beyond 64 bits fail here.
      if (number == -1 && PyErr_Occurred()) return false;
      using Limits = std::numeric_limits<Int32>;
      // 2147483647 still becomes an Int32, 2147483648 an Int64. True and False arrive here too, as
      // 1 and 0, since bool derives from int in Python.
      result = number >= Limits::min() && number <= Limits::max() ? GeData(Int32(number)) : GeData(Int64(number));
    } else if (PyFloat_Check(value)) {
      result = GeData(Float(PyFloat_AS_DOUBLE(value)));
    } else if (PyUnicode_Check(value)) {
      String text;
      if (!ReadText(value, text)) return false;
      result = GeData(text);
    } else if (PyCapsule_IsValid(value, nullptr)) {
      result = GeData::FromPointer(PyCapsule_GetPointer(value, nullptr));
    } else if (PyCapsule_IsValid(value, CustomCapsule)) {
      result = *static_cast<GeData*>(PyCapsule_GetPointer(value, CustomCapsule));
    } else if (BaseLink const* const link = FindNodeLink(value)) {
      result = GeData(*link);
    } else if (IsHostValue(value, "Node")) {
      // The script-side object wraps a capsule, and the link is taken from there. If the attribute
      // is missing, Python's own exception stays pending.
      Reference const node(PyObject_GetAttrString(value, "_node"));
      BaseLink const* const held = node ? FindNodeLink(node.get()) : nullptr;
      if (node && !held) PyErr_SetString(PyExc_TypeError, "a Node of a script's own making stands for nothing");
      if (held) result = GeData(*held);
      return held != nullptr;
    } else if (double x, y, z; IsHostValue(value, "Vector")) {
      // Read as a tuple of three numbers. The variables stay in scope for the later branches,
      // which is how BaseTime can use x and y.
      if (!PyArg_ParseTuple(value, "ddd", &x, &y, &z)) return false;
      result = GeData(Vector(x, y, z));
    } else if (IsHostValue(value, "BaseTime")) {
      if (!PyArg_ParseTuple(value, "dd", &x, &y)) return false;
      result = GeData(BaseTime(x, y));
    } else if (IsHostValue(value, "BaseContainer")) {
      return FromContainer(value, result);
    } else {
      PyErr_Format(PyExc_TypeError, "the host has no value for a %s", Py_TYPE(value)->tp_name);
      return false;
    }
    return true;
  }

 private:
  struct Module {
    std::string name, doc;
    std::vector<Method> methods;
    std::vector<PyMethodDef> table;
    PyModuleDef definition;
  };

  Bool MakeHostModule() {
    Reference const module(CreateModule("c4d", "What scripts ask of the host", GetHostFunctions()));
    // Registered before its Python code runs, so that an import of c4d finds this module from then
    // on. The code runs in the module's own dictionary, and so its classes become attributes that
    // GetHostClass can find.
    if (!module || !RegisterModule("c4d", module.get())) return false;
    PyObject* const names = PyModule_GetDict(module.get());
    return PyDict_SetItemString(names, "__builtins__", PyEval_GetBuiltins()) == 0 &&
           Run(names, HostModuleCode, "c4d", Py_file_input);
  }

  PyObject* ToContainer(BaseContainer const& container) {
    Reference const entries(PyList_New(0));
    // Goes by position until DataAt gives null, so the entries keep their order.
    for (Int32 i = 0; entries && container.DataAt(i); ++i) {
      Reference const value(ToPython(*container.DataAt(i)));
      Reference const entry(value ? Py_BuildValue("(iO)", int(container.IdAt(i)), value.get()) : nullptr);
      if (!entry || PyList_Append(entries.get(), entry.get()) != 0) return nullptr;
    }
    return entries ? MakeHostValue("BaseContainer", "(O)", entries.get()) : nullptr;
  }

  Bool FromContainer(PyObject* value, GeData& result) {
    // A container can hold itself.
    if (Py_EnterRecursiveCall(" in a container")) return false;
    struct Leave {
      ~Leave() { Py_LeaveRecursiveCall(); }
    } const leave;
    BaseContainer container;
    // A list of its own keeps the entries alive and their number steady while they are converted.
    Reference const entries(PySequence_List(value));
    for (Py_ssize_t i = 0; entries && i < PyList_GET_SIZE(entries.get()); ++i) {
      int id = 0;
      PyObject* item = nullptr;
      GeData data;
      if (!PyArg_ParseTuple(PyList_GET_ITEM(entries.get(), i), "iO", &id, &item) || !FromPython(item, data))
        return false;
      container.Append(id, data);
    }
    if (entries) result = GeData(container);
    return entries != nullptr;
  }

  // Threads of the host that are in Python, and those that scripts started.
  Bool AreScriptsLeft() const {
    Reference const threads(PyImport_ImportModule("_thread"));
    // Counts the threads started through Python's thread module that are still running. Failures
    // are cleared and count as none.
    Reference const count(threads ? PyObject_CallMethod(threads.get(), "_count", nullptr) : nullptr);
    PyErr_Clear();
    return mUsers > 0 || (count && PyLong_AsLong(count.get()) > 0);
  }

  // The exception reaches them as soon as they run Python again.
  void InterruptScripts() {
    // The ids are gathered first, so that the chain of thread states is not walked while
    // exceptions are being set.
    std::vector<unsigned long> scripts;
    for (PyThreadState* state = PyInterpreterState_ThreadHead(mMain->interp); state; state = PyThreadState_Next(state))
      if (state != mMain) scripts.push_back(state->thread_id);
    // SystemExit does not derive from Exception, so a script's "except Exception" does not swallow
    // it, and a thread that it ends prints no traceback.
    for (unsigned long const script : scripts) PyThreadState_SetAsyncExc(script, PyExc_SystemExit);
  }

  PyThreadState* mMain = nullptr;
  std::atomic<Bool> mIsClosed{false};  // the host ends
  // Calls of Lock without their Unlock; nested calls on one thread count each.
  std::atomic<Int32> mUsers{0};
  // Set by EndScripts. From then on the main thread keeps the lock, Start refuses and Finish does
  // nothing.
  Bool mIsAbandoned = false;
  std::list<Module> mModules;  // at fixed addresses
};

}  // namespace

extern "C" Interpreter* GetCinemaPython() {
  static Python311* const python = new Python311;  // threads that never ended may still wait in it
  return python;
}
