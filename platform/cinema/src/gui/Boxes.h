#pragma once

#include <vector>

#include "cinema/GeData.h"
#include "cinema/String.h"
#include "cinema/Vector.h"

class QWidget;

// How the host asks the person at the screen: boxes that wait for them while the main loop runs on. Answers have the
// form that a script gives them in; empty: dismissed. Main thread; only when IsSomebodyThere.
namespace Boxes {
GeData Tell(String const& text, Int32 icon);  // GeOutString's
GeData AskYesOrNo(String const& text);
GeData AskWhich(String const& text, std::vector<String> const& answers);
GeData AskText(String const& text);
GeData AskColor(Vector const& start);
// As FileSelect. Shown are files with one of the wanted suffixes (".png, .jpg"), and all others on demand.
GeData AskFile(Filename const& start, Int32 mode, String const& title, String const& suffix, String const& wanted = {});
GeData Choose(BaseContainer const& menu, Int32 x, Int32 y);  // in a pop-up menu: the entry's id
int GetTitleWidth(QWidget const&);                           // that a window needs to show all of its title
}
