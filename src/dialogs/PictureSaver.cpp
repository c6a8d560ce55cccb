#include "dialogs/PictureSaver.h"

#include "dialogs/WxFrameBuffer.h"
#include "foundation/StringUtils.h"
#include "renderer/RenderSession.h"
#include "renderer/utils/FrameBufferHandler.h"

namespace Kestal::Nubrix {

namespace {

using Writing = Function<bool()>;

// While one is there, no render begins another picture.
class PictureReader : public Noncopyable {
 public:
  explicit PictureReader(SharedPtr<RenderSession> const& session) : mSession(session) {
    mSession->frameBufferHandler.beginReading();
  }
  ~PictureReader() { mSession->frameBufferHandler.endReading(); }

 private:
  SharedPtr<RenderSession> const mSession;
};

// Up to this size all passes are copied at once, so that the next render need not wait for the disk.
bool fitsIntoMemory(IFrameBuffer const& frame, Stack<PictureSaver::File> const& files) {
  constexpr int64_t MOST_BYTES = int64_t(3) << 30;
  Pixel const size = frame.getSize();
  int64_t bytes = 0;
  for (PictureSaver::File const& file : files)
    bytes += int64_t(size.x) * size.y * (file.info.saver ? 5 << file.info.depth : int(sizeof(Rgb)));
  return bytes <= MOST_BYTES;
}

void saveAll(std::unique_ptr<PictureReader> reader, IFrameBuffer const& frame, Stack<PictureSaver::File> const& files,
             std::thread& former, PictureSaver::Tell const& tell) {
  auto const read = [&](PictureSaver::File const& file) {
    return BitmapSaveDialog::prepareImage(WxFrameBuffer::getImageData(frame, file.channel, file.withEffects),
                                          file.info);
  };
  Stack<Writing> prepared;
  if (fitsIntoMemory(frame, files)) {
    for (PictureSaver::File const& file : files) prepared.push_back(read(file));
    reader.reset();
  }
  if (former.joinable()) former.join();

  int saved = 0;
  for (; saved < files.size(); ++saved) {
    PictureSaver::File const& file = files[saved];
    String const name = file.info.path.getFileName();
    tell(files.size() == 1 ? "Saving " + name
                           : "Saving " + toStr(saved + 1) + " of " + toStr(files.size()) + ": " + name,
         false);
    Writing const write = saved < prepared.size() ? std::exchange(prepared[saved], {}) : read(file);
    if (!write()) break;
  }
  String const all = files.size() == 1 ? files[0].info.path.getFileName() : toStr(files.size()) + " files";
  if (saved == files.size())
    tell("Saved " + all, true);
  else
    tell(files.size() == 1 ? all + " was not saved" : "Only " + toStr(saved) + " of " + all + " were saved", true);
}

}

void PictureSaver::save(SharedPtr<RenderSession> const& session, Stack<File> files, Tell tell) {
  auto const former = std::make_shared<std::thread>(std::move(mThread));
  auto reader = std::make_unique<PictureReader>(session);
  IFrameBuffer const& frame = session->core->getFrameBuffer();
  mThread =
      std::thread([former, &frame, files = std::move(files), tell = std::move(tell),
                   reader = std::move(reader)]() mutable { saveAll(std::move(reader), frame, files, *former, tell); });
}

void PictureSaver::finish() {
  if (mThread.joinable()) mThread.join();
}

}
