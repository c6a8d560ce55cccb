// What the host prints during a test is shown when the test fails or ends the program. Nobody reads the rest.
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdio>
#include <string_view>

#include "cinema/Console.h"
#include "support/LastWords.h"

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
    sayAtCrash(showEnd);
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
