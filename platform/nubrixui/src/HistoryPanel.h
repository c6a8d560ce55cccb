#pragma once

#include <QListWidget>
#include <functional>
#include <thread>

#include "nubrixcore/Core.h"
#include "nubrixui/WxVfb.h"

namespace Kestal::Nubrix {

// Finished pictures with all their samples, as files in the folder of the application. The oldest go when there are
// more megabytes than setting 821 allows.
class HistoryPanel : public QWidget {
 public:
  HistoryPanel(WxVfb&, IRenderingCore&);
  ~HistoryPanel() override;  // waits for a picture that is being stored

  void add(QImage const& preview);  // the picture that the core has now
  void setRendering(bool);

 private:
  void list();
  void run(std::function<void()> work);  // on a thread of its own, after the former one
  std::string getChosen() const;         // file; empty: none

  WxVfb& mWindow;
  IRenderingCore& mCore;
  std::string const mFolder;  // empty: pictures are not kept
  QListWidget* mList;
  QWidget *mHint, *mShow, *mResume;
  std::thread mThread;
};

}
