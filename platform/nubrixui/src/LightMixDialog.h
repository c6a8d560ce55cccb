#pragma once

#include <QWidget>
#include <vector>

#include "nubrixui/UiScript.h"

class QCheckBox;
class QLabel;
class QPushButton;
class QRadioButton;

namespace Kestal::Nubrix {

// Asks how the lights of a document become layers of a light mix, and tells what that costs.
class LightMixDialog : public QWidget {
 public:
  LightMixDialog(ILightMixSetup const&, LightMixAnswer const&);
  // True: create them. Returns when the user has decided; with `confirms`, or where nobody can see it, at once.
  bool ask(bool confirms);
  LightMixAnswer getChoice() const;

 private:
  void updateCosts();

  ILightMixSetup const& mSetup;
  std::vector<QRadioButton*> mModes;  // by their number
  QCheckBox *mHiddenToo, *mDenoised;
  QLabel* mCosts = nullptr;
  QPushButton* mCreate = nullptr;
  bool mIsConfirmed = false;
};

}
