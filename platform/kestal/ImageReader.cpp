#include "kestal/ImageReader.h"

#include <OpenImageIO/filesystem.h>
#include <OpenImageIO/imageio.h>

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
  StreamProxy(std::string_view name, SharedPtr<Io::SeekableBinaryInputStream> stream)
      : IOProxy(name, Read), mStream(std::move(stream)) {
    mStream->seekg(0, Io::SeekOrigin::End);
    mSize = size_t(mStream->tellg());
    mStream->seekg(0);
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
    mStream->seekg(offset);
    return size_t(mStream->read(data, int64_t(size)));
  }
  size_t size() const override { return mSize; }

 private:
  SharedPtr<Io::SeekableBinaryInputStream> mStream;
  std::mutex mMutex;
  size_t mSize = 0;
};

[[noreturn]] void fail(Io::Path const& name, std::string const& reason) {
  std::string const first = reason.substr(0, reason.find('\n'));  // the library repeats itself in further lines
  String text = name.nativeStr();
  text << L": " << (first.empty() ? String("The file is no image that can be read") : String::fromUtf8(first));
  throw Exception(text);
}

std::unique_ptr<fs::IOProxy> openFile(Io::Path const& path) {
  // A pipe keeps its readers waiting, and a device may never end.
  if (!Io::fileExists(path)) fail(path, "There is no such file");
  auto file = std::make_unique<fs::IOFile>(path.nativeStr().toUtf8(), fs::IOProxy::Read);
  if (!file->opened()) fail(path, "The file cannot be opened");
  return file;
}

std::unique_ptr<fs::IOProxy> openSource(IDataSource const& source) {
  SharedPtr<Io::SeekableBinaryInputStream> stream = source.openForReading();
  Io::Path const name(source.getDescription());
  if (!stream) fail(name, "The source cannot be opened");
  return std::make_unique<StreamProxy>(name.nativeStr().toUtf8(), std::move(stream));
}

bool reportProgress(void* progress, float done) {
  static_cast<TaskProgress const*>(progress)->setFraction(done);
  return static_cast<TaskProgress const*>(progress)->isCancelled();
}

template<class Channel> constexpr Channel FULL = std::numeric_limits<Channel>::max();
template<> constexpr float FULL<float> = 1;

}

struct ImageReader::File {
  File(std::unique_ptr<fs::IOProxy> file, Io::Path const& name, Optional<int> format);
  template<class Channel> void read(Channel* pixels, TaskProgress const&);

  Io::Path name;
  std::unique_ptr<fs::IOProxy> bytes;
  std::vector<char> content;  // of files that must be whole in memory
  fs::IOMemReader memory{nullptr, 0};
  std::unique_ptr<OIIO::ImageInput> input;  // goes before what it reads from
  Image::Descriptor descriptor;
};

ImageReader::File::File(std::unique_ptr<fs::IOProxy> file, Io::Path const& path, Optional<int> format)
    : name(path), bytes(std::move(file)) {
  Detail::startOiioThreads();
  input = OIIO::ImageInput::create(findReader(readStart(*bytes), format, name));
  if (!input) fail(name, OIIO::geterror());

  // Colours stay as they are stored, also where alpha is small.
  OIIO::ImageSpec configuration, spec;
  configuration["oiio:UnassociatedAlpha"] = 1;
  bool const isOnDisk = bytes->proxytype() == std::string_view("file");
  if (!isOnDisk && input->format_name() == std::string_view("jpeg")) {  // it takes whole files only
    content.resize(bytes->size());
    content.resize(bytes->pread(content.data(), content.size(), 0));
    memory = fs::IOMemReader(content.data(), content.size());
  }
  bool const readsStreams = input->supports("ioproxy") && input->set_ioproxy(content.empty() ? bytes.get() : &memory);
  if (!readsStreams && !isOnDisk) fail(name, "The format can be read from files only");
  if (!input->open(name.nativeStr().toUtf8(), spec, configuration)) fail(name, input->geterror());
  if (spec.width <= 0 || spec.height <= 0 || int64_t(spec.width) * spec.height > std::numeric_limits<int>::max())
    fail(name, "The image has no size that can be read");
  descriptor = {{spec.width, spec.height}, spec.nchannels, spec.format.is_floating_point()};
}

// One to four channels become red, green, blue and alpha.
template<class Channel> void ImageReader::File::read(Channel* pixels, TaskProgress const& progress) {
  OIIO::ImageSpec const& spec = input->spec();
  int const channels = std::min(spec.nchannels, 4);
  if (!input->read_image(0, 0, 0, channels, OIIO::BaseTypeFromC<Channel>::value, pixels, 4 * sizeof(Channel),
                         OIIO::AutoStride, OIIO::AutoStride, reportProgress, const_cast<TaskProgress*>(&progress)))
    fail(name, input->geterror());
  if (progress.isCancelled()) fail(name, "Cancelled");

  bool const isGrey = channels < 3, hasAlpha = spec.alpha_channel >= 0 && spec.alpha_channel < 4;
  if (!isGrey && hasAlpha) return;
  for (Channel *pixel = pixels, *end = pixels + 4 * int64_t(spec.width) * spec.height; pixel != end; pixel += 4) {
    pixel[3] = !hasAlpha ? FULL<Channel> : pixel[1];
    if (isGrey) pixel[1] = pixel[2] = pixel[0];
  }
}

ImageReader::ImageReader(Io::Path const& path, Optional<int> format)
    : mFile(makeAutoPtr<File>(openFile(path), path, format)) {}
ImageReader::ImageReader(IDataSource const& source)
    : mFile(makeAutoPtr<File>(openSource(source), Io::Path(source.getDescription()), Optional<int>())) {}
ImageReader::~ImageReader() = default;

Image::Descriptor const& ImageReader::getDescriptor() const { return mFile->descriptor; }
int ImageReader::getDepth() const { return int(mFile->input->spec().format.size()) * 8; }

void ImageReader::checkMemory(int64_t bytes) const {
  constexpr int64_t ALWAYS_THERE = 256 << 20;
  if (bytes > ALWAYS_THERE && bytes > getFreeMemory())
    fail(mFile->name, "The image is too large: it needs " + Str::getFormattedMemorySize(bytes).toUtf8() + " of memory");
}

void ImageReader::read(uint8_t* pixels) { mFile->read(pixels, TaskProgress()); }
void ImageReader::read(uint16_t* pixels) { mFile->read(pixels, TaskProgress()); }

BitmapImpl<Rgb, false> ImageReader::read(TaskProgress const& progress) {
  Pixel const size = mFile->descriptor.size;
  checkMemory(int64_t(size.x) * size.y * int64_t(sizeof(Rgb)));
  BitmapImpl<Rgb, false> bitmap(size.x, size.y);
  mFile->read(&bitmap.data()->r, progress);
  return bitmap;
}

}
