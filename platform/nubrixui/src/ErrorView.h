#pragma once

#include <QWidget>

class QCheckBox;
class QScrollArea;

namespace Kestal::Nubrix {

class ErrorWindow;

// The messages of an ErrorWindow on the screen. It never takes the keyboard from who is typing elsewhere.
class ErrorView : public QWidget {
 public:
  explicit ErrorView(ErrorWindow&);
  void refresh();

 private:
  void closeEvent(QCloseEvent*) override;

  ErrorWindow& mMessages;
  QScrollArea* mList;
  QCheckBox* mOnlyErrors;
};

}
