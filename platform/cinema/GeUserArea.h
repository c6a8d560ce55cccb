#pragma once

#include <memory>

#include "cinema/BaseContainer.h"
#include "cinema/GuiTypes.h"

enum class MOUSEDRAGFLAGS : Int32 { DONTHIDEMOUSE = 1, NOMOVE = 4 };
CINEMA_FLAGS(MOUSEDRAGFLAGS)
enum class MOUSEDRAGRESULT : Int32 { ESCAPE = 1, FINISHED = 2, CONTINUE = 3 };
struct AreaState;  // the host's side of it

// A part of a dialog that the plug-in draws itself, and that takes mouse and keys. Belongs to the plug-in. Main thread
// but for Redraw.
class GeUserArea {
 public:
  GeUserArea();
  virtual ~GeUserArea();
  virtual Bool Init();  // when attached to an open dialog; false = the area stays empty
  virtual Bool InitValues();
  virtual Bool GetMinSize(Int32& w, Int32& h);  // false: 0 x 0
  virtual void Sized(Int32 w, Int32 h);
  virtual void Draw(Int32 x1, Int32 y1, Int32 x2, Int32 y2);
  // inclusive; default calls Draw
  virtual void DrawMsg(Int32 x1, Int32 y1, Int32 x2, Int32 y2, BaseContainer const& msg);
  virtual Bool InputEvent(BaseContainer const& msg);  // true = handled
  virtual Bool CoreMessage(Int32 id, BaseContainer const& msg);
  virtual void Timer(BaseContainer const& msg);
  virtual Bool Message(BaseContainer const& msg, BaseContainer& result);

  void Redraw(Bool threaded = false);  // queues a DrawMsg of the whole area; any thread
  Int32 GetWidth() const;
  Int32 GetHeight() const;
  Bool IsEnabled() const;
  GeDialog* GetDialog() const;
  void SetTimer(Int32 ms);
  Bool GlobalToLocal(Int32* x, Int32* y) const;
  Bool ScreenToLocal(Int32* x, Int32* y) const;  // false while the window is closed
  Bool LocalToWindow(Int32* x, Int32* y) const;
  Bool LocalToScreen(Int32* x, Int32* y) const;

  // drawing, inside Draw and DrawMsg
  void BeginOffscreen(Int32 x1, Int32 y1, Int32 x2, Int32 y2);
  void UsePen(Int32 colorId);
  void UsePen(Vector const& color);
  void FillBox(Int32 x1, Int32 y1, Int32 x2, Int32 y2);
  void DrawStroke(Int32 x1, Int32 y1, Int32 x2, Int32 y2);
  void UseFont(Int32 font);  // 0 default, 2 bold
  void UseTextColors(Int32 textId, Int32 backgroundId);
  void PutText(String const& text, Int32 x, Int32 y);  // top left corner
  Int32 TextWidth(String const& text) const;
  Int32 FontHeight() const;
  Int32 BaseLine() const;
  // 0 copy, 257 with alpha; scales
  void PutBitmap(BaseBitmap const* bmp, Int32 x, Int32 y, Int32 w, Int32 h, Int32 sx, Int32 sy, Int32 sw, Int32 sh,
                 Int32 mode);

  // input
  // current state; keyboard channels are character codes
  Bool ReadInput(Int32 device, Int32 channel, BaseContainer& state) const;
  void MouseDragStart(Int32 channel, Float x, Float y, MOUSEDRAGFLAGS flags);
  MOUSEDRAGRESULT MouseDrag(Float* dx, Float* dy, BaseContainer* state);  // movement since the last call, NEGATED
  MOUSEDRAGRESULT MouseDragEnd();
  void RemoveLastCursorInfo(void (*left)());  // called once when the pointer leaves the area

  // drag and drop, inside Message 10003
  Bool CheckDropArea(BaseContainer const& msg, Bool horizontal, Bool vertical);
  Bool GetDragObject(BaseContainer const& msg, Int32* type, void** object);
  Bool SetDragDestination(Int32 cursor);  // true
  // returns after the drop; false = cancelled or dropped nowhere
  Bool StartDrag(BaseContainer const& inputEvent, Int32 type, void* object, Int32 flags);

 private:
  friend struct AreaState;
  std::shared_ptr<AreaState> const mState;
};
