#pragma once

class QWidget;

// The materials of the active document with their pictures, below the menu of the material manager.
struct MaterialList {
  QWidget* widget;
  void (*refresh)(QWidget& widget);
};
MaterialList MakeMaterialList();
