/*
 * Loads an image completely during construction, from a path or a data source, through a temporary
 * ImageReader. Failures leave the constructor as exceptions, so an existing Image has both its
 * descriptor and its pixels.
 */
#include "kestal/Image.h"

#include "images/ImageLibrary.h"
#include "kestal/ImageReader.h"

namespace Kestal {

void shutdownOiioThreads() { Images::ImageLibrary::endThreads(); }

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
