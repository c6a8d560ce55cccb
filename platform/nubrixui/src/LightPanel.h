#pragma once

#include <QScrollArea>
#include <functional>

#include "nubrixcore/Core.h"
#include "nubrixui/WxVfb.h"

class QVBoxLayout;

namespace Kestal::Nubrix {

// Mixes the lights of a finished picture: every light-select pass has a switch, a colour and an intensity, and so have
// all other lights together.
class LightPanel : public QScrollArea {
 public:
  LightPanel(WxVfb&, IRenderingCore&, std::function<void()> changed);  // `changed`: by the user
  void refresh();                                                      // shows the passes and settings as they are
  void setMixable(bool isMixable) { mIsMixable = isMixable; }          // as from the next refresh

 private:
  struct Values {
    Stack<bool> on;
    Stack<float> intensities;
    Stack<Rgb> colors;
  };
  Values read() const;        // one of each for every group of lights
  Values fill(Values) const;  // neutral where nothing is
  void store(Values const&);
  void build();
  QWidget* makeRow(int group);

  WxVfb& mWindow;
  IRenderingCore& mCore;
  std::function<void()> const mChanged;
  std::vector<int> mElements;  // the light-select ones
  std::vector<String> mNames;
  std::vector<std::function<void(Values const&)>> mReloads;
  bool mIsMixable = false;
  QWidget* mReset = nullptr;  // null: there is nothing to mix
};

}
