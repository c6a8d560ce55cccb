#pragma once

#include "api/PythonModule.h"

namespace Kestal::Nubrix {

// "nubrix.test": drives renders, windows and the user's input from scripts. Only for hosts of testers.
class NubrixTestPythonModule final : public PythonModule {
  std::pair<::String, ::String> doRegister() override;
};

}
