/*
 * Edits a host gradient as a colour bar with draggable knots below it, or shows the glow of a
 * black body, which can't be edited. GradientArea keeps the host's value in mValue, a sorted HSV
 * working copy in mGradient and the bar's pixels in mPreview. setValue loads the copy; edits
 * change the copy, and dataUpdated writes it back into mValue and tells the parent. The selected
 * knot's colour goes to the chooser through showSelectedColor and comes back through Command and
 * setSelectedColor. During a drag the copy is the user's alone, and the host hears of it at the
 * end.
 */
#include "gui/HsvGradientGui.h"

#include <algorithm>
#include <cmath>

#include "cinema/BaseBitmap.h"
#include "cinema/Colour.h"
#include "cinema/GuiColors.h"
#include "cinema/HostDialogs.h"
#include "cinema/WorldContainer.h"
#include "utils/C4DCanvas.h"
#include "utils/Converter.h"
#include "utils/CustomTypes.h"

namespace Kestal::Nubrix {

namespace {

enum Gadget : Int32 { Area = 1000, ChooserGroup, Chooser };
constexpr Int32 KEPT_DATA = FourCC("slda"), SELECTED = 0, NOTHING = -1;  // from one time to the next
constexpr CustomProperty GUI_PROPERTIES[] = {{-1, nullptr, 0}};

// Of the drawing area, in pixels.
constexpr int MARGIN = 6, BAR_TOP = 1, BAR_BOTTOM = 28, KNOTS_TOP = 29;

constexpr Int32 CURSOR_WANTED = FourCC("cinf"), CURSOR_REMOVED = FourCC("cirm");
// The callback that reports the pointer's leaving captures nothing, so it finds its area here. The
// area's destructor clears the entry, or the callback could reach a deleted area.
GeUserArea* gUnderPointer = nullptr;

constexpr float FULL_CIRCLE = 360;
// Hsv counts hue in degrees, the host's functions in parts of a circle: 120 here is 1/3 there.
Vector toVector(Hsv const& color) { return HsvToRgb({color.h / FULL_CIRCLE, color.s, color.v}); }
Hsv toHsv(Vector const& rgb) {
  Vector const hsv = RgbToHsv(rgb);
  return {float(hsv.x) * FULL_CIRCLE, float(hsv.y), float(hsv.z)};
}

RgbBytes toBytes(Vector const& color) {
  auto const toByte = [](double part) { return uint8_t(std::clamp(part, 0.0, 1.0) * 255 + 0.5); };
  return {toByte(color.x), toByte(color.y), toByte(color.z)};
}

// What a body glows like whose power is `part` of the largest.
Vector getGlow(float part) {
  constexpr float TO_KELVIN = 0.00036653498f, COLDEST = 798;
  // Radiated power grows with the fourth power of the temperature, hence the fourth root. A part
  // of 1 gives about 2728 kelvin, 1/16 half of that; below roughly 0.7 % of the largest power the
  // result is black.
  float const kelvin = powApprox(part, 0.25f) / TO_KELVIN;
  if (kelvin < COLDEST) return {};
  Vector const color = Converter::toVector(convertXyzToRgb(blackbodyColor(kelvin)));
  double const largest = std::max({color.x, color.y, color.z});
  if (!(largest > 0)) return {};
  // Negative channels, which colours outside the RGB range have, become 0. The largest channel
  // ends at part, capped at 1, so hotter bodies change in hue but get no brighter.
  return Vector(std::max(color.x, 0.0), std::max(color.y, 0.0), std::max(color.z, 0.0)) *
         (std::min(part, 1.f) / largest);
}

}

// --- the area

HsvGradientGui::GradientArea::GradientArea(HsvGradientGui& owner, BaseContainer const& settings)
    : isBlackbody(settings.GetBool(BLACKBODY)),
      mOwner(owner),
      mBlackbodyScale(isBlackbody ? float(settings.GetFloat(BLACKBODY_SCALE) * 0.001) : 0) {
  BaseContainer const* const kept = settings.FindContainer(KEPT_DATA);
  // The index can't be checked yet, since the gradient arrives later with setValue;
  // showSelectedColor and setSelectedColor therefore test it against the number of knots.
  if (int const knot = kept ? kept->GetInt32(SELECTED, NOTHING) : NOTHING; knot >= 0) selected = knot;
}

HsvGradientGui::GradientArea::~GradientArea() {
  if (gUnderPointer == this) gUnderPointer = nullptr;
}

Bool HsvGradientGui::GradientArea::GetMinSize(Int32& width, Int32& height) {
  // A marker reaches down to row 28 + 18 = 46, which 48 rows just hold.
  width = 28;
  height = 48;
  return true;
}

// At least 2, because getPreview divides by the width less one.
int HsvGradientGui::GradientArea::getBarWidth() const { return std::max(2, GetWidth() - 2 * MARGIN); }
int HsvGradientGui::GradientArea::getKnotX(float position) const {
  return int(position * float(getBarWidth())) + MARGIN;
}
float HsvGradientGui::GradientArea::getPosition(double x) const {
  // Undoes getKnotX and clamps to the bar: with a width of 200, x = 106 gives 0.5 and x = 0 gives
  // 0.
  return float(std::clamp((int(x) - MARGIN) / double(getBarWidth()), 0.0, 1.0));
}

// --- values

ColorGradient HsvGradientGui::loadColorGradient(GeData const& value) {
  ColorGradient result;
  auto const* const gradient = static_cast<Gradient const*>(value.GetCustomData(CustomType::Gradient));
  for (Int32 i = 0; gradient && i < gradient->GetKnotCount(); ++i) {
    GradientKnot const knot = gradient->GetKnot(i);
    result.points.push_back({toHsv(knot.colour), float(knot.position)});
  }
  // insert looks for a place by comparing neighbours and so relies on this order.
  result.sort();
  return result;
}

void HsvGradientGui::GradientArea::setValue(TriState<GeData> const& value) {
  // Stored even during a drag, so that Escape returns to the newest value from the host.
  mValue = value;
  if (mIsDragging) return;  // the end of the drag decides
  mGradient = loadColorGradient(value.value);
  mPreview = nullptr;
  Redraw();
  showSelectedColor();
}

// The rest of the host's gradient stays as it is.
TriState<GeData> const& HsvGradientGui::GradientArea::getConvertedData(bool force) {
  auto const* const former = static_cast<Gradient const*>(mValue.value.GetCustomData(CustomType::Gradient));
  // Unless forced, a value that has a gradient goes back untouched, without the detour through
  // HSV.
  if (former && !force) return mValue;
  // Starting from a copy keeps what the knots don't cover. Surplus knots go from the end, the
  // others are overwritten: with 5 there and 3 here, 4 and 3 are removed and 0 to 2 set.
  Gradient gradient = former ? *former : Gradient();
  int const count = int(mGradient.points.size());
  while (gradient.GetKnotCount() > count) gradient.RemoveKnot(gradient.GetKnotCount() - 1);
  for (int i = 0; i < count; ++i) {
    GradientKnot knot;
    knot.colour = toVector(mGradient.points[i].color);
    knot.position = mGradient.points[i].position;
    if (i < gradient.GetKnotCount())
      gradient.SetKnot(i, knot);
    else
      gradient.InsertKnot(knot);
  }
  mValue = {GeData(CustomType::Gradient, gradient), false};
  return mValue;
}

void HsvGradientGui::GradientArea::dataUpdated() {
  // The bar's pixels are out of date now. Redrawing is left to the callers.
  mPreview = nullptr;
  BaseContainer changed(BFM_ACTION);
  changed.SetInt32(BFM_ACTION_ID, mOwner.GetId());
  changed.SetData(BFM_ACTION_VALUE, getConvertedData(true).value);
  mOwner.TellParent(changed);
}

void HsvGradientGui::GradientArea::showSelectedColor() {
  bool const isKnown = selected && *selected < int(mGradient.points.size());
  mOwner.setDisplayedColor(isKnown ? Optional<Hsv>(mGradient.points[*selected].color) : Optional<Hsv>());
}

void HsvGradientGui::GradientArea::setSelectedColor(Hsv const& color) {
  if (!selected || *selected >= int(mGradient.points.size())) return;
  mGradient.points[*selected].color = color;
  dataUpdated();
  Redraw();
}

// --- drawing

BaseBitmap* HsvGradientGui::GradientArea::getPreview() {
  int const width = getBarWidth();
  // One row of pixels is enough, as DrawMsg stretches it. It stays valid until the width changes
  // or an edit resets mPreview.
  if (mPreview && mPreview->GetWidth() == width) return mPreview.get();
  mPreview.reset(BaseBitmap::Alloc());
  if (!mPreview || mPreview->Init(width, 1) != 1) {
    mPreview = nullptr;
    return nullptr;
  }
  // Pixel number `scale` shows the full power: with 201 pixels and a factor of 0.5 that is pixel
  // 100, and those to its right are hotter. The lower limit prevents a division by zero.
  float const last = float(width - 1), scale = std::max(last * mBlackbodyScale, 0.001f);
  for (int i = 0; i < width; ++i) {
    RgbBytes const color =
        toBytes(isBlackbody ? getGlow(float(i) / scale) : toVector(mGradient.getColorAt(float(i) / last)));
    mPreview->SetPixel(i, 0, color.r, color.g, color.b);
  }
  return mPreview.get();
}

void HsvGradientGui::GradientArea::DrawMsg(Int32, Int32, Int32, Int32, BaseContainer const&) {
  BaseBitmap* const preview = getPreview();
  int const right = getBarWidth() + MARGIN;
  {
    C4DCanvas canvas(*this, 0, 0, GetWidth() - 1, GetHeight() - 1);
    canvas.setBackgroundColor(GuiColor::Background, 1);
    canvas.disablePen();
    canvas.drawRectangle({0, 0}, {GetWidth() - 1, GetHeight() - 1});
    canvas.setPenWidth(1);
    canvas.setColor(GuiColor::LightEdge, 1);
    // One pixel larger than the bar on each side, so an edge remains around the bitmap that is put
    // over it. A disabled field shows just this frame.
    if (preview) canvas.drawRectangle({MARGIN - 1, BAR_TOP - 1}, {right, BAR_BOTTOM + 1});
    if (!isBlackbody && IsEnabled()) {
      for (int i = 0; i < int(mGradient.points.size()); ++i) {
        bool const isHovered = mHovered && *mHovered == i, isSelected = selected && *selected == i;
        // Hovering wins over selection; a knot with neither gets a black outline.
        int const outline = isHovered ? GuiColor::HoveredOutline : isSelected ? GuiColor::SelectedOutline : -1;
        drawMarker(canvas, getKnotX(mGradient.points[i].position), mGradient.points[i].color, outline);
      }
      constexpr float GREY = 0.5f;
      if (mInsertion) drawMarker(canvas, *mInsertion + MARGIN, {0, 0, GREY}, 0);
    }
  }
  if (preview && IsEnabled())
    PutBitmap(preview, MARGIN, BAR_TOP, getBarWidth(), BAR_BOTTOM - BAR_TOP + 1, 0, 0, preview->GetWidth(), 1, 0);
}

// A small house that points at its place. Outline: a colour of the interface, 0 that of the knot, -1 black.
void HsvGradientGui::GradientArea::drawMarker(C4DCanvas& canvas, int x, Hsv const& knot, int outline) const {
  constexpr int HALF = 5, ROOF = BAR_BOTTOM + 2, WALLS = BAR_BOTTOM + 8, FLOOR = BAR_BOTTOM + 18, ROUND = 3;
  RgbBytes const color = toBytes(toVector(knot));
  auto const useOutline = [&] {
    outline > 0 ? canvas.setColor(outline, 1) : canvas.setColor(outline == 0 ? color : RgbBytes{});
  };
  useOutline();
  canvas.setBackgroundColor(color);
  C4DCanvas::RoundedRectangleParams shape;
  shape.radii[C4DCanvas::BottomLeft] = shape.radii[C4DCanvas::BottomRight] = ROUND;
  canvas.drawRoundedRectangle({x - HALF, WALLS}, {x + HALF, FLOOR}, shape);
  // The roof widens by a pixel to each side per row, from row 30 down to 35, and the walls start
  // at 36. The second loop fills it from two rows lower, which leaves the outline visible along
  // the slopes.
  for (int i = 0; i <= HALF; ++i) canvas.drawLine({x - i, ROOF + i}, {x + i, ROOF + i});
  canvas.setColor(color);
  for (int i = 0; i <= HALF - 2; ++i) canvas.drawLine({x - i, ROOF + 2 + i}, {x + i, ROOF + 2 + i});
}

// --- the pointer

void HsvGradientGui::GradientArea::setHover(Optional<int> const& knot, Optional<int> const& insertion) {
  // Pointer messages come often; without a change there is nothing to redraw.
  if (mHovered == knot && mInsertion == insertion) return;
  mHovered = knot;
  mInsertion = insertion;
  Redraw();
}

void HsvGradientGui::GradientArea::followPointer(int x, int y) {
  constexpr int REACH = 5;
  if (y < KNOTS_TOP || isBlackbody) return setHover({}, {});
  for (int i = 0; i < int(mGradient.points.size()); ++i)
    if (std::abs(getKnotX(mGradient.points[i].position) - x) < REACH) return setHover(i, {});
  // Counted from the start of the bar, not of the area, so drawing adds MARGIN again. On a bar of
  // 200 pixels x = 3 gives 0 and x = 250 gives 199.
  setHover({}, std::clamp(x - MARGIN, 0, getBarWidth() - 1));
}

Bool HsvGradientGui::GradientArea::Message(BaseContainer const& message, BaseContainer& result) {
  if (message.GetId() == CURSOR_REMOVED) setHover({}, {});
  // While a knot is held, moveHeld decides what is highlighted, so the pointer is not followed
  // here.
  if (message.GetId() == CURSOR_WANTED && !mIsDragging) {
    constexpr Int32 SCREEN_X = 3, SCREEN_Y = 4;
    Int32 x = message.GetInt32(SCREEN_X), y = message.GetInt32(SCREEN_Y);
    if (ScreenToLocal(&x, &y)) followPointer(x, y);
    gUnderPointer = this;
    RemoveLastCursorInfo([] {
      BaseContainer answer;
      if (GeUserArea* const last = std::exchange(gUnderPointer, nullptr))
        last->Message(BaseContainer(CURSOR_REMOVED), answer);
    });
  }
  return GeUserArea::Message(message, result);
}

Bool HsvGradientGui::GradientArea::InputEvent(BaseContainer const& message) {
  constexpr Int32 LEFT = 1;
  bool const isLeft = message.GetInt32(FourCC("ipdv")) == FourCC("mous") && message.GetInt32(FourCC("ipca")) == LEFT;
  Int32 x = message.GetInt32(FourCC("ipvx")), y = message.GetInt32(FourCC("ipvy"));
  // Refused events are left to the host. GlobalToLocal changes x and y in place, so the test of y
  // must come after it.
  if (!isLeft || isBlackbody || !GlobalToLocal(&x, &y) || y < KNOTS_TOP) return false;
  followPointer(x, y);  // a press may come before anybody asked for the cursor

  bool const isPress = message.GetInt32(FourCC("ipva")) != 0;
  if (mHovered) {
    int const knot = *mHovered;
    selected = knot;
    showSelectedColor();
    if (message.GetBool(FourCC("ipdb")))
      chooseColor(knot);
    else if (isPress)
      drag(knot, x, y, false);
  } else {
    selected.reset();
    showSelectedColor();
    if (isPress && mInsertion) {
      float const position = float(*mInsertion) / float(getBarWidth());
      // The new knot takes the colour that the gradient already has there, so a click alone hardly
      // alters the look. Pixel 50 of 200 becomes position 0.25.
      drag(insert({mGradient.getColorAt(position), position}), x, y, true);
    }
  }
  Redraw();
  return true;
}

void HsvGradientGui::GradientArea::chooseColor(int knot) {
  Vector color = toVector(mGradient.points[knot].color);
  // Cancelling the dialog changes nothing. Afterwards the knot is selected anew, because
  // setSelectedColor works on the selection.
  if (!AskColor(color)) return;
  selected = knot;
  setSelectedColor(toHsv(color));
  showSelectedColor();
}

// --- knots

// Knots stand in the order of their positions.
int HsvGradientGui::GradientArea::insert(ColorGradient::ControlPoint const& point) {
  auto& points = mGradient.points;
  // Searched from the end, so a knot goes behind others at the same position: 0.5 put into 0, 0.5,
  // 1 gets index 2.
  int index = int(points.size());
  while (index > 0 && points[index - 1].position > point.position) --index;
  points.insert(index, point);
  mHovered = selected = index;
  mInsertion.reset();
  return index;
}

void HsvGradientGui::GradientArea::remove(int knot) {
  mGradient.points.erase(knot);
  // Both indices may now mean another knot or none.
  mHovered.reset();
  selected.reset();
}

// The user holds one knot until the button is released. The host hears of it then; Escape brings the former ones back.
void HsvGradientGui::GradientArea::drag(int knot, int x, int y, bool isNew) {
  constexpr Int32 LEFT = 1, NEEDS_CARE = 1005;
  BaseContainer const* const preferences = WorldPreferences();
  double const threshold = preferences && preferences->GetBool(NEEDS_CARE) ? 6 : 2;
  // A copy, because moveHeld takes the knot out of the gradient while the pointer is away.
  ColorGradient::ControlPoint held = mGradient.points[knot];
  mIsDragging = true;
  showSelectedColor();

  MouseDragStart(LEFT, x, y, MOUSEDRAGFLAGS::DONTHIDEMOUSE | MOUSEDRAGFLAGS::NOMOVE);
  double currentX = x, currentY = y, dx = 0, dy = 0;
  // A new knot counts as a change even if the pointer never moves; an existing one must first pass
  // the threshold, so a slightly shaky click doesn't shift it.
  bool hasLeft = false, isChanged = isNew;
  BaseContainer state;
  while (MouseDrag(&dx, &dy, &state) == MOUSEDRAGRESULT::CONTINUE) {
    currentX -= dx;
    currentY -= dy;
    hasLeft |= std::abs(currentX - x) > threshold || std::abs(currentY - y) > threshold;
    if (!hasLeft) continue;
    isChanged = true;
    moveHeld(held, currentX, currentY);
  }
  bool const isCancelled = MouseDragEnd() == MOUSEDRAGRESULT::ESCAPE;
  // Must come before setValue, which loads nothing while a drag is on.
  mIsDragging = false;
  if (isCancelled) {
    // The former gradient lacks a knot that was new, while an existing one has its old index
    // again.
    selected = isNew ? Optional<int>() : Optional<int>(knot);
    mHovered.reset();
    setValue(mValue);
  } else if (isChanged) {
    dataUpdated();
  }
  Redraw();
}

// Away from the strip there is no knot; back on it, it is there again.
void HsvGradientGui::GradientArea::moveHeld(ColorGradient::ControlPoint& held, double x, double y) {
  constexpr int ABOVE = -2, BELOW = 30;
  // Whether the knot is in the gradient is read from the selection, which insert sets and remove
  // clears. In an area 48 pixels high it stays for y from -2 to 78.
  bool const wasThere = selected.has_value(), isThere = y >= ABOVE && y <= GetHeight() + BELOW;
  // Taken out and put in again rather than moved, so that it can pass its neighbours and the order
  // holds.
  if (wasThere) remove(*selected);
  if (isThere) {
    held.position = getPosition(x);
    insert(held);
  }
  if (wasThere != isThere) showSelectedColor();
  mPreview = nullptr;
  Redraw();
}

// --- the control

HsvGradientGui::HsvGradientGui(BaseContainer const& settings, CustomGuiPlugin* plugin)
    : iCustomGui(settings, plugin), mArea(*this, settings) {}

Bool HsvGradientGui::CreateLayout() {
  constexpr Int32 IN_PLACE = 1;
  AddArea(Area, BFH_SCALEFIT);
  BeginGroup(ChooserGroup, BFH_SCALEFIT, 1, 1);
  AddColorPicker(Chooser, BFH_SCALEFIT, IN_PLACE);
  EndGroup();
  PlaceArea(mArea, Area);
  // Gives the chooser its first visibility; later the host calls this when the mode changes.
  LayoutModeChanged();
  return true;
}

void HsvGradientGui::LayoutModeChanged() {
  constexpr Int32 MAXIMISED = 2;
  Hide(Chooser, GetLayoutMode() != MAXIMISED);
  Relayout(ChooserGroup);
}

Bool HsvGradientGui::InitValues() {
  mArea.showSelectedColor();
  return true;
}

Bool HsvGradientGui::SetData(TriState<GeData> const& value) {
  mArea.setValue(value);
  return true;
}

// Not forced: the host gets its own value back unless that had no gradient.
TriState<GeData> HsvGradientGui::GetData() { return mArea.getConvertedData(false); }

void HsvGradientGui::setDisplayedColor(Optional<Hsv> const& color) {
  constexpr Int32 FLAGS = 1;
  // Without a selected knot, or for a black body, the chooser can't be used; with no colour it
  // shows black.
  Enable(Chooser, color && !mArea.isBlackbody);
  PutColor(Chooser, color ? toVector(*color) : Vector(), 1, 1, FLAGS);
}

Bool HsvGradientGui::Command(Int32 id, BaseContainer const& message) {
  Vector color;
  Float brightness = 1;
  if (id == Chooser && ReadColor(Chooser, color, brightness)) mArea.setSelectedColor(toHsv(color));
  return iCustomGui::Command(id, message);
}

Bool HsvGradientGui::Message(BaseContainer const& message, BaseContainer& result) {
  if (message.GetId() != BFM_LAYOUT_GETDATA) return iCustomGui::Message(message, result);
  result = BaseContainer(1);
  // The constructor reads this back under the same key, and takes -1 as no selection.
  result.SetInt32(SELECTED, mArea.selected ? *mArea.selected : NOTHING);
  return true;
}

CustomProperty const* HsvGradientGuiData::GetProperties() { return GUI_PROPERTIES; }

Int32 HsvGradientGuiData::GetResourceDataType(Int32 const*& types) {
  static constexpr Int32 DATA_TYPE_TABLE[] = {CustomType::Gradient};
  types = DATA_TYPE_TABLE;
  // Must equal the number of entries in the table, which is static so that the pointer outlives
  // the call.
  return 1;
}

}
