#include "cinema/src/net/ClientFolder.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <string>

namespace fs = std::filesystem;

namespace {

// A client's folder gets the mark once it is locked. What has the name alone is the user's own.
constexpr char Prefix[] = "cinemahost-", Mark[] = ".folder-of-a-client";

// A client's, and nobody has it any more?
Bool IsLeft(fs::path const& folder) {
  int const file = ::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
  if (file < 0) return false;
  struct stat known {};
  Bool const isClients = ::fstat(file, &known) == 0 && known.st_uid == ::geteuid() &&
                         ::fstatat(file, Mark, &known, AT_SYMLINK_NOFOLLOW) == 0 && S_ISREG(known.st_mode);
  Bool const isFree = isClients && ::flock(file, LOCK_EX | LOCK_NB) == 0;
  ::close(file);
  return isFree;
}

}  // namespace

Filename MakeClientFolder() {
  std::error_code error;
  fs::path const place = fs::temp_directory_path(error);
  for (fs::directory_iterator each(place, error), end; !error && each != end; each.increment(error))
    if (std::error_code failure; each->path().filename().string().starts_with(Prefix) && IsLeft(each->path()))
      fs::remove_all(each->path(), failure);

  std::string folder = place / (std::string(Prefix) + "XXXXXX");
  if (!::mkdtemp(folder.data())) return {};
  int const lock = ::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);  // the process's end closes it
  ::flock(lock, LOCK_EX);
  ::close(::openat(lock, Mark, O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
  return Filename(folder.c_str());
}
