#pragma once

#include <memory>

#include "cinema/BaseContainer.h"
#include "cinema/GuiTypes.h"
#include "cinema/HostGuis.h"

// What windows are made of. One factory makes the gadgets of dialogs, the controls of parameters and the parts of the
// host's own windows; a script and a hand use them alike.
//
// A new gadget or control: derive from Gadget in a .cpp of your own in this folder (ProgressBar.cpp is a short example,
// ButtonGadgets.cpp one that reports), end it with its maker, and give it a row in the table of Gadgets.cpp. Panels
// find it by its GUI id or by the data type whose usual control it is, dialogs through GeDialog::AddGui, dialog
// resources by its name there. What a class of HostGuis.h offers besides stands in the same .cpp and reaches the gadget
// by `mGadget`.
//
// A new window of the host: an ordinary QWidget, shown with ShowWindow of Interface.h. Gadgets in it report to a
// GadgetOwner of yours. Sizes, bars and labels: Look.h. Texts and images to and from Qt: ToQt.h.
//
// A test: HostScript::OnDialog or Find, then DialogDriver, as in tests/cinema/gui. Outside of dialogs: Hand.h.

class QWidget;

// Kinds of gadgets without a GUI id. All others: GuiId.
namespace GadgetKind {
constexpr Int32 Group = DataType::Group, Button = DataType::Button, Line = DataType::Separator,
                Label = DataType::StaticText;
constexpr Int32 Paragraph = 1100002, Radio = 1100003, MenuButton = 1100004, Area = 1100005, InnerDialog = 1100006,
                Table = 1100007, ColourPicker = 1100008, LineV = 1100009, ShaderSlot = 1100010;
}

// Who hears of a gadget: its dialog, or the panel whose parameter it shows.
class GadgetOwner {
 public:
  // `bACT` with the new value when the user changed something; from a plug-in's GUI whatever it tells its parent. The
  // gadget may be removed in here.
  virtual Bool Hear(Gadget& from, BaseContainer const& message) = 0;
  // The mouse holds the gadget: until `false` all its changes are one undo step, and it is shown no other values.
  virtual void Hold(Gadget&, Bool /*on*/) {}
  // The node whose parameter the gadget shows; null in dialogs.
  virtual BaseList2D* GetNode() { return nullptr; }

 protected:
  ~GadgetOwner() = default;
};

// What a gadget is made from.
struct GadgetOrder {
  Int32 kind;  // GuiId, GadgetKind, or a data type for its usual control
  Int32 id;    // how it names itself in messages
  GadgetOwner& owner;
  String text = {};              // on the gadget
  BaseContainer settings = {};   // keys of a description entry (DescKey), or the gadget's own
  GeData value = {};             // shown from the start; only a plug-in's GUI must have it so early
  HostDialog* dialog = nullptr;  // around it, for gadgets that hold dialogs or areas
};

// One element of a window. It goes by RemoveLater only, so it outlives its own callbacks.
class Gadget {
 public:
  Gadget(GadgetOrder const& order, QWidget* widget);
  Gadget(Gadget const&) = delete;
  virtual ~Gadget();

  Int32 const id, kind;
  QWidget* const widget;               // belongs to the widget around it
  GadgetOwner* owner;                  // null once it is removed
  std::unique_ptr<BaseCustomGui> gui;  // what AddGui hands out; made by those that have a GUI class of their own

  // For the program. None of these reports anything.
  virtual GeData GetValue() const;                                 // empty: it has none
  virtual Bool SetValue(GeData const& value, Bool mixed = false);  // false: it takes no such value
  virtual void Limit(BaseContainer const& entry);                  // range, step, unit: keys of a description entry
  virtual Bool AddOption(Int32 value, String const& text);
  virtual Bool ClearOptions();
  virtual Bool Message(BaseContainer const& message, BaseContainer* answer);  // what only some kinds understand
  virtual void LetGo();                                                       // removed: forgets what is the plug-in's
  virtual HostDialog* GetInner() const;  // the dialog in it, for those that hold one

  // For the script, which has made sure that the user can reach the gadget. By mouse and key events (Hand.h) wherever
  // that is what a hand does; false: a user could not do this.
  virtual Bool Press();                     // default: a click into the middle of the widget
  virtual Bool Enter(GeData const& value);  // types or chooses a value
  virtual String GetText() const;           // what stands on it

 protected:
  void Report(GeData const& value);  // the user changed it
  void Hold(Bool on);                // the mouse takes it, or lets go
};

std::unique_ptr<Gadget> MakeGadget(GadgetOrder const& order);  // null: no such kind
Int32 FindGadgetKind(String const& resourceName);              // by the name in dialog resources; 0: none
void RemoveLater(std::unique_ptr<Gadget> gadget);              // hides it now, frees it when no callback runs
