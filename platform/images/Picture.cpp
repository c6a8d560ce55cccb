#include "images/Picture.h"

#include <cstring>
#include <string_view>

#include "images/src/Decoder.h"
#include "images/src/ExrHeader.h"
#include "images/src/PngRows.h"

namespace Images {
namespace {

using namespace std::string_view_literals;
namespace fs = OIIO::Filesystem;

struct Format {
  std::string_view start;              // first bytes of every file
  std::string_view library;            // name of the image library's reader, or
  std::unique_ptr<Decoder> (*make)();  // our own
};
constexpr Format FORMATS[] = {
    {"\x89PNG\r\n\x1a\n"sv, "png"sv, nullptr},
    {"\xff\xd8\xff"sv, "jpeg"sv, nullptr},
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
constexpr Format TGA = {""sv, ""sv, makeTgaDecoder};  // has no mark: only its suffix names it

Format const* findFormat(fs::IOProxy& file, std::string const& name) {
  char start[8] = {};
  std::string_view const known(start, file.pread(start, sizeof start, 0));
  for (Format const& format : FORMATS)
    if (known.starts_with(format.start)) return &format;
  return OIIO::Strutil::iends_with(name, ".tga") ? &TGA : nullptr;
}

// Damaged headers promise pictures that would fill the memory. No packing in use gains more than this.
bool canHold(uint64_t fileSize, OIIO::ImageSpec const& spec) {
  constexpr uint64_t BEST_PACKING = 20000, ALWAYS_FINE = 64 << 20;
  return spec.image_bytes(true) <= std::max(ALWAYS_FINE, fileSize * BEST_PACKING);
}

// The pixels of a PNG file, unless only the library can unpack them
std::unique_ptr<PngRows> unpackPng(std::string const& name, fs::IOProxy* content, OIIO::ImageSpec const& spec) {
  if (content) return PngRows::unpack(*content, spec);
  fs::IOFile file(name, fs::IOProxy::Read);
  return file.opened() ? PngRows::unpack(file, spec) : nullptr;
}

// The first line: the library repeats itself in further ones.
std::string getReason(std::string const& text) {
  std::string const first = text.substr(0, text.find('\n'));
  return first.empty() ? "the file is damaged" : first;
}

}

Picture::Picture(std::string const& name, fs::IOProxy* content) : mName(name) {
  try {
    open(name, content);
  } catch (...) { takeProblem(); }
  if (!mProblem.empty()) mInput.reset();
}
Picture::~Picture() = default;

void Picture::takeProblem() {
  try {
    throw;
  } catch (std::bad_alloc const&) {
    mProblem = "there is not enough memory for it";
  } catch (std::exception const& error) { mProblem = getReason(error.what()); } catch (...) {
    mProblem = getReason({});
  }
}

void Picture::open(std::string const& name, fs::IOProxy* content) {
  // Which reader?
  fs::IOFile onDisk(content ? std::string() : name, fs::IOProxy::Read);
  if (!content && !onDisk.opened()) throw Damaged("the file cannot be opened");
  fs::IOProxy& file = content ? *content : onDisk;
  Format const* const format = findFormat(file, name);
  if (!format)
    throw Damaged(
        "it is no picture that can be read; PNG, JPEG, TIFF, OpenEXR, BMP, TGA, Radiance HDR, PSD and PPM are");
  if (format->library == "openexr"sv) checkExrHeader(file);
  mInput = format->make ? format->make() : OIIO::ImageInput::create(std::string(format->library));
  if (!mInput) throw Damaged(getReason(OIIO::geterror()));

  // Where does it read?
  if (content && format->library == "jpeg"sv) {
    mBytes.resize(content->size());
    mBytes.resize(content->pread(mBytes.data(), mBytes.size(), 0));
    mMemory = std::make_unique<fs::IOMemReader>(mBytes.data(), mBytes.size());
    content = mMemory.get();
  }
  if (content && !(mInput->supports("ioproxy") && mInput->set_ioproxy(content)))
    throw Damaged("it can be read from files only");

  mContent = content;
  mIsPng = format->library == "png"sv;

  // Is the header possible?
  OIIO::ImageSpec settings, spec;
  settings["oiio:UnassociatedAlpha"] = 1;
  if (!mInput->open(name, spec, settings)) throw Damaged(getReason(mInput->geterror()));
  if (spec.width < 1 || spec.height < 1 || spec.nchannels < 1 || spec.depth > 1)
    throw Damaged("it holds no flat picture");
  if (!canHold(file.size(), spec))
    throw Damaged("the file is too short for its " + std::to_string(spec.width) + " x " + std::to_string(spec.height) +
                  " pixels");
}

// As the library reads them. The progress may end it.
bool Picture::readPng(int firstChannel, int endChannel, OIIO::TypeDesc type, void* pixels, OIIO::stride_t stride,
                      OIIO::ProgressCallback progress, void* progressData) {
  constexpr int BETWEEN_REPORTS = 64;
  OIIO::ImageSpec const& spec = getSpec();
  auto* to = static_cast<uint8_t*>(pixels);
  for (int y = 0; y < spec.height; ++y, to += stride * spec.width) {
    if (progress && y % BETWEEN_REPORTS == 0 && progress(progressData, float(y) / float(spec.height))) break;
    OIIO::convert_image(endChannel - firstChannel, spec.width, 1, 1, mPng->get(y) + firstChannel, spec.format,
                        spec.nchannels, OIIO::AutoStride, OIIO::AutoStride, to, type, stride, OIIO::AutoStride,
                        OIIO::AutoStride);
  }
  return true;
}

bool Picture::read(int firstChannel, int endChannel, OIIO::TypeDesc type, void* pixels, OIIO::stride_t stride,
                   OIIO::ProgressCallback progress, void* progressData) {
  try {
    if (mIsPng && !mPng) mPng = unpackPng(mName, mContent, getSpec());
    if (mPng) return readPng(firstChannel, endChannel, type, pixels, stride, progress, progressData);
    if (mInput->read_image(0, 0, firstChannel, endChannel, type, pixels, stride, OIIO::AutoStride, OIIO::AutoStride,
                           progress, progressData))
      return true;
    mProblem = getReason(mInput->geterror());
  } catch (...) { takeProblem(); }
  return false;
}

}
