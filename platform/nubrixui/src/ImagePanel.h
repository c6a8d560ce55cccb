#pragma once

#include <QWidget>
#include <functional>
#include <vector>

#include "nubrixcore/Settings.h"

class QLabel;

namespace Kestal::Nubrix {

// The post-processing settings of a render core, in the order in which an artist looks for them.
class ImagePanel : public QWidget {
 public:
  ImagePanel(ISettings&, std::function<void()> changed);  // `changed`: by the user

  void setInfo(String const& text, uint32_t enabledControls);
  void reload();  // shows the settings as they are

 private:
  struct Range {  // of a slider
    double from, to;
    int decimals;
    QString unit, prefix;
  };
  void set(int setting, Property const&);
  QWidget* addSwitch(int setting, char const* label, uint32_t bit);
  std::pair<QWidget*, QWidget*> addNumber(PropertyDescriptor const&, uint32_t bit, Range const&);
  QWidget* addCurves();
  QWidget* addColor(int setting, uint32_t bit);
  QWidget* addFile(int setting, uint32_t bit);

  ISettings& mSettings;
  std::function<void()> const mChanged;
  QLabel* mInfo;
  std::vector<std::function<void()>> mReloads;
  struct Control {
    uint32_t bit;  // that enables it
    QWidget* widget;
    int needed = 0;  // a setting that must be on, or it has no effect
  };
  std::vector<Control> mWidgets;
};

}
