#pragma once

#include "images/ImageLibrary.h"

namespace Images {

struct Format;

// A picture that is read. It may come from anywhere, and what is in it is its sender's choice: so only the formats that
// are in use are read, each file by the reader that its first bytes name, and only by readers that hold against damaged
// and malicious ones. Those are the image library's for TIFF, OpenEXR, Radiance HDR and unusual PNG and JPEG files,
// our own for the others, BMP, TGA, PSD and PPM. Host and renderer read all their pictures here. Nothing is thrown.
class Picture {
 public:
  // The file of this name, or the content, which outlives this.
  explicit Picture(std::string const& name, Content* = nullptr);
  ~Picture();
  Picture(Picture const&) = delete;
  Picture& operator=(Picture const&) = delete;

  bool isOpen() const { return bool(mReader); }
  std::string const& getProblem() const { return mProblem; }  // why it is not open, or could not be read
  FileHeader const& getHeader() const { return mHeader; }

  // As Reader says
  bool read(int firstChannel, int endChannel, Number, void* pixels, size_t stride, Progress const& = {});

 private:
  void open();
  std::unique_ptr<Reader> openInLibrary();
  void takeProblem();  // from what is being thrown

  std::string const mName;
  std::string mProblem;
  std::unique_ptr<Content> mFile;  // of this name
  Content* mContent = nullptr;     // the caller's, or null
  Format const* mFormat = nullptr;
  FileHeader mHeader;
  std::unique_ptr<Reader> mReader;
  bool mIsOurs = false;  // the reader
};

}
