/*
 * Checks how C++ modules reach Python and what scripts find in them. FullModule and PlainModule
 * list their content in doRegister, which takes effect through registerModule once Python runs.
 * The tests then execute scripts whose asserts make run return false on a mismatch, and read the
 * plug-in's messages with takeLines.
 */
#include "api/PythonModule.h"

#include "support/RunningPlugin.h"

using Kestal::Nubrix::ModuleVisibility;
using Kestal::Nubrix::PythonModule;

namespace {

PyObject* getSeven(PyObject*) { return PythonLibrary::ToPython(GeData(7)); }
// Python hands over a null pointer when a call has no named arguments, which tells
// hasKeywords(a=1) from hasKeywords().
PyObject* hasKeywords(PyObject*, PyObject*, PyObject* keywords) {
  return PythonLibrary::ToPython(GeData(keywords != nullptr));
}

class FullModule : public PythonModule {
  std::pair<String, String> doRegister() override {
    registerMethod(getSeven, "seven", "Seven.");
    registerMethod(hasKeywords, "hasKeywords", "");
    registerConstant("HIDDEN", 3, ModuleVisibility::RuntimeCode);
    registerConstant("SHOWN", "text", ModuleVisibility::Module);
    // The pieces share their names: kept, set here, is exposed by the third piece as late. HIDDEN
    // is 3, so nine() gives 9.
    registerRuntimeCode("@expose\ndef nine(): return HIDDEN * HIDDEN\nkept = 5");
    // Exposes 1 before it fails: what a piece exposed up to its error must stay, and the next
    // piece must still run.
    registerRuntimeCode("expose(1, 'early')\nraise ValueError('a broken piece')");
    registerRuntimeCode("expose(kept, 'late')");
    return {"full", "All kinds of content"};
  }
};

class PlainModule : public PythonModule {
  std::pair<String, String> doRegister() override {
    registerMethod(getSeven, "seven", "");
    return {"plain", ""};
  }
};

bool run(char const* source) {
  PythonLibrary python;
  bool isDone = python.Run(source, "<test>", 257);
  // Brings out which assert failed, as the returned bool cannot tell.
  python.PrintError();
  return isDone;
}

}

TEST_F(RunningPlugin, PythonSeesWhatAModuleRegistered) {
  EXPECT_FALSE(PythonModule::registerModule<PlainModule>()) << "there is no Python yet";
  ASSERT_TRUE(StartPython());
  // Drops what the start of Python wrote, so that the lines counted below come from FullModule
  // alone.
  takeLines();
  EXPECT_TRUE(PythonModule::registerModule<FullModule>());
  std::vector<std::string> const lines = takeLines();
  ASSERT_EQ(lines.size(), 1u) << "only the broken piece complains";
  EXPECT_NE(lines[0].find("a broken piece"), std::string::npos) << lines[0];

  EXPECT_TRUE(PythonModule::registerModule<PlainModule>());
  EXPECT_TRUE(
      run("import full, plain\n"
          "assert full.seven() == plain.seven() == 7 and full.seven.__doc__ == 'Seven.'\n"
          "assert full.hasKeywords(a=1) and not full.hasKeywords()\n"
          "assert full.SHOWN == 'text' and not hasattr(full, 'HIDDEN')\n"
          "assert full.nine() == 9 and full.nine.__module__ == 'full'\n"
          "assert (full.early, full.late) == (1, 5)\n"
          "assert full.__doc__ == 'All kinds of content'"));
}

TEST_F(RunningPlugin, ScriptsReadVersionAndStateFromItsModule) {
  ASSERT_TRUE(StartPython());
  EXPECT_TRUE(takeLines().empty());
  // The major number sits above the lower 48 bits of versionNumber, hence the shift.
  EXPECT_TRUE(
      run("import nubrix\n"
          "assert nubrix.isRendering() is False\n"
          "assert 'for Cinema 4D' in nubrix.version\n"
          "major, release, minor, build = nubrix.versionTuple\n"
          "assert nubrix.versionNumber >> 48 == major and nubrix.__version__.startswith(str(major))\n"
          "assert nubrix.commands.START_RENDERING == 12099\n"
          "assert nubrix.containerToIds([(1, 'a'), (5, 'b')]) == [1, 5]\n"
          "assert 'versionTuple - ' in nubrix.__doc__ and not hasattr(nubrix, 'INTERFACE_PTR')"));
}
