// Gradients: the colours as a bar, their knots below it, and the values of the chosen one.
#include <QComboBox>
#include <QHBoxLayout>
#include <QMouseEvent>
#include <QPainter>
#include <QPushButton>
#include <algorithm>

#include "cinema/CustomData.h"
#include "cinema/HostDialogs.h"
#include "cinema/HostScript.h"
#include "cinema/src/gui/Gadgets.h"
#include "cinema/src/gui/Hand.h"
#include "cinema/src/gui/KnotView.h"
#include "cinema/src/gui/Look.h"
#include "cinema/src/gui/NumberField.h"
#include "cinema/src/gui/ToQt.h"

namespace {

// Lets the user edit a gradient as a painted bar with knots and a row of fields for the chosen
// knot. The bar holds the one Gradient being edited; the box around it keeps no copy and reads or
// writes it there. KnotView reaches the knots through the bar's overrides, and the callbacks set
// in the box's constructor turn its changes into Report and Hold. The fields go the other way:
// they pass through Change, which writes the chosen knot back and reports the whole gradient.
// ShowKnot brings the fields in line with the chosen knot.
constexpr Int32 GradientType = 1000481;

class GradientBar : public KnotView {
 public:
  GradientBar() { setFixedHeight(Look::Scaled(BarHeight + KnotHeight)); }
  Gradient gradient;
  std::function<void()> opened;  // a knot, for its colour

 private:
  static constexpr int BarHeight = 20, KnotHeight = 12, Edge = 5;

  // At least 1, because PartAt and paintEvent divide by it even when the widget is narrower than
  // its two edges.
  double Width() const { return std::max(1, width() - 2 * Look::Scaled(Edge)); }
  // The reverse of PlaceOf. With an edge of 5 and a width of 200, x = 55 gives (55 - 5) / 200 =
  // 0.25 before rounding; the height of the place does not count.
  Float PartAt(QPointF place) const { return RoundKnot((place.x() - Look::Scaled(Edge)) / Width()); }

  int CountKnots() const override { return gradient.GetKnotCount(); }
  QPointF PlaceOf(int knot) const override {
    return {Look::Scaled(Edge) + gradient.GetKnot(knot).position * Width(), height() - Look::Scaled(KnotHeight) / 2.0};
  }
  // Changes a copy and writes it back, so colour, interpolation and index of the knot stay as they
  // were.
  int MoveKnot(int knot, QPointF place) override {
    GradientKnot moved = gradient.GetKnot(knot);
    moved.position = PartAt(place);
    gradient.SetKnot(knot, moved);
    return knot;
  }
  // The new knot takes the colour that the gradient already has at this place, so the colour must
  // be read before the knot is inserted.
  int AddKnot(QPointF place) override {
    GradientKnot knot;
    knot.position = PartAt(place);
    knot.colour = gradient.GetColour(knot.position);
    // Ends above each index in use: with 0, 4 and 2 there, the new knot gets at least 5.
    for (Int32 i = 0; i < gradient.GetKnotCount(); ++i)
      knot.index = std::max(knot.index, gradient.GetKnot(i).index + 1);
    return gradient.InsertKnot(knot);
  }
  void RemoveKnot(int knot) override { gradient.RemoveKnot(knot); }
  void OpenKnot(int) override { opened(); }

  void paintEvent(QPaintEvent*) override {
    QPainter painter(this);
    int const left = Look::Scaled(Edge), bottom = Look::Scaled(BarHeight);
    // One column of pixels at a time, sampled at its middle: with a width of 200 the first one
    // shows the colour at 0.0025, the last one that at 0.9975.
    for (int x = 0; x < int(Width()); ++x)
      painter.fillRect(left + x, 0, 1, bottom, ToQt(gradient.GetColour((x + 0.5) / Width())));
    // The veil comes before the frame and the knots, so these are drawn over it at full strength.
    if (!isEnabled()) painter.fillRect(rect(), QColor(0x40, 0x40, 0x40, 0xA0));
    painter.setPen(palette().color(hasFocus() ? QPalette::Highlight : QPalette::Shadow));
    painter.drawRect(left, 0, int(Width()) - 1, bottom - 1);
    // Small houses, with the colour in them.
    painter.setRenderHint(QPainter::Antialiasing);
    double const half = Look::Scaled(4);
    for (int i = 0; i < CountKnots(); ++i) {
      double const x = PlaceOf(i).x(), top = bottom - 1;
      QPolygonF const house({{x, top},
                             {x + half, top + half},
                             {x + half, height() - 1.0},
                             {x - half, height() - 1.0},
                             {x - half, top + half}});
      painter.setPen(QPen(palette().color(i == GetChosen() ? QPalette::BrightText : QPalette::ButtonText),
                          i == GetChosen() ? 1.6 : 1));
      painter.setBrush(ToQt(gradient.GetKnot(i).colour));
      painter.drawPolygon(house);
    }
  }
};

class GradientBox : public Gadget {
 public:
  explicit GradientBox(GadgetOrder const& order) : Gadget(order, new QWidget) {
    auto* const column = new QVBoxLayout(widget);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(Look::Scaled(Look::RowGap));
    column->addWidget(mBar = new GradientBar);
    auto* const row = new QHBoxLayout;
    row->setContentsMargins(Look::Scaled(5), 0, Look::Scaled(5), 0);
    row->setSpacing(Look::Scaled(6));
    column->addLayout(row);
    // Step and limits are in the knot's own range of 0 to 1, as positions pass in and out of the
    // field unconverted; 0.01 is one percent.
    mPosition =
        new NumberField([this](Float position) { Change([&](GradientKnot& knot) { knot.position = position; }); });
    mPosition->format = {
        .factor = 100, .unit = " %", .step = 0.01, .softMin = 0, .softMax = 1, .hardMin = 0, .hardMax = 1};
    mPosition->SetNumber(0);
    mBlend = new QComboBox;
    // The number beside each name is the knot's interpolation. ShowKnot and Enter find entries by
    // it, so their order is free, except that ShowKnot falls back on the last one.
    for (auto const& [name, value] : {std::pair("Linear", 3), {"Smooth", 2}, {"Step", 0}}) mBlend->addItem(name, value);
    mColour = new QPushButton("Colour…");
    QObject::connect(mColour, &QPushButton::clicked, [this] { AskKnotColour(); });
    for (QWidget* const each : std::initializer_list<QWidget*>{mColour, mPosition, mBlend}) {
      each->setMinimumWidth(Look::Scaled(45));  // in a narrow panel
      row->addWidget(each);
    }
    row->addStretch();
    // Qt emits `activated` for choices of the user only, so setCurrentIndex in ShowKnot does not
    // come back here as a change.
    QObject::connect(mBlend, &QComboBox::activated, [this] {
      Change([&](GradientKnot& knot) { knot.interpolation = mBlend->currentData().toInt(); });
    });
    mBar->changed = [this] { Report(GetValue()); };
    mBar->held = [this](bool on) { Hold(on); };
    mBar->chose = [this] { ShowKnot(); };
    mBar->opened = [this] { AskKnotColour(); };
    ShowKnot();
  }
  GeData GetValue() const override { return {GradientType, mBar->gradient}; }
  // Returns false and leaves the bar alone when the value holds no gradient. The chosen number
  // belonged to the old gradient, so it is chosen again once the new one is in place.
  Bool SetValue(GeData const& value, Bool) override {
    auto const* const gradient = static_cast<Gradient const*>(value.GetCustomData(GradientType));
    if (!gradient) return false;
    mBar->gradient = *gradient;
    mBar->Choose(mBar->GetChosen());
    return true;
  }
  // Builds the gradient knot by knot with the bar and the fields, as a user would. If a step
  // fails, the knots made so far remain.
  Bool Enter(GeData const& value) override {
    auto const* const wanted = static_cast<Gradient const*>(value.GetCustomData(GradientType));
    if (!wanted) return false;
    mBar->RemoveAll();
    for (Int32 i = 0; i < wanted->GetKnotCount(); ++i) {
      GradientKnot const knot = wanted->GetKnot(i);
      // Must be there before the click on mColour, because AskKnotColour asks for the colour
      // within that click.
      HostScript::Get().Answer(Ask::Color, knot.colour);
      if (!mBar->AddOne() || !Hand::Choose(*mBlend, mBlend->findData(knot.interpolation))) return false;
      Hand::Click(*mColour);
      if (!mPosition->Type(knot.position)) return false;
    }
    return true;
  }
  String GetText() const override { return IntToString(mBar->gradient.GetKnotCount()) + " colours"; }
  // Replaces the default click into the middle, which would hit whatever part of the box lies
  // there.
  Bool Press() override { return false; }

 private:
  void AskKnotColour() {
    Vector colour = mBar->GetChosen() < 0 ? Vector() : mBar->gradient.GetKnot(mBar->GetChosen()).colour;
    if (AskColor(colour)) Change([&](GradientKnot& knot) { knot.colour = colour; });
  }
  // Does nothing without a chosen knot. The bar is told to repaint because its gradient is changed
  // from outside, and Report comes last because the owner may remove the gadget in it.
  void Change(std::function<void(GradientKnot&)> const& change) {
    if (mBar->GetChosen() < 0) return;
    GradientKnot knot = mBar->gradient.GetKnot(mBar->GetChosen());
    change(knot);
    mBar->gradient.SetKnot(mBar->GetChosen(), knot);
    mBar->update();
    Report(GetValue());
  }
  void ShowKnot() {
    bool const isChosen = mBar->GetChosen() >= 0;
    mColour->setEnabled(isChosen);
    mPosition->setEnabled(isChosen);
    mBlend->setEnabled(isChosen);
    if (!isChosen) return;
    GradientKnot const knot = mBar->gradient.GetKnot(mBar->GetChosen());
    mPosition->SetNumber(knot.position);
    // An interpolation missing from the list gives -1 and shows the last entry, index 2 of 3. The
    // knot itself keeps its value until the user chooses another.
    int const blend = mBlend->findData(knot.interpolation);
    mBlend->setCurrentIndex(blend >= 0 ? blend : mBlend->count() - 1);
  }
  GradientBar* mBar;
  QPushButton* mColour;
  NumberField* mPosition;
  QComboBox* mBlend;
};

}

std::unique_ptr<Gadget> MakeGradient(GadgetOrder const& order) { return std::make_unique<GradientBox>(order); }
