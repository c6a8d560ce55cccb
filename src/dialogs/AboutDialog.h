#pragma once

#include "cinema/BaseBitmap.h"
#include "cinema/GeDialog.h"
#include "cinema/GeUserArea.h"

// The product's name as a picture, in the version that stands out from the interface's colour.
class LogoUserArea : public GeUserArea {
 public:
  Bool Init() override;  // false: a picture is missing
  Bool GetMinSize(Int32& w, Int32& h) override;
  void DrawMsg(Int32 x1, Int32 y1, Int32 x2, Int32 y2, BaseContainer const&) override;

 private:
  AutoAlloc<BaseBitmap> const logo, darkLogo;  // for dark interfaces, for light ones
};

// Names the renderer, its version and its state, and leads to the pages of its maker. Opened modal.
class AboutDialog : public GeDialog {
 public:
  Bool CreateLayout() override;
  Bool Command(Int32 id, BaseContainer const&) override;

 private:
  void UpdateInfo();

  LogoUserArea logoArea;
};
