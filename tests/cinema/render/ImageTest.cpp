/*
 * Checks how bitmaps are saved, loaded, converted, scaled and layered. The file tests mostly take
 * one path: pixels go into a MultipassBitmap with SetLine, Save writes them to a fresh folder,
 * Init loads them into a BaseBitmap, and ReadRow or GetPixel gives the values to compare. Other
 * tests provoke failures and expect the former file or picture to stay. The console is shared, so
 * tests that count its lines clear it first. The last tests need no files and look at rows,
 * scaling, layers and profiles in memory.
 */
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <cmath>
#include <csignal>
#include <filesystem>
#include <fstream>

#include "TestHost.h"
#include "cinema/BitmapFilters.h"
#include "cinema/ColorProfile.h"
#include "cinema/Console.h"
#include "cinema/Memory.h"
#include "cinema/MultipassBitmap.h"

namespace {
namespace fs = std::filesystem;
constexpr Int32 Png = 9001, Jpg = 1103, Tif = 9002, Exr = 1106, Hdr = 1104, Bmp = 1001379, Ppm = 1102;

// A float image with another value in every pixel and channel, alpha included.
std::unique_ptr<MultipassBitmap> MakeGradient(Int32 width, Int32 height) {
  // In an image of 20 by 9, the pixel at 5, 6 is 5/20, 6/9, 0.25 and an alpha of 6/21. The alpha
  // runs from 1/(width + 1) to width/(width + 1), so it is never 0 or 1, and one that was lost or
  // filled in shows up in a comparison.
  std::unique_ptr<MultipassBitmap> image(MultipassBitmap::Alloc(width, height, ColourMode::RgbaFloat));
  std::vector<Float32> row(std::size_t(width) * 4);
  for (Int32 y = 0; y < height; y++) {
    for (Int32 x = 0; x < width; x++) {
      row[4 * x] = Float32(x) / width, row[4 * x + 1] = Float32(y) / height;
      row[4 * x + 2] = 0.25f, row[4 * x + 3] = Float32(x + 1) / (width + 1);
    }
    image->SetLine(0, y, width, row.data(), 32, false);
  }
  return image;
}
}

TEST(Image, EveryFormatKeepsColoursAndAlpha) {
  struct Case {
    Int32 format;
    SAVEBIT flags;
    Float tolerance;
    Bool alpha;
  };
  // The tolerances follow from the storage. With 8 bits a value is off by up to half a step, 1/510
  // or just under 0.002; with 16 bits by 1/131070, which is below 1e-5. Where 32-bit floats are
  // stored the tolerance is 0. JPEG loses more.
  const Case cases[] = {{Png, SAVEBIT::Alpha, 0.002, true},
                        {Png, SAVEBIT::Alpha | SAVEBIT::Bits16, 1e-5, true},
                        {Tif, SAVEBIT::Alpha | SAVEBIT::Bits32, 0, true},
                        {Exr, SAVEBIT::Alpha, 0.001, true},
                        {Exr, SAVEBIT::Bits32, 0, false},
                        {Jpg, SAVEBIT(0), 0.05, false},
                        {Hdr, SAVEBIT::Bits32, 0.01, false},
                        {Bmp, SAVEBIT(0), 0.002, false},
                        {Ppm, SAVEBIT(0), 0.002, false}};
  auto const image = MakeGradient(20, 9);
  const std::string folder = MakeTestFolder();
  for (Case const& test : cases) {
    SCOPED_TRACE(std::to_string(test.format) + " " + std::to_string(Int32(test.flags)));
    // "v1" is no suffix of a picture format, so it must stay and the real suffix be added:
    // "image.v1.png".
    Filename file((folder + "/image.v1").c_str());
    ASSERT_TRUE(GeFilterSetSuffix(file, test.format));
    ASSERT_EQ(image->Save(file, test.format, nullptr, test.flags), 1);

    AutoAlloc<BaseBitmap> loaded;
    ASSERT_EQ(loaded->Init(file), 1);
    ASSERT_EQ(loaded->GetWidth(), 20);
    ASSERT_EQ(loaded->GetHeight(), 9);
    EXPECT_EQ(loaded->GetInternalAlpha() != nullptr, test.alpha);
    Float32 pixel[4];
    loaded->ReadRow(5, 6, 1, pixel);
    // ReadRow gives four components in any case; a file without alpha reads as fully covered, 1.
    const Float expected[] = {5 / 20.0, 6 / 9.0, 0.25, test.alpha ? 6 / 21.0 : 1};
    for (Int32 k = 0; k < 4; k++) EXPECT_NEAR(pixel[k], expected[k], test.tolerance + 1e-6) << "component " << k;
  }
  // Nine cases leave seven files, because the second cases of PNG and EXR overwrite the first
  // ones. An eighth entry would be a temporary file left behind.
  EXPECT_EQ(std::distance(fs::directory_iterator(folder), {}), 7) << "nothing but the images is left";
}

// They are written in parts.
TEST(Image, LargePicturesKeepTheirRows) {
  // 1999 is a prime, so parts of several rows can't divide it evenly and the last part is shorter
  // than the others.
  constexpr Int32 Width = 2000, Height = 1999;
  auto const image = MakeGradient(Width, Height);
  const std::string file = MakeTestFolder() + "/large.tif";
  ASSERT_EQ(image->Save(file.c_str(), Tif, nullptr, SAVEBIT::Bits32), 1);
  AutoAlloc<BaseBitmap> loaded;
  ASSERT_EQ(loaded->Init(Filename(file.c_str())), 1);
  for (Int32 y = 0; y < Height; y++) {
    Float32 pixel[4];
    // One pixel per row is enough: its green is y / Height, so it tells which row it came from.
    // Taking the last column also shows that rows are complete.
    loaded->ReadRow(Width - 1, y, 1, pixel);
    ASSERT_FLOAT_EQ(pixel[1], Float32(y) / Height) << y;
  }
}

// Two layers are called "Diffuse", and "A.B" and "A_B" become equal once the dot is replaced,
// which in EXR separates the layer from its channel. Each name must still be unique in the file,
// so the later ones get a number.
TEST(Image, LayersOfOneFileKeepTheirNamesAndPixels) {
  auto const image = MakeGradient(8, 4);
  MultipassBitmap* layer = image->AddLayer(nullptr, ColourMode::RgbFloat);
  const Float32 red[] = {3, 0, 0};
  layer->SetLine(2, 1, 1, red, 32, false);
  layer->SetParameter(1006, "Diffuse");
  for (char const* name : {"Diffuse", "A.B", "A_B"}) {
    image->AddLayer(nullptr, ColourMode::RgbFloat)->SetParameter(1006, name);
  }
  // The third argument makes the layer hidden, and hidden layers are not written.
  MultipassBitmap* hidden = image->AddLayer(nullptr, ColourMode::RgbFloat, true);
  hidden->SetParameter(1006, "Hidden");
  const std::string file = MakeTestFolder() + "/layers.exr";
  ASSERT_EQ(image->Save(file.c_str(), Exr, nullptr, SAVEBIT::MultiLayer | SAVEBIT::Alpha), 1);

  std::ifstream stream(file, std::ios::binary);
  // The channel names stand as plain text in the header of an EXR file, so searching the bytes is
  // enough and needs no reader for layers.
  const std::string bytes((std::istreambuf_iterator<char>(stream)), {});
  for (char const* channel : {"Diffuse.R", "Diffuse 2.R", "A_B.R", "A_B 2.R"}) {
    EXPECT_NE(bytes.find(channel), std::string::npos) << channel;
  }
  EXPECT_EQ(bytes.find("Hidden.R"), std::string::npos);
}

// The image is linear with a value of 0.5. Converted to sRGB that is 0.735, or 188 of 255; without
// conversion it is 128.
TEST(Image, SavingConvertsToTheTemporaryProfile) {
  AutoAlloc<MultipassBitmap> image(1, 1, ColourMode::RgbaFloat);
  const Float32 pixel[] = {0.5f, 0.5f, 0.5f, 1};
  image->SetLine(0, 0, 1, pixel, 32, false);
  image->SetProfile(ColorProfile::GetDefaultLinearRGB());
  const std::string folder = MakeTestFolder();
  struct Case {
    Int32 format;
    char const* name;
  };
  for (Case const& test : {Case{Png, "/a.png"}, {Tif, "/a.tif"}, {Jpg, "/a.jpg"}}) {
    SCOPED_TRACE(test.name);
    const Filename file((folder + test.name).c_str());
    // Writes to the same file each time. A failed assertion leaves the lambda only, and the test
    // goes on with the next profile.
    auto const expectSaved = [&](Int32 value, Bool isLinear) {
      ASSERT_EQ(image->Save(file, test.format, nullptr, SAVEBIT(0)), 1);
      AutoAlloc<BaseBitmap> loaded;
      ASSERT_EQ(loaded->Init(file), 1);
      Int32 r, g, b;
      loaded->GetPixel(0, 0, r, g, b);
      EXPECT_EQ(r, value);
      ASSERT_TRUE(loaded->GetProfile());
      EXPECT_EQ(loaded->GetProfile()->IsLinear(), isLinear);
    };
    image->SetTempColorProfile(ColorProfile::GetDefaultSRGB());
    expectSaved(188, false);
    // Without a temporary profile the image's own one counts again. As this save comes second, it
    // also shows that the first did not convert the pixels of the image itself.
    image->SetTempColorProfile(nullptr);
    expectSaved(128, true);
  }
}

TEST(Image, FormatsForLightReceiveLightAndDataAsItIs) {
  struct Case {
    ColorProfile const* profile;
    Int32 mode;
    Float32 value, light;
  };
  // The same light twice: 0.18 encoded in sRGB is 1.055 * 0.18^(1/2.4) - 0.055 = 0.46136.
  constexpr Float32 Light = 0.18f, Encoded = 0.4613561f;
  // Whether a value is converted depends on profile and mode. Without a profile, 8-bit colours
  // count as sRGB: 118/255 = 0.4627 becomes 0.1812. Floats without a profile are taken as data and
  // keep even negative values, and an alpha is not converted although its profile is sRGB.
  const Case cases[] = {{ColorProfile::GetDefaultSRGB(), ColourMode::RgbaFloat, Encoded, Light},
                        {ColorProfile::GetDefaultLinearRGB(), ColourMode::RgbaFloat, Light, Light},
                        {nullptr, ColourMode::Rgb8, 118 / 255.0f, 0.1812f},
                        {nullptr, ColourMode::RgbFloat, -0.7f, -0.7f},                          // a normal
                        {ColorProfile::GetDefaultSRGB(), ColourMode::AlphaFloat, 0.5f, 0.5f}};  // coverage
  const std::string folder = MakeTestFolder();
  for (Case const& test : cases) {
    SCOPED_TRACE(test.value);
    AutoAlloc<MultipassBitmap> image(1, 1, test.mode);
    const Float32 pixel[] = {test.value, test.value, test.value, test.value};
    image->SetLine(0, 0, 1, pixel, 32, false);
    image->SetProfile(test.profile);
    // The first round saves the image, the second saves what the first has loaded, over the same
    // file. If the loaded bitmap did not know that it holds light, it would be converted again and
    // come out darker.
    BaseBitmap const* source = image;
    AutoAlloc<BaseBitmap> first, second;
    for (BaseBitmap* loaded : {&*first, &*second}) {  // the second is the file of the first, loaded and saved again
      ASSERT_EQ(source->Save((folder + "/light.exr").c_str(), Exr, nullptr, SAVEBIT::Bits32 | SAVEBIT::Alpha), 1);
      ASSERT_EQ(loaded->Init(Filename((folder + "/light.exr").c_str())), 1);
      Float32 read[4];
      loaded->ReadRow(0, 0, 1, read);
      EXPECT_NEAR(read[0], test.light, 1e-4);
      // Only the colours are decoded; the alpha of the sRGB case stays at 0.4613561.
      EXPECT_TRUE(test.mode != ColourMode::RgbaFloat || read[3] == test.value) << "alpha";
      source = loaded;
    }
  }
}

// A white edge that covers a quarter of its pixel, beside a glow that covers nothing.
TEST(Image, StraightAlphaMeansTheColoursOfWhatCovers) {
  // 0.25 in light is 1.055 * 0.25^(1/2.4) - 0.055 = 0.5371 in sRGB.
  constexpr Float32 Quarter = 0.25f, QuarterInSrgb = 0.5371f;
  AutoAlloc<MultipassBitmap> image(2, 1, ColourMode::RgbaFloat);
  BaseContainer settings;
  const std::string folder = MakeTestFolder();
  for (const Bool straight : {false, true}) {
    settings.SetBool(SaverSetting::StraightAlpha, straight);
    for (ColorProfile const* profile : {ColorProfile::GetDefaultSRGB(), ColorProfile::GetDefaultLinearRGB()}) {
      const Float32 own = profile->IsLinear() ? Quarter : QuarterInSrgb;
      // Two pixels of the same colour, which differ in their alpha: a quarter and nothing.
      const Float32 pixels[] = {own, own, own, Quarter, own, own, own, 0};
      image->SetLine(0, 0, 2, pixels, 32, false);
      image->SetProfile(profile);
      for (const Int32 format : {Png, Exr}) {
        SCOPED_TRACE(testing::Message() << straight << ' ' << profile->IsLinear() << ' ' << format);
        Filename file((folder + "/image").c_str());
        GeFilterSetSuffix(file, format);
        ASSERT_EQ(image->Save(file, format, &settings, SAVEBIT::Alpha | SAVEBIT::Bits16), 1);
        AutoAlloc<BaseBitmap> loaded;
        ASSERT_EQ(loaded->Init(file), 1);
        Float32 read[8];
        loaded->ReadRow(0, 0, 2, read);
        // EXR holds light, so the colour arrives there as 0.25 whatever the profile was. PNG keeps
        // the encoding of the image.
        const Float32 usual = format == Exr ? Quarter : own;
        // The division has to be done in light: 0.25 / 0.25 = 1, and 1 is 1 in sRGB too. Dividing
        // the encoded value would give 0.5371 / 0.25, more than 2.
        EXPECT_NEAR(read[0], straight ? 1 : usual, 1e-3);
        EXPECT_NEAR(read[3], Quarter, 1e-3);
        // An alpha of 0 can't be divided by, so this pixel keeps its colour in both settings
        // instead of turning infinite or black.
        EXPECT_NEAR(read[4], usual, 1e-3) << "the glow";
      }
    }
  }
}

// Programs divide the colours by the alpha, or don't, as the file says.
TEST(Image, TiffSaysWhetherItsAlphaIsStraight) {
  using namespace std::string_literals;
  auto const image = MakeGradient(4, 4);
  const std::string file = MakeTestFolder() + "/image.tif";
  for (const Bool straight : {false, true}) {
    BaseContainer settings;
    settings.SetBool(SaverSetting::StraightAlpha, straight);
    ASSERT_EQ(image->Save(Filename(file.c_str()), Tif, &settings, SAVEBIT::Alpha), 1);
    std::ifstream stream(file, std::ios::binary);
    const std::string bytes(std::istreambuf_iterator<char>(stream), {});
    // The literal needs its `s`: the pattern contains zero bytes, and a plain C string would end
    // at the first of them. The bytes are in little-endian order.
    const std::size_t entry = bytes.find("\x52\x01\x03\x00\x01\x00\x00\x00"s);  // extra samples: one short number
    ASSERT_NE(entry, std::string::npos);
    // The value follows the 8 bytes of tag, type and count. In TIFF, 1 means that the colours are
    // already multiplied by the alpha, and 2 that they are not.
    EXPECT_EQ(bytes[entry + 8], straight ? 2 : 1);
  }
}

TEST(Image, ThinLinesKeepTheirColoursInJpeg) {
  AutoAlloc<MultipassBitmap> image(16, 16, ColourMode::RgbFloat);
  std::vector<Float32> row(16 * 3);
  // The row starts with blue, so odd columns are red, among them the 7 that is read below. If the
  // file kept colour at half the resolution, as JPEG often does, neighbours would blend to purple.
  for (std::size_t x = 0; x < 16; x++) row[3 * x + (x % 2 ? 0 : 2)] = 1;  // red and blue in turns
  for (Int32 y = 0; y < 16; y++) image->SetLine(0, y, 16, row.data(), 32, false);
  const Filename file((MakeTestFolder() + "/image.jpg").c_str());
  ASSERT_EQ(image->Save(file, Jpg, nullptr, SAVEBIT(0)), 1);
  AutoAlloc<BaseBitmap> loaded;
  ASSERT_EQ(loaded->Init(file), 1);
  Float32 red[4];
  loaded->ReadRow(7, 7, 1, red);
  EXPECT_GT(red[0], 0.9f);
  EXPECT_LT(red[2], 0.1f);
}

// 65504 is the largest finite half float. Both 1e9 and infinity must end there, while the 5 beside
// them stays exact.
TEST(Image, TheBrightestLightStaysFiniteInHalfFloats) {
  AutoAlloc<MultipassBitmap> image(1, 1, ColourMode::RgbFloat);
  const Float32 sun[] = {1e9f, std::numeric_limits<Float32>::infinity(), 5};
  image->SetLine(0, 0, 1, sun, 32, false);
  image->SetProfile(ColorProfile::GetDefaultLinearRGB());
  const std::string file = MakeTestFolder() + "/sun.exr";
  ASSERT_EQ(image->Save(file.c_str(), Exr, nullptr, SAVEBIT::Bits16), 1);
  AutoAlloc<BaseBitmap> loaded;
  ASSERT_EQ(loaded->Init(Filename(file.c_str())), 1);
  Float32 read[4];
  loaded->ReadRow(0, 0, 1, read);
  EXPECT_EQ(read[0], 65504);
  EXPECT_EQ(read[1], 65504);
  EXPECT_EQ(read[2], 5);
}

TEST(Image, AFullDiskLeavesTheFormerFile) {
  // The limit stands for the full disk.
  rlimit limit;
  getrlimit(RLIMIT_FSIZE, &limit);
  const rlim_t former = limit.rlim_cur;
  // Writing beyond the limit raises SIGXFSZ, which would end the process. Once it is ignored, the
  // write fails with an error instead, much as on a full disk.
  auto const signal = std::signal(SIGXFSZ, SIG_IGN);
  auto const small = MakeGradient(4, 4), large = MakeGradient(300, 200);
  const std::string folder = MakeTestFolder();
  for (Int32 format : {Png, Jpg, Tif, Exr, Hdr, Bmp, Ppm}) {
    Filename file((folder + "/picture").c_str());
    GeFilterSetSuffix(file, format);
    ASSERT_EQ(small->Save(file, format, nullptr, SAVEBIT(0)), 1);
    // Only the soft limit is lowered, so that the process may raise it again. 400 bytes are too
    // few for the large picture in any of the formats.
    limit.rlim_cur = 400;
    setrlimit(RLIMIT_FSIZE, &limit);
    const Int32 saved = large->Save(file, format, nullptr, SAVEBIT(0));
    // The limit is lifted before anything is checked, so that it affects this one save and neither
    // the output of the test nor the next small picture.
    limit.rlim_cur = former;
    setrlimit(RLIMIT_FSIZE, &limit);
    EXPECT_EQ(saved, 0) << format;
    AutoAlloc<BaseBitmap> loaded;
    EXPECT_EQ(loaded->Init(file), 1);
    // 4 is the width of the small picture; the large one is 300 wide.
    EXPECT_EQ(loaded->GetWidth(), 4);
  }
  std::signal(SIGXFSZ, signal);
}

TEST(Image, AFailedSaveLeavesTheFormerFileAndSaysSo) {
  const std::string folder = MakeTestFolder(), file = folder + "/picture.png";
  auto const image = MakeGradient(4, 4);
  ASSERT_EQ(image->Save(file.c_str(), Png, nullptr, SAVEBIT(0)), 1);
  ClearConsole();

  // A folder stands where the file should go: the last step, the renaming, fails.
  fs::create_directories(folder + "/taken.png/inside");
  EXPECT_EQ(image->Save((folder + "/taken.png").c_str(), Png, nullptr, SAVEBIT(0)), 0);
  // Here the save already fails at the start, as there is no folder to write into.
  EXPECT_EQ(image->Save((folder + "/missing/picture.png").c_str(), Png, nullptr, SAVEBIT(0)), 0);
  // A bitmap without Init has no pixels to save. The attempt names the existing picture, which
  // must survive it.
  AutoAlloc<BaseBitmap> empty;
  EXPECT_EQ(empty->Save(file.c_str(), Png, nullptr, SAVEBIT(0)), 0);

  // One line for each of the three failed saves, in their order.
  ASSERT_EQ(GetConsole().size(), 3u);
  EXPECT_TRUE(GetConsole()[0].Find("taken.png", nullptr)) << GetConsole()[0].ToUtf8();
  // The two entries are picture.png and the folder taken.png; what is inside the latter isn't
  // counted.
  EXPECT_EQ(std::distance(fs::directory_iterator(folder), {}), 2) << "no half-written file is left";
  AutoAlloc<BaseBitmap> former;
  EXPECT_EQ(former->Init(Filename(file.c_str())), 1);
}

TEST(Image, DamagedFilesAreRefusedWithAReason) {
  const std::string folder = MakeTestFolder();
  auto const image = MakeGradient(64, 64);
  AutoAlloc<BaseBitmap> bitmap;
  // Starts as 3 by 3, so that the width tells after each failure whether the damaged file, 64
  // wide, has replaced anything.
  bitmap->Init(3, 3);
  for (Int32 format : {Png, Exr, Hdr, Bmp}) {
    Filename file((folder + "/whole").c_str());
    GeFilterSetSuffix(file, format);
    ASSERT_EQ(image->Save(file, format, nullptr, SAVEBIT(0)), 1);
    const std::string path = file.GetString().ToUtf8();
    // A third of the file keeps the header, so the size can still be read and the damage shows
    // only in the pixels.
    fs::resize_file(path, fs::file_size(path) / 3);
    ClearConsole();
    EXPECT_EQ(bitmap->Init(file), 0) << path;
    EXPECT_EQ(GetConsole().size(), 1u) << path;
    EXPECT_EQ(bitmap->GetWidth(), 3) << "the former picture stays";
  }
  // The header promises 60000 * 60000 * 3 bytes, almost 11 GB, and 3 bytes follow. The file has to
  // be refused by comparing these, and the message names the size.
  std::ofstream(folder + "/promise.ppm") << "P6 60000 60000 255\nabc";
  ClearConsole();
  EXPECT_EQ(bitmap->Init(Filename((folder + "/promise.ppm").c_str())), 0);
  ASSERT_EQ(GetConsole().size(), 1u);
  EXPECT_TRUE(GetConsole()[0].Find("60000 x 60000", nullptr));
  // Opening a pipe for reading normally blocks until someone writes to it, so a loader that simply
  // opened the file would hang here.
  ASSERT_EQ(mkfifo((folder + "/pipe.png").c_str(), 0600), 0);
  EXPECT_EQ(bitmap->Init(Filename((folder + "/pipe.png").c_str())), 0) << "instead of waiting for a writer";
}

TEST(Image, FileNames) {
  struct Case {
    char const *typed, *named;
  };
  // The suffix of another picture format is replaced, an unknown one like ".v2" is kept and added
  // to, and a dot in a folder's name doesn't count. A suffix that already fits stays as typed,
  // capitals included.
  for (Case const& test : {Case{"/a/shot.v2", "/a/shot.v2.png"}, Case{"/a/shot.EXR", "/a/shot.png"}, Case{"x", "x.png"},
                           Case{"/a.b/shot", "/a.b/shot.png"}, Case{"/a/shot.PNG", "/a/shot.PNG"}}) {
    Filename name(test.typed);
    EXPECT_TRUE(GeFilterSetSuffix(name, Png));
    EXPECT_EQ(name.GetString().ToUtf8(), test.named);
  }
  Filename name("x");
  EXPECT_FALSE(GeFilterSetSuffix(name, 4711));
  EXPECT_EQ(FindFormatOf("a.Jpeg"), Jpg);
  EXPECT_EQ(FindFormatOf("a.tiff"), Tif);
  // A name without a dot has no suffix, even if it reads like one; 0 stands for no format.
  EXPECT_EQ(FindFormatOf("png"), 0);

  RenderPathData data;
  data.frame = 12;
  data.passName = "../Light 1";
  // The frame is filled up to four digits, 12 to "0012". The slash in the pass name becomes "_",
  // so that a name can't lead into another folder. $userpass has no value here and vanishes, while
  // $take is left as it is.
  const Filename tokens = FilenameConvertTokens("/out/$pass_$frame/$userpass$take.png", data);
  EXPECT_EQ(tokens.GetString().ToUtf8(), "/out/.._Light 1_0012/$take.png");
}

TEST(Bitmap, RowsCutAtTheBorderAndKeepTheirOrder) {
  AutoAlloc<BaseBitmap> bitmap;
  ASSERT_EQ(bitmap->Init(3, 2, 32), 1);
  // Two pixels of 16 bytes, with the alpha before red, green and blue. The row starts at x = -1,
  // so the first pixel is cut off and the second lands at x = 0.
  const Float32 argb[] = {0, 9, 9, 9, 0.5f, 1, 0, 0.2f};
  EXPECT_TRUE(bitmap->WriteRow(-1, 1, 2, argb, 16, ColourMode::RgbaFloat));
  Int32 r, g, b;
  bitmap->GetPixel(0, 1, r, g, b);
  // Checks three channels in one number: red 255, green 0 and blue 0.2 * 255 = 51.
  EXPECT_EQ(r * 1000000 + g * 1000 + b, 255000051);
  EXPECT_EQ(bitmap->GetAlpha(bitmap->GetInternalAlpha(), 0, 1), 128);

  // The step of 4 bytes is longer than the three components, so the 99 must be skipped. Only the
  // first pixel fits at x = 2; the second lies beyond the border.
  const UChar bytes[] = {1, 2, 3, 99, 4, 5, 6, 99};
  EXPECT_TRUE(bitmap->WriteRow(2, 0, 2, bytes, 4, ColourMode::Rgb8));
  bitmap->GetPixel(2, 0, r, g, b);
  EXPECT_EQ(r * 100 + g * 10 + b, 123);
  // A row that is cut succeeds, as above, but one that lies wholly outside is refused.
  EXPECT_FALSE(bitmap->WriteRow(3, 0, 1, bytes, 4, ColourMode::Rgb8));
  EXPECT_FALSE(bitmap->SetPixel(0, 2, 1, 1, 1));
}

TEST(Bitmap, ScalingKeepsMeanAndProportions) {
  AutoAlloc<BaseBitmap> fine, coarse;
  fine->Init(64, 32, 32);
  for (Int32 y = 0; y < 32; y++) {
    for (Int32 x = 0; x < 64; x++) {
      fine->SetPixel(x, y, (x + y) % 2 ? 200 : 100, 0, 0);
      fine->SetAlpha(fine->GetInternalAlpha(), x, y, 80);
    }
  }
  coarse->Init(8, 8, 32);
  // 64 by 32 fits into 8 by 8 as 8 by 4, so the picture takes rows 2 to 5 and the rest is black.
  // The mean of 100 and 200 is 150, and an intensity of 128 halves it to 75. The alpha is averaged
  // but not dimmed.
  fine->ScaleIt(coarse, 128, true, true);
  Int32 r, g, b;
  coarse->GetPixel(4, 4, r, g, b);
  EXPECT_NEAR(r, 75, 2) << "half of the mean";
  EXPECT_NEAR(coarse->GetAlpha(coarse->GetInternalAlpha(), 4, 4), 80, 1);
  coarse->GetPixel(4, 0, r, g, b);
  EXPECT_EQ(r, 0) << "above the wide picture";

  // The corners are inclusive and the target is the whole bitmap, so the proportions are given up
  // and row 0, black before, is now filled with the mean.
  fine->ScaleBicubic(coarse, 0, 0, 63, 31, 0, 0, 7, 7);
  coarse->GetPixel(4, 0, r, g, b);
  EXPECT_NEAR(r, 150, 3);
}

TEST(Multipass, LayersAndProfilesBelongToTheClone) {
  auto const image = MakeGradient(4, 2);
  MultipassBitmap* back = image->AddLayer(nullptr, ColourMode::RgbFloat);
  MultipassBitmap* front = image->AddLayer(nullptr, ColourMode::RgbFloat);
  // These two parameters are what FindLayer(111, 7) looks for in the clone below.
  front->SetParameter(1008, 111);
  front->SetParameter(1009, 7);
  image->SelectLayer(front);
  EXPECT_EQ(image->GetLayer(0), front) << "without predecessor in front";
  // A layer given as predecessor puts the new one right behind it, so the order is now front,
  // behindFront, back.
  MultipassBitmap const* behindFront = image->AddLayer(front, ColourMode::RgbFloat);
  EXPECT_EQ(behindFront, image->GetLayer(1));
  EXPECT_EQ(image->GetLayer(2), back);
  EXPECT_EQ(image->GetLayer(3), nullptr);

  const std::unique_ptr<MultipassBitmap> clone(image->GetClone());
  EXPECT_EQ(clone->GetLayerCount(), 3);
  EXPECT_EQ(clone->FindLayer(111, 7), clone->GetLayer(0));
  // The selection must point to the clone's own layer. A copied pointer would still lead to the
  // original's.
  EXPECT_EQ(clone->GetSelectedLayer(), clone->GetLayer(0));

  // MakeGradient gives x = 3 of 4 an alpha of 4/5, and 0.8 * 255 = 204.
  EXPECT_EQ(clone->GetAlpha(clone->GetAlphaChannel(0), 3, 0), 204) << "the fourth component";
  clone->AddAlphaLayer(ColourMode::AlphaFloat);
  // The new alpha layer is empty, hence 0, and takes index 0 from the alpha inside the pixels.
  EXPECT_EQ(clone->GetAlpha(clone->GetAlphaChannel(0), 3, 0), 0) << "an alpha layer stands before it";
}

TEST(ColorProfile, SurvivesMemoryAndRefusesDamage) {
  for (ColorProfile const* profile : {ColorProfile::GetDefaultSRGB(), ColorProfile::GetDefaultLinearRGB()}) {
    void* block = nullptr;
    Int64 size = 0;
    ASSERT_TRUE(profile->WriteProfileToMemory(block, size));
    ColorProfile read;
    EXPECT_TRUE(read.ReadProfileFromMemory(block, size));
    EXPECT_EQ(read.IsLinear(), profile->IsLinear());
    // Tries every shorter length from 0 on. The results aren't checked; the point is that reading
    // stays within the given size.
    for (Int64 cut = 0; cut < size; cut++) read.ReadProfileFromMemory(block, cut);
    // 100 bytes are less than the 128 of an ICC header.
    EXPECT_FALSE(read.ReadProfileFromMemory(block, 100));
    // The signature of every ICC profile starts at byte 36. With it damaged, the block must be
    // refused although its length is right.
    static_cast<UChar*>(block)[36] = 0;
    EXPECT_FALSE(read.ReadProfileFromMemory(block, size));
    // WriteProfileToMemory leaves the block to its caller, who frees it with HostFree.
    HostFree(block);
  }
}
