#pragma once

#include <memory>

#include "cinema/NetRender.h"

// The machine of the render network that this thread speaks for, and every C4DThread that it starts. Null: the
// process's own.
void SetThreadMachine(std::shared_ptr<NetRenderService>);
std::shared_ptr<NetRenderService> GetThreadMachine();
