#pragma once

#include "cinema/Forward.h"
#include "foundation/String.h"
#include "nubrix/Forward.h"

// How far a render is, in the user's words.
namespace Kestal::Nubrix::RenderCourse {

// "Pass 34 of 80, 0:41" or "Pass 34, no limit, 0:41", and of one that is over "80 passes, 0:41". Empty before the core
// has begun.
String describe(RenderSession const&, bool isOver);
// The same or any other status for the host, which also says when only regions are rendered.
::String toHostStatus(String const&, RenderSession const&);
// In the picture viewer, beside a picture that a render region leaves black around it. Null: there is none.
void offerWholePicture(RenderSession const&, BaseBitmap*);
// Both, for a picture that is over
void label(BaseBitmap&, RenderSession const&);

}
