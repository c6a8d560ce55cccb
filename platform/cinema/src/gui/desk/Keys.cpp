/*
 * Turns key presses into commands and commands into shortcut texts for menus. GetAll puts the
 * user's shortcuts before the built-in ones, and both lookups take the first that fits, so the
 * user's win. RunFor gathers presses in gPressed until they complete a shortcut, then RunCommand
 * decides whether the dialog's menu, the host or nothing acts on it. That list is shared by all
 * windows, so a sequence begun in one can be finished in another. Shortcuts are read anew at each
 * press, so changes take effect at once.
 */
#include "cinema/src/gui/desk/Keys.h"

#include <QKeyEvent>
#include <QKeySequence>
#include <algorithm>
#include <vector>

#include "cinema/BaseContainer.h"
#include "cinema/CommandData.h"
#include "cinema/Shortcuts.h"
#include "cinema/src/HostCommands.h"
#include "cinema/src/gui/Drag.h"
#include "cinema/src/gui/Hand.h"
#include "cinema/src/gui/HostDialog.h"
#include "cinema/src/gui/ToQt.h"

namespace {

// Press k lies at ids 10k (qualifier) and 10k + 1 (key), so the second press is at 10 and 11. Up
// to k = 99 these stay clear of the two entries at 1000 and 1001.
constexpr Int32 CommandEntry = 1000, ManagerEntry = 1001, Step = 10;

struct Press {
  QUALIFIER qualifier;
  Int32 key;
  Bool operator==(Press const&) const = default;
};
struct Shortcut {
  Int32 command, manager;
  std::vector<Press> presses;
};

struct HostRow {
  Int32 command;
  Press press;
};
constexpr QUALIFIER Ctrl = QUALIFIER::Ctrl, CtrlShift = QUALIFIER::Ctrl | QUALIFIER::Shift, None = QUALIFIER::None;
// Delete has two keys; GetText shows the upper one, so the order matters there.
constexpr HostRow HostRows[] = {
    {HostCommand::NewDocument, {Ctrl, 'N'}},    {HostCommand::OpenDocument, {Ctrl, 'O'}},
    {HostCommand::SaveDocument, {Ctrl, 'S'}},   {HostCommand::SaveDocumentAs, {CtrlShift, 'S'}},
    {HostCommand::CloseDocument, {Ctrl, 'W'}},  {HostCommand::Quit, {Ctrl, 'Q'}},
    {HostCommand::Undo, {Ctrl, 'Z'}},           {HostCommand::Redo, {Ctrl, 'Y'}},
    {HostCommand::Copy, {Ctrl, 'C'}},           {HostCommand::Paste, {Ctrl, 'V'}},
    {HostCommand::Delete, {None, Key::Delete}}, {HostCommand::Delete, {None, Key::Backspace}},
    {HostCommand::RenderView, {Ctrl, 'R'}},     {HostCommand::RenderToPictureViewer, {CtrlShift, 'R'}},
    {HostCommand::RenderSettings, {Ctrl, 'B'}}, {HostCommand::PictureViewer, {CtrlShift, 'P'}},
    {HostCommand::FrameSelected, {None, 'S'}},  {HostCommand::Cut, {Ctrl, 'X'}},
    {HostCommand::SelectAll, {Ctrl, 'A'}},      {HostCommand::Help, {None, Qt::Key_F1}},
};

std::vector<Shortcut> GetAll() {
  std::vector<Shortcut> all;
  BaseContainer data;
  for (Int32 i = 0; ReadShortcut(i, data); ++i) {
    Shortcut shortcut{data.GetInt32(CommandEntry), data.GetInt32(ManagerEntry), {}};
    // A key of 0 ends the sequence.
    for (Int32 k = 0; data.GetInt32(Step * k + 1); ++k)
      shortcut.presses.push_back({QUALIFIER(data.GetInt32(Step * k)), data.GetInt32(Step * k + 1)});
    // A shortcut without keys could never be pressed, but GetText would find it first and return
    // an empty text instead of the built-in key.
    if (!shortcut.presses.empty()) all.push_back(std::move(shortcut));
  }
  for (HostRow const& row : HostRows) all.push_back({row.command, 0, {row.press}});
  return all;
}

constexpr Int32 OfSelection[] = {HostCommand::Cut,    HostCommand::Copy,      HostCommand::Paste,
                                 HostCommand::Delete, HostCommand::SelectAll, HostCommand::FrameSelected};

// Emptied when a shortcut runs and when a press leads nowhere.
std::vector<Press> gPressed;  // of a shortcut with several keys

// Other modifiers, such as the one Qt sets for the number pad, are dropped, because presses are
// compared for exact equality.
Press ToPress(QKeyEvent const& event) {
  Qt::KeyboardModifiers const modifiers = event.modifiers();
  QUALIFIER qualifier{};
  if (modifiers & Qt::ShiftModifier) qualifier |= QUALIFIER::Shift;
  if (modifiers & Qt::ControlModifier) qualifier |= QUALIFIER::Ctrl;
  if (modifiers & Qt::AltModifier) qualifier |= QUALIFIER::Alt;
  return {qualifier, Hand::KeyOf(event.key())};
}

QString ToText(Press const& press) {
  int key = Hand::QtKeyOf(press.key);
  if (Has(press.qualifier, QUALIFIER::Shift)) key |= int(Qt::SHIFT);
  if (Has(press.qualifier, QUALIFIER::Ctrl)) key |= int(Qt::CTRL);
  if (Has(press.qualifier, QUALIFIER::Alt)) key |= int(Qt::ALT);
  return QKeySequence(key).toString(QKeySequence::NativeText);
}

}  // namespace

String Keys::GetText(Int32 command) {
  for (Shortcut const& shortcut : GetAll()) {
    if (shortcut.command != command) continue;
    QStringList texts;
    for (Press const& press : shortcut.presses) texts += ToText(press);
    return FromQt(texts.join(' '));
  }
  return {};
}

QString Keys::AddTo(QString const& entry, Int32 command) {
  String const keys = GetText(command);
  // Qt menus show what follows a tab as the shortcut. It is text only: the key itself still
  // arrives through RunFor.
  return keys.IsEmpty() ? entry : entry + '\t' + ToQt(keys);
}

static void RunCommand(HostDialog* dialog, Bool isMainWindow, Shortcut const& shortcut) {
  // Shortcuts bound to a manager skip this block and run directly.
  if (!isMainWindow && !shortcut.manager) {
    if (dialog && dialog->RunFromMenu(shortcut.command)) return;
    // Nothing runs, yet RunFor still returns true, so the key counts as used.
    if (std::ranges::find(OfSelection, shortcut.command) != std::end(OfSelection)) return;
  }
  CallCommand(shortcut.command);
}

static Bool RunFor(HostDialog* dialog, Bool isMainWindow, QKeyEvent const& event) {
  // Modifiers arrive as presses of their own. Leaving before the push keeps them from breaking a
  // sequence.
  if (event.key() == Qt::Key_Shift || event.key() == Qt::Key_Control || event.key() == Qt::Key_Alt) return false;
  if (IsDragging()) return false;  // the document that something is dragged from or to must not be closed
  gPressed.push_back(ToPress(event));
  std::vector<Shortcut> const all = GetAll();
  Bool isBegun = false;
  // First the dialog's own manager, then the general shortcuts. Without a dialog both rounds look
  // at 0, and the second finds nothing new.
  for (Int32 const place : {dialog ? dialog->pluginId : 0, 0})
    for (Shortcut const& shortcut : all) {
      if (shortcut.manager != place || shortcut.presses.size() < gPressed.size()) continue;
      if (!std::equal(gPressed.begin(), gPressed.end(), shortcut.presses.begin())) continue;
      isBegun = true;
      // A longer shortcut has only begun, and the search goes on: if both M and M S exist in
      // general, M runs at once.
      if (shortcut.presses.size() > gPressed.size()) continue;
      // Cleared before the command runs, so keys that come in meanwhile start a new sequence.
      gPressed.clear();
      RunCommand(dialog, isMainWindow, shortcut);
      return true;
    }
  if (!isBegun) gPressed.clear();
  // True also for an unfinished sequence, which keeps its first keys from being handled elsewhere.
  return isBegun;
}

Bool Keys::Run(QKeyEvent const& event) { return RunFor(nullptr, true, event); }
Bool Keys::RunBeside(QKeyEvent const& event) { return RunFor(nullptr, false, event); }
Bool Keys::RunIn(HostDialog& dialog, QKeyEvent const& event) { return RunFor(&dialog, false, event); }
