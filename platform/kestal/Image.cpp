#include "kestal/Image.h"

#include <OpenImageIO/filesystem.h>
#include <OpenImageIO/imageio.h>
#include <OpenImageIO/thread.h>

#include <limits>
#include <vector>

#include "kestal/FileUtils.h"
#include "kestal/ImageFormats.h"
#include "kestal/Str.h"
#include "kestal/SystemMemory.h"

namespace Kestal {

namespace {

namespace fs = OIIO::Filesystem;

std::string readStart(fs::IOProxy& file) {
  char start[8] = {};
  size_t count = file.pread(start, sizeof start, 0);
  return {start, count};
}

// The reader that fits the content: pictures often carry another format's extension.
std::string findReader(std::string const& start, Optional<int> format, Io::Path const& name) {
  for (Detail::ImageFormatRow const& row : Detail::getImageFormatRows())
    if (!row.signature.empty() && start.starts_with(row.signature)) return row.library;
  if (!format) format = getImageFormatFromFileName(name);
  return format ? Detail::getImageFormatRows()[*format].library : name.getExtension().toUtf8();
}

// OpenImageIO's view of one of our streams.
class StreamProxy : public fs::IOProxy {
 public:
  StreamProxy(std::string_view name, Io::SeekableBinaryInputStream& stream) : IOProxy(name, Read), mStream(stream) {
    mStream.seekg(0, Io::SeekOrigin::End);
    mSize = size_t(mStream.tellg());
    mStream.seekg(0);
  }
  char const* proxytype() const override { return "stream"; }
  bool seek(int64_t offset) override {
    m_pos = offset;
    return true;
  }
  size_t read(void* data, size_t size) override {
    size_t count = pread(data, size, m_pos);
    m_pos += int64_t(count);
    return count;
  }
  size_t pread(void* data, size_t size, int64_t offset) override {
    std::lock_guard lock(mMutex);
    if (offset < 0 || size_t(offset) >= mSize) return 0;
    mStream.seekg(offset);
    return size_t(mStream.read(data, int64_t(size)));
  }
  size_t size() const override { return mSize; }

 private:
  Io::SeekableBinaryInputStream& mStream;
  std::mutex mMutex;
  size_t mSize = 0;
};

[[noreturn]] void fail(Io::Path const& name, std::string const& reason) {
  std::string const first = reason.substr(0, reason.find('\n'));  // the library repeats itself in further lines
  String text = name.nativeStr();
  text << L": " << (first.empty() ? String("The file is no image that can be read") : String::fromUtf8(first));
  throw Exception(text);
}

bool reportProgress(void* progress, float done) {
  static_cast<TaskProgress const*>(progress)->setFraction(done);
  return static_cast<TaskProgress const*>(progress)->isCancelled();
}

// Reads one to four channels into pixels and makes them red, green, blue and alpha.
BitmapImpl<Rgb, false> readPixels(OIIO::ImageInput& input, Io::Path const& name, TaskProgress const& progress) {
  OIIO::ImageSpec const& spec = input.spec();
  if (spec.width <= 0 || spec.height <= 0 || int64_t(spec.width) * spec.height > std::numeric_limits<int>::max())
    fail(name, "The image has no size that can be read");
  // The system would promise the memory, and end the process that uses it.
  constexpr int64_t ALWAYS_THERE = 256 << 20;
  int64_t const bytes = int64_t(spec.width) * spec.height * int64_t(sizeof(Rgb));
  if (bytes > ALWAYS_THERE && bytes > getFreeMemory())
    fail(name, "The image is too large: it needs " + Str::getFormattedMemorySize(bytes).toUtf8() + " of memory");
  BitmapImpl<Rgb, false> bitmap(spec.width, spec.height);
  int channels = std::min(spec.nchannels, 4);
  if (!input.read_image(0, 0, 0, channels, OIIO::TypeDesc::FLOAT, bitmap.data(), sizeof(Rgb), OIIO::AutoStride,
                        OIIO::AutoStride, reportProgress, const_cast<TaskProgress*>(&progress)))
    fail(name, input.geterror());
  if (progress.isCancelled()) fail(name, "Cancelled");

  bool isGrey = channels < 3, hasAlpha = spec.alpha_channel >= 0 && spec.alpha_channel < 4;
  for (Rgb& pixel : std::span(bitmap.data(), size_t(spec.width) * spec.height)) {
    float alpha = !hasAlpha ? 1 : isGrey ? pixel.g : pixel.a;
    pixel = isGrey ? Rgb(pixel.r, pixel.r, pixel.r, alpha) : Rgb(pixel.r, pixel.g, pixel.b, alpha);
  }
  return bitmap;
}

}

void Detail::startOiioThreads() {
  if (OIIO::default_thread_pool()->size() == 0) OIIO::default_thread_pool()->resize(-1);
}

void shutdownOiioThreads() { OIIO::default_thread_pool()->resize(0); }

static void readImage(fs::IOProxy& file, Io::Path const& name, Optional<int> format, TaskProgress const& progress,
                      Image::Descriptor& descriptor, BitmapImpl<Rgb, false>& bitmap) {
  Detail::startOiioThreads();
  auto input = OIIO::ImageInput::create(findReader(readStart(file), format, name));
  if (!input) fail(name, OIIO::geterror());

  // Colours stay as they are stored, also where alpha is small.
  OIIO::ImageSpec configuration, spec;
  configuration["oiio:UnassociatedAlpha"] = 1;
  bool const isOnDisk = file.proxytype() == std::string_view("file");
  std::vector<char> content;
  if (!isOnDisk && input->format_name() == std::string_view("jpeg")) {  // it takes whole files only
    content.resize(file.size());
    content.resize(file.pread(content.data(), content.size(), 0));
  }
  fs::IOMemReader memory(content.data(), content.size());
  bool readsStreams = input->supports("ioproxy") && input->set_ioproxy(content.empty() ? &file : &memory);
  if (!readsStreams && !isOnDisk)
    fail(name, "The format can be read from files only");
  if (!input->open(name.nativeStr().toUtf8(), spec, configuration)) fail(name, input->geterror());
  bitmap = readPixels(*input, name, progress);
  descriptor = {bitmap.getSize(), spec.nchannels, spec.format.is_floating_point()};
}

Image::Image(Io::Path const& path, Optional<int> format, TaskProgress const& progress) {
  // A pipe keeps its readers waiting, and a device may never end.
  if (!Io::fileExists(path)) fail(path, "There is no such file");
  fs::IOFile file(path.nativeStr().toUtf8(), fs::IOProxy::Read);
  if (!file.opened()) fail(path, "The file cannot be opened");
  readImage(file, path, format, progress, mDescriptor, mBitmap);
}

Image::Image(IDataSource const& source, TaskProgress const& progress) {
  SharedPtr<Io::SeekableBinaryInputStream> stream = source.openForReading();
  Io::Path name(source.getDescription());
  if (!stream) fail(name, "The source cannot be opened");
  StreamProxy file(name.nativeStr().toUtf8(), *stream);
  readImage(file, name, {}, progress, mDescriptor, mBitmap);
}

Image::Descriptor const& Image::getDescriptor() const { return mDescriptor; }
BitmapImpl<Rgb, false> const& Image::getBitmap() const { return mBitmap; }

}
