#pragma once

#include "cinema/AtomArray.h"

class QWidget;

// The manager that shows the parameters of what is selected. It is a window of its own until another one takes the
// widget in.
QWidget& GetAttributeManagerWidget();
void FollowSelection();      // what is selected may have changed
AtomArray GetShownNodes();   // in it; also those of the render settings, which no document selects
void EndAttributeManager();  // before plug-ins end
