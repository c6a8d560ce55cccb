/*
 * Reads a file on disk from any place; pread takes the place with each call, so no position is
 * shared between calls.
 */
#include "images/src/FileContent.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace Images {

FileContent::FileContent(std::string const& name) : mFile(::open(name.c_str(), O_RDONLY | O_CLOEXEC)) {
  struct stat status;
  if (mFile >= 0 && ::fstat(mFile, &status) == 0) mSize = uint64_t(status.st_size);
  if (mFile < 0) throw Problem("the file cannot be opened");
}
FileContent::~FileContent() { ::close(mFile); }

size_t FileContent::read(void* to, size_t count, uint64_t place) {
  size_t done = 0;
  while (done < count) {  // at most 2 GB at once
    ssize_t const part = ::pread(mFile, static_cast<char*>(to) + done, count - done, off_t(place + done));
    // An error ends the reading like the end of the file: the caller sees a smaller count.
    if (part <= 0) break;
    done += size_t(part);
  }
  return done;
}

}
