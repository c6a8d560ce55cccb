#pragma once

#include <string>
#include <unordered_map>

#include "cinema/BaseDocument.h"
#include "cinema/src/FileStamp.h"
#include "cinema/src/NodeCore.h"

// What the next save of a document needs to know of its file, and the user of one that has none yet.
struct DocumentSource {
  Int32 number = 0;  // "Untitled 2"; 0: not yet seen
  FileStamp stamp;   // when it was last read or written here
  // The names that the file gives nodes for links. Undo keeps the markers.
  std::unordered_map<GeMarker, std::string, NodeCore::MarkerHash> ids;
};
DocumentSource& SourceOf(BaseDocument&);  // copies of a document have none
