/*
 * Puts messages, questions and status changes before the user. An asking function gives AskUser
 * what is shown, a check that empties an answer of the wrong sort, and a function that opens the
 * real box; a result of type None means dismissed. The status functions edit one shared StatusBar
 * under a lock, and a change to it goes on to ShowToUser.
 */
#include "cinema/HostDialogs.h"

#include <algorithm>
#include <mutex>

#include "cinema/BitmapFilters.h"
#include "cinema/Console.h"
#include "cinema/Filename.h"
#include "cinema/GeResource.h"
#include "cinema/src/HostState.h"
#include "cinema/src/UserScript.h"
#include "cinema/src/gui/Boxes.h"
#include "cinema/src/render/ImageFile.h"

namespace {

std::mutex gStatusLock;
StatusBar gStatus;

// Setting the same text or percentage twice makes one event, since the bar is compared with its
// copy from before. The lock is held while ShowToUser runs and is not recursive, so `change` must
// not call a status function.
template<class Change> void ChangeStatus(Change change) {
  std::lock_guard guard(gStatusLock);
  StatusBar const before = gStatus;
  change(gStatus);
  if (gStatus != before) ShowToUser({.kind = "status", .text = gStatus.text, .answer = gStatus.percent});
}

AnswerCheck OfType(Int32 type) {
  return [type](GeData const& given) { return given.GetType() == type ? given : GeData(); };
}

}  // namespace

// The console keeps what was asked.
Bool GeOutString(String const& text, Int32 flags) {
  GePrint(text);
  GeData const answer =
      AskUser(Ask::Message, {.text = text}, OfType(DataType::Integer), [&] { return Boxes::Tell(text, flags); });
  // With an interface a dismissed message counts as seen and gives true; without one the result is
  // false whatever was answered.
  return HasInterface() && (answer.GetType() == DataType::None || answer.GetBool());
}

Bool QuestionDialog(Int32 stringId) { return QuestionDialog(GeLoadString(stringId)); }

Bool QuestionDialog(String const& text) {
  GePrint(text);
  auto const askPerson = [&] { return Boxes::AskYesOrNo(text); };
  return AskUser(Ask::Question, {.text = text}, OfType(DataType::Integer), askPerson).GetBool();
}

String AskWhich(String const& text, std::vector<String> const& answers) {
  GePrint(text);
  auto const check = [&](GeData const& given) {
    return std::ranges::find(answers, given.GetString()) != answers.end() ? given : GeData();
  };
  return AskUser(Ask::Question, {.text = text}, check, [&] { return Boxes::AskWhich(text, answers); }).GetString();
}

// Tells cancelling from an empty name by the type: an empty String is still an answer and replaces
// the text.
Bool AskName(String& text) {
  GeData const answer =
      AskUser(Ask::Rename, {.text = text}, OfType(DataType::String), [&] { return Boxes::AskText(text); });
  if (answer.GetType() == DataType::None) return false;
  text = answer.GetString();
  return true;
}

// Shows neither title nor text, so a scripted answer with a non-empty `match` never fits here.
Bool AskColor(Vector& color) {
  GeData const answer = AskUser(Ask::Color, {}, OfType(DataType::Vector), [&] { return Boxes::AskColor(color); });
  if (answer.GetType() == DataType::None) return false;
  color = answer.GetVector();
  return true;
}

Bool Filename::FileSelect(Int32 kind, Int32 mode, String const& title, String const& forcedSuffix) {
  constexpr Int32 Images = 1, Documents = 2, Save = 1;
  String wanted;
  if (!forcedSuffix.IsEmpty())
    wanted = "." + forcedSuffix;
  else if (kind == Images)
    wanted = mode == Save ? GetKnownSuffixes() : GetReadableSuffixes();
  else if (kind == Documents)
    wanted = ".json, .c4d";
  // Who types a name without a suffix means the one that was offered.
  String const usual = mode == Save && forcedSuffix.IsEmpty() ? GetSuffix() : forcedSuffix;
  auto const askPerson = [&] { return Boxes::AskFile(*this, mode, title, usual, wanted); };
  // When saving over "a.png" without a forced suffix, "b" becomes "b.png" and "b.jpg" stays; with
  // "abc" forced, "b.jpg" becomes "b.abc". In other modes the name stays as given.
  auto const check = [&](GeData const& given) {
    Filename file = given.GetType() == DataType::String ? Filename(given.GetString()) : given.GetFilename();
    if (!file.IsSet()) return GeData();
    if (mode == Save && !usual.IsEmpty() && (!forcedSuffix.IsEmpty() || file.GetSuffix().IsEmpty()))
      file.SetSuffix(usual);
    return GeData(file);
  };
  GeData const answer = AskUser(Ask::File, {.title = title}, check, askPerson);
  if (answer.GetType() == DataType::None) return false;
  *this = answer.GetFilename();
  return true;
}

void GeShowMouse(Int32 cursor) { ShowToUser({.kind = "cursor", .answer = cursor}); }

void StatusSetText(String const& text) {
  ChangeStatus([&](StatusBar& bar) { bar.text = text; });
}

void StatusSetBar(Int32 percent) {
  ChangeStatus([&](StatusBar& bar) {
    bar.percent = percent;
    bar.spin = false;
  });
}

// Leaves the percentage as it was, whereas StatusSetBar ends the spinning.
void StatusSetSpin() {
  ChangeStatus([](StatusBar& bar) { bar.spin = true; });
}

void StatusClear() {
  ChangeStatus([](StatusBar& bar) { bar = {}; });
}

StatusBar GetStatusBar() {
  std::lock_guard guard(gStatusLock);
  return gStatus;
}
