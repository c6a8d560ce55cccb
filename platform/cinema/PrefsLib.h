#pragma once

#include "cinema/Types.h"

namespace PrefsLib {
Bool OpenDialog(Int32 page);
void Close();
Int32 GetPage();
AttributePanel* GetPanel();
}
