/*
 * Checks how a host starts and stops Python and how values pass between the two. Tests that run
 * code start a host through the fixture and call StartPython first; then they use PythonLibrary,
 * or PythonMachine on the versions that have one, and TearDown stops the host. Answer and Take are
 * the native functions that the scripts call. The interpreter's library stays mapped once loaded,
 * so the first test can only judge a process where Python has not run yet.
 */
#include <gtest/gtest.h>

#include <chrono>
#include <fstream>
#include <string>
#include <thread>

#include "cinema/BaseContainer.h"
#include "cinema/Console.h"
#include "cinema/PythonLibrary.h"
#include "support/RunningHost.h"

namespace {

constexpr Int32 Statements = 257, OneStatement = 256;
constexpr Int32 NoArguments = 4, OneArgument = 8;

PyObject* Answer(PyObject*, PyObject*) { return PythonLibrary::ToPython(GeData(42)); }

// Returns nullptr when FromPython fails, which is how a native function tells Python to raise, so
// a script can catch it.
PyObject* Take(PyObject*, PyObject* value) {
  GeData result;
  return PythonLibrary::FromPython(value, result) ? PythonLibrary::ToPython(result) : nullptr;
}

class Python : public testing::Test, protected HostStarter {
 protected:
  void Start(Int32 api, Bool python = true) {
    HostOptions options;
    options.api = api;
    options.kind = HostKind::CommandLine;
    options.python = python;
    HostStarter::Start(options);
    host->Launch();
  }
  void TearDown() override { Stop(); }
  // Makes a new PythonLibrary for each call, so names from one Run are unknown in the next.
  static Bool Run(char const* source) {
    PythonLibrary library;
    Bool const done = library.Run(source, "test", Statements);
    library.PrintError();
    return done;
  }
};

Bool IsPythonMapped() {
  std::ifstream maps("/proc/self/maps");
  for (std::string line; std::getline(maps, line);)
    if (line.find("libpython") != std::string::npos) return true;
  return false;
}

}  // namespace

TEST_F(Python, IsNotLoadedBeforeSomebodyWantsIt) {
  if (IsPythonMapped()) GTEST_SKIP() << "an earlier test used it, and libraries stay";
  Start(24104);
  // Making a PythonLibrary must not load anything; it is just false until Python is started.
  EXPECT_FALSE(PythonLibrary());
  EXPECT_FALSE(IsPythonMapped());
  Stop();
  Start(24104, false);
  EXPECT_FALSE(StartPython()) << "this host has none";
  EXPECT_FALSE(IsPythonMapped());
}

TEST_F(Python, EveryHostMakesModulesInItsOwnWay) {
  struct Row {
    Int32 api;
    char const* machine;
  };
  for (Row const& row :
       {Row{20017, nullptr}, Row{22000, nullptr}, Row{23000, "net.maxon.python.virtualmachine.c4dpy37"},
        Row{25004, "net.maxon.python.virtualmachine.c4dpy3"}}) {
    SCOPED_TRACE(row.api);
    Start(row.api);
    ASSERT_TRUE(StartPython());
    char name[] = "answer", doc[] = "The answer.";
    PythonMethodData classic[] = {{name, doc, reinterpret_cast<void*>(&Answer), NoArguments}, {}};
    // Hosts without a machine take modules through InitModule; with a machine this call has to
    // fail, and the modules are made by the machine below.
    EXPECT_EQ(PythonLibrary::InitModule("outer", classic, "Outside"), !row.machine);
    PythonMachine* const machine = PythonMachine::Find(row.machine);
    ASSERT_EQ(machine != nullptr, row.machine != nullptr);
    EXPECT_FALSE(PythonMachine::Find("another"));
    if (machine) {
      // The same entry as in the classic table but in another order: the documentation is last
      // here and second there.
      maxon::py::NativePyMethodDef const native[] = {{name, reinterpret_cast<void*>(&Answer), NoArguments, doc}, {}};
      machine->Lock();
      for (char const* path : {"outer", "outer.inner"}) {
        PyObject* const module = machine->CreateModule(path, "Outside", native);
        EXPECT_TRUE(machine->RegisterModule(path, module));
        // Gives up the test's own reference; the registration has to keep the module alive for the
        // import.
        PythonLibrary::Release(module);
      }
      machine->Unlock();
      EXPECT_TRUE(Run("import outer.inner\nassert outer.inner.answer() == 42"));
    }
    EXPECT_TRUE(Run("import outer\nassert outer.answer() == 42 and outer.answer.__doc__ == 'The answer.'"));
    name[0] = 0;  // tables of plug-ins end before the interpreter does
    Stop();
  }
}

TEST_F(Python, ValuesComeBackAsTheyWent) {
  Start(24104);
  ASSERT_TRUE(StartPython());
  int address = 0;
  BaseContainer inner, container;
  inner.SetVector(3, Vector(1, 2, 3));
  container.SetContainer(7, inner);
  // A second entry under 7, which has to survive as a duplicate; the lookup v[7] below finds the
  // first one, the inner container.
  container.Append(7, GeData("again"));
  PythonLibrary library;
  for (GeData const& value :
       {GeData(), GeData(-7), GeData(Int64(1) << 40), GeData(0.25), GeData("Gr\u00fcn \U0001F600"),
        GeData::FromPointer(&address), GeData(Vector(1, -2, 0.5)), GeData(BaseTime(7, 25)), GeData(container)}) {
    PyObject* const object = PythonLibrary::ToPython(value);
    // Starts as 1, so that the empty GeData in the list only matches if FromPython really writes
    // the result.
    GeData back(1);
    EXPECT_TRUE(PythonLibrary::FromPython(object, back));
    EXPECT_TRUE(back == value) << value.GetType();
    PythonLibrary::Release(object);
  }
  ASSERT_TRUE(library.SetVariable("v", GeData(container)));
  EXPECT_TRUE(
      library.Run("assert [key for key, _ in v] == [7, 7] and v[7][3].y == 2 and v[8] is None", "<test>", Statements));
  library.PrintError();
}

TEST_F(Python, ValuesThatTheHostCannotHoldAreExceptions) {
  Start(22000);
  ASSERT_TRUE(StartPython());
  char name[] = "take";
  PythonMethodData methods[] = {{name, nullptr, reinterpret_cast<void*>(&Take), OneArgument}, {}};
  ASSERT_TRUE(PythonLibrary::InitModule("host", methods, ""));
  // Tries a container that holds itself, a number over 64 bits, a lone surrogate, a foreign object
  // and a text key. The last call shows that a good value still passes afterwards.
  EXPECT_TRUE(
      Run("import c4d, host\n"
          "loop = c4d.new_container()\n"
          "loop[1] = loop\n"
          "for value in (loop, 1 << 70, '\\ud800', object(), c4d.BaseContainer([('a', 1)])):\n"
          "    try: host.take(value)\n"
          "    except Exception: continue\n"
          "    raise AssertionError(type(value))\n"
          "host.take(c4d.vector(1, 2, 3))"));
}

TEST_F(Python, MistakesEndInATracebackAndTheScopeGoesOn) {
  Start(24104);
  ASSERT_TRUE(StartPython());
  PythonLibrary library;
  ClearConsole();
  EXPECT_FALSE(library.Run("kept = 1\nkept / 0", "broken.py", Statements));
  library.PrintError();
  ASSERT_FALSE(GetConsole().empty());
  EXPECT_TRUE(GetConsole().back().Find("broken.py\", line 2", nullptr));
  // The length 7 carries the text past the zero byte; the source has to be refused as a whole and
  // not run as a = 1.
  EXPECT_FALSE(library.Run(String::FromUtf8("a = 1\0b", 7), "cut.py", Statements));
  library.PrintError();
  // The same library still knows the name from the script that failed on its second line.
  EXPECT_TRUE(library.Run("assert kept == 1", "next.py", OneStatement));
  EXPECT_FALSE(PythonLibrary().Run("kept", "other.py", Statements)) << "each has a scope of its own";
  library.PrintError();
}

TEST_F(Python, ScriptsThatNeverEndDoNotHoldTheHost) {
  // In a process of its own: Python cannot start again after them.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  // The child starts four threads that sleep for an hour, which Python would normally join at its
  // end, and one endless loop. Exit code 0 means that Stop came back within 60 seconds all the
  // same.
  EXPECT_EXIT(
      {
        Start(24104);
        StartPython();
        Run("import threading, time\nfor _ in range(4): threading.Thread(target=time.sleep, args=(3600,)).start()");
        std::thread([] { Run("while True: pass"); }).detach();
        auto const begin = std::chrono::steady_clock::now();
        Stop();
        std::exit(std::chrono::steady_clock::now() - begin < std::chrono::seconds(60) ? 0 : 1);
      },
      testing::ExitedWithCode(0), "");
}
