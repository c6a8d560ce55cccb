#pragma once

#include <memory>

#include "cinema/BaseContainer.h"
#include "cinema/GuiTypes.h"

// A window of the plug-in's. The dialog belongs to the plug-in, its window and gadgets to the host. Main thread.
class GeDialog {
 public:
  GeDialog();
  virtual ~GeDialog();  // closes the window if open, without callbacks
  // called by the host, in this table order
  virtual Bool CreateLayout();                                   // true; false = the dialog does not open
  virtual Bool InitValues();                                     // true
  virtual Bool CoreMessage(Int32 id, BaseContainer const& msg);  // true
  virtual Bool Command(Int32 id, BaseContainer const& msg);      // false = not handled
  virtual Bool AskClose();                                       // false = may close
  virtual void Timer(BaseContainer const& msg);
  virtual void DestroyWindow();                                           // the window is gone
  virtual Bool Message(BaseContainer const& msg, BaseContainer& result);  // default: see below

  // window
  Bool Open(Int32 type, Int32 pluginId, Int32 x = -1, Int32 y = -1, Int32 w = 0, Int32 h = 0, Int32 subId = 0,
            Int32 flags = 0);
  Bool Close(Bool result = true);  // also from inside callbacks; takes effect when they return
  Bool IsOpen() const;
  // as Open non-modal, in the place a saved layout names
  Bool RestoreLayout(Int32 pluginId, Int32 subId, void* layout);
  void SetTitle(String const&);
  String GetTitle() const;
  void SetTimer(Int32 ms);                    // 0 stops
  HostWindow* GetWindow() const;              // null while closed
  void TellParent(BaseContainer const& msg);  // from a sub-dialog or GUI to the dialog around it
  Bool TellGadget(Int32 id, BaseContainer const& msg, BaseContainer* result = nullptr);
  Bool GetDragPosition(BaseContainer const& msg, Int32* x, Int32* y);  // message 10003: counted from who receives it

  // layout, between CreateLayout's start and end or after ClearGroup
  // 0 columns or rows: as many as needed
  Bool BeginGroup(Int32 id, Int32 flags, Int32 cols, Int32 rows, String const& title = {}, Int32 groupFlags = 0,
                  Int32 w = 0, Int32 h = 0);
  Bool BeginMenuLineGroup(Int32 id, Int32 flags, Int32 cols, Int32 rows);  // beside the menu bar
  Bool EndGroup();
  void SetGap(Int32 x, Int32 y);  // default 4, 4
  void SetPadding(Int32 left, Int32 top, Int32 right, Int32 bottom);
  void SetFrame(Int32 style, Bool withTitle = true);
  Bool GroupWeightsLoad(Int32 id, BaseContainer const& weights);
  Bool ReadWeights(Int32 id, BaseContainer& weights) const;
  Bool ClearGroup(Int32 id);
  Bool Relayout(Int32 id);                        // empty it and continue inside it; lay it out
  Bool AddResource(Int32 resource, Int32 flags);  // dialog resource as content, e.g. 1911 with 63

  Bool AddLabel(Int32 id, Int32 flags, String const& text, Int32 w = 0, Int32 h = 0, Int32 border = 0);
  Bool AddParagraph(Int32 id, Int32 flags, String const& text, Int32 w = 0, Int32 h = 0);
  Bool AddPushButton(Int32 id, Int32 flags, String const& text, Int32 w = 0, Int32 h = 0);
  Bool AddSwitch(Int32 id, Int32 flags, String const& text, Int32 w = 0, Int32 h = 0);
  Bool AddTextField(Int32 id, Int32 flags, Int32 w = 0, Int32 h = 0);
  Bool AddNumberField(Int32 id, Int32 flags, Int32 w = 70, Int32 h = 0);  // field with arrows
  Bool AddSliderField(Int32 id, Int32 flags, Int32 w = 0, Int32 h = 0);   // slider with edit field
  Bool AddChoice(Int32 id, Int32 flags, Int32 w = 0, Int32 h = 0);
  Bool AddRadioChoice(Int32 id, Int32 flags, Int32 cols, Int32 rows);  // value -1 = no choice
  Bool AddOption(Int32 id, Int32 value, String const& text);           // entry of a combo box or radio group
  Bool ClearOptions(Int32 id);
  Bool AddColorField(Int32 id, Int32 flags, Int32 w = 0, Int32 h = 0, Int32 colorFlags = 0);          // 9
  Bool AddColorPicker(Int32 id, Int32 flags, Int32 layoutFlags, BaseContainer const& settings = {});  // 1 or 9
  Bool AddMenuButton(Int32 id, Int32 flags, Int32 w = 0, Int32 h = 0);
  Bool SetButtonMenu(Int32 id, BaseContainer const& menu);  // chosen entry arrives as the button's `meva`
  Bool AddArea(Int32 id, Int32 flags, Int32 w = 0, Int32 h = 0);
  Bool PlaceArea(GeUserArea& area, Int32 id, Int32 areaFlags = 3);
  Bool AddInnerDialog(Int32 id, Int32 flags, Int32 w = 0, Int32 h = 0);  // h 813 occurs
  Bool PlaceInnerDialog(SubDialog* dialog, Int32 id);
  Bool AddTable(Int32 id, Int32 flags, Int32 w, Int32 h, Int32 options = 0);
  // host or plug-in GUI; null when unknown
  BaseCustomGui* AddGui(Int32 id, Int32 guiId, String const& name, Int32 flags, Int32 w, Int32 h,
                        BaseContainer const& settings);
  BaseCustomGui* FindGui(Int32 id, Int32 guiId) const;  // null when the gadget is no such GUI
  Bool AddLineH(Int32 flags = BFH_SCALEFIT);
  Bool AddLineV(Int32 flags = BFV_SCALEFIT);
  Bool AddOkCancel(Int32 which);  // 1 OK, 2 Cancel, 3 both; gadgets 1 and 2

  // menu bar
  void BeginMenuBar();
  void EndMenuBar();
  Bool BeginMenu(String const& title);
  Bool EndMenu();
  Bool AddMenuText(Int32 id, String const& text);
  Bool AddMenuLine();
  Bool MenuAddCommand(Int32 id);  // name, icon and state of the registered command; choosing it calls Command(id)

  // values
  Bool PutInteger(Int32 id, Int32 v, Int32 min = INT32_MIN, Int32 max = INT32_MAX, Int32 step = 1, Bool mixed = false,
                  Int32 hardMin = INT32_MIN, Int32 hardMax = INT32_MAX);
  Bool PutNumber(Int32 id, Float v, Float min = -1e18, Float max = 1e18, Float step = 1, Int32 format = FourCC("frea"),
                 Bool mixed = false, Float hardMin = -1e18, Float hardMax = 1e18);
  Bool PutSwitch(Int32 id, Bool v);
  Bool PutText(Int32 id, String const& v);
  Bool PutFile(Int32 id, Filename const& v);
  Bool PutColor(Int32 id, Vector const& color, Float brightness = 1, Float maxBrightness = 1, Int32 flags = 0);
  Bool ReadInteger(Int32 id, Int32& v) const;
  Bool ReadNumber(Int32 id, Float& v) const;
  Bool ReadSwitch(Int32 id, Bool& v) const;
  Bool ReadText(Int32 id, String& v) const;
  Bool ReadFile(Int32 id, Filename& v) const;
  Bool ReadColor(Int32 id, Vector& color, Float& brightness) const;
  Bool Enable(Int32 id, Bool on);
  Bool Hide(Int32 id, Bool hidden);
  Bool Focus(Int32 id);  // Focus: keyboard
  // relative to the dialog; false when hidden or unknown
  Bool GetItemRect(Int32 id, Int32* x, Int32* y, Int32* w, Int32* h) const;

 private:
  friend class HostDialog;
  std::shared_ptr<HostDialog> const mHost;  // outlives this while one of its callbacks runs
};
class SubDialog : public GeDialog {};  // lives in a gadget, never opened by itself
// not resizable
class GeModalDialog : public GeDialog {
 public:
  Bool Open(Int32 x = -1, Int32 y = -1, Int32 w = 0, Int32 h = 0);
};
// Open answers true when Main returned by itself, false after Cancel, which asks the thread to break and waits for it.
class ProgressDialog : public GeModalDialog {
 public:
  ProgressDialog();
  ~ProgressDialog() override;
  virtual void Main(C4DThread* thread) = 0;  // runs on the dialog's own thread
  virtual String GetTitle();
  void SetPercent(Float fraction);  // 0..1; any thread

  Bool CreateLayout() override;
  Bool InitValues() override;
  Bool AskClose() override;
  Bool Command(Int32 id, BaseContainer const& msg) override;
  void Timer(BaseContainer const& msg) override;
  void DestroyWindow() override;

 private:
  struct Work;
  std::unique_ptr<Work> const mWork;
};
struct HostWindow {
  Int32 x = 0, y = 0, width = 0, height = 0;
  Float pixelRatio = 1;
  Int32 level = 0;
  Bool focused = false;
  void* user = nullptr;
  void* native = nullptr;  // the number of its Qt window
};
HostWindow* GetEditorWindow();  // main window; null without an interface; replaced before message 300002164
