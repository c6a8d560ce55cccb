// What script files tell the user to do in dialogs.
#include <algorithm>
#include <memory>

#include "cinema/AtomArray.h"
#include "cinema/BaseBitmap.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseObject.h"
#include "cinema/BitmapFilters.h"
#include "cinema/Host.h"
#include "cinema/src/JsonValues.h"
#include "cinema/src/UserScript.h"

namespace {

// Plays one step of a script on a dialog. A step is an object in which one key from Kinds names
// the action and any other keys come from Options. Find checks the step without touching the
// dialog, and Play runs that check before it acts. The step is held by reference and has to
// outlive the player.
class StepPlayer : JsonValueReader {
 public:
  using Action = Bool (StepPlayer::*)(JsonValue const& goal);
  struct Kind {
    char const* name;
    Action play;
    Int32 count;  // values in its list; 0: it is no list
  };

  StepPlayer(JsonValue const& step, String& error) : JsonValueReader(error), mStep(step) {}

  Kind const* Find();  // null: the error says why
  // Returns false with an error: from Find for a malformed step, or from here for a closed window
  // or an action that its method reports as not done.
  Bool Play(DialogDriver& user) {
    Kind const* const kind = Find();
    if (!kind) return false;
    if (!user) return Fail(mStep, "The window is closed.");
    mUser = &user;
    // Given before the action starts, so that a popup which opens while the action runs can find
    // its answer.
    if (JsonValue const* const chosen = mStep.Find("popup"))
      HostScript::Get().Answer(Ask::Popup, GeData(chosen->GetText()));
    JsonValue const& goal = *mStep.Find(kind->name);
    if (!(this->*kind->play)(goal)) return Fail(goal, "No user can do this: \"" + String(kind->name) + "\".");
    constexpr Int32 Turns = 3;  // then everybody has heard of it
    for (Int32 i = 0; i < Turns; ++i) Host::Get()->Pump();
    return true;
  }

 private:
  static Int32 Number(JsonValue const& list, Int32 index) { return Int32(list.At(index).GetInt()); }
  Int32 Option(char const* name, Int32 preset = 0) const {
    JsonValue const* const value = mStep.Find(name);
    return value ? Int32(value->GetInt(preset)) : preset;
  }
  Bool Is(char const* name) const {
    JsonValue const* const value = mStep.Find(name);
    return value && value->GetBool();
  }

  Bool Resize(JsonValue const& size) { return mUser->Resize(Number(size, 0), Number(size, 1)), true; }
  Bool Press(JsonValue const& id) { return mUser->Press(Int32(id.GetInt())); }
  // The list holds the target's number and then its new value. A value that ReadValue refuses does
  // not reach the dialog.
  Bool Set(JsonValue const& goal) {
    GeData value;
    return ReadValue(goal.At(1), value) && mUser->Set(Number(goal, 0), value);
  }
  Bool ChooseMenu(JsonValue const& path) { return mUser->Menu(path.GetText()); }
  Bool Click(JsonValue const& place) {
    return mUser->Mouse(Number(place, 0), Number(place, 1), Number(place, 2), Option("channel", 1),
                        QUALIFIER(Option("qualifier")), Is("twice"));
  }
  // The moves are planned before the click because the drag runs inside it. With "by": [[5, 0],
  // [5, 0]] there are two moves, both with the qualifier of the whole step; without "by" the plan
  // has none.
  Bool Drag(JsonValue const& place) {
    std::vector<MouseStep> moves;
    QUALIFIER const q = QUALIFIER(Option("qualifier"));
    JsonValue const* const by = mStep.Find("by");
    for (Int32 i = 0; by && i < by->GetCount(); ++i) moves.push_back({Number(by->At(i), 0), Number(by->At(i), 1), q});
    HostScript::Get().PlanDrag(std::move(moves), Is("escape"));
    Bool const isDone = Click(place);
    TakePlannedDrag();  // nobody took it: it is not for the next one
    return isDone;
  }
  Bool Turn(JsonValue const& wheel) {
    return mUser->Wheel(Number(wheel, 0), Number(wheel, 1), Number(wheel, 2), Number(wheel, 3));
  }
  Bool Type(JsonValue const& key) {
    HostScript::Get().Key(Int32(key.GetInt()), QUALIFIER(Option("qualifier")));
    return true;
  }
  Bool Wait(JsonValue const& time) { return mUser->Wait(Int32(time.GetInt())), true; }
  Bool Drop(JsonValue const& place);
  Bool Photograph(JsonValue const& goal);

  static Kind const Kinds[];
  JsonValue const& mStep;
  // Set by Play before it calls an action, so the actions use it without a test.
  DialogDriver* mUser = nullptr;
};

// Keys that may stand beside the action. Find refuses a key that is neither here nor in Kinds, so
// a new option has to be added here as well.
constexpr char const* Options[] = {"popup", "channel", "qualifier", "twice", "by", "escape", "node", "file", "colour"};

// The name is also the key under which Play looks up the action's value. The actions rely on
// Find's count check when they index their lists, so a count has to cover the highest index used:
// Turn reads 0 to 3 and has 4.
StepPlayer::Kind const StepPlayer::Kinds[] = {
    {"size", &StepPlayer::Resize, 2}, {"press", &StepPlayer::Press, 0},        {"set", &StepPlayer::Set, 2},
    {"click", &StepPlayer::Click, 3}, {"drag", &StepPlayer::Drag, 3},          {"wheel", &StepPlayer::Turn, 4},
    {"key", &StepPlayer::Type, 0},    {"menu", &StepPlayer::ChooseMenu, 0},    {"drop", &StepPlayer::Drop, 3},
    {"wait", &StepPlayer::Wait, 0},   {"snapshot", &StepPlayer::Photograph, 2}};

// Goes on after the first action it finds, so {"press": 1, "wait": 5} is refused as two things,
// while {"press": 1, "twice": true} passes.
StepPlayer::Kind const* StepPlayer::Find() {
  Kind const* found = nullptr;
  for (Int32 i = 0; i < mStep.GetCount(); ++i) {
    String const name = mStep.GetKey(i);
    auto const kind = std::ranges::find_if(Kinds, [&](Kind const& each) { return name == each.name; });
    if (kind != std::end(Kinds)) {
      if (found) return Fail(mStep, "A step is one thing only."), nullptr;
      if (mStep.At(i).GetCount() != kind->count)
        return Fail(mStep, "\"" + name + "\" has " + IntToString(kind->count) + " values in a list."), nullptr;
      found = kind;
    } else if (std::ranges::none_of(Options, [&](char const* option) { return name == option; })) {
      return Fail(mStep, "\"" + name + "\" is no step."), nullptr;
    }
  }
  if (!found) Fail(mStep, "This is no step.");
  return found;
}

// If several materials share the name, the first one wins. Null if there is no active document.
BaseList2D* FindByName(String const& name) {
  BaseDocument* const document = GetActiveDocument();
  for (BaseMaterial* each = document ? document->GetFirstMaterial() : nullptr; each; each = each->GetNext())
    if (each->GetName() == name) return each;
  return nullptr;
}

// A material by its name, a file or a colour
Bool StepPlayer::Drop(JsonValue const& place) {
  enum Type { Nodes = 201, File, Colour };
  auto const drop = [&](Type type, void* object) {
    return mUser->Drop(Number(place, 0), Number(place, 1), Number(place, 2), type, object);
  };
  // A node goes before a file, and a file before a colour. A name that no material has fails the
  // drop; it does not fall through to the next source.
  if (JsonValue const* const name = mStep.Find("node")) {
    AtomArray nodes;
    BaseList2D* const node = FindByName(name->GetText());
    return node && nodes.Append(node) && drop(Nodes, &nodes);
  }
  if (JsonValue const* const name = mStep.Find("file")) {
    Filename file(name->GetText());
    return drop(File, &file);
  }
  Vector colour;
  JsonValue const* const source = mStep.Find("colour");
  return source && ReadVector(*source, colour) && drop(Colour, &colour);
}

// The picture is owned here and freed on return. No picture, or any result of Save other than 1,
// counts as a failure.
Bool StepPlayer::Photograph(JsonValue const& goal) {
  std::unique_ptr<BaseBitmap> const picture(mUser->Snapshot(Number(goal, 0)));
  Filename const file(goal.At(1).GetText());
  return picture && picture->Save(file, FindFormatOf(file), nullptr, {}) == 1;
}

}  // namespace

Bool CheckStep(JsonValue const& step, String& error) { return StepPlayer(step, error).Find(); }
Bool PlayStep(DialogDriver& user, JsonValue const& step, String& error) { return StepPlayer(step, error).Play(user); }
