/*
 * Gives scripts native functions that act on the host, and the bridge that carries their work to
 * the main thread. Each function turns Python arguments into C++ values, does its work or hands it
 * over, and returns a new reference, or null with a Python exception pending. DoOnMainThread lets
 * go of the interpreter lock while it waits and takes it again before it touches Python errors.
 * GetHostFunctions gathers the functions in records from which the interpreter builds a module,
 * and AddNodeFunctions appends to the same list.
 */
#define PY_SSIZE_T_CLEAN
#include "cinema/src/python/HostFunctions.h"

#include <Python.h>

#include <chrono>
#include <functional>
#include <future>
#include <memory>
#include <stdexcept>

#include "cinema/BaseDocument.h"
#include "cinema/C4DThread.h"
#include "cinema/CommandData.h"
#include "cinema/Console.h"
#include "cinema/Library.h"
#include "cinema/MainLoop.h"
#include "cinema/src/HostState.h"

Bool DoOnMainThread(std::function<void()> const& work) {
  // The posted closure and this frame share the task, so it stays alive when this function stops
  // waiting and the main loop reaches it later.
  auto const task = std::make_shared<std::packaged_task<void()>>(work);
  std::future<void> end = task->get_future();
  Bool isDone = false;
  Py_BEGIN_ALLOW_THREADS;
  if (GeIsMainThread())
    (*task)();
  else
    PostToMainThread([task] { (*task)(); });
  // The wait comes before the test, so work that has just run directly on the main thread counts
  // as done even while the host stops.
  do isDone = end.wait_for(std::chrono::milliseconds(20)) == std::future_status::ready;
  while (!isDone && GetHostState() && !IsHostStopping());
  Py_END_ALLOW_THREADS;
  if (!isDone) {
    PyErr_SetString(PyExc_RuntimeError, "the host ends");
    return false;
  }
  try {
    // Rethrows what the work threw. The handler for invalid_argument stands before that for its
    // base, or scripts would get RuntimeError in place of ValueError.
    end.get();
    return true;
  } catch (std::invalid_argument const& failure) {
    PyErr_SetString(PyExc_ValueError, failure.what());
  } catch (std::exception const& failure) { PyErr_SetString(PyExc_RuntimeError, failure.what()); } catch (...) {
    PyErr_SetString(PyExc_RuntimeError, "the host failed");
  }
  return false;
}

namespace {

PyObject* CallCommandFromPython(PyObject*, PyObject* arguments, PyObject* keywords) {
  static char const* const Names[] = {"id", "subid", nullptr};
  int id = 0, subId = 0;
  if (!PyArg_ParseTupleAndKeywords(arguments, keywords, "i|i", const_cast<char**>(Names), &id, &subId)) return nullptr;
  // On the heap, because the work may write its answer after this function has returned.
  auto const isCalled = std::make_shared<Bool>(false);
  if (!DoOnMainThread([=] { *isCalled = CallCommand(id, subId); })) return nullptr;
  return PyBool_FromLong(*isCalled);
}

PyObject* StopThreadsFromPython(PyObject*, PyObject*) {
  if (!DoOnMainThread(StopAllThreads)) return nullptr;
  Py_RETURN_NONE;
}

PyObject* AddEventFromPython(PyObject*, PyObject* arguments, PyObject* keywords) {
  static char const* const Names[] = {"flags", nullptr};
  int flags = 0;
  if (!PyArg_ParseTupleAndKeywords(arguments, keywords, "|i", const_cast<char**>(Names), &flags)) return nullptr;
  EventAdd(flags);
  Py_RETURN_NONE;
}

PyObject* LogFromPython(PyObject*, PyObject* arguments) {
  char const* text = nullptr;
  if (!PyArg_ParseTuple(arguments, "s", &text)) return nullptr;
  GePrint(text);
  Py_RETURN_NONE;
}

PyObject* FindLibraryFromPython(PyObject*, PyObject* arguments) {
  int id = 0;
  if (!PyArg_ParseTuple(arguments, "i", &id)) return nullptr;
  void* const table = CheckLib(id, 0, nullptr);
  if (!table) Py_RETURN_NONE;
  return PyLong_FromVoidPtr(table);
}

}  // namespace

std::vector<Interpreter::Method> GetHostFunctions() {
  auto const address = [](auto* function) { return reinterpret_cast<void*>(function); };
  constexpr Int32 WithKeywords = METH_VARARGS | METH_KEYWORDS;
  std::vector<Interpreter::Method> functions{
      {"CallCommand", "Calls a command; False when it is unknown or disabled", address(CallCommandFromPython),
       WithKeywords},
      {"StopAllThreads", "Ends the drawing of views, previews and editor renders", address(StopThreadsFromPython),
       METH_NOARGS},
      {"EventAdd", "Tells everybody that the document has changed", address(AddEventFromPython), WithKeywords},
      {"log", "Writes a line to the console", address(LogFromPython), METH_VARARGS},
      {"library", "Address of an installed table of functions, or None", address(FindLibraryFromPython), METH_VARARGS}};
  AddNodeFunctions(functions);
  return functions;
}
