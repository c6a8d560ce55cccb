/*
 * Saves render passes, or the whole state of a frame buffer, on a queue, so that the caller need
 * not wait for the disk. Both ways go through start, which marks the frame buffer as being read,
 * counts the job and hands it to the queue. The mark travels with the job and ends when its last
 * owner lets go of it. Progress goes through one function that stores the text, lowers the count
 * at the end and tells the caller. Each job therefore has to report its end exactly once, whether
 * it succeeded or not.
 */
#include "dialogs/PictureSaver.h"

#include <atomic>
#include <future>
#include <system_error>
#include <thread>
#include <vector>

#include "dialogs/WxFrameBuffer.h"
#include "foundation/StringUtils.h"
#include "renderer/RenderSession.h"
#include "renderer/utils/FrameBufferHandler.h"
#include "utils/Logging.h"

namespace Kestal::Nubrix {

namespace {

using Writing = Function<bool()>;

// Ties beginReading and endReading to a lifetime, so that each way out of a job ends the reading.
// It also keeps the session, and with it the frame buffer handler, alive until then.
class PictureReader : public Noncopyable {
 public:
  explicit PictureReader(SharedPtr<RenderSession> const& session) : mSession(session) {
    mSession->frameBufferHandler.beginReading();
  }
  ~PictureReader() { mSession->frameBufferHandler.endReading(); }

 private:
  SharedPtr<RenderSession> const mSession;
};

// Up to this size all render passes are read at once, so that the next render need not wait for the disk.
bool fitsIntoMemory(IFrameBuffer const& frame, Stack<PictureSaver::File> const& files) {
  // A depth value of 2 counts 5 << 2 = 20 bytes a pixel. At 4000 by 2000 that is 160 million bytes
  // a file, so 20 files stay within the limit of 3221225472 and 21 do not. Multiplying in 64 bits
  // keeps large sizes from overflowing.
  constexpr int64_t MOST_BYTES = int64_t(3) << 30;
  Pixel const size = frame.getSize();
  int64_t bytes = 0;
  for (PictureSaver::File const& file : files)
    bytes += int64_t(size.x) * size.y * (file.info.saver ? 5 << file.info.depth : int(sizeof(Rgb)));
  return bytes <= MOST_BYTES;
}

void saveAll(std::shared_ptr<void> hold, IFrameBuffer const& frame, Stack<PictureSaver::File> const& files,
             PictureSaver::Tell const& tell) {
  // One thread reads, this one writes.
  std::vector<std::packaged_task<Writing()>> readings;
  std::vector<std::future<Writing>> prepared;
  for (PictureSaver::File const& file : files) {
    // The tasks refer to frame and file without copying them, so files must not change or go away
    // until the last task has run.
    readings.emplace_back([&frame, &file] {
      return BitmapSaveDialog::prepareImage(WxFrameBuffer::getImageData(frame, file.channel, file.withEffects),
                                            file.info);
    });
    prepared.push_back(readings.back().get_future());
  }
  std::thread ahead;
  std::atomic<bool> hasFailed{false};
  // Letting go of hold after the last reading ends the read mark while files are still being
  // written. When everything runs on one thread, hold lasts until this function returns. A failed
  // write stops further reading early.
  auto const readAll = [&] {
    for (size_t i = 0; i < readings.size() && !hasFailed; ++i) readings[i]();
    hold.reset();
  };
  try {
    if (fitsIntoMemory(frame, files)) ahead = std::thread(readAll);
  } catch (std::system_error const&) {}  // there is no other thread: this one does both

  int saved = 0;
  for (; saved < files.size() && !hasFailed; ++saved) {
    Kestal::String const name = files[saved].info.path.getFileName();
    tell(files.size() == 1 ? "Saving " + name
                           : "Saving " + toStr(saved + 1) + " of " + toStr(files.size()) + ": " + name,
         false);
    // Without a second thread each image is read just before it is written, so they do not pile up
    // in memory.
    if (!ahead.joinable()) readings[size_t(saved)]();
    try {
      // Waits until the image is prepared, then calls the writing it returned. An exception thrown
      // while reading was kept by the task and comes out here, on the writing thread.
      hasFailed = !prepared[size_t(saved)].get()();
    } catch (std::exception const&) {
      reportError("There is not enough memory to save " + name);
      hasFailed = true;
    }
    if (hasFailed) break;
  }
  // The thread uses locals of this function, and destroying a joinable thread would end the
  // program, so it is joined after failures too.
  if (ahead.joinable()) ahead.join();

  String const all = files.size() == 1 ? files[0].info.path.getFileName() : toStr(files.size()) + " files";
  // A failure leaves the loop before the count goes up: if the second of three files fails, saved
  // is 1 and the text says that only 1 of 3 files were saved.
  if (saved == files.size())
    tell("Saved " + all, true);
  else
    tell(files.size() == 1 ? all + " was not saved" : "Only " + toStr(saved) + " of " + all + " were saved", true);
}

}

void PictureSaver::save(SharedPtr<RenderSession> const& session, Stack<File> files, Tell tell) {
  start(session, std::move(tell), [files = std::move(files)](Hold hold, IFrameBuffer const& frame, Tell const& note) {
    saveAll(std::move(hold), frame, files, note);
  });
}

void PictureSaver::saveState(SharedPtr<RenderSession> const& session, Io::Path const& file, Tell tell) {
  // The hold has no name but lives as long as the call, so the frame buffer counts as being read
  // during the whole dump.
  start(session, std::move(tell), [file](Hold, IFrameBuffer const& frame, Tell const& note) {
    String const name = file.getFileName();
    note("Saving " + name, false);
    bool const isSaved = frame.dump({{0, 0}, frame.getSize()}, file);
    if (!isSaved) reportError("Failed to create file " + file.nativeStr(), {.code = 1});
    note(isSaved ? "Saved " + name : name + " was not saved", true);
  });
}

void PictureSaver::start(SharedPtr<RenderSession> const& session, Tell tell,
                         std::function<void(Hold, IFrameBuffer const&, Tell const&)> job) {
  // Taken before the job is queued, so the frame buffer is already marked as being read while the
  // job waits its turn. A shared pointer is used because std::function needs what it stores to be
  // copyable.
  Hold hold = std::make_shared<PictureReader>(session);
  ++mSaveCount;
  // Keeps this, so the saver must outlive its queued jobs.
  auto const note = [this, tell = std::move(tell)](String const& progress, bool isOver) {
    {
      // The inner block gives up access to the text before tell is called, so tell may itself ask
      // for getProgress.
      auto const noted = mProgress.access();
      *noted = progress;
    }
    if (isOver) --mSaveCount;
    tell(progress, isOver);
  };
  IFrameBuffer const& frame = session->core->getFrameBuffer();
  mQueue.run(
      [&frame, note, job = std::move(job), hold = std::move(hold)]() mutable { job(std::move(hold), frame, note); });
}

String PictureSaver::getProgress() const {
  // The text is copied while access is held, so a job that reports at the same time cannot change
  // it halfway.
  auto const noted = mProgress.access();
  return *noted;
}

}
