#include "kestal/Image.h"

#include <OpenImageIO/thread.h>

#include "kestal/ImageFormats.h"
#include "kestal/ImageReader.h"

namespace Kestal {

void Detail::startOiioThreads() {
  if (OIIO::default_thread_pool()->size() == 0) OIIO::default_thread_pool()->resize(-1);
}

void shutdownOiioThreads() { OIIO::default_thread_pool()->resize(0); }

Image::Image(Io::Path const& path, Optional<int>, TaskProgress const& progress) {
  ImageReader reader(path);
  mDescriptor = reader.getDescriptor();
  mBitmap = reader.read(progress);
}

Image::Image(IDataSource const& source, TaskProgress const& progress) {
  ImageReader reader(source);
  mDescriptor = reader.getDescriptor();
  mBitmap = reader.read(progress);
}

Image::Descriptor const& Image::getDescriptor() const { return mDescriptor; }
BitmapImpl<Rgb, false> const& Image::getBitmap() const { return mBitmap; }

}
