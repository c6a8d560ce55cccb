/*
 * Answers for the user from prepared lists and records what was shown. AskUser looks for a
 * prepared answer, else may let a person answer on the main thread, has the result checked and
 * hands the event to ShowToUser. Events gather in gNewEvents, and GetTranscript moves them over to
 * the transcript that it returns. Load reads and checks a whole script file before it adds the
 * file's answers to the lists that Answer and Always fill, and its dialog steps through OnDialog.
 */
#include "cinema/HostScript.h"

#include <algorithm>
#include <iterator>
#include <mutex>
#include <optional>

#include "cinema/C4DThread.h"
#include "cinema/Console.h"
#include "cinema/src/HostState.h"
#include "cinema/src/JsonValues.h"
#include "cinema/src/UserScript.h"
#include "cinema/src/gui/HostDialog.h"
#include "cinema/src/gui/UserWatch.h"

namespace {

constexpr std::size_t KeptEvents = 10000;

// Names in the order of Ask: in script files, and as kinds of events.
constexpr char const* AskNames[] = {"message", "question", "rename", "color", "file", "popup"};

struct GivenAnswer {
  Ask kind;
  GeData answer;
  String match;

  Bool Fits(Ask asked, UiEvent const& shown) const {
    Int64 at;
    return kind == asked && (match.IsEmpty() || shown.text.Find(match, &at) || shown.title.Find(match, &at));
  }
};

// Guards the answers, the new events and the mouse shape. It is not recursive: whoever holds it
// must not call ShowToUser or ReportFault.
std::mutex gLock;
std::vector<GivenAnswer> gSingleAnswers, gLastingAnswers;
std::vector<UiEvent> gNewEvents;  // not in the transcript yet
Int32 gMouseShape = Cursor::Arrow;

std::vector<UiEvent> gTranscript;  // main thread

// Single answers go first and are used up, lasting ones are copied and stay. After Answer with
// true, Answer with false and Always with true, three fitting questions get true, false, true.
std::optional<GeData> TakeAnswer(Ask kind, UiEvent const& shown) {
  auto const fits = [&](GivenAnswer const& given) { return given.Fits(kind, shown); };
  std::lock_guard guard(gLock);
  if (auto const single = std::ranges::find_if(gSingleAnswers, fits); single != gSingleAnswers.end()) {
    GeData answer = std::move(single->answer);
    gSingleAnswers.erase(single);
    return answer;
  }
  auto const lasting = std::ranges::find_if(gLastingAnswers, fits);
  return lasting != gLastingAnswers.end() ? std::optional(lasting->answer) : std::nullopt;
}

// Trims only past 20000, so that erasing is rare: 20001 events shrink to the newest 10000.
void KeepNewest(std::vector<UiEvent>& events) {
  if (events.size() > 2 * KeptEvents) events.erase(events.begin(), events.end() - KeptEvents);
}

void ReportFault(String const& fault, GeData const& answer = {}) {
  GePrint(fault);
  ShowToUser({.kind = "fault", .text = fault, .answer = answer});
}

// A script file.
class ScriptReader : JsonValueReader {
 public:
  struct Row {
    GivenAnswer given;
    Bool lasts = false;
  };
  using JsonValueReader::JsonValueReader;

  // Unknown members are refused, so a misspelt "answer" isn't passed over in silence.
  Bool Read(JsonValue const& script, std::vector<Row>& rows) {
    for (Int32 i = 0; i < script.GetCount(); ++i)
      if (!(script.GetKey(i) == "answers") && !(script.GetKey(i) == "dialogs"))
        return Fail(script.At(i), "\"" + script.GetKey(i) + "\" is not known; answers and dialogs are.");
    JsonValue const *const answers = script.Find("answers"), *const dialogs = script.Find("dialogs");
    for (Int32 i = 0; answers && i < answers->GetCount(); ++i)
      if (!ReadAnswer(answers->At(i), rows.emplace_back())) return false;
    for (Int32 i = 0; dialogs && i < dialogs->GetCount(); ++i)
      if (!CheckSteps(dialogs->At(i))) return false;
    return true;
  }

 private:
  // PlaySteps uses both members without a test of its own, so their presence must be settled here.
  Bool CheckSteps(JsonValue const& dialog) {
    JsonValue const* const steps = dialog.Find("steps");
    if (!steps || !dialog.Find("match")) return Fail(dialog, "A dialog has the members \"match\" and \"steps\".");
    for (Int32 i = 0; i < steps->GetCount(); ++i)
      if (!CheckStep(steps->At(i), mError)) return false;
    return true;
  }

  Bool ReadAnswer(JsonValue const& source, Row& row) {
    JsonValue const *const ask = source.Find("ask"), *const answer = source.Find("answer");
    if (!ask || !answer) return Fail(source, "An answer has the members \"ask\" and \"answer\".");
    auto const name = std::ranges::find(AskNames, ask->GetText(), [](char const* each) { return String(each); });
    if (name == std::end(AskNames)) return Fail(*ask, "Nothing asks by the name \"" + ask->GetText() + "\".");

    // The position in AskNames is the enum value, "color" at 3 being Ask::Color. A new kind needs
    // its name at the same place.
    row.given.kind = Ask(name - AskNames);
    if (JsonValue const* const match = source.Find("match")) row.given.match = match->GetText();
    if (JsonValue const* const always = source.Find("always")) row.lasts = always->GetBool();
    return ReadValue(*answer, row.given.answer);
  }
};

}  // namespace

// Without an interface the lists aren't touched, and prepared answers stay for later.
GeData AskUser(Ask kind, UiEvent shown, AnswerCheck const& check, std::function<GeData()> const& askPerson) {
  shown.kind = AskNames[Int32(kind)];
  std::optional<GeData> const given = HasInterface() ? TakeAnswer(kind, shown) : std::nullopt;
  shown.scripted = given.has_value();
  if (given)
    shown.answer = check(*given);
  else if (GeIsMainThread() && IsSomebodyThere())
    shown.answer = check(askPerson());

  // "false" dismisses everything.
  GeData const answer = shown.answer;
  // The check turned a given answer away. For AskColor, false is no Vector either but means
  // cancelled, while the number 7 is a fault.
  Bool const isFault = given && answer.GetType() == DataType::None && !(*given == GeData(false));
  ShowToUser(shown);
  if (isFault) {
    String const name = given->GetType() == DataType::Integer ? IntToString(given->GetInt32()) : given->GetString();
    String const fault = "The script's answer \"" + name + "\" is not possible here:\n" + shown.title + shown.text;
    ReportFault(fault, *given);
  }
  return answer;
}

void ShowToUser(UiEvent shown) {
  std::lock_guard guard(gLock);
  if (shown.kind == "cursor") gMouseShape = shown.answer.GetInt32();
  gNewEvents.push_back(std::move(shown));
  KeepNewest(gNewEvents);
}

HostScript& HostScript::Get() {
  static HostScript script;
  return script;
}

// A reference from GetTranscript stays valid but shows an empty list afterwards.
void HostScript::Reset() {
  ForgetDialogSteps();
  TakePlannedDrag();
  ForgetPlannedDrop();
  ForgetHeldKeys();
  std::lock_guard guard(gLock);
  gSingleAnswers.clear();
  gLastingAnswers.clear();
  gNewEvents.clear();
  gTranscript.clear();
  gMouseShape = mCursor = Cursor::Arrow;
}

void HostScript::Answer(Ask kind, GeData const& answer, String const& match) {
  std::lock_guard guard(gLock);
  gSingleAnswers.push_back({kind, answer, match});
}

void HostScript::Always(Ask kind, GeData const& answer, String const& match) {
  std::lock_guard guard(gLock);
  gLastingAnswers.push_back({kind, answer, match});
}

void SetShownCursor(Int32 cursor) { HostScript::Get().mCursor = cursor; }

Int32 HostScript::GetMouseShape() {
  std::lock_guard guard(gLock);
  return gMouseShape;
}

// The reference is to one lasting vector. A later call appends to it and may drop the oldest
// events, so iterators and references to single events must not be kept across calls.
std::vector<UiEvent> const& HostScript::GetTranscript() const {
  std::lock_guard guard(gLock);
  std::ranges::move(gNewEvents, std::back_inserter(gTranscript));
  gNewEvents.clear();
  KeepNewest(gTranscript);
  return gTranscript;
}

// Once: what opens again is for the next steps, or for nobody.
static void PlaySteps(HostScript& script, JsonValue const& dialog) {
  // A std::function may be copied, and the shared pointer lets all copies see that the steps are
  // spent.
  auto const steps = std::make_shared<std::optional<JsonValue>>(*dialog.Find("steps"));
  script.OnDialog(dialog.Find("match")->GetText(), [steps](DialogDriver& user) {
    // Emptied before the first step runs, so a step that opens a matching dialog again doesn't
    // start the list anew.
    std::optional<JsonValue> const list = std::exchange(*steps, std::nullopt);
    String error;
    for (Int32 i = 0; list && i < list->GetCount(); ++i)
      if (!PlayStep(user, list->At(i), error)) return ReportFault("The script stops: " + error);
  });
}

Bool HostScript::Load(Filename const& json, String* error) {
  String fault;
  JsonValue script;
  std::vector<ScriptReader::Row> rows;
  // Reading and checking are both done before anything is stored, so a failure leaves answers and
  // steps as they were.
  if (!ReadJson(json, script, &fault) || !ScriptReader(fault).Read(script, rows)) {
    if (error) *error = fault;
    return false;
  }
  if (JsonValue const* const dialogs = script.Find("dialogs"))
    for (Int32 i = 0; i < dialogs->GetCount(); ++i) PlaySteps(*this, dialogs->At(i));
  std::lock_guard guard(gLock);
  // Rows keep the file's order and queue behind answers given earlier.
  for (ScriptReader::Row& row : rows) (row.lasts ? gLastingAnswers : gSingleAnswers).push_back(std::move(row.given));
  return true;
}
