/*
 * Shows one row of controls for each light-select pass of the frame buffer and one for all other
 * lights, and writes them into three list settings of the core. refresh compares the passes with
 * those on show, rebuilds the rows if they differ, and then lets the closures in mReloads show the
 * settings. An edit reads all three lists, changes one entry, stores them and calls mChanged. Rows
 * and list entries share an index, with the other lights last, so mElements, mNames and the rows
 * have to change together.
 */
#include "nubrixui/src/LightPanel.h"

#include <QCheckBox>
#include <QDoubleSpinBox>
#include <QHBoxLayout>
#include <QLabel>
#include <QPushButton>
#include <QSignalBlocker>
#include <QSlider>

#include "nubrixui/PictureLook.h"
#include "nubrixui/src/Choosers.h"
#include "nubrixui/src/MenuButton.h"
#include "nubrixui/src/QtText.h"
#include "nubrixui/src/Scrolled.h"

namespace Kestal::Nubrix {

namespace {

constexpr int SLIDER_STEPS = 1000;
// The slider ends at 5, so step 200 is the neutral 1; larger intensities, up to 10000, can only be
// typed.
constexpr double SLIDER_END = 5, LARGEST = 10000;

}

LightPanel::LightPanel(WxVfb& window, IRenderingCore& core, std::function<void()> changed)
    : mWindow(window), mCore(core), mChanged(std::move(changed)) {
  setFrameShape(NoFrame);
  setWidgetResizable(true);
  setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
  // There are no elements yet, so this shows the hint; the rows come with the first refresh that
  // finds light passes.
  build();
}

LightPanel::Values LightPanel::read() const {
  ISettings const& settings = mCore.getSettings();
  return fill({Stack<bool>(settings.get(Setting::LightMixOn).toBoolArray()),
               Stack<float>(settings.get(Setting::LightMixIntensity).toFloatArray()),
               Stack<Rgb>(settings.get(Setting::LightMixColor).toRgbArray())});
}

// Lengthens the lists to one entry per pass and one for the rest, with neutral values: on, 1 and
// white. With 3 passes and 2 stored intensities, two 1s are added. Callers may thus index by any
// row, and fill({}) gives a mix without effect. Longer lists are not cut.
LightPanel::Values LightPanel::fill(Values values) const {
  int const count = int(mElements.size()) + 1;
  while (values.on.size() < count) values.on.push_back(true);
  while (values.intensities.size() < count) values.intensities.push_back(1);
  while (values.colors.size() < count) values.colors.push_back(Rgb(1, 1, 1));
  return values;
}

// mChanged comes once, after all three settings, so that it does not meet a mix that is half new.
void LightPanel::store(Values const& values) {
  ISettings& settings = mCore.getSettings();
  settings.set(Setting::LightMixOn, values.on);
  settings.set(Setting::LightMixIntensity, values.intensities);
  settings.set(Setting::LightMixColor, values.colors);
  mChanged();
}

void LightPanel::refresh() {
  IFrameBuffer const& frame = mCore.getFrameBuffer();
  std::vector<int> elements;
  std::vector<String> names;
  for (int i = 0; i < frame.getElementCount(); ++i)
    if (isLightSelect(frame.getElement(i))) elements.push_back(i), names.push_back(frame.getElementName(i));
  // Rebuilding replaces all widgets, also one that is being dragged or typed in, so it is done
  // only when the passes or their names have changed.
  if (elements != mElements || names != mNames) {
    mElements = elements;
    mNames = names;
    build();
  }
  Values const values = read();
  for (auto const& show : mReloads) show(values);
  // Only the hint is there: it has nothing to reset and is not greyed.
  if (!mReset) return;
  widget()->setEnabled(mIsMixable);
  widget()->setToolTip(mIsMixable ? "" : "A film keeps the light mix that it began with");
  // One entry that is not neutral is enough to make the reset worth offering.
  bool const isMixed = std::ranges::any_of(values.on, [](bool on) { return !on; }) ||
                       std::ranges::any_of(values.intensities, [](float intensity) { return intensity != 1; }) ||
                       std::ranges::any_of(values.colors, [](Rgb const& color) { return !(color == Rgb(1, 1, 1)); });
  mReset->setEnabled(isMixed);
}

void LightPanel::build() {
  // The closures and mReset point to widgets of the old content, which setWidget deletes below, so
  // they are dropped first.
  mReloads.clear();
  mReset = nullptr;
  auto* const content = new QWidget;
  auto* const column = new QVBoxLayout(content);
  column->setContentsMargins(8, 8, 8, 8);
  column->setSpacing(10);
  if (mElements.empty()) {
    auto* const hint = new QLabel(
        "This render has no light passes. \"Set up the light mix...\" in the window \"Multi-Pass\" makes one for each "
        "light.\n\nIf it has done so, start the render anew: the next one has them. Then colours and intensities can "
        "be "
        "mixed here, also after the render.");
    hint->setWordWrap(true);
    column->addWidget(hint);
  } else {
    // Runs one past the last pass; that row is for all other lights.
    for (int group = 0; group <= int(mElements.size()); ++group) column->addWidget(makeRow(group));
    auto* const reset = new QPushButton("Reset");
    connect(reset, &QPushButton::clicked, this, [this] {
      store(fill({}));
      // store writes the settings but leaves the widgets alone, so the rows have to be shown anew.
      refresh();
    });
    column->addWidget(mReset = reset, 0, Qt::AlignRight);
  }
  column->addStretch();
  setWidget(content);
}

// `group` is the index into mElements, mNames and the value lists. For the last row it equals the
// number of passes, so that one must not be used with mElements or mNames.
QWidget* LightPanel::makeRow(int group) {
  bool const isRest = group == int(mElements.size());
  auto* const row = new QWidget;
  auto* const lines = new QVBoxLayout(row);
  lines->setContentsMargins(0, 0, 0, 0);
  lines->setSpacing(3);
  auto* const head = new QHBoxLayout;
  auto* const controls = new QHBoxLayout;
  lines->addLayout(head);
  lines->addLayout(controls);

  auto* const on = new QCheckBox(isRest ? QString("All other lights") : toQt(mNames[group]));
  head->addWidget(on, 1);
  // The settings hold whole lists, so the current ones are read afresh and one entry is replaced;
  // a list kept from earlier would undo what was edited since.
  connect(on, &QCheckBox::toggled, this, [this, group](bool isOn) {
    Values values = read();
    values.on[group] = isOn;
    store(values);
  });

  auto* const color = new QPushButton;
  color->setFixedWidth(34);
  color->setToolTip("Colour");
  controls->addWidget(color);
  connect(color, &QPushButton::clicked, this, [this, group] {
    chooseColor(*this, toQt(read().colors[group]), [this, group](QColor const& chosen) {
      Values values = read();
      if (group >= values.colors.size()) return;  // the picture has other render passes by now
      values.colors[group] = toRgb(chosen);
      store(values);
      refresh();
    });
  });

  auto* const field = new NumberBox;
  field->setRange(0, LARGEST);
  field->setSingleStep(0.1);
  field->setKeyboardTracking(false);
  field->setFixedWidth(70);
  auto* const slider = new Slider;
  slider->setRange(0, SLIDER_STEPS);
  controls->addWidget(field);
  controls->addWidget(slider, 1);
  auto const storeIntensity = [this, group](double intensity) {
    Values values = read();
    values.intensities[group] = float(intensity);
    store(values);
  };
  connect(field, &QDoubleSpinBox::valueChanged, this, storeIntensity);
  // Brings the slider along without letting it answer: a typed 0.25 is step 50, which would come
  // back as 0.3, and a typed 20 would fall to 5, where the slider ends.
  connect(field, &QDoubleSpinBox::editingFinished, slider, [field, slider] {
    QSignalBlocker const quiet(slider);
    slider->setValue(int(std::lround(field->value() / SLIDER_END * SLIDER_STEPS)));
  });
  // Rounds to tenths, so step 333, which is 1.665, gives 1.7. The field is not blocked here,
  // because its valueChanged is what stores the intensity.
  connect(slider, &QSlider::valueChanged, field,
          [field](int step) { field->setValue(std::round(step * SLIDER_END / SLIDER_STEPS * 10) / 10); });

  // What concerns the lights themselves
  if (!isRest) {
    auto* const more = new MenuButton("Lights");
    QMenu* const menu = more->entries;
    auto const select = [this, group](SelectionAction action) {
      // The element is looked up when the entry is chosen, not when the menu is made, so the
      // lights are those that the pass has then.
      auto const selected = mCore.getFrameBuffer().getElement(mElements[group]).lightSelect.get();
      Stack<OpaqueHandle> lights;
      for (OpaqueHandle const& light : selected.includedNodes.get()) lights.push_back(light);
      VfbUser(mWindow).selectLights(lights, action);
    };
    menu->addAction("Select", this, [select] { select(SelectionAction::Replace); });
    menu->addAction("Add to selection", this, [select] { select(SelectionAction::Add); });
    menu->addAction("Remove from selection", this, [select] { select(SelectionAction::Remove); });
    menu->addSeparator();
    // Passes on the colour and intensity as they are stored at this moment; the switch of the row
    // is not part of it.
    menu->addAction("Bake: give them this colour and intensity", this, [this, group] {
      Values const values = read();
      auto const lights = mCore.getFrameBuffer().getElement(mElements[group]).lightSelect.get();
      VfbUser(mWindow).bakeLightMix(lights, values.colors[group], values.intensities[group]);
    });
    head->addWidget(more);
  }

  mReloads.push_back([=](Values const& values) {
    // The signals of these three lead to store, which would report a mere display as a change by
    // the user.
    QSignalBlocker const quietOn(on), quietField(field), quietSlider(slider);
    on->setChecked(values.on[group]);
    QPixmap swatch(20, 12);
    swatch.fill(toQt(values.colors[group]));
    color->setIcon(swatch);
    color->setIconSize(swatch.size());
    // The switch and the colour are up to date by now; the intensity is left alone while the user
    // is dragging or typing it.
    if (slider->isSliderDown() || field->isTyped()) return;
    field->setValue(values.intensities[group]);
    slider->setValue(int(values.intensities[group] / SLIDER_END * SLIDER_STEPS));
  });
  return row;
}

}
