/*
 * Wraps std::filesystem and POSIX calls to test, create, copy, list and read files and to find the
 * program's folders. Paths go to the system and back as UTF-8 through toNative and fromNative, and
 * the plain operations report failure by their result. replaceFile throws instead: it writes a
 * part file beside the target and renames it. FileLock and removeAbandonedFiles serve it, by
 * telling the part files of living writers from those of dead ones.
 */
#include "kestal/FileUtils.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <pwd.h>
#include <sys/file.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <limits>
#include <random>

#include "foundation/StringUtils.h"
#include "kestal/Str.h"

namespace Kestal::Io {

namespace fs = std::filesystem;

namespace {

fs::path toNative(Path const& path) { return path.nativeStr().toUtf8(); }
Path fromNative(fs::path const& path) { return Path(String::fromUtf8(path.native())); }

constexpr char UNFINISHED[] = "unfinished-", UNFINISHED_SUFFIX[] = ".part";

// While it lives, others know that somebody is writing the file.
class FileLock {
 public:
  // LOCK_NB fails at once instead of waiting. The lock belongs to the open file, so it goes with
  // the close, also when the process is killed; O_CLOEXEC keeps started programs from holding it
  // on.
  explicit FileLock(fs::path const& path, int flags = 0)
      : mFile(::open(path.c_str(), O_RDONLY | O_CLOEXEC | flags, 0666)),
        isHeld(mFile >= 0 && ::flock(mFile, LOCK_EX | LOCK_NB) == 0) {}
  FileLock(FileLock const&) = delete;
  ~FileLock() {
    if (mFile >= 0) ::close(mFile);
  }

 private:
  // Must stay declared before isHeld, whose initializer uses it.
  int const mFile;

 public:
  bool const isHeld;
};

// What processes have left that were killed while they wrote. Files of the last hour stay: not every network tells of
// the locks of other machines.
void removeAbandonedFiles(fs::path const& folder) {
  std::error_code error;
  auto const latest = fs::file_time_type::clock::now() - std::chrono::hours(1);
  for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
    std::string const name = entry->path().filename();
    if (!name.starts_with(UNFINISHED) || !name.ends_with(UNFINISHED_SUFFIX)) continue;
    // An error of its own, so that a file which vanishes meanwhile is skipped and does not end the
    // loop.
    std::error_code gone;
    auto const time = entry->last_write_time(gone);
    // Getting the lock shows that no writer holds it any more.
    if (!gone && time < latest && FileLock(entry->path()).isHeld) fs::remove(entry->path(), gone);
  }
}

}

bool fileExists(Path const& path) {
  std::error_code error;
  return fs::is_regular_file(toNative(path), error);
}

bool directoryExists(Path const& path) {
  std::error_code error;
  return fs::is_directory(toNative(path), error);
}

bool removeFile(Path const& path) {
  std::error_code error;
  // Folders are refused first, since fs::remove would delete an empty one.
  return !directoryExists(path) && fs::remove(toNative(path), error);
}

bool createDirs(Path const& path) {
  std::error_code error;
  fs::create_directories(toNative(path.normalized()), error);
  // Asks for the result itself, because create_directories also returns false for a folder that
  // was there before.
  return directoryExists(path);
}

bool copyFile(Path const& from, Path const& to, bool overwrite) {
  std::error_code error;
  auto options = overwrite ? fs::copy_options::overwrite_existing : fs::copy_options::none;
  return fs::copy_file(toNative(from), toNative(to), options, error);
}

// mkstemp puts the random characters into name itself. The empty file stays, and removing it is up
// to the caller.
Expected<Path> createRandomNamedFile(Path const& directory, String const& prefix) {
  std::string name = toNative(directory / Path(prefix + "XXXXXX"));
  int file = mkstemp(name.data());
  if (file < 0) return directory.nativeStr() + StringView(L": ") + String::fromUtf8(std::strerror(errno));
  ::close(file);
  return Path(String::fromUtf8(name));
}

void replaceFile(Path const& path, Function<void(FileOutputStream&)> const& write) {
  auto check = [&](bool done) {
    // Reads errno, so nothing may come between the failed call and the check.
    if (!done) throw Exception(path.nativeStr() + StringView(L": ") + String::fromUtf8(std::strerror(errno)));
  };
  // Links stay, and what they lead to is written.
  std::error_code error;
  fs::path const target = fs::weakly_canonical(toNative(path), error);
  // rename() needs write permission for the folder only and would replace a read-only file; this
  // check prevents that. A target that does not exist yet passes.
  check(!fs::exists(target, error) || access(target.c_str(), W_OK) == 0);

  // Its name is short, since the file's own may have the greatest length already; and random, since several machines
  // may write into one folder.
  fs::path const part =
      target.parent_path() / (UNFINISHED + std::to_string(std::random_device()()) + UNFINISHED_SUFFIX);
  removeAbandonedFiles(target.parent_path());
  // Declared outside the try, so it runs after the stream and the lock are gone, whatever ends the
  // function.
  struct Remover {
    fs::path const& part;
    ~Remover() { std::remove(part.c_str()); }  // there is none any more once it has its name
  } const remover{part};
  try {
    // Creates the part file and holds its lock until after the rename, so that
    // removeAbandonedFiles in another process leaves it alone.
    FileLock const lock(part, O_CREAT);
    FileOutputStream file;
    file.open(fromNative(part), OpenFlag::Write);
    write(file);
    file.close();
    // Within one folder rename() swaps the name in one step: readers see the old file or the whole
    // new one. A part file on another file system could not be renamed.
    check(std::rename(part.c_str(), target.c_str()) == 0);
  } catch (Exception const& problem) {
    // Who saves knows nothing of the unfinished file.
    std::string const text = problem.what(), name = part.string();
    // Only a message that begins with the part file's name is rewritten: "/a/unfinished-7.part:
    // full" becomes "/a/scene.txt: full".
    if (!text.starts_with(name)) throw;
    throw Exception((toNative(path).string() + text.substr(name.size())).c_str());
  }
}

// Each try starts from the original parts, so "name_1" is followed by "name_2", not "name_1_2".
// The name is not reserved.
Path getUniqueFileName(Path const& path) {
  std::error_code error;
  Path candidate = path;
  PathParts parts = path.split(0);
  for (int i = 1; fs::exists(toNative(candidate), error); ++i)
    candidate = parts.directory / Path(parts.stem + "_" + toStr(i) + parts.extension);
  return candidate;
}

Stack<Path> getFiles(Path const& directory, int flags, ArrayView<String const> extensions) {
  constexpr int WITH_SUBFOLDERS = 1;
  // An empty list or "*" lets every file through.
  auto isWanted = [&](Path const& path) {
    String extension = Str::toLower(path.getExtension());
    return extensions.empty() || std::any_of(extensions.begin(), extensions.end(), [&](String const& wanted) {
             return wanted == "*" || Str::toLower(wanted) == extension;
           });
  };

  Stack<Path> files;
  std::error_code error;
  auto options = fs::directory_options::skip_permission_denied;
  for (fs::recursive_directory_iterator entry(toNative(directory), options, error), end; !error && entry != end;
       entry.increment(error)) {
    // Needed for each entry, since the iterator wants to descend again after every step.
    if (!(flags & WITH_SUBFOLDERS)) entry.disable_recursion_pending();
    std::error_code unreadable;
    Path path = fromNative(entry->path());
    if (entry->is_regular_file(unreadable) && isWanted(path)) files.push_back(std::move(path));
  }
  // The system lists files in no particular order.
  std::sort(files.begin(), files.end());
  return files;
}

// Without a byte-order mark the text is taken as little-endian; an odd last byte is dropped.
static String decodeUtf16(std::string_view bytes) {
  bool isBigEndian = bytes.starts_with("\xfe\xff");
  if (isBigEndian || bytes.starts_with("\xff\xfe")) bytes.remove_prefix(2);
  auto unit = [&](size_t i) {
    uint8_t first = bytes[i], second = bytes[i + 1];
    return uint32_t(isBigEndian ? first << 8 | second : second << 8 | first);
  };
  String text;
  text.reserve(int(bytes.size() / 2));
  for (size_t i = 0; i + 1 < bytes.size(); i += 2) {
    uint32_t c = unit(i);
    if (c >= 0xd800 && c < 0xdc00 && i + 3 < bytes.size() && unit(i + 2) >> 10 == 0xdc00 >> 10) {
      // Joins two halves of ten bits: D83D and DE00 give 0x10000 + 0xF400 + 0x200 = 0x1F600. A
      // half without its partner is passed on as it is.
      c = 0x10000 + ((c & 0x3ff) << 10 | (unit(i + 2) & 0x3ff));
      i += 2;
    }
    text << wchar_t(c);
  }
  return text;
}

// An unreadable file gives no value, an empty one an empty String.
Optional<String> readTextFile(Path const& path, TextEncoding encoding, Flags<OpenFlag>) {
  std::string bytes;
  try {
    FileInputStream file;
    file.open(path);
    char block[16384];
    while (int64_t count = file.read(block, sizeof block)) bytes.append(block, count);
  } catch (Exception const&) { return {}; }
  // String counts its characters in int.
  if (bytes.size() > size_t(std::numeric_limits<int>::max())) return {};
  std::string_view text = bytes;
  switch (encoding) {
    case TextEncoding::Utf16:
      return decodeUtf16(text);
    case TextEncoding::Utf8:
      return String::fromUtf8(text.starts_with("\xef\xbb\xbf") ? text.substr(3) : text);
    default:
      return String::fromAscii(text.data(), int(text.size()));
  }
}

// A variable that is set but empty counts as missing.
static Optional<Path> getPathVariable(char const* name) {
  char const* value = std::getenv(name);
  return value && *value ? Optional<Path>(Path(String::fromUtf8(value))) : Optional<Path>();
}

Optional<Path> StandardPaths::lutBundle(int type) {
  constexpr int OF_USER = 1;
  Path folder = (type == OF_USER ? userSettings() : dataRoot()) / Path("lut");
  return directoryExists(folder) ? Optional<Path>(folder) : Optional<Path>();
}

// dladdr finds the library that contains this very function, so the data move with it: for
// /opt/x/lib/libk.so they lie below /opt/x/lib/share.
Path StandardPaths::dataRoot() {
  if (Optional<Path> path = getPathVariable("KESTAL_DATA_DIR")) return *path;
  Dl_info library;
  dladdr(reinterpret_cast<void*>(&StandardPaths::dataRoot), &library);
  return Path(String::fromUtf8(library.dli_fname)).getParent() / Path("share/nubrix");
}

// KESTAL_SETTINGS_DIR is used as it stands; the other sources get a subfolder. Without
// XDG_CONFIG_HOME it is .config in HOME, else in the home of the user database, else in /tmp.
Path StandardPaths::userSettings() {
  Optional<Path> folder = getPathVariable("KESTAL_SETTINGS_DIR");
  if (!folder) {
    Optional<Path> configuration = getPathVariable("XDG_CONFIG_HOME"), home = getPathVariable("HOME");
    passwd const* user = home ? nullptr : getpwuid(getuid());
    if (user) home = Path(String::fromUtf8(user->pw_dir));
    if (!configuration) configuration = home.value_or(Path("/tmp")) / Path(".config");
    folder = *configuration / Path("nubrix");
  }
  createDirs(*folder);
  return *folder;
}

}
