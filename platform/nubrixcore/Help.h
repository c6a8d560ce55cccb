#pragma once

#include "nubrixcore/Settings.h"
#include "nubrixcore/Stats.h"

namespace Kestal {
namespace Nubrix {
String getRenderStampPlaceHolderHelp(String const& prefix, String const& separator, String const& end);
// per token: prefix token separator description end
String getVfbTitlePlaceHolderHelp(String const& prefix, String const& separator, String const& end);
// longest token first, unknown ones stay
String expandPlaceholders(StringView, ISettings const&, IStats const&, Pixel size, float zoom);
}
void chFileAdd(String const& path);  // list of files named in crash reports
Stack<String> getChFiles();
}
