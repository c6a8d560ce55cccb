#pragma once

#include "cinema/Types.h"

class QWidget;

// The picture viewer: the renderings so far, and the chosen one as large as the window or pixel by pixel.
struct PictureWindow {
  QWidget* widget;
  void (*refresh)(QWidget& widget);
  BaseBitmap* (*getShown)(QWidget& widget);  // null: none
};
PictureWindow MakePictureWindow();
