#pragma once

#include <OpenImageIO/filesystem.h>
#include <OpenImageIO/imageio.h>

#include <memory>
#include <string>
#include <vector>

namespace Images {

class PngRows;

// A picture that is read. It may come from anywhere, and what is in it is its sender's choice: so only the formats that
// are in use are read, each file by the reader that its first bytes name, and only by readers that hold against damaged
// and malicious ones. Those are the image library's for PNG, JPEG, TIFF, OpenEXR and Radiance HDR, our own for BMP,
// TGA, PSD and PPM. Host and renderer read all their pictures here. Nothing is thrown.
class Picture {
 public:
  // The file of this name, or the content, which outlives this.
  explicit Picture(std::string const& name, OIIO::Filesystem::IOProxy* content = nullptr);
  ~Picture();
  Picture(Picture const&) = delete;
  Picture& operator=(Picture const&) = delete;

  bool isOpen() const { return bool(mInput); }
  std::string const& getProblem() const { return mProblem; }  // why it is not open, or could not be read
  OIIO::ImageSpec const& getSpec() const { return mInput->spec(); }

  // Channels of all pixels, as they are stored: colours stay the same where alpha is small. The stride leads from a
  // pixel to the next one in the same row; rows follow each other.
  bool read(int firstChannel, int endChannel, OIIO::TypeDesc, void* pixels, OIIO::stride_t stride,
            OIIO::ProgressCallback = nullptr, void* progressData = nullptr);

 private:
  void open(std::string const& name, OIIO::Filesystem::IOProxy* content);
  void takeProblem();  // from what is being thrown
  bool readPng(int firstChannel, int endChannel, OIIO::TypeDesc, void* pixels, OIIO::stride_t stride,
               OIIO::ProgressCallback, void* progressData);

  std::string const mName;
  std::string mProblem;
  std::vector<char> mBytes;  // of a picture whose reader wants them all at once
  std::unique_ptr<OIIO::Filesystem::IOProxy> mMemory;
  OIIO::Filesystem::IOProxy* mContent = nullptr;  // null: the file of this name
  std::unique_ptr<OIIO::ImageInput> mInput;
  bool mIsPng = false;
  std::unique_ptr<PngRows> mPng;
};

}
