#pragma once

#include "cinema/Types.h"

constexpr int ClientSocket = 3;               // where a client process finds its connection
constexpr Int32 MessageToClient = 300002188;  // of the host to the plug-ins of a client: the server's words

// The life of a client process: renders what its server sends, until that is gone. On the main thread, after the
// plug-ins have started.
void RunClientHost();
