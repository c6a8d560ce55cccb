#include "images/PictureWriter.h"

#include "images/src/PngWriter.h"

namespace Images {

std::unique_ptr<Writer> startPicture(std::string const& format, FileHeader const& header, Content& content) {
  if (format == "png" && PngWriter::canWrite(header)) return std::make_unique<PngWriter>(header, content);
  return ImageLibrary::get().create(format, header, content);
}

}
