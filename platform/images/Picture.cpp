/*
 * Opens a picture with the reader that its first bytes call for, and reads pixels from it. Where a
 * format has both, our own decoder goes first and the image library takes over when that fails, be
 * it at opening or only at reading. Exceptions end in takeProblem(), which keeps their text for
 * the caller.
 */
#include "images/Picture.h"

#include <strings.h>

#include <string_view>

#include "images/src/Decoder.h"
#include "images/src/ExrHeader.h"
#include "images/src/FileContent.h"

namespace Images {

using namespace std::string_view_literals;

// An empty library name means that only our decoder reads the format, a null `make` that only the
// library does.
struct Format {
  std::string_view start;              // first bytes of every file
  std::string_view library;            // name of the image library's reader
  std::unique_ptr<Decoder> (*make)();  // our own, which is asked first
};

namespace {

// The marks are string_view literals because some contain zeros, at which a plain C string would
// end.
constexpr Format FORMATS[] = {
    {"\x89PNG\r\n\x1a\n"sv, "png"sv, makePngDecoder},
    {"\xff\xd8\xff"sv, "jpeg"sv, makeJpegDecoder},
    {"II*\0"sv, "tiff"sv, nullptr},
    {"MM\0*"sv, "tiff"sv, nullptr},
    {"II+\0"sv, "tiff"sv, nullptr},
    {"MM\0+"sv, "tiff"sv, nullptr},
    {"\x76\x2f\x31\x01"sv, "openexr"sv, nullptr},
    {"#?"sv, "hdr"sv, nullptr},
    {"BM"sv, ""sv, makeBmpDecoder},
    {"8BPS"sv, ""sv, makePsdDecoder},
    {"P5"sv, ""sv, makePpmDecoder},
    {"P6"sv, ""sv, makePpmDecoder},
};
// Kept out of the table, where its empty start would match every file.
constexpr Format TGA = {""sv, ""sv, makeTgaDecoder};  // has no mark: only its suffix names it

Format const* findFormat(Content& file, std::string const& name) {
  char start[8] = {};
  // A file of fewer than eight bytes gives a shorter view, so the zeros behind it never count as a
  // mark.
  std::string_view const known(start, file.read(start, sizeof start, 0));
  for (Format const& format : FORMATS)
    if (known.starts_with(format.start)) return &format;
  return name.size() >= 4 && strcasecmp(name.c_str() + name.size() - 4, ".tga") == 0 ? &TGA : nullptr;
}

// Damaged headers promise pictures that would fill the memory. No packing in use gains more than this.
bool canHold(uint64_t fileSize, FileHeader const& header) {
  // In bytes: a file of 10000 may promise 200000000, while one of 100 may still promise 67108864.
  constexpr uint64_t BEST_PACKING = 20000, ALWAYS_FINE = 64 << 20;
  return header.getImageSize() <= std::max(ALWAYS_FINE, fileSize * BEST_PACKING);
}

}

Picture::Picture(std::string const& name, Content* content) : mName(name), mContent(content) {
  try {
    open();
  } catch (...) {
    // The reader may already be set when the header is refused, so it is dropped: isOpen() goes by
    // it alone.
    takeProblem();
    mReader.reset();
  }
}
Picture::~Picture() = default;

// Call it only inside a catch block: `throw` without an exception in flight ends the program.
void Picture::takeProblem() {
  try {
    throw;
  } catch (std::bad_alloc const&) {
    mProblem = "there is not enough memory for it";
  } catch (std::exception const& error) { mProblem = error.what(); } catch (...) {
    mProblem = "the file is damaged";
  }
}

std::unique_ptr<Reader> Picture::openInLibrary() {
  return ImageLibrary::get().open(std::string(mFormat->library), mName, mContent);
}

void Picture::open() {
  // Which reader?
  if (!mContent) mFile = std::make_unique<FileContent>(mName);
  Content& file = mContent ? *mContent : *mFile;
  mFormat = findFormat(file, mName);
  if (!mFormat)
    throw Problem(
        "it is no picture that can be read; PNG, JPEG, TIFF, OpenEXR, BMP, TGA, Radiance HDR, PSD and PPM are");
  if (mFormat->library == "openexr"sv) checkExrHeader(file);
  if (mFormat->make) {
    auto decoder = mFormat->make();
    try {
      decoder->open(file);
      mReader = std::move(decoder);
      mIsOurs = true;
    } catch (Problem const&) {
      // Only a Problem leads on to the library; other exceptions, such as a lack of memory, leave
      // open() at once.
      if (mFormat->library.empty()) throw;
    }
  }
  if (!mReader) mReader = openInLibrary();

  // Is the header possible?
  mHeader = mReader->getHeader();
  // Comes before canHold(), whose product would turn a negative side into a huge number.
  if (mHeader.width < 1 || mHeader.height < 1 || mHeader.channels.empty()) throw Problem("it holds no flat picture");
  if (!canHold(file.getSize(), mHeader))
    throw Problem("the file is too short for its " + std::to_string(mHeader.width) + " x " +
                  std::to_string(mHeader.height) + " pixels");
  // Our decoder was opened on this file and goes on using it, so then it stays.
  if (!mIsOurs) mFile.reset();  // the library has opened it itself
}

bool Picture::read(int firstChannel, int endChannel, Number number, void* pixels, size_t stride,
                   Progress const& progress) {
  try {
    if (mIsOurs) try {
        mReader->read(firstChannel, endChannel, number, pixels, stride, progress);
        return true;
      } catch (std::exception const&) {  // what we find damaged or too large the library may still read
        // The library starts again with the same range and buffer, so it overwrites what our
        // decoder left there. From then on the library's reader serves all further calls.
        if (mFormat->library.empty()) throw;
        mReader = openInLibrary();
        mIsOurs = false;
      }
    mReader->read(firstChannel, endChannel, number, pixels, stride, progress);
    return true;
  } catch (...) { takeProblem(); }
  return false;
}

}
