#pragma once

#include <string>

#include "cinema/Filename.h"

constexpr Int32 MessageToClient = 300002188;  // of the host to the plug-ins of a client: the server's words

// Did a host start this process as its client, and make the folder for it? Then the folder goes with the client. Nobody
// else may lose one so: whoever tries --net-client by hand names a folder of their own.
Bool IsClientOfHost(Filename const& folder);

// The standard input and output of a client process are the line to its server. First of all: from then on, whatever is
// printed goes where errors go. A server on another machine may vanish without a word: then the client ends after a
// minute of silence.
void TakeClientLine(Bool isFromElsewhere);
// Why a library of ours cannot be loaded here; empty: all can. Some are loaded when a picture needs them: a client
// would find out when it has rendered for nothing, or leave clouds out of its part.
std::string FindMissingLibrary();
// The life of a client process: renders what its server sends, until that is gone. On the main thread, after the
// plug-ins have started.
void RunClientHost();
