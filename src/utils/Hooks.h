#pragma once

#include <limits>

#include "cinema/BaseDraw.h"
#include "cinema/PickSession.h"

// What a click into a view hit.
struct PickedPointData {
  BaseObject* object = nullptr;  // null: nothing
  Vector position;               // in the object's own space, as is the distance
  Float distance = std::numeric_limits<Float>::max();
};

// Lets panels ask the user for objects or for a point in a view. One request of each kind at a time: a new one
// ends the one before. Main thread.
class PickSessionDataHandler {
 public:
  using ObjectCallback = void (*)(int flags, PickSessionDataStruct const*);
  using PointCallback = void (*)(PickedPointData const&, void* userData);

  // A null document is the active one.
  static void StartObjectPickSession(ObjectCallback, void* userData, bool multi, BaseDocument*);
  static void StartPointPickSession(PointCallback, void* userData);  // the next click into a view answers it
  static void StopPickSession(BaseDocument*);

  // For the scene hook, which hears of clicks first.
  static bool isPointWanted();
  static bool answerPoint(BaseDocument&, BaseDraw&, Int32 x, Int32 y);  // true: the click was meant for it
};
