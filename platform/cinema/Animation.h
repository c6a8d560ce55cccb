#pragma once

#include <vector>

#include "cinema/BaseList2D.h"
#include "cinema/BaseTime.h"

// What moves parameters of a node: a curve of keys for each of them. The document writes the values when its time
// changes. Undo steps of a node cover its curves.
struct AnimationKey {
  BaseTime time;
  GeData value;
};
struct AnimationCurve {
  DescID id;
  std::vector<AnimationKey> keys;  // by time
};

std::vector<AnimationCurve> const& GetAnimation(BaseList2D const&);  // valid until the next edit
void SetAnimation(BaseList2D&, std::vector<AnimationCurve>);         // in place of all that it had
// Makes a key of what the user has edited, where that is animated; otherwise its curves would take it back at once.
void KeepAsKeys(BaseList2D&, Int32 parameter, BaseTime const& now);
// An object that has got another parent stays where it stood in the world, at all times if its position is animated. If
// it is turned or scaled by keys, too, a parent that is turned or scaled takes all of its way along.
void KeepPlace(BaseObject&, BaseObject const* formerParent);
