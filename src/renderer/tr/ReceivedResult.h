#pragma once

#include "foundation/AutoPtr.h"
#include "kestal/Streams.h"
#include "nubrixcore/FrameBuffer.h"
#include "renderer/tr/ReceivedNetworkMessage.h"

namespace Kestal::Nubrix::TeamRender {

// A client's whole frame buffer as it comes in: one packet stays in memory, several gather in a file.
class ReceivedResult {
 public:
  struct Unusable : Exception {
    using Exception::Exception;
  };
  // Packets come one after another; one that is there already changes nothing. Throws Unusable with what is wrong with
  // them, and another Exception when there is no room for them.
  void append(ReceivedNetworkMessage const&, int64_t largestSize);
  bool isComplete() const { return mIsComplete; }
  ReceivedResult take();  // what is complete; packets of it that come again are still known
  Expected<MergeResult> accumulateTo(IFrameBuffer&) const;

 private:
  struct File : Noncopyable, KestalAllocated {
    explicit File(Io::Path path) : path(std::move(path)) {}
    ~File();
    Io::Path const path;
    Io::FileOutputStream stream;
  };
  void write(ReceivedNetworkMessage const&);

  AutoPtr<File> mFile;
  AutoPtr<Io::MemoryOutputStream> mMemory;
  int64_t mSize = 0;  // bytes
  int mNumber = 0;    // of the client's results; 0: it does not count them
  bool mIsComplete = false;
};

}
