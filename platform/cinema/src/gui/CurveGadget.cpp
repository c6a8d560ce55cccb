// Curves from 0 to 1: their knots on a grid, and the values of the chosen one.
#include <QComboBox>
#include <QHBoxLayout>
#include <QMouseEvent>
#include <QPainter>
#include <QPainterPath>
#include <algorithm>
#include <cmath>
#include <optional>

#include "cinema/CustomData.h"
#include "cinema/PanelKeys.h"
#include "cinema/src/gui/Gadgets.h"
#include "cinema/src/gui/Hand.h"
#include "cinema/src/gui/KnotView.h"
#include "cinema/src/gui/Look.h"
#include "cinema/src/gui/NumberField.h"
#include "cinema/src/gui/ToQt.h"

namespace {

// Marks the values that GetValue hands out; SetValue and Enter refuse one that has no data of this
// type.
constexpr Int32 CurveType = 1009060;

// Gives the general knot view its curve: where knots lie, how they are moved, added and removed.
// It adds the painting and the grips for tangents, which it handles before passing the mouse on.
class CurveView : public KnotView {
 public:
  CurveView() { setFixedHeight(Look::Scaled(110)); }
  SplineData curve;

  // Knots stay in the order of x, so one that moves past another changes its place in the row.
  int Place(int knot, SplineKnot const& changed) {
    // Takes the knot out by filling the curve anew, then inserts it where its x belongs and
    // returns that index. With knots at 0, 0.3, 0.6 and 1, moving knot 1 to 0.8 makes it knot 2.
    // Callers must go on with the returned index.
    std::vector<SplineKnot> knots;
    for (Int32 i = 0; i < curve.GetKnotCount(); ++i)
      if (i != knot) knots.push_back(curve.GetKnot(i));
    curve.FlushKnots();
    for (SplineKnot const& each : knots) curve.InsertKnot(each);
    return curve.InsertKnot(changed);
  }

 private:
  static constexpr int Edge = 6, Reach = 18;

  // What lies beyond 0 and 1 is shown, too.
  std::pair<Float, Float> GetHeights() const {
    // Starting from 0 and 1 keeps the span at 1 or more even without knots, so ToPlace can divide
    // by it. A knot at 1.5 gives 0 to 1.5.
    Float low = 0, high = 1;
    for (Int32 i = 0; i < curve.GetKnotCount(); ++i) {
      low = std::min(low, curve.GetKnot(i).position.y);
      high = std::max(high, curve.GetKnot(i).position.y);
    }
    return {low, high};
  }
  QPointF ToPlace(Float x, Float y) const {
    auto const [low, high] = GetHeights();
    int const edge = Look::Scaled(Edge);
    // Pixels count downwards, so the height is turned over. At scale 1 and a width of 212, x = 0.5
    // lies at 6 + 0.5 * 200 = 106.
    return {edge + x * (width() - 2 * edge), height() - edge - (y - low) / (high - low) * (height() - 2 * edge)};
  }
  // The reverse of ToPlace. The height is rounded as a part of the visible span and stretched
  // afterwards: halfway up a span from -1 to 1 is y = 0. The lower bounds of 1 keep a tiny widget
  // from dividing by zero.
  Vector FromPlace(QPointF place) const {
    auto const [low, high] = GetHeights();
    int const edge = Look::Scaled(Edge);
    Float const x = RoundKnot((place.x() - edge) / std::max(1, width() - 2 * edge));
    Float const y = RoundKnot((height() - edge - place.y()) / std::max(1, height() - 2 * edge));
    return {x, low + y * (high - low), 0};
  }

  // Tangents of the chosen knot are pulled by grips. One without length has its grip beside the knot.
  using Tangent = Vector SplineKnot::*;
  // Pointers to the two members let painting, hitting and pulling share one code for both sides.
  static constexpr Tangent Tangents[] = {&SplineKnot::leftTangent, &SplineKnot::rightTangent};
  // Must hold before GripOf is called, which reads the chosen knot without asking.
  Bool HasGrips() const {
    return GetChosen() >= 0 && curve.GetKnot(GetChosen()).interpolation == CustomSplineKnotInterpolation::Bezier;
  }
  QPointF GripOf(Tangent tangent) const {
    SplineKnot const knot = curve.GetKnot(GetChosen());
    Vector const tip = knot.position + knot.*tangent;
    int const side = tangent == &SplineKnot::leftTangent ? -1 : 1;
    // A tangent of length 0 would put its grip on the knot itself; 18 scaled pixels to its side it
    // can be caught.
    return knot.*tangent == Vector() ? PlaceOf(GetChosen()) + QPointF(side * Look::Scaled(Reach), 0)
                                     : ToPlace(tip.x, tip.y);
  }
  void mousePressEvent(QMouseEvent* event) override {
    // Grips come before knots, so where both lie under the pointer the grip wins, and the left one
    // before the right.
    for (Tangent const tangent : Tangents) {
      if (!HasGrips() || event->button() != Qt::LeftButton) break;
      QPointF const way = GripOf(tangent) - event->position();
      if (std::hypot(way.x(), way.y()) > Look::Scaled(6)) continue;
      mPulled = tangent;
      return held(true);
    }
    KnotView::mousePressEvent(event);
  }
  void mouseMoveEvent(QMouseEvent* event) override {
    if (!mPulled) return KnotView::mouseMoveEvent(event);
    // Setting a value during a pull may replace the curve, so there may be no chosen Bezier knot
    // any more.
    if (!HasGrips()) return;
    SplineKnot knot = curve.GetKnot(GetChosen());
    Vector pulled = FromPlace(event->position()) - knot.position;
    // A curve never runs back.
    pulled.x = mPulled == &SplineKnot::leftTangent ? std::min(pulled.x, 0.0) : std::max(pulled.x, 0.0);
    // Just the pulled side changes; the other tangent stays, so the curve may have a corner here.
    // The knot's x is untouched, so its index holds and SetKnot is enough.
    knot.*mPulled = pulled;
    curve.SetKnot(GetChosen(), knot);
    update();
    changed();
  }
  void mouseReleaseEvent(QMouseEvent* event) override {
    // Ends the pull and the hold that the press began; the knot view never saw that press, so it
    // doesn't get the release.
    if (std::exchange(mPulled, nullptr)) return held(false);
    KnotView::mouseReleaseEvent(event);
  }

  int CountKnots() const override { return curve.GetKnotCount(); }
  QPointF PlaceOf(int knot) const override {
    Vector const position = curve.GetKnot(knot).position;
    return ToPlace(position.x, position.y);
  }
  int MoveKnot(int knot, QPointF place) override {
    SplineKnot moved = curve.GetKnot(knot);
    moved.position = FromPlace(place);
    return Place(knot, moved);
  }
  int AddKnot(QPointF place) override {
    SplineKnot knot;
    knot.position = FromPlace(place);
    // A new knot takes the kind of the first one, so a curve of one kind stays so.
    knot.interpolation = curve.GetKnotCount() ? curve.GetKnot(0).interpolation : CustomSplineKnotInterpolation::Linear;
    return curve.InsertKnot(knot);
  }
  void RemoveKnot(int knot) override {
    std::vector<SplineKnot> knots;
    for (Int32 i = 0; i < curve.GetKnotCount(); ++i)
      if (i != knot) knots.push_back(curve.GetKnot(i));
    curve.FlushKnots();
    for (SplineKnot const& each : knots) curve.InsertKnot(each);
  }

  void paintEvent(QPaintEvent*) override {
    QPainter painter(this);
    painter.fillRect(rect(), palette().color(QPalette::Mid));
    painter.setPen(palette().color(QPalette::Window));
    constexpr int Lines = 4;
    // Lines at each quarter. The upright ones span all visible heights, the level ones stay
    // between 0 and 1, which shows how far a curve goes beyond.
    for (int i = 0; i <= Lines; ++i) {
      Float const part = Float(i) / Lines;
      painter.drawLine(ToPlace(part, GetHeights().first), ToPlace(part, GetHeights().second));
      painter.drawLine(ToPlace(0, part), ToPlace(1, part));
    }
    painter.setPen(palette().color(hasFocus() ? QPalette::Highlight : QPalette::Shadow));
    painter.drawRect(rect().adjusted(0, 0, -1, -1));

    painter.setRenderHint(QPainter::Antialiasing);
    QPainterPath path(ToPlace(0, curve.GetPoint(0).y));
    // One step for two pixels: 300 wide gives 150 pieces. A very narrow view still gets 2.
    int const steps = std::max(2, width() / 2);
    for (int i = 1; i <= steps; ++i) path.lineTo(ToPlace(Float(i) / steps, curve.GetPoint(Float(i) / steps).y));
    painter.setPen(QPen(palette().color(isEnabled() ? QPalette::Highlight : QPalette::Light).lighter(120), 1.6));
    painter.drawPath(path);
    for (Tangent const tangent : Tangents) {
      if (!HasGrips()) break;
      painter.setPen(palette().color(QPalette::ButtonText));
      painter.drawLine(PlaceOf(GetChosen()), GripOf(tangent));
      painter.fillRect(QRectF(GripOf(tangent) - QPointF(2.5, 2.5), QSizeF(5, 5)),
                       palette().color(QPalette::ButtonText));
    }
    painter.setPen(palette().color(QPalette::Shadow));
    // Knots are painted last, so that curve and tangents don't cover them.
    for (int i = 0; i < CountKnots(); ++i) {
      painter.setBrush(palette().color(i == GetChosen() ? QPalette::BrightText : QPalette::ButtonText));
      painter.drawEllipse(PlaceOf(i), i == GetChosen() ? 4.5 : 3.5, i == GetChosen() ? 4.5 : 3.5);
    }
  }

  // The tangent that is being pulled; null while none is.
  Tangent mPulled = nullptr;
};

// Joins the view with number fields and a list for the chosen knot. Edits in the view arrive
// through its callbacks, edits in the fields through Change; both end in a report of the whole
// curve.
class CurveBox : public Gadget {
 public:
  explicit CurveBox(GadgetOrder const& order) : Gadget(order, new QWidget) {
    auto* const column = new QVBoxLayout(widget);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(Look::Scaled(Look::RowGap));
    column->addWidget(mView = new CurveView);
    auto* const row = new QHBoxLayout;
    row->setSpacing(Look::Scaled(6));
    column->addLayout(row);
    mX = new NumberField([this](Float x) { Change([&](SplineKnot& knot) { knot.position.x = x; }); });
    // x can't leave 0 to 1. For y these are soft limits alone, so a typed height may go beyond and
    // the view widens its span.
    mX->format = {.step = 0.01, .softMin = 0, .softMax = 1, .hardMin = 0, .hardMax = 1};
    mY = new NumberField([this](Float y) { Change([&](SplineKnot& knot) { knot.position.y = y; }); });
    mY->format = {.step = 0.01, .softMin = 0, .softMax = 1};
    mBlend = new QComboBox;
    mBlend->addItems({"Bezier", "Linear", "Smooth"});  // in the order of their numbers
    for (QWidget* const each : std::initializer_list<QWidget*>{mX, mY, mBlend}) {
      each->setMinimumWidth(Look::Scaled(45));  // in a narrow panel
      row->addWidget(each);
    }
    row->addStretch();
    QObject::connect(mBlend, &QComboBox::activated, [this](int index) {
      Change([&](SplineKnot& knot) { knot.interpolation = CustomSplineKnotInterpolation(index); });
    });
    mView->changed = [this] {
      // One kind for all knots is laid on again after each edit in the view, before the report, so
      // that no other kind gets out.
      if (mRun) mView->curve.SetInterpolation(*mRun);
      Report(GetValue());
    };
    if (order.settings.GetType(PanelKey::CurveRun) == DataType::Integer)
      mRun = CustomSplineKnotInterpolation(order.settings.GetInt32(PanelKey::CurveRun));
    // With the kind settled for the whole curve there is nothing to choose per knot.
    mBlend->setHidden(mRun.has_value());
    mView->held = [this](bool on) { Hold(on); };
    mView->chose = [this] { ShowKnot(); };
    ShowKnot();
  }
  GeData GetValue() const override { return {CurveType, mView->curve}; }
  Bool SetValue(GeData const& value, Bool) override {
    auto const* const curve = static_cast<SplineData const*>(value.GetCustomData(CurveType));
    if (!curve) return false;
    curve->CopyTo(&mView->curve);
    if (mRun) mView->curve.SetInterpolation(*mRun);
    // The new curve may have fewer knots than the old, so the old index goes through Choose again
    // rather than being kept as it is.
    mView->Choose(mView->GetChosen());
    return true;
  }
  // Builds the curve as a user would: empties the view, then adds knot by knot and fills in its
  // fields. These act on the chosen knot, so a knot must be added before anything is typed. The
  // kind is skipped where one holds for all, since its list is hidden. The first step that fails
  // ends it with false and leaves the knots entered so far.
  Bool Enter(GeData const& value) override {
    auto const* const wanted = static_cast<SplineData const*>(value.GetCustomData(CurveType));
    if (!wanted) return false;
    mView->RemoveAll();
    for (Int32 i = 0; i < wanted->GetKnotCount(); ++i) {
      SplineKnot const knot = wanted->GetKnot(i);
      mView->Choose(-1);  // the last one's grips may lie where the next one begins
      if (!mView->AddOne() || !(mRun || Hand::Choose(*mBlend, int(knot.interpolation))) || !mY->Type(knot.position.y) ||
          !mX->Type(knot.position.x))
        return false;
    }
    return true;
  }
  String GetText() const override { return IntToString(mView->curve.GetKnotCount()) + " knots"; }
  Bool Press() override { return false; }

 private:
  // Edits a copy and puts it back through Place, since a new x may change the order. Choosing the
  // returned index keeps the same knot chosen, so that typing on doesn't alter its neighbour.
  // Without a chosen knot nothing happens.
  void Change(std::function<void(SplineKnot&)> const& change) {
    if (mView->GetChosen() < 0) return;
    SplineKnot knot = mView->curve.GetKnot(mView->GetChosen());
    change(knot);
    mView->Choose(mView->Place(mView->GetChosen(), knot));
    Report(GetValue());
  }
  void ShowKnot() {
    bool const isChosen = mView->GetChosen() >= 0;
    for (QWidget* const field : {static_cast<QWidget*>(mX), static_cast<QWidget*>(mY), static_cast<QWidget*>(mBlend)})
      field->setEnabled(isChosen);
    // Without a chosen knot the fields are disabled and keep their last contents.
    if (!isChosen) return;
    SplineKnot const knot = mView->curve.GetKnot(mView->GetChosen());
    mX->SetNumber(knot.position.x);
    mY->SetNumber(knot.position.y);
    // Setting the index from code doesn't emit `activated`, so showing a knot doesn't count as a
    // change.
    mBlend->setCurrentIndex(int(knot.interpolation));
  }
  // Empty: each knot has its own kind.
  std::optional<CustomSplineKnotInterpolation> mRun;  // of all knots
  CurveView* mView;
  NumberField *mX, *mY;
  QComboBox* mBlend;
};

}

std::unique_ptr<Gadget> MakeCurve(GadgetOrder const& order) { return std::make_unique<CurveBox>(order); }
