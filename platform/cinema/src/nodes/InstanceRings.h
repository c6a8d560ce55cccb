#pragma once

#include <unordered_map>
#include <vector>

#include "cinema/BaseObject.h"

// What instances show when they show each other. Each object is looked at once in an evaluation, also when a thousand
// instances show it.
class InstanceRings {
 public:
  // Null: nothing, or it would show itself. Instances that add nothing of their own are passed over, so a chain of a
  // thousand costs no more than one.
  BaseObject* FindShown(BaseObject& instance);

 private:
  struct Place {
    Int32 order = 0;            // in which it was found
    Int32 earliest = 0;         // order of the first object that it leads back to
    Int32 ring = 0;             // 0: it does not show itself
    Bool isOpen = true;         // its ring may still grow
    BaseObject* end = nullptr;  // what stands for it
  };
  void Explore(BaseObject& first);
  void Close(BaseObject& first);
  BaseObject* PassOver(BaseObject& target);
  Bool LiesIn(Int32 ring, BaseObject& instance) const;
  Place const* Find(BaseObject* object) const;

  std::unordered_map<BaseObject*, Place> mPlaces;
  std::vector<BaseObject*> mOpen;
  Int32 mRings = 0;
};
