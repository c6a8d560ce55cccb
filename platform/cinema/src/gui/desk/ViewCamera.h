#pragma once

#include "cinema/Vector.h"
#include "cinema/src/views/ViewHand.h"

class QAbstractButton;
class QString;
class QWidget;

// How the desk's view looks at the document, by mouse and menu.

BaseDraw* GetShownView();  // of the active document; null: there is none

enum class CameraMove { Turn, Shift, Approach };

// While it lives the user looks around, about what is selected or else about the middle of the world.
class CameraDrag {
 public:
  explicit CameraDrag(BaseDraw& view);
  void Move(CameraMove kind, Float dx, Float dy);  // pixels

 private:
  CameraDrag(BaseDraw& view, BaseDocument& document, BaseObject* sceneCamera);
  void FindCentre(BaseDocument const& document);
  void FindFloor(BaseObject const* first, Float height);
  Float GetDistance(Matrix const& place) const;
  void Turn(Matrix& place, Float dx, Float dy) const;
  Matrix GetTurned(Matrix const& place, Float heading, Float pitch) const;

  ViewDrag mDrag;
  Float const mPixelsPerUnit;
  Vector mCentre;
  Float mFloor;  // the highest below the camera
};

QWidget* MakeCameraButton(Int32 icon, CameraMove kind, QString const& bubble);  // dragged, it moves the camera
QAbstractButton* MakeCameraMenu();  // its text is that of the caller; a click offers all cameras
