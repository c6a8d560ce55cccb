#pragma once

#include <QDateTime>
#include <QListWidget>
#include <functional>
#include <future>

#include "foundation/Guarded.h"
#include "kestal/WorkQueue.h"
#include "nubrixcore/Core.h"
#include "nubrixui/PictureLook.h"
#include "nubrixui/WxVfb.h"

class QPushButton;

namespace Kestal::Nubrix {

// Finished pictures with all their samples, as files in the folder of the application, each with its colours and its
// light mix. Who looks at another one finds what was made of the former meanwhile as a picture of its own. The oldest
// go when there are more megabytes than setting 821 allows. Main thread, but where it is said.
class HistoryPanel : public QWidget {
 public:
  using Convert = std::function<void(BitmapImpl<Rgb, false>&)>;  // encoded colours into those of the screen
  HistoryPanel(WxVfb&, IRenderingCore&, Convert);
  ~HistoryPanel() override { mQueue.finish(); }  // waits for a picture that is being stored

  void add();          // the picture that the core has now
  void setBusy(bool);  // the picture must stay where it is
  // Any thread: the picture is about to go. Whoever makes room for another one waits for the answer.
  std::shared_future<void> pictureEnds();

 private:
  std::string makeStem();
  void keepLook(std::string const& stem, PictureLook const&);  // with a small image, for a file of that name
  void keepShown();
  void show(std::string const& stem);
  void use(std::string const& stem);
  void resume(std::string const& stem);
  void list();
  void updateButtons();
  void run(std::function<void()> work);             // beside the main thread, after the former one
  void runWithPicture(std::function<void()> work);  // the same, and no render may change the picture meanwhile
  std::string getChosen() const;                    // its files without their endings; empty: none

  WxVfb& mWindow;
  IRenderingCore& mCore;
  Convert const mConvert;
  std::string const mFolder;  // empty: pictures are not kept
  QListWidget* mList;
  QWidget* mHint;
  QPushButton *mShow, *mUse, *mResume;
  bool mIsBusy = false, mIsLoading = false;
  QDateTime mNewest;
  struct Shown {
    std::string stem;  // of the picture that the core has; empty: it is not kept
    PictureLook look;  // that it is kept with
    std::shared_future<void> stored;
    bool isOpened = false;  // from the history: its colours are not the document's
  };
  Guarded<Shown> mShown;
  WorkQueue mQueue;
};

}
