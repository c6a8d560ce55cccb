#pragma once

#include "cinema/BaseDraw.h"
#include "kestal/Base.h"
#include "nubrix/Forward.h"

class RenderData;

namespace Kestal::Nubrix {

// An interactive render that one of the host's views shows: which view, how finely, and drawing it there. The options
// last as long as the process. Main thread, but for what says so.
class InteractiveViewport {
 public:
  enum class Option : int { SelectedView = 1 /* not the render view */, LockedView = 2, Alpha = 4 };

  static Flags<Option> getOptions();
  static void setOptions(Flags<Option>);
  static float getDetail();  // pixels of the picture per pixel of the view, 0.1 to 1
  static void setDetail(float);

  // Null: there is none, or it was closed. `refresh`: the view that is the target now stays it while it is locked.
  static BaseDraw* getTarget(bool refresh);

  // The camera that an interactive render follows, in the user's document.
  struct FollowedCamera {
    BaseObject* object = nullptr;  // null: no view is open
    bool isEditorCamera = false;
  };
  static FollowedCamera getCamera();

  // Gives the copy the view's camera, size and shape, before it is rendered.
  static void prepare(BaseDocument& user, BaseDraw& view, RenderSession&, BaseDocument& copy, RenderData& ofCopy);
  static void redraw();                             // soon, with the picture of now; any thread
  static void followTarget();                       // ends the render when its view was closed; any thread
  static void draw(BaseDraw&, SCENEHOOKDRAW pass);  // from the scene hook, while the host draws the view
  static MultipassBitmap* clonePicture();           // the one it shows; the caller's; null: none; any thread
  static void forget();                             // at plug-in end
};

}
