/*
 * Joins the packets of one client's result, which must come without gaps. Number and offset tell a
 * repeated packet, the next one and the start of another result apart. The size goes on counting
 * after take() has moved the bytes away, so repeats are still recognized until noteMerged lets the
 * next result in.
 */
#include "renderer/tr/ReceivedResult.h"

#include "renderer/tr/NetworkMessageData.h"

namespace Kestal::Nubrix::TeamRender {

void ReceivedResult::append(ReceivedNetworkMessage const& message, int64_t largestSize) {
  if (!message.getBinaryData()) throw Unusable("missing data in received message");
  BaseContainer const* const metadata = message.metadata();
  int const number = metadata ? metadata->GetInt32(ArbitratedProtocol::RESULT_NUMBER) : 0;
  bool const isCounted = number != 0, isSame = isCounted && number == mNumber;
  // With 300 bytes there, packets of the same result at 0 or 200 are dropped, and one at 300 is
  // appended. Number 0 is never the same, so there offset 0 means a new start.
  if (isSame && message.getOffset() < mSize) return;
  if (!isSame && message.getOffset() == 0) {
    if (mIsComplete) throw Unusable("the result before it is not merged yet");
    *this = ReceivedResult();
    mNumber = number;
    // Growing would copy it, and need twice the memory for a moment. What is not filled costs nothing.
    if (!message.isLast() && !(mBytes.Resize(largestSize) && mBytes.Resize(0))) throw OutOfMemoryException();
  }
  if (number != mNumber || message.getOffset() != mSize) throw Unusable("a packet before it is missing");
  // Subtracted rather than added, so that a huge size cannot overflow the sum.
  if (message.getBinarySize() > largestSize - mSize) throw Unusable("no picture of this size has so many data");
  if (!mBytes.Append(message.getBinaryData(), message.getBinarySize())) throw OutOfMemoryException();
  mSize += message.getBinarySize();
  mIsComplete = message.isLast();
}

// The client may have begun anew and sent another one.
void ReceivedResult::noteMerged() {
  // Bytes that are still here have not been taken, so they stay complete.
  if (mBytes.GetSize() == 0) mIsComplete = false;
}

Expected<MergeResult> ReceivedResult::accumulateTo(IFrameBuffer& frame) const try {
  if (mBytes.GetSize() == 0) return String("there are no data");
  return frame.merge(mBytes.GetData(), mBytes.GetSize());
} catch (std::exception const& failure) { return String::fromUtf8(failure.what()); }  // also without memory

}
