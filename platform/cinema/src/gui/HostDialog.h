#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "cinema/GeDialog.h"
#include "cinema/src/gui/Gadgets.h"
#include "cinema/src/gui/Interface.h"

class DialogWindow;
class Group;
class QMenu;
class QMenuBar;
class DialogDriver;

// The host's side of a dialog, also while it has no window. Shared: whoever calls the plug-in holds it, since a dialog
// may close or die in its own callbacks.
class HostDialog : public GadgetOwner, public std::enable_shared_from_this<HostDialog> {
 public:
  explicit HostDialog(GeDialog& dialog);
  ~HostDialog();
  static HostDialog* Of(GeDialog& dialog) { return dialog.mHost.get(); }
  static HostDialog* Of(GeDialog const& dialog) { return dialog.mHost.get(); }

  GeDialog* owner;  // null once the plug-in has freed it
  String title;
  Int32 pluginId = 0, subId = 0;
  Bool isModal = false;
  HostWindow window;

  // The place of a sub-dialog or GUI; null for windows.
  Gadget* place = nullptr;
  HostDialog* around = nullptr;
  Int32 gadgetId = 0;  // of the place

  // Window
  Bool Open(Int32 type, Int32 x, Int32 y, Int32 w, Int32 h);  // as GeDialog says
  Bool Close(Bool result);
  void Abandon();     // the plug-in frees the dialog: closes without callbacks
  void AskToClose();  // the window's close button
  // Layout and values in a widget; false: CreateLayout refused. `prepare` runs between the two.
  Bool Build(QWidget& inside, std::function<void()> const& prepare = {});
  void Leave();                               // the place of a sub-dialog or GUI goes
  QWidget* GetRoot() const { return mRoot; }  // null while closed
  void SetTitle(String const& text);

  // Every call of the plug-in's code goes through here, and does nothing once the dialog has died.
  template<class F> auto Call(F const& call) {
    Calling const running(*this);
    using Result = decltype(call(*owner));
    return owner ? call(*owner) : Result();
  }
  Bool Send(BaseContainer const& message, BaseContainer* answer = nullptr);
  Bool Hear(Gadget& from, BaseContainer const& message) override;
  void Hold(Gadget&, Bool on) override;  // also holds the GUI that the gadget is part of

  // Layout
  Gadget* Add(Int32 kind, Int32 id, Int32 flags, Int32 w, Int32 h, String const& text = {},
              BaseContainer const& settings = {});  // null outside of a layout, and when there is no such kind
  Gadget* Find(Int32 id) const;                     // the first with this id; null: none
  void RemoveIn(Gadget const& group);               // all gadgets below a group
  std::vector<std::unique_ptr<Gadget>> gadgets;
  std::vector<Group*> groups;  // being filled, the innermost last
  QMenuBar* menuBar = nullptr;
  std::vector<QMenu*> menus;        // likewise
  Bool RunFromMenu(Int32 command);  // as if it had been chosen there; false: it is in none of the menus

  Int32 buttons = 0;             // made by AddOkCancel: 1 OK, 2 Cancel
  BaseThread* worker = nullptr;  // while it runs nobody closes the dialog for the user
  HostTimer timer;

  DialogDriver GetDriver();  // for the script

  // Oldest first: all with a layout, sub-dialogs and GUIs too, and the open windows among them.
  static std::vector<std::shared_ptr<HostDialog>> GetBuilt();
  static std::vector<std::shared_ptr<HostDialog>> GetOpen();
  static void SendCoreToAll(Int32 id, BaseContainer const& message);  // GUIs and sub-dialogs too
  static void RunSteps();  // of the script, for those that opened since the last turn
  static void CloseAll();

 private:
  friend class DialogWindow;
  // While one lives the window stays; it goes with the last one, when it was closed meanwhile.
  struct Calling {
    explicit Calling(HostDialog& dialog);
    ~Calling();
    std::shared_ptr<HostDialog> const called, outermost;
    PluginCall const call;
  };
  Bool RunModal();
  void Finish();
  void ReleaseGadgets();

  QWidget* mRoot = nullptr;  // the window, or the place
  std::unique_ptr<Gadget> mRootGroup;
  Int32 mCalls = 0, mRefusals = 0;
  Bool mCloses = false, mResult = false, mIsNew = false, mIsLeaving = false;
};

// For the script: gadgets by id, also those in sub-dialogs. Null: not there, or out of the user's reach.
Gadget* FindIn(std::weak_ptr<HostDialog> const& dialog, Int32 id);
Gadget* Reach(std::weak_ptr<HostDialog> const& dialog, Int32 id);
void RunDialogSteps(HostDialog& dialog);  // those that the script has for it
void ForgetDialogSteps();
