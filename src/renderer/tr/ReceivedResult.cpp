#include "renderer/tr/ReceivedResult.h"

#include <algorithm>
#include <memory>

#include "kestal/FileUtils.h"
#include "renderer/tr/NetworkMessageData.h"
#include "utils/IoUtils.h"

namespace Kestal::Nubrix::TeamRender {

ReceivedResult::File::~File() {
  if (stream.isOpen()) try {
      stream.close();
    } catch (Exception const&) {}
  Io::removeFile(path);
}

void ReceivedResult::append(ReceivedNetworkMessage const& message, int64_t largestSize) {
  if (!message.readBinaryData()) throw Unusable("missing data in received message");
  BaseContainer const* const metadata = message.metadata();
  int const number = metadata ? metadata->GetInt32(ArbitratedProtocol::RESULT_NUMBER) : 0;
  bool const isCounted = number != 0, isSame = isCounted && number == mNumber;
  if (isSame && message.getOffset() < mSize) return;
  if (!isSame && message.getOffset() == 0) {
    if (mIsComplete) throw Unusable("the result before it is not merged yet");
    *this = ReceivedResult();
    mNumber = number;
  }
  if (number != mNumber || message.getOffset() != mSize) throw Unusable("a packet before it is missing");
  if (message.getBinarySize() > largestSize - mSize) throw Unusable("no picture of this size has so many data");
  write(message);
  mSize += message.getBinarySize();
  mIsComplete = message.isLast();
}

void ReceivedResult::write(ReceivedNetworkMessage const& message) {
  if (!mFile && message.isLast()) {
    mMemory = makeAutoPtr<Io::MemoryOutputStream>();
  } else if (!mFile) {
    Expected<Io::Path> const path = createTemporaryC4DFile();
    if (!path) throw Exception("cannot initialize temporary result file: " + path.error());
    mFile = makeAutoPtr<File>(*path);
    mFile->stream.open(*path, Io::OpenFlag::Write);
  }
  Io::SeekableBinaryOutputStream& target =
      mFile ? static_cast<Io::SeekableBinaryOutputStream&>(mFile->stream) : *mMemory;
  constexpr int64_t PIECE = 1 << 20;
  auto const piece = std::make_unique_for_overwrite<uint8_t[]>(PIECE);
  while (int64_t const count = message.readBinaryData()->read(piece.get(), PIECE)) target.write(piece.get(), count);
}

ReceivedResult ReceivedResult::take() {
  ReceivedResult taken = std::move(*this);
  mIsComplete = false;
  return taken;
}

Expected<MergeResult> ReceivedResult::accumulateTo(IFrameBuffer& frame) const try {
  if (mFile) {
    mFile->stream.close();
    return frame.merge(mFile->path);
  }
  if (!mMemory) return String("data stream is closed");
  Io::MemoryInputStream stream(mMemory->getData(), mMemory->getWrittenLength());
  return frame.merge(stream);
} catch (std::exception const& failure) { return String::fromUtf8(failure.what()); }  // also without memory

}
