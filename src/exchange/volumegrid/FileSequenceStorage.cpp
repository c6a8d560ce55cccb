/*
 * Keeps sequences of volume files in document containers and lists their grids in background jobs.
 * storeSequence and the constructor from a container are the two halves of one format.
 * LoadedSequence combines files, document folder and fetched frames into a key, and objects with
 * equal keys get the same job from a global cache. startup() must have made that cache before
 * load() or forget() is called. Changing the files only drops the job; the disk is read after the
 * next load(), and tryGetGrid() is then asked until it has an answer.
 */
#include "exchange/volumegrid/FileSequenceStorage.h"

#include <algorithm>

#include "cinema/MainLoop.h"
#include "utils/Converter.h"

namespace Kestal::Nubrix {

// --- In documents

// Ids of the container; the frame and the name of each file follow each other.
constexpr Int32 COUNT = 0;
// Id 0 holds the count, so file 0 has its frame at 1 and its name at 2, file 1 has them at 3 and
// 4.
static constexpr Int32 getFrameId(int index) { return 2 * index + 1; }

FileSequenceStorage::FileSequenceStorage(FileSequence sequence) {
  if (!sequence.empty()) mSequence = makeSharedPtr<FileSequence const>(std::move(sequence));
}

// The count comes from a file: only ids that are there are visited. Files without a frame are numbered.
FileSequenceStorage::FileSequenceStorage(BaseContainer const& container) {
  // 64 bits, because twice a huge count from a damaged file would overflow an Int32. A negative
  // count means no files.
  int64_t const count = std::max(container.GetInt32(COUNT), 0);
  std::vector<Int32> ids;
  for (Int32 i = 0; container.DataAt(i); ++i)
    if (Int32 const id = container.IdAt(i); id > COUNT && id <= 2 * count) ids.push_back(id);
  // A frame's id is one below that of its name, so after sorting each frame comes just before the
  // name it belongs to.
  std::ranges::sort(ids);

  std::vector<FileSequence::Entry> entries;
  int frame = 0;
  for (Int32 const id : ids) {
    // A value that is no file name sets the frame for the next name. Ids 1 (frame 10), 2 and 4
    // thus give files at frames 10 and 11. An empty name is left out but still uses up its number.
    if (container.GetType(id) != DataType::Filename) {
      frame = container.GetInt32(id);
      continue;
    }
    Io::Path path;
    Converter::convertPath(container.GetFilename(id), path);
    if (!path.empty()) entries.push_back({path, frame});
    ++frame;
  }
  *this = FileSequenceStorage(FileSequence(ArrayView<FileSequence::Entry const>(entries)));
}

// Other ids in the container stay as they are. Leftovers of a longer sequence do no harm, since
// reading ignores ids above twice the count.
void FileSequenceStorage::storeSequence(BaseContainer& container) const {
  FileSequence const& files = getSequence();
  container.SetInt32(COUNT, files.size());
  for (int i = 0; i < files.size(); ++i) {
    Filename name;
    Converter::convertPath(files[i].path, name);
    container.SetInt32(getFrameId(i), files[i].frame);
    container.SetFilename(getFileId(i), name);
  }
}

FileSequence const& FileSequenceStorage::getSequence() const {
  static FileSequence const NONE;
  return mSequence ? *mSequence : NONE;
}

// Covers frame and path, the same fields that operator== compares, because the cache needs equal
// hashes for equal keys.
uint64_t FileSequenceStorage::getHash() const {
  HashBuilder hash;
  for (FileSequence::Entry const& entry : getSequence()) {
    String const& name = entry.path.genericStr();
    hash.addBytes(&entry.frame, sizeof(entry.frame)).addBytes(name.data(), name.size() * int64_t(sizeof(wchar_t)));
  }
  return hash.value;
}

bool FileSequenceStorage::operator==(FileSequenceStorage const& other) const {
  // Settles copies that share a list, and two empty storages, without looking at any path.
  if (mSequence == other.mSequence) return true;
  FileSequence const &a = getSequence(), &b = other.getSequence();
  return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                    [](auto const& x, auto const& y) { return x.frame == y.frame && x.path == y.path; });
}

// --- The grids

AutoPtr<WeakFutureCache<VdbFilesKey, LoadedSequence::VdbData>> LoadedSequence::gGridLoader;

void LoadedSequence::startup() {
  gGridLoader = makeAutoPtr<WeakFutureCache<VdbFilesKey, VdbData>>(TaskPriority::Normal);
}
void LoadedSequence::shutdown() { gGridLoader = nullptr; }

// The job goes with the old files, so their grids are not reported for the new ones.
void LoadedSequence::setFiles(FileSequenceStorage const& files) {
  mKey.files = files;
  mJob = {};
}

// A running job is left alone, and a complete set serves any frames. Only a partial set is loaded
// again, and only when other frames are asked for.
void LoadedSequence::load(Io::Path const& documentPath, std::vector<int> const& fetchedFrames) {
  if (mJob && mKey.documentPath == documentPath) {
    OpenVdbGridSet const* const grids = tryGetGrid();
    if (!grids || !grids->isPartial() || mKey.fetchedFrames == fetchedFrames) return;
  }
  mKey.documentPath = documentPath;
  mKey.fetchedFrames = fetchedFrames;
  mJob = {};
  if (mKey.files.getSequence().empty()) return;
  // The job works on its own copy of the key, as this object may get other files or be destroyed
  // meanwhile.
  auto list = [key = mKey] {
    VdbData data;
    Expected<OpenVdbGridSet> grids =
        OpenVdbGridSet::loadFromSequence(key.files.getSequence(), key.documentPath,
                                         ArrayView<int const>(key.fetchedFrames.data(), key.fetchedFrames.size()));
    // A failure becomes part of the value instead of ending the job without one: getErrorMessage()
    // reads the text from there, and the grids stay empty.
    grids ? data.grids = std::move(*grids), void() : void(data.error = grids.error());
    return data;
  };
  mJob = gGridLoader->getOrStart(mKey, list, [] { EventAdd(); });
}

void LoadedSequence::forget() {
  gGridLoader->invalidate(mKey);
  mJob = {};
}

// Null means "ask again later", while an empty set is a final answer: there are no files, or the
// job ended without a value. The pointer leads into the job's result, so don't keep it across
// setFiles(), load() or forget(), which may let go of the job.
OpenVdbGridSet const* LoadedSequence::tryGetGrid() const {
  static OpenVdbGridSet const NONE;
  if (mKey.files.getSequence().empty()) return &NONE;
  if (!mJob || !mJob.isDone()) return nullptr;
  return mJob.isFinishedWithValue() ? &mJob.get().grids : &NONE;
}

void LoadedSequence::wait() const {
  if (mJob) mJob.getTask()->wait();
}

String LoadedSequence::getErrorMessage() const {
  return mJob && mJob.isFinishedWithValue() ? mJob.get().error : String();
}

}
