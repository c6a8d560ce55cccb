/*
 * Saves a small ramp through each image format, reads it back and compares pixels, then checks how
 * saving and loading fail. The fixture gives each test a folder of its own and removes it
 * afterwards. Failed saves are provoked by cancelling, by a file size limit of zero and by bad
 * paths, and the old file has to survive the first two. The last tests cover recognition by
 * content and the tables behind the file dialogs.
 */
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>
#include <fstream>

#include "foundation/ImageIterators.h"
#include "kestal/FileUtils.h"
#include "kestal/Image.h"

using namespace Kestal;

namespace {

class ImageFiles : public testing::Test {
 protected:
  void SetUp() override { ASSERT_TRUE(Io::createDirs(folder)); }
  void TearDown() override { std::filesystem::remove_all(folder.nativeStr().toUtf8()); }

  // The process id keeps test processes that run at the same time out of each other's folder.
  Io::Path folder = Io::Path(String::fromUtf8(testing::TempDir() + "kestal-images-" + std::to_string(getpid())));
  TaskProgress progress;
};

// A limit for the size of files stands for it.
class FullDisk {
 public:
  FullDisk() {
    getrlimit(RLIMIT_FSIZE, &mFormer);
    // Only the soft limit drops to zero. The hard limit stays, because an ordinary process could
    // not raise it again in the destructor.
    rlimit const none{0, mFormer.rlim_max};
    setrlimit(RLIMIT_FSIZE, &none);
  }
  ~FullDisk() {
    // The limit is lifted before the signal gets its former handler back, so no write in between
    // can raise it.
    setrlimit(RLIMIT_FSIZE, &mFormer);
    std::signal(SIGXFSZ, mSignal);
  }

 private:
  rlimit mFormer;
  // This initializer runs before the constructor's body, so the signal is ignored by the time the
  // limit applies. Its default action would end the process; ignored, it lets the write fail with
  // an error.
  void (*mSignal)(int) = std::signal(SIGXFSZ, SIG_IGN);
};

// Dark to bright from left to right, a half-covered pixel at the end.
BitmapImpl<Rgb, false> makeRamp() {
  BitmapImpl<Rgb, false> ramp(5, 3);
  for (int y = 0; y < 3; ++y)
    for (int x = 0; x < 5; ++x) ramp(x, y) = Rgb(x * 0.25f, y * 0.5f, 0.2f, x == 4 ? 0.5f : 1);
  return ramp;
}

}

TEST_F(ImageFiles, KeepTheirColoursInEveryFormat) {
  struct Case {
    char const* name;
    bool isFloat, hasAlpha;
    // The largest difference allowed per channel. Rounding to 8 bits costs up to 1/510, about
    // 0.002, so 3e-3 admits 8-bit files while 1e-4 asks for finer steps. JPEG is lossy and gets
    // far more room.
    float tolerance;
    int depth = 0;
  };
  BitmapImpl<Rgb, false> ramp = makeRamp();
  for (Case const& c : {Case{"a.png", false, true, 1e-4f},
                        {"a.jpg", false, false, 0.15f},
                        {"a.TIFF", true, true, 1e-6f},
                        {"a.tif", false, true, 1e-4f, 16},
                        {"a.nbxr", true, true, 1e-6f},
                        {"a.bmp", false, false, 3e-3f},
                        {"a.tga", false, true, 3e-3f},
                        {"a.hdr", true, false, 1e-2f}}) {
    SCOPED_TRACE(c.name);
    Io::Path path = folder / Io::Path(String::fromUtf8(c.name));
    saveImage(path, RgbaImageIterator(ramp), true, {}, {c.depth}, progress);
    Image image(path, {}, progress);
    EXPECT_EQ(Image(FileDataSource(path, {}), progress).getBitmap()(2, 1).g, image.getBitmap()(2, 1).g);
    EXPECT_EQ(image.getDescriptor().size, Pixel(5, 3));
    EXPECT_EQ(image.getDescriptor().isFloat, c.isFloat);
    EXPECT_EQ(image.getDescriptor().channels, c.hasAlpha ? 4 : 3);
    for (int y = 0; y < 3; ++y)
      for (int x = 0; x < 5; ++x) {
        Rgb stored = image.getBitmap()(x, y), given = ramp(x, y);
        // Files without float values hold sRGB-encoded colours, so the linear ramp is encoded
        // before comparing: 0.5 becomes about 0.735. Alpha is never encoded.
        if (!c.isFloat) given = Rgb(toSrgb(given.r), toSrgb(given.g), toSrgb(given.b), given.a);
        EXPECT_NEAR(stored.r, given.r, c.tolerance);
        EXPECT_NEAR(stored.g, given.g, c.tolerance);
        EXPECT_NEAR(stored.b, given.b, c.tolerance);
        // Without an alpha channel the pixel reads as opaque, even in the half-covered column.
        EXPECT_NEAR(stored.a, c.hasAlpha ? given.a : 1, c.tolerance);
      }
  }
}

TEST_F(ImageFiles, FailuresAreReportedAndLeaveTheOldFile) {
  // 251 letters and the extension make 255 bytes, so a save that goes through a neighbouring file
  // with a longer name would fail here.
  Io::Path path = folder / Io::Path(String::fromUtf8(std::string(251, 'k') + ".png"));  // the longest name there is
  BitmapImpl<Rgb, false> ramp = makeRamp();
  saveImage(path, RgbImageIterator(ramp), true, {}, {}, progress);

  struct Cancelled : TaskProgress {
    bool isCancelled() const override { return true; }
  } cancelled;
  EXPECT_THROW(saveImage(path, RgbImageIterator(ramp), true, {}, {}, cancelled), Exception);
  {
    // Kept to this block, as the later steps must fail for their own reasons and broken.png needs
    // real bytes.
    FullDisk const disk;
    // One target exists already and one doesn't: the former must stay as it was and the latter
    // must not appear.
    for (Io::Path const& file : {path, folder / Io::Path("new.jpg")})
      EXPECT_THROW(saveImage(file, RgbImageIterator(ramp), true, {}, {}, progress), Exception);
  }
  // A single entry shows that the failed saves left neither a new file nor a partial one behind.
  EXPECT_EQ(Io::getFiles(folder, 0, {}).size(), 1);
  EXPECT_TRUE(Image(path, {}, progress).getDescriptor().isValid());

  EXPECT_THROW(saveImage(folder / Io::Path("a.xyz"), RgbImageIterator(ramp), true, {}, {}, progress), Exception);
  EXPECT_THROW(saveImage(folder / Io::Path("none/a.png"), RgbImageIterator(ramp), true, {}, {}, progress), Exception);
  EXPECT_THROW(Image(folder / Io::Path("none.png"), {}, progress), Exception);

  Io::Path broken = folder / Io::Path("broken.png");
  // The start of the PNG signature with nothing valid after it. The temporary stream closes at the
  // end of the statement, so the bytes are written before the file is read.
  std::ofstream(broken.nativeStr().toUtf8()) << "\x89PNG but no picture";
  EXPECT_THROW(Image(broken, {}, progress), Exception);
}

TEST_F(ImageFiles, AreReadByContentWhateverTheirName) {
  BitmapImpl<Rgb, false> ramp = makeRamp();
  Io::Path path = folder / Io::Path("wrong.jpg");
  // The 0 selects PNG, the first entry in the list of formats, over what the name suggests. The
  // tight tolerance below would not suit a JPEG.
  saveImage(path, RgbImageIterator(ramp), false, 0, {}, progress);
  EXPECT_NEAR(Image(path, {}, progress).getBitmap()(4, 0).r, 1, 1e-3f);
  // Reading has to work even after these threads were shut down.
  shutdownOiioThreads();
  EXPECT_TRUE(Image(path, 1, progress).getDescriptor().isValid());
}

TEST(ImageFormats, FileDialogFilters) {
  auto names = [](Stack<Io::FileFilter> const& filters) {
    std::string text;
    for (Io::FileFilter const& filter : filters)
      text += filter.label.toUtf8() + "/" + filter.patterns[0].toUtf8() + " ";
    return text;
  };
  EXPECT_EQ(names(getImageFormatsFileDialogFilter(ImageFeature::Save, 8)),
            "PNG/png JPEG/jpg TIFF/tif OpenEXR/exr BMP/bmp TGA/tga Radiance HDR/hdr ");
  EXPECT_EQ(names(getImageFormatsFileDialogFilter(ImageFeature::Float, 1 | 2)), "All images/tif All files/* ");
  // The result is the place in the list, counted from 0, so JPEG is 1. Case doesn't matter, and a
  // dot in a folder's name is no extension.
  EXPECT_EQ(getImageFormatFromFileName(Io::Path("/a.b/picture.JPEG")), Optional<int>(1));
  EXPECT_FALSE(getImageFormatFromFileName(Io::Path("/a.png/picture")));
}
