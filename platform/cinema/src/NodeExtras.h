#pragma once

#include <list>
#include <memory>

#include "cinema/src/NodeCore.h"

// A node that is told of events at another one. Lists keep their links in place, so copies can re-point them later.
struct Watcher {
  BaseLink receiver;
  Int32 event = 0, flags = 0;
  BaseContainer settings;
};

struct DocumentSource;
struct BaseList2D::Extras {
  GeMarker layer;  // all zero: none
  std::list<Watcher> watchers;
  std::vector<NodeCore::Curve> curves;
  Int32 partsBelow = 0;                    // NodeCore::Part
  std::shared_ptr<DocumentSource> source;  // of a document; stays with this very node
};
