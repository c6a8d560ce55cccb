/*
 * Brings the plug-in's modules into the host's Python and takes them out again. The main module is
 * registered in any case; the test module follows only where a certain other plug-in is found,
 * with a background handler that runs the main-thread queue of its scripts.
 */
#include "app/PythonInterface.h"

#include "api/PythonModule.h"
#include "app/PluginApiImplementation.h"
#include "app/PythonTestModule.h"
#include "cinema/BasePlugin.h"
#include "cinema/MainLoop.h"
#include "renderer/GlobalRenderInterface.h"

namespace Kestal::Nubrix {

namespace {

constexpr Int32 BACKGROUND_CLASS = 1054118;

constexpr char NUBRIX_CODE[] =
#include "nubrix.py.inc"
    ;

// The table tells other plug-ins only of renders that were started here; scripts call the host's commands, too.
PyObject* isHostRendering(PyObject*) {
  return PythonLibrary::MakeBool(
      GlobalRenderInterface::isRunning(GlobalRenderInterface::RenderingCheckFlag::HostRender));
}

// Version, rendering state and command ids for scripts.
class NubrixPythonModule : public PythonModule {
  std::pair<::String, ::String> doRegister() override {
    void const* table = &getPluginApiLibrary();
    // Scripts get the address of the table, not a copy, so later changes to its entries reach them
    // as well.
    registerConstant("INTERFACE_PTR", GeData::FromPointer(const_cast<void*>(table)), ModuleVisibility::RuntimeCode);
    registerMethod(isHostRendering, "_isHostRendering", "");
    registerRuntimeCode(NUBRIX_CODE);
    return {"nubrix", ""};
  }
};

}

}

bool PythonInterface::initialize() {
  using namespace Kestal::Nubrix;
  constexpr Int32 TEST_PLUGIN = 1036983, PRIORITY = -10;
  if (!PythonModule::registerModule<NubrixPythonModule>()) return false;
  // A host without the test plug-in is no failure.
  if (!FindPlugin(TEST_PLUGIN, 0)) return true;
  GeAddBackgroundHandler(callPythonCallbacksStatic, nullptr, BACKGROUND_CLASS, PRIORITY);
  return PythonModule::registerModule<NubrixTestPythonModule>();
}

void PythonInterface::release() {
  using namespace Kestal::Nubrix;
  // The handler goes first, because it imports nubrix.test, which the next call releases.
  RemoveBackgroundHandlers(BACKGROUND_CLASS);
  PythonModule::releaseModules();
}

Bool PythonInterface::callPythonCallbacksStatic(void*, Int32 command, Int32) {
  constexpr Int32 IS_RUNNING = 100, START = 102, STATEMENTS = 257;
  // The work is done within START, so the answer to IS_RUNNING is false; other commands get true.
  if (command != START) return command != IS_RUNNING;
  PythonLibrary python;
  if (python &&
      !python.Run("from nubrix.test import _callMainThreadQueue\n_callMainThreadQueue()", "GePython", STATEMENTS))
    python.PrintError();
  return false;
}
