#pragma once

#include "nubrix/Forward.h"

struct VideoPostStruct;

// Renders that go well, but not to the picture that their user expects: each says why; a film says it once.
// Interactive ones only help with daylight, previews say nothing.
namespace Kestal::Nubrix::RenderWarnings {

// At the start: render passes that come to nothing. `isShown`: the user sees them, saved or not.
void warnOfLostPasses(RenderSession const&, VideoPostStruct const&, bool isShown);
// Before the core renders without a limit: of a film that the user has started it would never get to the next frame.
void warnOfEndlessFilm(RenderSession const&);
// Once the host has its render view of a frame: materials whose translucency lets no light through.
void warnOfSolidTranslucency(RenderSession const&);
// The same: render instances whose relief a camera projects.
void warnOfSharedRelief(RenderSession const&);
// While the core renders, or after it: a scene without light. False: it is too early to tell.
bool warnOfDarkness(RenderSession const&);
// From the first pass on: a picture that is too bright to show anything, as daylight makes it. False: as above.
bool warnOfWhiteness(RenderSession const&);
// After a render: a picture that has light, and yet hardly anything but black.
void warnOfUnderexposure(RenderSession const&);

}
