#include "cinema/PrefsLib.h"

#include "cinema/BasePlugin.h"
#include "cinema/C4DThread.h"

namespace {

Int32 gShownPage = 0;  // 0: the preferences are closed

}  // namespace

Bool PrefsLib::OpenDialog(Int32 page) {
  if (!FindPlugin(page, PluginType::PrefsPage)) return false;
  gShownPage = page;
  return true;
}

void PrefsLib::Close() { gShownPage = 0; }
Int32 PrefsLib::GetPage() { return gShownPage; }
