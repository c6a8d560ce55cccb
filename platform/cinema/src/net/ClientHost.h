#pragma once

#include "cinema/Filename.h"

constexpr int ClientSocket = 3;               // where a client process finds its connection
constexpr Int32 MessageToClient = 300002188;  // of the host to the plug-ins of a client: the server's words

// Did a host start this process as its client, and make the folder for it? Then the folder goes with the client. Nobody
// else may lose one so: whoever tries --net-client by hand names a folder of their own.
Bool IsClientOfHost(Filename const& folder);

// The life of a client process: renders what its server sends, until that is gone. On the main thread, after the
// plug-ins have started.
void RunClientHost();
