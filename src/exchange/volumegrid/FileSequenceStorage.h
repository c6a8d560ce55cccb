#pragma once

#include "cinema/BaseContainer.h"
#include "exchange/volumegrid/OpenVdbGridSet.h"
#include "foundation/FutureCache.h"

namespace Kestal::Nubrix {

// A sequence of files as documents keep it. Copies share the list, which never changes.
class FileSequenceStorage {
 public:
  FileSequenceStorage() = default;
  explicit FileSequenceStorage(FileSequence);
  explicit FileSequenceStorage(BaseContainer const&);  // as written by storeSequence
  void storeSequence(BaseContainer&) const;
  FileSequence const& getSequence() const;
  uint64_t getHash() const;
  bool operator==(FileSequenceStorage const&) const;  // the same files at the same frames

 private:
  SharedPtr<FileSequence const> mSequence;  // empty: no files
};

}

template<> struct std::hash<Kestal::Nubrix::FileSequenceStorage> {
  size_t operator()(Kestal::Nubrix::FileSequenceStorage const& storage) const { return storage.getHash(); }
};

namespace Kestal::Nubrix {

// The files that a volume object shows, and the job that reads their grids. Objects with equal files share it.
class LoadedSequence {
 public:
  struct VdbData {
    FileSequenceStorage files;
    OpenVdbGridSet grids;  // empty after a failure
    String error;
  };
  static void startup();  // until the plug-in ends

  void load(FileSequenceStorage const&, Io::Path const& documentPath);
  void reload(Io::Path const& documentPath);  // from the disk
  OpenVdbGridSet const* tryGetGrid();         // null while the job runs; never waits
  OpenVdbGridSet const& getGrid();            // waits: for renders, never on the main thread
  Optional<String> getErrorMessage();
  FileSequenceStorage const& getFiles() const { return mFiles; }

 private:
  void updateFilesStorage(VdbData const&);

  static AutoPtr<WeakFutureCache<FileSequenceStorage, VdbData>> gGridLoader;
  FileSequenceStorage mFiles;
  SharedFuture<VdbData> mJob;
};

}
