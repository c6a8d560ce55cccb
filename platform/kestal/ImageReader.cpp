/*
 * Opens an image from a path or a stream and delivers its pixels as four channels of bytes, shorts
 * or floats. Construction opens the picture and checks its header, so size and depth are known
 * before any pixel memory is needed. All read overloads end in File::read, which fills the
 * caller's buffer and then completes grey images and missing alpha in place. Problems become
 * exceptions that begin with the name of the source.
 */
#include "kestal/ImageReader.h"

#include <limits>

#include "images/Picture.h"
#include "kestal/FileUtils.h"
#include "kestal/Str.h"
#include "kestal/SystemMemory.h"

namespace Kestal {

namespace {

// One of our streams, as the image readers see it
class StreamContent final : public Images::Content {
 public:
  explicit StreamContent(SharedPtr<Io::SeekableBinaryInputStream> stream) : mStream(std::move(stream)) {
    // The size is found by seeking to the end; the stream is rewound afterwards.
    mStream->seekg(0, Io::SeekOrigin::End);
    mSize = uint64_t(mStream->tellg());
    mStream->seekg(0);
  }
  uint64_t getSize() const override { return mSize; }
  size_t read(void* data, size_t size, uint64_t place) override {
    // Seek and read use the stream's single position, so the lock covers both; otherwise another
    // thread could move it in between.
    std::lock_guard lock(mMutex);
    // A read at or past the end yields 0 bytes, and so does a stream that throws.
    if (place >= mSize) return 0;
    try {
      mStream->seekg(int64_t(place));
      return size_t(mStream->read(data, int64_t(size)));
    } catch (std::exception const&) { return 0; }
  }

 private:
  SharedPtr<Io::SeekableBinaryInputStream> mStream;
  std::mutex mMutex;
  uint64_t mSize = 0;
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

std::unique_ptr<Images::Content> openSource(IDataSource const& source) {
  SharedPtr<Io::SeekableBinaryInputStream> stream = source.openForReading();
  Io::Path const name(source.getDescription());
  if (!stream) fail(name, "The source cannot be opened");
  return std::make_unique<StreamContent>(std::move(stream));
}

// The value of full alpha: 255 for bytes, 65535 for shorts, 1 for floats.
template<class Channel> constexpr Channel FULL = std::numeric_limits<Channel>::max();
template<> constexpr float FULL<float> = 1;
template<class Channel>
constexpr Images::Number NUMBER = sizeof(Channel) == 1   ? Images::Number::Byte
                                  : sizeof(Channel) == 2 ? Images::Number::Short
                                                         : Images::Number::Float;

}

struct ImageReader::File {
  File(std::unique_ptr<Images::Content> content, Io::Path const& name);
  template<class Channel> void read(Channel* pixels, TaskProgress const&);

  Io::Path name;
  std::unique_ptr<Images::Content> content;  // null: the file of this name
  // Has to stay below content: it is constructed with a pointer to it and is destroyed before it.
  Images::Picture picture;
  Image::Descriptor descriptor;
};

ImageReader::File::File(std::unique_ptr<Images::Content> source, Io::Path const& path)
    : name(path), content(std::move(source)), picture(path.nativeStr().toUtf8(), content.get()) {
  if (!picture.isOpen()) fail(name, picture.getProblem());
  Images::FileHeader const& header = picture.getHeader();
  // Multiplied in 64 bits, as the pixel count must fit an int: 50000 × 50000 = 2,500,000,000
  // exceeds 2,147,483,647 and is refused.
  if (int64_t(header.width) * header.height > std::numeric_limits<int>::max())
    fail(name, "The image has no size that can be read");
  descriptor = {{header.width, header.height}, header.getChannelCount(), header.number >= Images::Number::Half};
}

// One to four channels become red, green, blue and alpha.
template<class Channel> void ImageReader::File::read(Channel* pixels, TaskProgress const& progress) {
  Images::FileHeader const& header = picture.getHeader();
  // Channels after the fourth are ignored.
  int const channels = std::min(header.getChannelCount(), 4);
  auto const report = [&](float done) {
    progress.setFraction(done);
    return progress.isCancelled();
  };
  if (!picture.read(0, channels, NUMBER<Channel>, pixels, 4 * sizeof(Channel), report))
    fail(name, picture.getProblem());
  // Checked even after a successful read, so that a cancelled load does not hand out a bitmap.
  if (progress.isCancelled()) fail(name, "Cancelled");

  bool const isGrey = channels < 3, hasAlpha = header.alpha >= 0 && header.alpha < 4;
  // Four channels with alpha already have the final layout.
  if (!isGrey && hasAlpha) return;
  for (Channel *pixel = pixels, *end = pixels + 4 * int64_t(header.width) * header.height; pixel != end; pixel += 4) {
    // Alpha of a grey image arrives in the second place and must move before grey overwrites it:
    // (90, 128) becomes (90, 90, 90, 128). Three-channel pixels just gain full alpha.
    pixel[3] = !hasAlpha ? FULL<Channel> : pixel[1];
    if (isGrey) pixel[1] = pixel[2] = pixel[0];
  }
}

ImageReader::ImageReader(Io::Path const& path) { mFile = makeAutoPtr<File>(nullptr, checkFile(path)); }
ImageReader::ImageReader(IDataSource const& source) {
  mFile = makeAutoPtr<File>(openSource(source), Io::Path(source.getDescription()));
}
// Defined here because File is an incomplete type in the header, and deleting it needs the full
// one.
ImageReader::~ImageReader() = default;

Image::Descriptor const& ImageReader::getDescriptor() const { return mFile->descriptor; }
int ImageReader::getDepth() const { return int(getSize(mFile->picture.getHeader().number)) * 8; }

void ImageReader::checkMemory(int64_t bytes) const {
  constexpr int64_t ALWAYS_THERE = 256 << 20;
  // Requests up to 256 MiB pass without a look at the free memory.
  if (bytes > ALWAYS_THERE && bytes > getFreeMemory())
    fail(mFile->name, "The image is too large: it needs " + Str::getFormattedMemorySize(bytes).toUtf8() + " of memory");
}

// The buffer must hold four values for each pixel. Neither this overload nor the next checks
// memory; that is up to the caller, before allocating.
void ImageReader::read(uint8_t* pixels) { mFile->read(pixels, TaskProgress()); }
void ImageReader::read(uint16_t* pixels) { mFile->read(pixels, TaskProgress()); }

BitmapImpl<Rgb, false> ImageReader::read(TaskProgress const& progress) {
  Pixel const size = mFile->descriptor.size;
  // Comes before the bitmap is allocated; the cast keeps the product in 64 bits.
  checkMemory(int64_t(size.x) * size.y * int64_t(sizeof(Rgb)));
  BitmapImpl<Rgb, false> bitmap(size.x, size.y);
  // The bitmap is filled as a flat run of channels, so Rgb has to be four of them in a row,
  // starting with r and without padding.
  mFile->read(&bitmap.data()->r, progress);
  return bitmap;
}

}
