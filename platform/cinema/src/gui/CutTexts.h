#pragma once

#include <vector>

#include "cinema/String.h"

class QWidget;

// The texts in a part of a window that have too little room to be read whole. What the user has typed does not count.
std::vector<String> FindCutTexts(QWidget const& part);
