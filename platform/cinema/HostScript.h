#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "cinema/BaseContainer.h"
#include "cinema/GuiTypes.h"

enum class Ask { Message, Question, Rename, Color, File, Popup };
struct MouseStep {
  Int32 dx, dy;
  QUALIFIER qualifier = QUALIFIER::None;
};
// One thing the user saw or did. Kinds: message, question, rename, color, file, popup; status, cursor, address (opened,
// or a revealed file); fault: an answer of the script that no user could have given, right after what it was for.
struct UiEvent {
  String kind, title, text;  // a menu's text: as DumpMenu shows menus
  GeData answer;             // empty: dismissed; of a status bar its percentage, of a cursor its shape
  BaseContainer data;        // a pop-up menu as it was given
  Bool scripted = false;     // the script answered
};

// One open dialog, as the user has it before them: what is hidden, disabled or behind a modal dialog refuses. Answers
// false once the dialog is closed.
class DialogDriver {
 public:
  explicit operator bool() const;
  GeDialog* Get() const;
  String Title() const;
  Bool Press(Int32 id);                     // button; toggles a check box
  Bool Set(Int32 id, GeData const& value);  // as typed or chosen; refused when disabled, hidden or out of range
  Bool Select(Int32 id, Int32 start, Int32 cursor);  // in an edit field
  GeData Value(Int32 id);
  String Text(Int32 id);
  Bool Exists(Int32 id);
  Bool Enabled(Int32 id);
  Bool Visible(Int32 id);
  Bool Menu(String const& path);  // "Create/New view"
  AttributePanel* Panel(Int32 id);
  // items by name, "a/b"
  Bool TreeClick(Int32 id, String const& path, Int32 column, Int32 channel = 1, QUALIFIER q = {}, Bool twice = false);
  // position 1, 2, 4
  Bool TreeDrag(Int32 from, String const& item, Int32 to, String const& target, Int32 position, Bool copy = false);
  Bool TreeKey(Int32 id, Int32 key);
  Bool TreeCheck(Int32 id, String const& path, Int32 column);
  Bool TreeRename(Int32 id, String const& path, String const& name);
  std::vector<String> TreeRows(Int32 id);  // shown rows, indented by level
  Bool Mouse(Int32 area, Int32 x, Int32 y, Int32 channel = 1, QUALIFIER q = {}, Bool twice = false);
  Bool Wheel(Int32 area, Int32 x, Int32 y, Int32 value);
  Bool Hover(Int32 area, Int32 x, Int32 y);
  Bool Drop(Int32 area, Int32 x, Int32 y, Int32 type, void* object);  // as HostScript::Drop
  void Leave();
  BaseBitmap* Snapshot(Int32 area);    // what DrawMsg drew; caller frees
  Bool Picture(Filename const& file);  // the window as it looks now
  void SetWeights(Int32 group, BaseContainer const& weights);
  void Resize(Int32 w, Int32 h);
  void Wait(Int32 ms);
  void CloseWindow();  // the window's own close button

 private:
  friend class HostScript;
  friend class HostDialog;
  std::weak_ptr<HostDialog> mDialog;
};

// The user of a host at which nobody sits: gives the answers that a test or a script file has laid ready, and remembers
// what there was to see. What it leaves open is dismissed: messages with OK, everything else with no, cancelled or
// closed. Main thread.
class HostScript {
 public:
  static HostScript& Get();
  void Reset();              // forgets answers, transcript, pointer, keys; so does a host that starts
  Int32 modalLimit = 10000;  // ms a modal dialog without steps may run

  // answers: taken in order among those whose `match` is part of the shown text or title; empty matches all
  // Bool, String, Vector, Filename; Popup: id, or String "Submenu/Entry"; false dismisses anything
  void Answer(Ask kind, GeData const& answer, String const& match = {});
  void Always(Ask kind, GeData const& answer, String const& match = {});  // used when no single answer fits
  // run once per opened dialog, inside its main loop
  void OnDialog(String const& match, std::function<void(DialogDriver&)> steps);

  // input
  // to the focused area, dialog, manager's shortcuts or view
  void Key(Int32 key, QUALIFIER q = {}, String const& text = {});
  void HoldKey(Int32 charCode, Bool down);
  void PlanDrag(std::vector<MouseStep> steps, Bool escape = false);  // for the next mouse drag anywhere
  // In open views of the active document. Handles can be seen and caught on selected objects only.
  void Click(BaseDraw* view, Int32 x, Int32 y, Int32 channel = 1, QUALIFIER q = {}, Bool twice = false);
  void Hover(BaseDraw* view, Int32 x, Int32 y);
  // Drags in views, each as one undo step. Every move is a turn of the main loop: the document is evaluated with flag
  // 0x20 (0x40 for the camera), `edmv` goes out, posted tasks run; after the last one `drcl`. False: nothing was
  // caught, or it went away. Handles are caught in the active view, under the first step's qualifier; -1 is the object
  // itself, which moves across the view.
  Bool DragHandle(BaseObject* op, Int32 handle, std::vector<MouseStep> steps);
  Bool MoveCamera(BaseDraw* view, Matrix const& target, Int32 steps);
  void Pick(BaseDocument* doc, AtomArray const& objects);
  void CancelPick(BaseDocument* doc);
  void PlanDrop(BaseList2D* onto);
  void PlanDropOnMaterials();
  void PlanDrop(GeUserArea* area, Int32 x, Int32 y);  // target of the next StartDrag
  // a drag from outside: hover, then drop; false = refused
  Bool Drop(GeUserArea* area, Int32 x, Int32 y, Int32 type, void* object);
  Int32 GetDropCursor() const;

  DialogDriver Find(Int32 pluginId, Int32 subId = 0);  // an open non-modal dialog
  Bool Restore(Int32 command);         // what a saved layout does with a command's window: `RestoreLayout`
  Int32 GetCursor(), GetMouseShape();  // from cursor information; from GeShowMouse
  std::vector<UiEvent> const& GetTranscript() const;  // the newest 10000 at least
  // Answers and steps from a file; false: nothing was taken over.
  // { "answers": [{"ask": "popup", "match": "Clear", "answer": "Noise", "always": true}],
  //   "dialogs": [{"match": "Export", "steps": [{"set": [1015, false]}, {"press": 1009}]}] }
  // Steps are done once, when the dialog opens. One that no user could do is a fault, and the last one.
  Bool Load(Filename const& json, String* error = nullptr);

 private:
  friend void SetShownCursor(Int32 cursor);
  Int32 mCursor = Cursor::Arrow;
};
