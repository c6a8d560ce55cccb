// What the host prints during a test is shown when the test fails or ends the program. Nobody reads the rest.
#include <gtest/gtest.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <string_view>

#include "cinema/Console.h"

extern "C" __attribute__((weak)) void __sanitizer_set_death_callback(void (*)());

namespace {

std::FILE* gLines = nullptr;
constexpr char const* NONE = "no test";
char const* gTest = NONE;

void write(std::string_view text) {
  [[maybe_unused]] auto const size = ::write(STDOUT_FILENO, text.data(), text.size());
}

// Also called amid a crash, so it allocates nothing.
void showLines() {
  char block[4096];
  ssize_t size;
  for (off_t at = 0; (size = pread(fileno(gLines), block, sizeof block, at)) > 0; at += size)
    write({block, std::size_t(size)});
}

void showEnd() {
  showLines();
  write("The program ended in ");
  write(gTest);
  write("\n");
}

class HeldConsole final : public testing::EmptyTestEventListener {
 public:
  HeldConsole() {
    gLines = std::tmpfile();
    SetConsoleStream(gLines);
    if (__sanitizer_set_death_callback) {
      __sanitizer_set_death_callback(showEnd);
      return;
    }
    for (int signal : {SIGABRT, SIGSEGV, SIGBUS, SIGFPE, SIGILL})
      std::signal(signal, [](int number) {
        std::signal(number, SIG_DFL);
        showEnd();
        std::raise(number);
      });
  }

 private:
  void OnTestStart(testing::TestInfo const& test) override { gTest = test.name(); }
  void OnTestEnd(testing::TestInfo const& test) override {
    gTest = NONE;  // the name goes with the test
    if (test.result()->Failed()) showLines();
    std::rewind(gLines);
    [[maybe_unused]] int const result = ftruncate(fileno(gLines), 0);
  }
};

[[maybe_unused]] bool const isHeld = (testing::UnitTest::GetInstance()->listeners().Append(new HeldConsole), true);

}
