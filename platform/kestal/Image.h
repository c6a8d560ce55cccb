#pragma once

#include "kestal/Bitmap.h"
#include "kestal/DataSource.h"
#include "kestal/Serializer.h"

namespace Kestal {

// virtual operations in this order
class IImageIterator {
 public:
  virtual ~IImageIterator() = default;
  virtual Pixel getSize() const = 0;
  virtual Rgb get(Pixel, float& alpha) const = 0;
  virtual bool hasAlpha() const = 0;
};

enum class ImageFeature : int { Load = 1, Save = 2, Alpha = 4, Float = 8 };
struct ImageFormatDescriptor {
  int format = 0;
  String name, description, mimeType;
  Stack<String> extensions;
  int64_t features = 0;  // bits of ImageFeature
  int maxDepth = 0;
};
Optional<int> getImageFormatFromFileName(Io::Path const&);  // by extension, any letter case; opens nothing
ImageFormatDescriptor const& getImageFormatDescriptor(int format);
Optional<String> getImageMimeTypeFromFileName(Io::Path const&);
// callers pass 2 and 8; 1 leading entry with all extensions, 2 trailing "All files", 8 one entry per format
Stack<Io::FileFilter> getImageFormatsFileDialogFilter(Flags<ImageFeature>, int filterFlags);
Stack<Io::FileFilter> getNubrixExrFileDialogFilter();  // one entry: "exr", "nbxr"

// depth: bits per channel, 0 = the format's best; compression: 0 = none where the format can, 1 = the format's usual
// one
struct ImageSaveSettings {
  int depth = 0, compression = 1;
};
// Colours are linear. displayEncoded: files of whole numbers receive sRGB, floating-point ones stay linear. An older
// file of this name is replaced only when the new one is complete. Exception when it fails or is cancelled.
void saveImage(Io::Path const&, IImageIterator const&, bool displayEncoded, Optional<int> format,
               ImageSaveSettings const&, TaskProgress const&);

class Image {
 public:
  Image(Io::Path const&, Optional<int> format, TaskProgress const&);  // the content decides, whatever the format
  Image(IDataSource const&, TaskProgress const&);                     // through the source's stream
  struct Descriptor {
    Pixel size;
    int channels = 0;
    bool isFloat = false;
    bool isValid() const { return size.x > 0; }
  };
  Descriptor const& getDescriptor() const;
  // as stored (no colour change), 0 … 1 for integers, alpha 1 when absent
  BitmapImpl<Rgb, false> const& getBitmap() const;

 private:
  Descriptor mDescriptor;
  BitmapImpl<Rgb, false> mBitmap;
};
void shutdownOiioThreads();  // the next use starts them again

}
