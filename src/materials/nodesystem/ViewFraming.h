#pragma once

#include "materials/nodesystem/NodeSystemUiNode.h"

// Which part of its graph a view of the node editor shows, in an area of so many pixels. An empty box changes nothing.
namespace Kestal::Nubrix::NodeSystem {

void frameBox(NodeSystemUiNode& view, Box const&, Vector2 area);   // as large as it fits
void revealBox(NodeSystemUiNode& view, Box const&, Vector2 area);  // unless all of it can be seen: in the middle

}
