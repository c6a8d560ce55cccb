#pragma once

#include "Dice.h"
#include "cinema/BaseObject.h"
#include "cinema/BaseTag.h"

// Random contents that are no parameters: points, polygons, instances, and what tags hold of them. Nothing for other
// kinds of nodes.
void fillGeometry(Dice&, BaseObject&);
void fillTag(Dice&, BaseTag&, BaseObject const& owner);
