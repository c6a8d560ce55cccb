/*
 * Looks up by id why a parameter can't be expected to matter in the scenes, in a fixed table of id
 * ranges. In bench/Controls.cpp, `compare` renders no picture for an id that has a row here, and
 * `main` counts it as explained and doesn't list it. Both test only whether a text was found, so
 * the wording serves readers of the table. A row silences its whole range, so it should reach no
 * further than its reason does.
 */
#pragma once

#include "cinema/Types.h"

// What parameters need for showing that the scenes of bench_Controls lack.
namespace {

struct Reason {
  // Both ends belong to the range, so a single id is written twice, as in {2129, 2129}.
  Int32 first, last;  // ids
  char const* text;
};
// The rows need no order, since the search goes through them one by one: {4910, 4910} stands
// behind {9044, 9044} and is still found.
constexpr Reason REASONS[] = {
    {900, 999, "the host's own: names, places and layers"},
    {2129, 2129, "the window"},
    {2133, 2133, "the light, without which all else is still"},
    {2141, 2143, "kept for cores with light caches"},
    {2146, 2146, "kept for cores with light caches"},
    {2166, 2169, "interactive renders"},
    {2175, 2175, "displacement finer than these pictures"},
    {2313, 2313, "the camera has its own"},
    {2404, 2418, "kept for cores with light caches"},
    {2503, 2503, "longer renders"},
    {2514, 2514, "render passes"},
    {2601, 2601, "the camera has its own"},
    {2620, 2621, "each of the two ends the other"},
    {2646, 2646, "both sizes of glare, which are alike when new"},
    {2662, 2662, "curves with handles"},
    {2664, 2664, "curves with handles"},
    {2666, 2666, "curves with handles"},
    {2668, 2668, "curves with handles"},
    {2712, 2712, "a second render"},
    {2801, 2804, "Team Render"},
    {2915, 2915, "volumes"},
    {2921, 2921, "speed"},
    {2924, 2924, "speed"},
    {2925, 2929, "older documents, and those of other renderers"},
    {2931, 2933, "longer renders"},
    {2941, 2941, "kept: the core chooses by itself"},
    {2944, 2944, "uneven skies"},
    {2971, 2974, "interactive renders"},
    {2981, 2985, "kept for cores with photons"},
    {3025, 3025, "regions that are drawn"},
    {4050, 4099, "the viewport"},
    {4207, 4207, "caustics"},
    {4220, 4240, "render passes, and conversion by a button"},
    {6126, 6126, "another unit for the same value"},
    {6135, 6136, "the viewport, and caustics"},
    {6230, 6230, "lists"},
    {7003, 7003, "the viewport"},
    {7031, 7031, "a mirror that shows the sun"},
    {7033, 7035, "caustics, and the viewport"},
    {7130, 7130, "lists"},
    {9017, 9017, "a choice for the number beside it"},
    {9044, 9044, "tone mapping of the camera's own"},
    {4910, 4910, "the viewport"},
    {11060, 11060, "bodies that shade themselves"},
    {11080, 11080, "lists of objects that have children"},
    {11115, 11115, "bumps"},
    {11280, 11280, "lists"},
    {11510, 11510, "images seen from close by"},
    {11521, 11521, "a choice for the number beside it"},
    {11551, 11552, "the host's materials, and numbers"},
    {11562, 11562, "several files"},
    {11614, 11614, "a look-up table"},
    {12103, 12146, "rows without a material"},
    {12170, 12249, "rows without a material"},
    {12311, 12311, "objects with buffer ids"},
    {13100, 13100, "previews: renders show a plain material"},
    {17009, 17011, "the viewport"},
    {17052, 17053, "the viewport"},
    {17204, 17204, "smoke that moves"},
    {17304, 17304, "a colour that is not white"},
    {17311, 17311, "the gradient in the menu before it"},
    {17404, 17404, "a colour that is not white"},
    {21109, 21109, "another name for the same value"},
    {23005, 23005, "values above 100 %"},
    {23020, 23020, "rows that are not shown"},
    {23100, 23100, "one is always shown"},
    {23111, 23111, "rows that are not shown"},
    {24020, 24020, "rows that are not shown"},
    {24100, 24100, "one is always shown"},
    {24111, 24111, "rows that are not shown"},
    {25010, 25010, "more materials and ids"},
    {25110, 25199, "more objects: chance gives some rows to none of these"},
    {990010, 990010, "the viewport"},
    {1001068, 1001069, "the host's own textures"},
};

// Returns the text of the first row that holds the id, or null. 2142 lies within {2141, 2143} and
// gets its text; 2134 lies between {2133, 2133} and {2141, 2143} and gets null.
char const* findReason(Int32 id) {
  for (Reason const& reason : REASONS)
    if (id >= reason.first && id <= reason.last) return reason.text;
  // Null lets `compare` render the change, and lets `main` list it if it never gave a picture of
  // its own.
  return nullptr;
}

}
