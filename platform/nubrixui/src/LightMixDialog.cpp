/*
 * Shows a modal window with three ways to split lights into layers and two options, and returns
 * whether the user wants the layers. A change of a button or box runs updateCosts, which reads the
 * choice back from the widgets, asks the setup for the number and size of layers, and enables the
 * create button to match. The caller runs ask, which waits until the window is hidden, and can
 * then fetch the widgets' state with getChoice.
 */
#include "nubrixui/src/LightMixDialog.h"

#include <QCheckBox>
#include <QGuiApplication>
#include <QHBoxLayout>
#include <QLabel>
#include <QLocale>
#include <QPushButton>
#include <QRadioButton>

#include "kestal/LibWx.h"
#include "kestal/Thread.h"

namespace Kestal::Nubrix {

using Mode = ILightMixSetup::GroupingMode;
using Option = ILightMixSetup::Options;

LightMixDialog::LightMixDialog(ILightMixSetup const& setup, LightMixAnswer const& choice)
    : QWidget(nullptr, Qt::Dialog), mSetup(setup) {
  setWindowFlag(Qt::WindowStaysOnTopHint);  // a frame buffer that stays above the others must not hide it
  setWindowModality(Qt::ApplicationModal);
  setWindowTitle("Light mix");
  auto* const column = new QVBoxLayout(this);
  column->setContentsMargins(16, 14, 16, 12);
  column->setSpacing(6);
  auto* const intro =
      new QLabel("Colours and intensities of lights can be mixed after the render, one layer at a time.");
  intro->setWordWrap(true);
  column->addWidget(intro);
  column->addSpacing(6);
  // The order of the labels is the numbering of GroupingMode: getChoice turns the index of the
  // checked button into a mode, and the constructor goes the other way.
  for (char const* const label :
       {"A layer for each light, together with its instances", "A layer for each group of lights in the object tree",
        "A layer for each light, instances by what they show"}) {
    auto* const button = new QRadioButton(label);
    connect(button, &QRadioButton::toggled, this, [this] { updateCosts(); });
    mModes.push_back(button);
    column->addWidget(button);
  }
  column->addSpacing(6);
  column->addWidget(mHiddenToo = new QCheckBox("Hidden lights, too"));
  column->addWidget(mDenoised = new QCheckBox("Denoise every layer"));
  for (QCheckBox* const box : {mHiddenToo, mDenoised})
    connect(box, &QCheckBox::toggled, this, [this] { updateCosts(); });
  column->addSpacing(6);
  mCosts = new QLabel;
  mCosts->setWordWrap(true);
  column->addWidget(mCosts);
  column->addStretch();

  auto* const buttons = new QHBoxLayout;
  buttons->setSpacing(6);
  buttons->addStretch();
  auto* const cancel = new QPushButton("Cancel");
  mCreate = new QPushButton("Create layers");
  for (QPushButton* const button : {cancel, mCreate}) {
    buttons->addWidget(button);
    // Both buttons end the dialog here, and hiding it is what ends the loop in ask. If the window
    // is closed without a button, mIsConfirmed keeps its initial false.
    connect(button, &QPushButton::clicked, this, [this, button] {
      mIsConfirmed = button == mCreate;
      hide();
    });
  }
  column->addLayout(buttons);

  // Set only now, when mCosts and mCreate exist, because these calls trigger updateCosts.
  mHiddenToo->setChecked(choice.options.has(Option::StrictLights));
  mDenoised->setChecked(choice.options.has(Option::ThirdImage));
  mModes[size_t(choice.mode)]->setChecked(true);
  updateCosts();
  setMinimumWidth(380);
}

LightMixAnswer LightMixDialog::getChoice() const {
  LightMixAnswer choice;
  for (size_t i = 0; i < mModes.size(); ++i)
    if (mModes[i]->isChecked()) choice.mode = Mode(i);
  // The pairs of box and option must be the same as in the constructor, or a choice would come
  // back changed.
  if (mHiddenToo->isChecked()) choice.options = choice.options | Option::StrictLights;
  if (mDenoised->isChecked()) choice.options = choice.options | Option::ThirdImage;
  return choice;
}

void LightMixDialog::updateCosts() {
  // The buttons are connected before the label is made; a signal in between has nothing to write
  // to.
  if (!mCosts) return;
  LightMixAnswer const choice = getChoice();
  int const layers = mSetup.getNumLayers(choice.mode, choice.options);
  // Memory is the number of layers times the size of one: 3 layers of 10 MiB read "3 layers, 30.00
  // MiB of memory." The C locale keeps the format the same on all systems.
  QString text = layers < 1 ? QString("The document has no such lights.")
                            : QString("%1 %2, %3 of memory.")
                                  .arg(layers)
                                  .arg(layers == 1 ? "layer" : "layers")
                                  .arg(QLocale::c().formattedDataSize(layers * mSetup.getElementSize(choice.options)));
  if (mSetup.hasLightSelectElements()) text += " The light passes of this document are replaced.";
  mCosts->setText(text);
  mCreate->setEnabled(layers > 0);
}

bool LightMixDialog::ask(bool confirms) {
  show();
  // Goes through the same handler as a click by hand, so an enabled button confirms and hides the
  // window before the loop below begins.
  if (confirms) mCreate->click();
  // The application's loop is not ours: its turns are taken one by one.
  bool const isSomebodyThere = QGuiApplication::platformName() != "offscreen";
  // On the offscreen platform nobody could close the window and the loop would not end, so it is
  // left out and the answer is false unless confirmed above.
  while (isVisible() && isSomebodyThere) {
    LibWx::processWxWidgetsPendingEvents();
    // Keeps the waiting from taking up a whole processor core.
    sleep(5);
  }
  return mIsConfirmed;
}

}
