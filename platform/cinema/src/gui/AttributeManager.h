#pragma once

class QWidget;

// The manager that shows the parameters of what is selected. It is a window of its own until another one takes the
// widget in.
QWidget& GetAttributeManagerWidget();
void FollowSelection();      // what is selected may have changed
void EndAttributeManager();  // before plug-ins end
