#pragma once

#include "materials/nodesystem/NodeSystemUiNode.h"

// Connections are links of materials and shaders. A shader lies in what links to it; where several need it, each has an
// instance of a shared one. The caller has stopped the host's threads. Main thread.
namespace Kestal::Nubrix::NodeSystem {

void createConnection(ConnectionInfo const&, UndoHandle&);  // takes the place of another one
void rewireConnection(ConnectionInfo const& from, ConnectionInfo const& to, UndoHandle&);  // same source
void removeConnection(ConnectionInfo const&, UndoHandle&, bool makesRoom = false);         // for another one there

}
