#pragma once

#include "conversion/scene/Conversion.h"
#include "conversion/scene/definitions/Document.h"
#include "kestal/Environment.h"

namespace Conversion {

// Converts one node of a document. The scene converter runs all tasks, many at a time on any thread, and then applies
// them one after the other. They live until the document's jobs have run.
class Task : public Kestal::Noncopyable {
 public:
  explicit Task(Document& document) : mDocument(document) {}
  virtual ~Task() = default;
  virtual void run() = 0;    // reads the document, fills and saves definitions of new nodes
  virtual void apply() = 0;  // edits the document; must not wait for the main thread

 protected:
  Document& mDocument;
};

// What a new node is called after its source. Developers see that it was converted.
inline ::String getConvertedName(::String const& source) {
  return Kestal::isDevelopmentEnviro() ? source + " converted" : source;
}

}
