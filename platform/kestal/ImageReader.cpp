#include "kestal/ImageReader.h"

#include <limits>

#include "images/Picture.h"
#include "kestal/FileUtils.h"
#include "kestal/ImageFormats.h"
#include "kestal/Str.h"
#include "kestal/SystemMemory.h"

namespace Kestal {

namespace {

namespace fs = OIIO::Filesystem;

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
    try {
      mStream->seekg(offset);
      return size_t(mStream->read(data, int64_t(size)));
    } catch (std::exception const&) { return 0; }  // the libraries behind it are written in C
  }
  size_t size() const override { return mSize; }

 private:
  SharedPtr<Io::SeekableBinaryInputStream> mStream;
  std::mutex mMutex;
  size_t mSize = 0;
};

[[noreturn]] void fail(Io::Path const& name, std::string const& reason) {
  String text = name.nativeStr();
  text << L": " << String::fromUtf8(reason);
  throw Exception(text);
}

Io::Path const& checkFile(Io::Path const& path) {
  // A pipe keeps its readers waiting, and a device may never end.
  if (!Io::fileExists(path)) fail(path, "There is no such file");
  return path;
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
  File(std::unique_ptr<fs::IOProxy> content, Io::Path const& name);
  template<class Channel> void read(Channel* pixels, TaskProgress const&);

  Io::Path name;
  std::unique_ptr<fs::IOProxy> content;  // null: the file of this name
  Images::Picture picture;
  Image::Descriptor descriptor;
};

ImageReader::File::File(std::unique_ptr<fs::IOProxy> source, Io::Path const& path)
    : name(path), content(std::move(source)), picture(path.nativeStr().toUtf8(), content.get()) {
  if (!picture.isOpen()) fail(name, picture.getProblem());
  OIIO::ImageSpec const& spec = picture.getSpec();
  if (int64_t(spec.width) * spec.height > std::numeric_limits<int>::max())
    fail(name, "The image has no size that can be read");
  descriptor = {{spec.width, spec.height}, spec.nchannels, spec.format.is_floating_point()};
}

// One to four channels become red, green, blue and alpha.
template<class Channel> void ImageReader::File::read(Channel* pixels, TaskProgress const& progress) {
  OIIO::ImageSpec const& spec = picture.getSpec();
  int const channels = std::min(spec.nchannels, 4);
  if (!picture.read(0, channels, OIIO::BaseTypeFromC<Channel>::value, pixels, 4 * sizeof(Channel), reportProgress,
                    const_cast<TaskProgress*>(&progress)))
    fail(name, picture.getProblem());
  if (progress.isCancelled()) fail(name, "Cancelled");

  bool const isGrey = channels < 3, hasAlpha = spec.alpha_channel >= 0 && spec.alpha_channel < 4;
  if (!isGrey && hasAlpha) return;
  for (Channel *pixel = pixels, *end = pixels + 4 * int64_t(spec.width) * spec.height; pixel != end; pixel += 4) {
    pixel[3] = !hasAlpha ? FULL<Channel> : pixel[1];
    if (isGrey) pixel[1] = pixel[2] = pixel[0];
  }
}

ImageReader::ImageReader(Io::Path const& path) {
  Detail::startOiioThreads();
  mFile = makeAutoPtr<File>(nullptr, checkFile(path));
}
ImageReader::ImageReader(IDataSource const& source) {
  Detail::startOiioThreads();
  mFile = makeAutoPtr<File>(openSource(source), Io::Path(source.getDescription()));
}
ImageReader::~ImageReader() = default;

Image::Descriptor const& ImageReader::getDescriptor() const { return mFile->descriptor; }
int ImageReader::getDepth() const { return int(mFile->picture.getSpec().format.size()) * 8; }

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
