#pragma once

#include "cinema/HyperFile.h"
#include "nubrixcore/FrameBuffer.h"
#include "renderer/tr/ReceivedNetworkMessage.h"

namespace Kestal::Nubrix::TeamRender {

// A client's whole frame buffer as it comes in, packet after packet.
class ReceivedResult {
 public:
  struct Unusable : Exception {
    using Exception::Exception;
  };
  // Packets come one after another; one that is there already changes nothing. Throws Unusable with what is wrong with
  // them, and another Exception when there is no room for them.
  void append(ReceivedNetworkMessage const&, int64_t largestSize);
  bool isComplete() const { return mIsComplete; }
  // What is complete. Packets of it that come again are still known, and others are refused until it is merged: nobody
  // may fill the memory meanwhile.
  ReceivedResult take() { return std::move(*this); }
  void noteMerged();
  Expected<MergeResult> accumulateTo(IFrameBuffer&) const;

 private:
  ByteBuffer mBytes;
  int64_t mSize = 0;  // bytes, also when they are taken
  int mNumber = 0;    // of the client's results; 0: it does not count them
  bool mIsComplete = false;
};

}
