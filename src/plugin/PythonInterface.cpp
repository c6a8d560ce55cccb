/*
 * Puts a module named nubrix into the host's Python at start-up and takes it out at the end.
 * Scripts get the address of the plug-in's function table as a constant, and source text built
 * into the binary.
 */
#include "plugin/PythonInterface.h"

#include "api/PythonModule.h"
#include "plugin/PluginApiImplementation.h"

namespace Kestal::Nubrix {

namespace {

constexpr char NUBRIX_CODE[] =
#include "nubrix.py.inc"
    ;

// Version, rendering state and command ids for scripts.
class NubrixPythonModule : public PythonModule {
  std::pair<::String, ::String> doRegister() override {
    void const* table = &getPluginApiLibrary();
    registerConstant("INTERFACE_PTR", GeData::FromPointer(const_cast<void*>(table)), ModuleVisibility::RuntimeCode);
    registerRuntimeCode(NUBRIX_CODE);
    return {"nubrix", ""};
  }
};

}

}

bool PythonInterface::initialize() {
  using namespace Kestal::Nubrix;
  return PythonModule::registerModule<NubrixPythonModule>();
}
void PythonInterface::release() { Kestal::Nubrix::PythonModule::releaseModules(); }
