#pragma once

#include "cinema/BaseContainer.h"
#include "exchange/volumegrid/OpenVdbGridSet.h"
#include "foundation/AutoPtr.h"
#include "foundation/FutureCache.h"

namespace Kestal::Nubrix {

// A sequence of files as documents keep it. Copies share the list, which never changes.
class FileSequenceStorage {
 public:
  FileSequenceStorage() = default;
  explicit FileSequenceStorage(FileSequence);
  explicit FileSequenceStorage(BaseContainer const&);  // as written by storeSequence
  void storeSequence(BaseContainer&) const;
  static constexpr int getFileId(int index) { return 2 * index + 2; }  // where the container has its name
  FileSequence const& getSequence() const;
  uint64_t getHash() const;
  bool operator==(FileSequenceStorage const&) const;  // the same files at the same frames

 private:
  SharedPtr<FileSequence const> mSequence;  // empty: no files
};

// Equal names in other folders are other files.
struct VdbFilesKey {
  FileSequenceStorage files;
  Io::Path documentPath;
  std::vector<int> fetchedFrames;  // see OpenVdbGridSet::loadFromSequence
  bool operator==(VdbFilesKey const&) const = default;
};

}

template<> struct std::hash<Kestal::Nubrix::VdbFilesKey> {
  size_t operator()(Kestal::Nubrix::VdbFilesKey const& key) const {
    return key.files.getHash() ^ hash<Kestal::Io::Path>()(key.documentPath) * 31;
  }
};

namespace Kestal::Nubrix {

// The files that a volume object shows, and the job that lists their grids. Objects with equal files share it.
class LoadedSequence {
 public:
  struct VdbData {
    OpenVdbGridSet grids;  // empty after a failure
    String error;
  };
  static void startup();
  static void shutdown();

  void setFiles(FileSequenceStorage const&);  // loaded when somebody calls load()
  FileSequenceStorage const& getFiles() const { return mKey.files; }
  // Starts the job, unless the files of this folder are there or on their way.
  void load(Io::Path const& documentPath, std::vector<int> const& fetchedFrames = {});
  void forget();                             // the next load() reads the disk
  OpenVdbGridSet const* tryGetGrid() const;  // null while the job runs or nobody has started it; never waits
  void wait() const;                         // for the job
  String getErrorMessage() const;            // empty: none

 private:
  static AutoPtr<WeakFutureCache<VdbFilesKey, VdbData>> gGridLoader;
  VdbFilesKey mKey;
  SharedFuture<VdbData> mJob;
};

}
