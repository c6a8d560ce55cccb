#pragma once

#include <deque>
#include <unordered_map>
#include <vector>

#include "cinema/BaseObject.h"

// One element of an instance object, on the way from it into the linked object.
struct InstanceStep {
  InstanceStep const* outer;  // null: the instance object stands in the document itself
  BaseObject *instance, *linked;
  Matrix element;  // where this element stands
  Matrix toWorld;  // from the linked object's own place to the element
  Int32 index;     // -1 = a single render instance
  Vector colour;
};

enum class RecordType : UChar { Floor = 0, Sky = 1, Sphere = 2, Polygons = 3 };
struct ListedObject {
  BaseObject* object;
  RecordType type;
  InstanceStep const* step = nullptr;  // null: not seen through an instance
  Int32 source = -1;                   // number of the record whose arrays it shares; -1 = has its own
};

enum class ShownIn { Renders, Views };  // which switches of objects and layers hold
namespace ShownMode {
constexpr Int32 On = 0, AsParent = 2;
}

// Lists what a document shows: first everything that stands in the document itself, then what instances show. The
// order is the one in which renderers repeat the walk.
class RayWalk {
 public:
  explicit RayWalk(BaseDocument* document, ShownIn place = ShownIn::Renders);

  std::vector<ListedObject> objects, skies, lights;
  BaseObject *foreground = nullptr, *background = nullptr;

 private:
  void Visit(BaseObject* object, Int32 parentMode, InstanceStep const* step, Bool lightsOnly);
  void List(BaseObject* object, InstanceStep const* step, Bool lightsOnly);
  void ListGeometry(BaseObject* object, RecordType type, InstanceStep const* step);
  void ExpandInstance(BaseObject* object, Int32 mode, InstanceStep const* step, Bool lightsOnly);
  void ApplyStage();

  BaseDocument* mDocument;
  const ShownIn mPlace;
  Bool mInstancePass = false, mHasInstances = false;
  BaseObject* mStage = nullptr;
  std::vector<BaseObject*> mPath;                       // objects being visited, against circles of links
  std::unordered_map<BaseObject const*, Int32> mFirst;  // number of the record with the object's own arrays
  std::deque<InstanceStep> mSteps;
};

Bool IsShown(BaseObject const* object, BaseDocument const* document,
             ShownIn place);                     // its own switches and its layer's
BaseObject* GetAbove(BaseObject const* object);  // the parent, at the top of a cache its generator
// The sphere that a mesh in its cache stands for, when that sphere asks to be rendered as an exact one; else null.
BaseObject* GetExactSphere(BaseObject const* mesh);
