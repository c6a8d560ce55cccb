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

constexpr char Prefix[] = "cinemahost-", Unlocked[] = "cinemahost-new-";

// Nobody has it any more. One that has just been made needs a moment to get its lock and its name.
Bool IsLeft(fs::path const& folder) {
  std::time_t const moment = folder.filename().string().starts_with(Unlocked) ? 60 : -1;
  int const file = ::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
  if (file < 0) return false;
  struct stat known {};
  Bool const isOld =
      ::fstat(file, &known) == 0 && known.st_uid == ::geteuid() && std::time(nullptr) - known.st_mtime > moment;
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

  std::string made = place / Unlocked;
  made += "XXXXXX";
  if (!::mkdtemp(made.data())) return {};
  int const lock = ::open(made.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);  // the process's end closes it
  ::flock(lock, LOCK_EX);
  std::string const folder = place / (Prefix + made.substr(made.size() - 6));
  return Filename(::rename(made.c_str(), folder.c_str()) == 0 ? folder.c_str() : made.c_str());
}
