#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "cinema/HostScript.h"
#include "cinema/Json.h"

// The host's side of HostScript: whatever the user would see goes through here. Any thread.

// Turns the script's answer into what a user could have given; an empty value when no user could.
using AnswerCheck = std::function<GeData(GeData const& given)>;

// Shows something that wants an answer. What the script leaves open goes to the person at the screen, if somebody is
// there (Boxes.h). Empty value: dismissed, as always in a host without an interface.
GeData AskUser(Ask kind, UiEvent shown, AnswerCheck const& check, std::function<GeData()> const& askPerson);
void ShowToUser(UiEvent shown);     // something that wants none
void SetShownCursor(Int32 cursor);  // what GetCursor answers; main thread

// The drag that the script has planned for the mouse; empty when none is.
struct PlannedDrag {
  std::vector<MouseStep> steps;
  Bool escapes = false;
};
std::optional<PlannedDrag> TakePlannedDrag();
void ForgetPlannedDrop();

// What a user does in a dialog, as script files tell it: { "click": [1012, 320, 240] }. The host goes on afterwards.
// False: it is no such step, or no user could do it; the error says which.
Bool CheckStep(JsonValue const& step, String& error);
Bool PlayStep(DialogDriver& user, JsonValue const& step, String& error);
