/*
 * Builds a scrolling column of post-processing controls from one table and keeps them in step with
 * the settings of a render core. The constructor asks the descriptor of a setting for its type,
 * which decides between a switch, a colour, a file and a number. The editors enter themselves in
 * two lists: mReloads has closures that show the stored value, mWidgets has what setInfo enables
 * and disables. An edit goes through set, which stores it and then calls mChanged. The other way,
 * reload runs the closures; switches and numbers block their signals meanwhile, so that showing a
 * value is not taken for an edit.
 */
#include "nubrixui/src/ImagePanel.h"

#include <QButtonGroup>
#include <QCheckBox>
#include <QDoubleSpinBox>
#include <QGridLayout>
#include <QLabel>
#include <QPushButton>
#include <QScrollArea>
#include <QSignalBlocker>
#include <QSlider>
#include <cmath>

#include "nubrixui/src/Choosers.h"
#include "nubrixui/src/CurveField.h"
#include "nubrixui/src/QtText.h"
#include "nubrixui/src/Scrolled.h"

namespace Kestal::Nubrix {

using namespace Setting;

namespace {

// As a mask it shares a bit with whatever is not 0, so only an enabledControls of 0 turns such a
// control off.
constexpr uint32_t ANY = ~0u;  // enabled as soon as one of the others is
// Slider positions are whole numbers, so a range is cut into this many parts and converted both
// ways in addNumber.
constexpr int SLIDER_STEPS = 1000;

// A head without a setting opens a group; the switch of a group stands in its head. Numbers have the range of their
// slider, which leaves out what nobody uses; the field beside it takes all that the core does.
struct Row {
  char const* label;
  int setting;
  uint32_t bit = ANY;
  // Both ends of the slider. They bound the field, too, where the descriptor has no minimum or
  // maximum.
  double from = 0, to = 1;
  int decimals = 2;
  char const* unit = "";
  // Stands before the number in the field: with "1/" and the unit " s", a shutter value of 125
  // reads "1/125 s".
  char const* prefix = "";
  int needed = 0;  // a setting without which it has no effect
};
struct Group {
  char const* title;
  int setting;  // its switch; 0: none
  uint32_t bit;
  std::vector<Row> rows;
};

// The order here is the order on the screen. A row does not say which editor it gets, as that
// follows from the type in its descriptor; the range, decimals and units are read for numbers
// only.
std::vector<Group> const& getGroups() {
  static std::vector<Group> const groups = {
      {"Exposure",
       0,
       ANY,
       {{"Exposure", Exposure, 0x40, -10, 5, 2, " EV"},
        {"White balance", WhiteBalance, 0x200, 2000, 12000, 0, " K"},
        {"Camera exposure", PhotographicExposure},
        {"Film speed", Iso, ANY, 50, 3200, 0, " ISO", "", PhotographicExposure},
        {"f-number", FNumber, ANY, 1, 32, 1, "", "", PhotographicExposure},
        {"Shutter", Shutter, ANY, 1, 1000, 0, " s", "1/", PhotographicExposure}}},
      {"Tone mapping",
       ToneMapping,
       ANY,
       {{"Highlight compression", HighlightCompression, 0x80, 1, 20},
        {"Highlight knee", HighlightKnee, 0x80},
        {"Contrast", Contrast, 0x100, 0.5, 3},
        {"Saturation", Saturation, 0x1000, -1, 1},
        {"Filmic highlights", FilmicHighlights, 0x2000},
        {"Filmic shadows", FilmicShadows, 0x4000},
        {"Vignette", Vignette, 0x8000, 0, 5},
        {"Tint", Tint, 0x20000}}},
      {"Curves", CurvesOn, ANY, {}},
      {"Bloom and glare",
       BloomGlare,
       0x10000,
       {{"Size", BloomSize, 0x10000, 0, 30, 1, " %"},
        {"Bloom", BloomIntensity, 0x10000, 0, 10},
        {"Glare", GlareIntensity, 0x10000, 0, 10},
        {"Threshold", BloomThreshold, 0x10000, 0, 10},
        {"Streaks", StreakCount, 0x10000, 1, 16, 0},
        {"Rotation", StreakRotation, 0x10000, -180, 180, 0, "°"},
        {"Streak blur", StreakBlur, 0x10000},
        {"Rainbow", ColorIntensity, 0x10000},
        {"Rainbow shift", ColorShift, 0x10000}}},
      {"Look-up table",
       LutOn,
       0x40000,
       {{"File", LutFile, 0x40000}, {"Strength", LutStrength, 0x40000}, {"Logarithmic", LutLog, 0x40000}}},
      {"Sharpening",
       Sharpening,
       0x80000,
       {{"Blur first", BlurRadius, 0x80000, 0, 5, 2, " px"},
        {"Sharpen", SharpenAmount, 0x80000, 0, 5},
        {"Radius", SharpenRadius, 0x80000, 0, 5, 2, " px"}}},
      {"Denoising", 0, ANY, {{"Amount", DenoiseAmount, 0x800}, {"Remove fireflies", RemoveFireflies, 0x800}}}};
  return groups;
}

}

// Connects the editors while they are still without values; the reload at the end fills them, when
// all closures are in mReloads.
ImagePanel::ImagePanel(ISettings& settings, std::function<void()> changed)
    : mSettings(settings), mChanged(std::move(changed)) {
  auto* const fields = new QScrollArea;
  fields->setFrameShape(QFrame::NoFrame);
  fields->setWidgetResizable(true);
  fields->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
  auto* const content = new QWidget;
  auto* const column = new QVBoxLayout(content);
  column->setContentsMargins(0, 0, 0, 8);
  column->setSpacing(0);

  for (Group const& group : getGroups()) {
    auto* const head = new QWidget;
    head->setAutoFillBackground(true);
    head->setBackgroundRole(QPalette::Button);
    auto* const line = new QHBoxLayout(head);
    line->setContentsMargins(8, 2, 8, 2);
    QFont bold = font();
    bold.setBold(true);
    if (group.setting) {
      QWidget* const box = addSwitch(group.setting, group.title, group.bit);
      box->setFont(bold);
      line->addWidget(box);
    } else {
      auto* const title = new QLabel(group.title);
      title->setFont(bold);
      line->addWidget(title);
    }
    line->addStretch();
    head->setMinimumHeight(22);
    column->addWidget(head);

    auto* const rows = new QGridLayout;
    rows->setContentsMargins(8, 4, 8, 8);
    rows->setHorizontalSpacing(6);
    rows->setVerticalSpacing(3);
    rows->setColumnMinimumWidth(0, 96);
    rows->setColumnStretch(2, 1);
    for (Row const& row : group.rows) {
      // Taken before anything is added, so that the row lands below the former ones. A setting
      // without a descriptor is skipped and leaves no gap.
      int const number = rows->rowCount();
      PropertyDescriptor const* const descriptor = PropertyDescriptor::get(row.setting);
      if (!descriptor) continue;
      // The add functions append to mWidgets themselves. Remembering its size lets the loop below
      // find all that belongs to this row: for a number the label, the field and the slider.
      size_t const first = mWidgets.size();
      if (descriptor->type == PropertyType::Bool) {
        rows->addWidget(addSwitch(row.setting, row.label, row.bit), number, 0, 1, 3);
        continue;
      }
      auto* const label = new QLabel(row.label);
      rows->addWidget(label, number, 0);
      mWidgets.push_back({row.bit, label});
      if (descriptor->type == PropertyType::Vec3)
        rows->addWidget(addColor(row.setting, row.bit), number, 1);
      else if (descriptor->type == PropertyType::String)
        rows->addWidget(addFile(row.setting, row.bit), number, 1, 1, 2);
      else {
        auto const [field, slider] =
            addNumber(*descriptor, row.bit, {row.from, row.to, row.decimals, QString::fromUtf8(row.unit), row.prefix});
        rows->addWidget(field, number, 1);
        rows->addWidget(slider, number, 2);
      }
      // The add functions do not know `needed`, so it is entered afterwards. The film speed is
      // thus greyed with its label and slider while the camera exposure is off.
      for (size_t i = first; i < mWidgets.size(); ++i) mWidgets[i].needed = row.needed;
    }
    column->addLayout(rows);
    // The group of the curves has no rows in the table, so the first cell is free for the one
    // field that they share.
    if (group.setting == CurvesOn) rows->addWidget(addCurves(), 0, 0, 1, 3);
  }
  column->addStretch();
  fields->setWidget(content);

  // Below the fields, which must not move under a hand when a render begins or ends.
  mInfo = new QLabel;
  mInfo->setWordWrap(true);
  mInfo->setTextFormat(Qt::PlainText);
  mInfo->setAlignment(Qt::AlignTop);
  mInfo->setContentsMargins(8, 6, 8, 6);
  mInfo->setAutoFillBackground(true);
  mInfo->setBackgroundRole(QPalette::Button);
  auto* const parts = new QVBoxLayout(this);
  parts->setContentsMargins(0, 0, 0, 0);
  parts->setSpacing(0);
  parts->addWidget(fields, 1);
  parts->addWidget(mInfo);
  // Without this the editors would show their defaults until the next setInfo.
  reload();
}

// The way of all edits into the settings. A value that is there already ends here, so mChanged is
// not called for nothing; otherwise the setting is stored first, and mChanged finds it up to date.
void ImagePanel::set(int setting, Property const& value) {
  if (mSettings.get(setting) == value) return;
  mSettings.set(setting, value);
  mChanged();
}

// Serves the heads of groups as well as single rows, which is why the box carries its own label.
QWidget* ImagePanel::addSwitch(int setting, char const* label, uint32_t bit) {
  auto* const box = new QCheckBox(label);
  connect(box, &QCheckBox::toggled, this, [this, setting](bool on) { set(setting, on); });
  mReloads.push_back([this, box, setting] {
    QSignalBlocker const quiet(box);
    box->setChecked(mSettings.get(setting).toBool());
  });
  mWidgets.push_back({bit, box});
  return box;
}

// Makes a field and a slider for one number. The field takes the limits of the core, the slider
// those of the table, so a typed value may lie beyond the slider, which then stands at its end.
std::pair<QWidget*, QWidget*> ImagePanel::addNumber(PropertyDescriptor const& descriptor, uint32_t bit,
                                                    Range const& range) {
  bool const isWhole = descriptor.type == PropertyType::Int;
  auto const limit = [](Property const& bound, double otherwise) {
    return bound.getType() == PropertyType::Empty ? otherwise : double(bound.toFloat());
  };
  auto* const field = new NumberBox;
  field->setDecimals(range.decimals);
  field->setRange(limit(descriptor.minimum, range.from), limit(descriptor.maximum, range.to));
  // Arrows move by 1 for whole numbers, else by a hundredth of the slider's range: 0.15 for an
  // exposure from -10 to 5.
  field->setSingleStep(isWhole || range.decimals == 0 ? 1 : (range.to - range.from) / 100);
  field->setPrefix(range.prefix);
  field->setSuffix(range.unit);
  // A typed number counts when it is finished. Otherwise 3200 would be stored digit by digit, with
  // a change reported for each.
  field->setKeyboardTracking(false);
  field->setFixedWidth(78);
  auto* const slider = new Slider;
  slider->setRange(0, SLIDER_STEPS);
  slider->setMinimumWidth(60);

  // The nearest step: an exposure of 0 between -10 and 5 is 10 / 15 * 1000 = 666.7, thus step 667.
  auto const toSlider = [range](double value) {
    return int(std::lround((value - range.from) / (range.to - range.from) * SLIDER_STEPS));
  };
  // Rounds for an integer setting and hands over an int, so that the stored property has the type
  // of its descriptor. The id is copied, as the closure outlives the call.
  auto const store = [this, id = descriptor.id, isWhole](double value) {
    isWhole ? set(id, int(std::lround(value))) : set(id, float(value));
  };
  connect(slider, &QSlider::valueChanged, field, [=](int step) {
    // Round numbers, so that a hand meets 0, too.
    double const least =
        range.decimals == 0 ? 1 : std::pow(10, std::floor(std::log10(range.to - range.from) + 1e-9) - 2);
    double const value = std::round((range.from + (range.to - range.from) * step / SLIDER_STEPS) / least) * least;
    QSignalBlocker const quiet(field);
    field->setValue(value);
    // Stores what the field made of the value, after its own rounding and limits, so that both
    // agree. The field is blocked, and so this is the one store for the move.
    store(field->value());
  });
  connect(field, &QDoubleSpinBox::valueChanged, slider, [=](double value) {
    // An unblocked slider would answer with its own rounded value. A typed exposure of 0.25 is
    // step 683, which reads back as 0.2 and would replace it.
    QSignalBlocker const quiet(slider);
    slider->setValue(toSlider(value));
    store(value);
  });
  mReloads.push_back([=, this, id = descriptor.id] {
    // A reload may come while the user is dragging or typing; it must not pull the value from
    // under the hand.
    if (slider->isSliderDown() || field->isTyped()) return;
    // The field rounds to its decimals. Unblocked, merely showing 0.123 with two decimals would
    // write 0.12 into the settings.
    QSignalBlocker const quietField(field), quietSlider(slider);
    field->setValue(mSettings.get(id).toFloat());
    slider->setValue(toSlider(field->value()));
  });
  mWidgets.push_back({bit, field});
  mWidgets.push_back({bit, slider});
  return {field, slider};
}

// One curve for all colours and one for each of them, in one field.
QWidget* ImagePanel::addCurves() {
  struct Channel {
    char const* name;
    int setting;
    QRgb color;
  };
  static constexpr Channel CHANNELS[] = {
      {"All", Curve0, 0xE0E0E0}, {"Red", Curve1, 0xE06050}, {"Green", Curve2, 0x60C060}, {"Blue", Curve3, 0x6090F0}};
  auto* const whole = new QWidget;
  auto* const lines = new QVBoxLayout(whole);
  lines->setContentsMargins(0, 0, 0, 0);
  lines->setSpacing(3);
  auto* const choice = new QHBoxLayout;
  choice->setSpacing(3);
  lines->addLayout(choice);
  // The index of the channel on show. The field's callback, the reload and the buttons share it,
  // and it must outlive this function, hence the shared pointer.
  auto const shown = std::make_shared<int>(0);
  auto* const field =
      new CurveField([this, shown](Curve const& curve) { set(CHANNELS[*shown].setting, curve.toList()); });
  lines->addWidget(field);

  auto const reload = [this, shown, field] {
    // A curve point that is being dragged stays with the hand until it is let go.
    if (field->isHeld()) return;
    Channel const& channel = CHANNELS[*shown];
    Property const points = mSettings.get(channel.setting);
    // The interpolation of a curve is read from the setting numbered one above that of its points.
    auto const interpolation = Curve::Interpolation(mSettings.get(channel.setting + 1).toInt());
    field->show(Curve::fromList(points.toVec2Array(), interpolation), QColor(channel.color));
  };
  auto* const group = new QButtonGroup(whole);
  for (int i = 0; i < int(std::size(CHANNELS)); ++i) {
    auto* const button = new QPushButton(CHANNELS[i].name);
    button->setCheckable(true);
    button->setChecked(i == 0);
    group->addButton(button, i);
    choice->addWidget(button);
  }
  // The index must change before the reload, which reads it to pick the curve and its colour. The
  // ids are the indices in CHANNELS.
  connect(group, &QButtonGroup::idClicked, this, [shown, reload](int channel) {
    *shown = channel;
    reload();
  });
  mReloads.push_back(reload);
  // One entry is enough, since Qt disables the children together with their parent.
  mWidgets.push_back({ANY, whole});
  return whole;
}

QWidget* ImagePanel::addColor(int setting, uint32_t bit) {
  auto* const button = new QPushButton;
  button->setFixedWidth(78);
  // The button shows a swatch and has no value of its own, so the reload after the choice is what
  // makes the new colour visible.
  connect(button, &QPushButton::clicked, this, [this, setting] {
    chooseColor(*this, toQt(mSettings.get(setting).toRgb()), [this, setting](QColor const& chosen) {
      set(setting, toRgb(chosen));
      reload();
    });
  });
  mReloads.push_back([this, button, setting] {
    QPixmap swatch(64, 12);
    swatch.fill(toQt(mSettings.get(setting).toRgb()));
    button->setIcon(swatch);
    button->setIconSize(swatch.size());
  });
  mWidgets.push_back({bit, button});
  return button;
}

QWidget* ImagePanel::addFile(int setting, uint32_t bit) {
  auto* const button = new QPushButton;
  // The width of the text is ignored, so a long file name cannot widen the panel.
  button->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
  connect(button, &QPushButton::clicked, this, [this, setting] {
    chooseFile(*this, "Look-up table", toQt(mSettings.get(setting).toString()), "Look-up tables (*.cube *.3dl)",
               [this, setting](QString const& file) {
                 set(setting, toKestal(file));
                 reload();
               });
  });
  mReloads.push_back([this, button, setting] {
    QString const file = toQt(mSettings.get(setting).toString());
    // Shows what follows the last slash, "film.cube" for "/luts/film.cube"; the tooltip has the
    // whole path.
    button->setText(file.isEmpty() ? QString("Choose…") : file.section('/', -1));
    button->setToolTip(file);
  });
  mWidgets.push_back({bit, button});
  return button;
}

void ImagePanel::setInfo(String const& text, uint32_t enabledControls) {
  if (isVisible()) mInfo->setMinimumHeight(mInfo->height());  // shorter texts leave the fields where they are
  mInfo->setText(toQt(text));
  // A control needs a bit in common with enabledControls and, if it names a needed setting, that
  // one switched on. With 0x40 alone the exposure is enabled and the white balance, 0x200, is not.
  // This is worked out here only; reload changes values, not what is enabled.
  for (Control const& control : mWidgets)
    control.widget->setEnabled(enabledControls & control.bit &&
                               (!control.needed || mSettings.get(control.needed).toBool()));
  reload();
}

void ImagePanel::reload() {
  for (auto const& show : mReloads) show();
}

}
