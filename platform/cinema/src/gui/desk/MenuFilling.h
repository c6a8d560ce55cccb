#pragma once

#include "cinema/BaseContainer.h"

class QMenu;
class QMenuBar;

// The host's menu resources as menus of Qt. Names, icons and states of commands are asked each time a menu opens.
void FillMenuBar(QMenuBar& bar, String const& resource);  // instead of what stands in it
void FillMenu(QMenu& menu, BaseContainer const& resource);
