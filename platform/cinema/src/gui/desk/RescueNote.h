#pragma once

#include <memory>
#include <string>
#include <vector>

#include "cinema/src/FileStamp.h"

// What one desk leaves to the next start: copies of what was not saved, and where it belongs. All desks of a user share
// the folder. A note is locked for as long as its desk runs, so the others leave it alone.
class RescueNote {
 public:
  struct Document {
    Filename copy, folder, name;  // where the copy lies, and the document itself
    FileStamp stamp;              // of the document's file, when it was opened or saved last
    bool operator==(Document const&) const = default;
  };
  std::vector<Document> documents;
  std::vector<Filename> pictures;

  RescueNote() = default;  // gets its name when it is first written
  RescueNote(RescueNote const&) = delete;
  ~RescueNote();  // the file stays
  Bool IsEmpty() const { return documents.empty() && pictures.empty(); }
  Bool Write();  // if anything has changed; an empty one is no file; false: it stays as it was

  static Filename GetFolder();
  // Notes of desks that have ended, theirs no longer: another desk that starts meanwhile does not see them.
  static std::vector<std::unique_ptr<RescueNote>> TakeLeft();
  // A file of that name, or with a number behind it, which nobody else gets. Not set: the folder cannot be written.
  static Filename Reserve(Filename const& wanted);

 private:
  Bool Begin();
  void Remove();
  Bool Take(Filename const& file);
  Bool Read();

  std::string mWritten;  // what the file says
  Filename mFile, mLockFile;
  int mLock = -1;
};
