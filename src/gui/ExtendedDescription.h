#pragma once

#include "cinema/Description.h"

namespace Kestal::Nubrix {

// Two of the plug-in's GUIs draw the names of their parameters themselves. These names move to entries of their own, so
// that the host draws no label in front of them. The bar of a group gets an icon behind which its parameters are
// explained. To be called when all is named and hidden as it shall be. False: there is no description.
Bool handleExtendedDescription(Description* description);

namespace ExtendedKey {
constexpr Int32 ShortName = 9998, Name = 9999;
}
::String getExtendedName(BaseContainer const& settings);  // of the parameter that a GUI is made for

}
