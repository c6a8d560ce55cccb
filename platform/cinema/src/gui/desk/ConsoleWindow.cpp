#include "cinema/src/gui/desk/ConsoleWindow.h"

#include <QFontDatabase>
#include <QPlainTextEdit>

#include "cinema/Console.h"
#include "cinema/src/gui/Interface.h"
#include "cinema/src/gui/ToQt.h"

namespace {

class ConsoleWindow : public QPlainTextEdit {
 public:
  ConsoleWindow() : mTimer([this] { Follow(); }) {
    setObjectName("console");
    setReadOnly(true);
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

  // What the user has selected stays, and so does what they look at, unless that is the end.
  void Follow() {
    std::vector<String> const lines = GetConsole();
    if (lines == mLines) return;
    bool const isLonger = lines.size() > mLines.size() && std::equal(mLines.begin(), mLines.end(), lines.begin());
    if (!isLonger) clear();
    for (std::size_t i = isLonger ? mLines.size() : 0; i < lines.size(); ++i) appendPlainText(ToQt(lines[i]));
    mLines = lines;
  }

  std::vector<String> mLines;
  HostTimer mTimer;
};

}  // namespace

QWidget* MakeConsoleWindow() { return new ConsoleWindow; }
