#pragma once

#include <functional>
#include <string>
#include <vector>

#include "cinema/BaseBitmap.h"
#include "cinema/BaseDocument.h"
#include "cinema/Render.h"

// The host runs during all tests of this program, with one renderer registered: the test engine. It notes what it is
// asked, and leaves the work to the running test.
struct TestEngine {
  static constexpr Int32 type = 9990001;
  std::function<Int32(VideoPostStruct const&)> execute;  // result of every phase call; none: 0
  std::function<void(Render*)> allocateBuffers;
  std::vector<std::string> calls;  // "start", "3 open", "3 close" …
};
TestEngine& GetTestEngine();

struct DocumentFreeing {
  void operator()(BaseDocument* document) const { BaseList2D::Free(document); }
};
using DocumentPointer = std::unique_ptr<BaseDocument, DocumentFreeing>;
DocumentPointer Parse(std::string const& json);  // fails the test when the text is no document

// An empty folder for the files of one test.
std::string MakeTestFolder();
