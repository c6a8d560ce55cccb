/*
 * Keeps a JSON note for a desk in the backups folder, with a file beside it that stays locked
 * while the desk runs. Write() stores the two public lists and has Begin() create and lock the
 * files when there are none yet; once both lists are empty it takes the files away again.
 * TakeLeft() goes the other way: Take() tries the lock of a note that it finds, and Read() fills
 * the lists from it. The lock lasts until the object removes its files or is destroyed.
 */
#include "cinema/src/gui/desk/RescueNote.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <filesystem>

#include "cinema/Files.h"
#include "cinema/HostInfo.h"
#include "cinema/HyperFile.h"
#include "cinema/Json.h"
#include "cinema/src/FreeName.h"

namespace fs = std::filesystem;

namespace {

constexpr char Prefix[] = "unsaved-", Suffix[] = ".json", LockSuffix[] = ".lock";

// What a desk was writing when it ended, "unfinished-4711-12", a name that it had reserved, or the lock of a note that
// it never wrote. Another one may be doing so right now.
Bool IsUnfinished(fs::directory_entry const& file) {
  std::error_code error;
  // A reserved name is an empty file that nobody has locked, so its age is all that protects it
  // from a desk that starts now.
  if (!file.is_regular_file(error) ||
      fs::file_time_type::clock::now() - file.last_write_time(error) < std::chrono::hours(1))
    return false;
  constexpr std::string_view Start = "unfinished-";
  std::string const name = file.path().filename().string();
  if (name.starts_with(Start) && name.find_first_not_of("0123456789-", Start.size()) == name.npos) return true;
  // Locks are empty files, too. One that a running desk holds refuses this attempt however old it
  // is, and closing the file gives up the lock that the test may have won.
  int const empty = file.file_size(error) == 0 ? ::open(file.path().c_str(), O_RDONLY | O_CLOEXEC) : -1;
  Bool const isFree = empty >= 0 && ::flock(empty, LOCK_EX | LOCK_NB) == 0;
  if (empty >= 0) ::close(empty);
  return isFree;
}

RescueNote::Document ReadEntry(JsonValue const& entry) {
  auto const text = [&](char const* key) {
    JsonValue const* const value = entry.Find(key);
    return value ? Filename(value->GetText()) : Filename();
  };
  RescueNote::Document document{text("copy"), text("folder"), text("name"), {}};
  if (JsonValue const* const stamp = entry.Find("stamp"); stamp && stamp->GetCount() == 3) {
    document.stamp.node = std::uint64_t(stamp->At(0).GetInt());
    document.stamp.seconds = stamp->At(1).GetInt();
    document.stamp.nanoseconds = stamp->At(2).GetInt();
  }
  return document;
}

JsonValue MakeEntry(RescueNote::Document const& document) {
  JsonValue entry(JsonValue::Object), stamp(JsonValue::List);
  // The node is unsigned but written as signed: with its top bit set it becomes negative, and the
  // cast in ReadEntry brings the same bits back.
  for (std::int64_t const part :
       {std::int64_t(document.stamp.node), document.stamp.seconds, document.stamp.nanoseconds})
    stamp.Append(JsonValue::FromInt(part));
  entry.Set("copy", JsonValue::FromText(document.copy.GetString()));
  entry.Set("folder", JsonValue::FromText(document.folder.GetString()));
  entry.Set("name", JsonValue::FromText(document.name.GetString()));
  entry.Set("stamp", std::move(stamp));
  return entry;
}

}  // namespace

Filename RescueNote::GetFolder() { return GeGetStartupWritePath() + "nubrix" + "backups"; }

Filename RescueNote::Reserve(Filename const& wanted) {
  constexpr Int32 MostTimes = 100;  // others may be as fast
  for (Int32 i = 0; i < MostTimes; ++i) {
    Filename const name = GetFreeName(wanted);
    // O_EXCL makes test and creation one step. If somebody took the name after GetFreeName, this
    // fails with EEXIST and the next round looks for another; the empty file stays as the
    // reservation.
    int const file = ::open(name.GetString().ToUtf8().c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
    if (file >= 0) return ::close(file), name;
    if (errno != EEXIST) return {};
  }
  return {};
}

RescueNote::~RescueNote() {
  if (mLock >= 0) ::close(mLock);
}

// The lock comes first: a note without one is left over.
Bool RescueNote::Begin() {
  if (!GeFCreateDirRec(GetFolder())) return false;
  std::string lock = fs::path(GetFolder().GetString().ToUtf8()) / (std::string(Prefix) + "XXXXXX" + LockSuffix);
  // This replaces the X's in place and must know how much follows them: the array has 6 characters
  // with its terminator, which leaves 5 for ".lock".
  mLock = ::mkostemps(lock.data(), int(std::size(LockSuffix)) - 1, O_CLOEXEC);
  if (mLock < 0) return false;
  ::flock(mLock, LOCK_EX);
  mLockFile = Filename(lock.c_str());
  mFile = Filename(fs::path(lock).replace_extension(Suffix).c_str());
  return true;
}

void RescueNote::Remove() {
  // The note goes while the lock is still held, so no other desk can take it in between.
  RemoveFile(mFile);
  RemoveFile(mLockFile);
  if (mLock >= 0) ::close(std::exchange(mLock, -1));
  mFile = mLockFile = {};
  mWritten.clear();
}

Bool RescueNote::Write() {
  if (IsEmpty()) {
    if (mFile.IsSet()) Remove();
    return true;
  }
  JsonValue whole(JsonValue::Object), documentList(JsonValue::List), pictureList(JsonValue::List);
  for (Document const& document : documents) documentList.Append(MakeEntry(document));
  for (Filename const& picture : pictures) pictureList.Append(JsonValue::FromText(picture.GetString()));
  whole.Set("documents", std::move(documentList));
  whole.Set("pictures", std::move(pictureList));
  std::string text = WriteJson(whole);
  // Somebody may have cleared the folder meanwhile.
  if (mLock >= 0 && !FileExists(mLockFile)) Remove();
  if (text == mWritten && FileExists(mFile)) return true;
  // The remembered text changes only after a successful write, so the next call tries again after
  // a failure.
  if ((!mFile.IsSet() && !Begin()) || !WriteWholeFile(mFile, text.data(), Int64(text.size()))) return false;
  mWritten = std::move(text);
  return true;
}

// False: its desk still runs.
Bool RescueNote::Take(Filename const& file) {
  mFile = mLockFile = file;
  mLockFile.SetSuffix(&LockSuffix[1]);
  // Without O_CREAT a missing lock stays missing, and its note counts as left over. Only
  // EWOULDBLOCK tells of a living desk.
  mLock = ::open(mLockFile.GetString().ToUtf8().c_str(), O_RDWR | O_CLOEXEC);
  return mLock < 0 || ::flock(mLock, LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK;
}

Bool RescueNote::Read() {
  JsonValue whole;
  if (!ReadJson(mFile, whole) || !whole.Find("documents")) return false;  // a copy may have such a name, too
  if (JsonValue const* const list = whole.Find("documents"))
    for (Int32 i = 0; i < list->GetCount(); ++i) documents.push_back(ReadEntry(list->At(i)));
  if (JsonValue const* const list = whole.Find("pictures"))
    for (Int32 i = 0; i < list->GetCount(); ++i) pictures.emplace_back(list->At(i).GetText());
  return true;
}

std::vector<std::unique_ptr<RescueNote>> RescueNote::TakeLeft() {
  std::vector<fs::directory_entry> files;
  std::error_code error;
  for (fs::directory_iterator file(GetFolder().GetString().ToUtf8(), error), end; !error && file != end;
       file.increment(error))
    files.push_back(*file);

  std::vector<std::unique_ptr<RescueNote>> notes;
  for (fs::directory_entry const& file : files) {
    std::string const name = file.path().filename().string();
    if (!name.starts_with(Prefix) || !name.ends_with(Suffix)) continue;
    auto note = std::make_unique<RescueNote>();
    if (note->Take(Filename(file.path().c_str())) && note->Read()) notes.push_back(std::move(note));
  }
  // This must follow the taking of the notes. Their locks are held by then, and flock refuses a
  // second opening of the same file even within one process, so IsUnfinished spares them.
  for (fs::directory_entry const& file : files)
    if (IsUnfinished(file)) fs::remove(file.path(), error);
  return notes;
}
