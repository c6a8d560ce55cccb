#include "cinema/src/net/ClientFolder.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <ctime>
#include <filesystem>
#include <string>

namespace fs = std::filesystem;

namespace {

constexpr char Prefix[] = "cinemahost-";

// Nobody has it any more. A new one needs a moment to get its lock.
Bool IsLeft(fs::path const& folder) {
  constexpr std::time_t Moment = 60;
  int const file = ::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
  if (file < 0) return false;
  struct stat known {};
  Bool const isOld =
      ::fstat(file, &known) == 0 && known.st_uid == ::geteuid() && std::time(nullptr) - known.st_mtime > Moment;
  Bool const isFree = isOld && ::flock(file, LOCK_EX | LOCK_NB) == 0;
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
  if (lock >= 0) ::flock(lock, LOCK_EX);
  return Filename(folder.c_str());
}
