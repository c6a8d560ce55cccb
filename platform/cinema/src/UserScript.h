#pragma once

#include <functional>

#include "cinema/HostScript.h"

// The host's side of HostScript: whatever the user would see goes through here. Any thread.

// Turns the script's answer into what a user could have given; an empty value when no user could.
using AnswerCheck = std::function<GeData(GeData const& given)>;

// Shows something that wants an answer. Empty value: dismissed, as always in a host without an interface.
GeData AskUser(Ask kind, UiEvent shown, AnswerCheck const& check);
void ShowToUser(UiEvent shown);  // something that wants none
