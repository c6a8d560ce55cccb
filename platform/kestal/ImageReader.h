#pragma once

#include "foundation/AutoPtr.h"
#include "kestal/Image.h"

namespace Kestal {

// An opened image file: its header says how large it is, and its pixels are read when they are asked for, once. They
// come row by row from the top as red, green, blue and alpha; as stored, with full alpha where there is none.
class ImageReader : public Noncopyable {
 public:
  // Exception: this is no image that can be read
  explicit ImageReader(Io::Path const&);
  explicit ImageReader(IDataSource const&);  // through the source's stream
  ~ImageReader();

  Image::Descriptor const& getDescriptor() const;
  int getDepth() const;  // bits for each channel

  // Before memory is asked for: the system would promise it, and end the process that uses it. Exception: it has less.
  void checkMemory(int64_t bytes) const;

  // What fits the depth needs the least memory and time. Exception: the file is damaged.
  void read(uint8_t* pixels);
  void read(uint16_t* pixels);
  BitmapImpl<Rgb, false> read(TaskProgress const&);

 private:
  struct File;
  AutoPtr<File> mFile;
};

}
