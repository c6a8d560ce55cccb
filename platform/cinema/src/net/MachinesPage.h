#pragma once

#include <vector>

#include "cinema/String.h"

// The page of the preferences for Team Render: other machines that help, by the commands that run one there, a line
// each (NetLoopback::CallMachines).
void RegisterMachinesPage();
std::vector<String> GetListedMachines();
