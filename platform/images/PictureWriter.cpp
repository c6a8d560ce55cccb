/*
 * Chooses who writes a picture: PngWriter where it can take the header, the image library for
 * everything else.
 */
#include "images/PictureWriter.h"

#include "images/src/PngWriter.h"

namespace Images {

static bool canWriteItself(std::string const& format, FileHeader const& header) {
  return format == "png" && PngWriter::canWrite(header);
}

std::unique_ptr<Writer> startPicture(std::string const& format, FileHeader const& header, Content& content) {
  if (canWriteItself(format, header)) return std::make_unique<PngWriter>(header, content);
  return ImageLibrary::get().create(format, header, content);
}

void checkWriter(std::string const& format, FileHeader const& header) {
  // Called only for the Problem that a failed loading throws; whether the library knows the format
  // is not asked here.
  if (!canWriteItself(format, header)) ImageLibrary::get();
}

}
