#pragma once

#include <memory>

#include "cinema/GeUserArea.h"
#include "foundation/Optional.h"
#include "gui/NubrixGUIPlugin.h"
#include "kestal/ColorGradient.h"

class BaseBitmap;

namespace Kestal::Nubrix {

// A colour gradient that runs through hue, saturation and value. Its knots hang below the bar: a press beside them
// makes a new one, and one that is dragged away is gone. Opened up, colours are chosen in place. It can show the
// colours of glowing bodies instead, which nobody edits.
class HsvGradientGui : public iCustomGui {
 public:
  static constexpr Int32 BLACKBODY = 10000, BLACKBODY_SCALE = 10001;  // settings

  HsvGradientGui(BaseContainer const& settings, CustomGuiPlugin*);
  Bool CreateLayout() override;
  Bool InitValues() override;
  Bool Command(Int32 id, BaseContainer const& message) override;
  Bool Message(BaseContainer const& message, BaseContainer& result) override;
  Bool SetData(TriState<GeData> const& value) override;
  TriState<GeData> GetData() override;
  Bool SupportLayoutSwitch() override { return true; }
  void LayoutModeChanged() override;

  static ColorGradient loadColorGradient(GeData const& value);  // without knots when it is no gradient

 private:
  class GradientArea : public GeUserArea {
   public:
    GradientArea(HsvGradientGui& owner, BaseContainer const& settings);
    ~GradientArea() override;
    void setValue(TriState<GeData> const& value);
    TriState<GeData> const& getConvertedData(bool force);
    void dataUpdated();  // by the user
    void setSelectedColor(Hsv const& color);
    void showSelectedColor();

    bool const isBlackbody;
    Optional<int> selected;

   private:
    Bool GetMinSize(Int32& width, Int32& height) override;
    void DrawMsg(Int32 x1, Int32 y1, Int32 x2, Int32 y2, BaseContainer const&) override;
    Bool InputEvent(BaseContainer const& message) override;
    Bool Message(BaseContainer const& message, BaseContainer& result) override;

    int getBarWidth() const;
    int getKnotX(float position) const;
    float getPosition(double x) const;
    BaseBitmap* getPreview();  // a row of pixels; null: there is no memory
    void drawMarker(class C4DCanvas& canvas, int x, Hsv const& color, int outline) const;

    void setHover(Optional<int> const& knot, Optional<int> const& insertion);
    void followPointer(int x, int y);
    int insert(ColorGradient::ControlPoint const& point);  // where it belongs
    void remove(int knot);
    void chooseColor(int knot);
    void drag(int knot, int x, int y, bool isNew);
    void moveHeld(ColorGradient::ControlPoint& held, double x, double y);

    HsvGradientGui& mOwner;
    ColorGradient mGradient;
    TriState<GeData> mValue;  // as the host has it, with what else belongs to its gradient
    std::unique_ptr<BaseBitmap> mPreview;
    float const mBlackbodyScale;
    Optional<int> mHovered, mInsertion;  // a knot, a place on the bar
    bool mIsDragging = false;
  };

  void setDisplayedColor(Optional<Hsv> const& color);

  GradientArea mArea;
};

class HsvGradientGuiData : public NubrixGUIPlugin<HsvGradientGuiData, HsvGradientGui, 1041495> {
 public:
  static Bool registerPlugin() { return NubrixGUIPlugin::registerPlugin("NubrixHsvGradient", 3, 1000); }
  char const* GetResourceSym() override { return "NUBRIX_HSV_GRADIENT"; }
  CustomProperty const* GetProperties() override;
  Int32 GetResourceDataType(Int32 const*& types) override;
};

}
