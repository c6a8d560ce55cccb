#pragma once

#include "cinema/Forward.h"

class QPixmap;

// Pictures of nodes for the host's windows: of materials their preview, of shaders what they show, of everything else
// the icon of its type. Squares of the size in pixels; empty: nothing to show yet, a later event brings it.
QPixmap PictureOf(BaseList2D& node, int size);
void ForgetNodePictures();  // before the interface ends
