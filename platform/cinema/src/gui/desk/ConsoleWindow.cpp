/*
 * Shows the console's messages in a read-only text field. Becoming visible fills it at once and
 * starts a timer, and on each tick Follow compares the console with its own copy of the lines and
 * appends what is new.
 */
#include "cinema/src/gui/desk/ConsoleWindow.h"

#include <QFontDatabase>
#include <QPlainTextEdit>
#include <algorithm>

#include "cinema/Console.h"
#include "cinema/src/gui/Interface.h"
#include "cinema/src/gui/ToQt.h"

namespace {

constexpr int MostLines = 20000;

class ConsoleWindow : public QPlainTextEdit {
 public:
  ConsoleWindow() : mTimer([this] { Follow(); }) {
    setObjectName("console");
    setReadOnly(true);
    setMaximumBlockCount(MostLines);
    setFont(QFontDatabase::systemFont(QFontDatabase::FixedFont));
    setPlaceholderText("There was no message yet");
  }

 private:
  void showEvent(QShowEvent* event) override {
    constexpr Int32 EveryMs = 300;
    Follow();
    mTimer.Start(EveryMs);
    QPlainTextEdit::showEvent(event);
  }
  void hideEvent(QHideEvent* event) override {
    mTimer.Start(0);
    QPlainTextEdit::hideEvent(event);
  }

  // Only what is new is added: what the user has selected stays.
  void Follow() {
    std::vector<String> const lines = GetConsole();
    std::size_t gone = 0;  // the console has forgotten the oldest
    auto const goesOn = [&] {
      // Looks for the fewest old lines to skip so that the rest begins the new list: with a, b, c
      // before and b, c, d now, one is skipped and only d is appended.
      std::size_t const kept = mLines.size() - gone;
      return kept <= lines.size() && std::equal(mLines.end() - std::ptrdiff_t(kept), mLines.end(), lines.begin());
    };
    while (gone < mLines.size() && !goesOn()) ++gone;
    // No old line fits the new list, as after the console was emptied, so the text starts afresh.
    if (gone == mLines.size()) clear();
    for (std::size_t i = mLines.size() - gone; i < lines.size(); ++i) appendPlainText(ToQt(lines[i]));
    mLines = lines;
  }

  std::vector<String> mLines;
  HostTimer mTimer;
};

}  // namespace

QWidget* MakeConsoleWindow() { return new ConsoleWindow; }
