/*
 * Builds small picture files byte by byte, or has OpenImageIO write them, and checks what Picture
 * makes of them. The make functions return whole files as strings, which reach Picture either
 * through PictureTest::write as files on disk or through Memory as content held in a string. The
 * function describe turns a decoded picture into a word of colour letters, so one expected word
 * serves many formats. Other tests compare Picture with the library's own reader, check what
 * startPicture writes, and feed in damaged data. Random input comes from fixed seeds, so a failure
 * can be repeated.
 */
#include <OpenImageIO/imageio.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <cmath>
#include <filesystem>
#include <fstream>
#include <random>
#include <set>

#include "images/Picture.h"
#include "images/PictureWriter.h"

namespace Images {
namespace {

namespace fs = std::filesystem;
using Bytes = std::string;

Bytes bytes(std::initializer_list<int> values) {
  Bytes all;
  for (int value : values) all += char(value);
  return all;
}
// Takes the lowest byte first: little<4>(40) gives 40, 0, 0, 0. A negative number keeps its two's
// complement bytes, so a height of -2 becomes fe ff ff ff. SIZE may be 8 at most, since a shift by
// 64 bits is undefined.
template<int SIZE> Bytes little(int64_t number) {
  Bytes bytes;
  for (int i = 0; i < SIZE; ++i) bytes += char(number >> 8 * i);
  return bytes;
}
// Reverses what little returns, so big<2>(3) gives 0, 3.
template<int SIZE> Bytes big(int64_t number) {
  Bytes const bytes = little<SIZE>(number);
  return {bytes.rbegin(), bytes.rend()};
}

// The pictures are three pixels wide and two high: red, green and blue above black, white and red.
Bytes const PALETTE = bytes({0, 0, 0, 0, 0, 0, 255, 0, 0, 255, 0, 0, 255, 0, 0, 0, 255, 255, 255, 0});

// Pixel data starts behind 54 bytes of headers and the palette, so at 74 with up to 8 bits. A
// positive height means that rows run from the bottom up, and callers then give the lower row
// first; a negative height means from the top down.
Bytes makeBmp(int bits, int packing, Bytes const& rows, Bytes const& masks = {}, int height = 2) {
  // Entries have four bytes, blue, green, red and an unused one, so the indices 0 to 4 mean black,
  // red, green, blue and white. With 8 bits or fewer the masks are ignored; deeper pictures have
  // them where the palette would be.
  Bytes const palette = bits <= 8 ? PALETTE : masks;
  return "BM" + little<4>(0) + little<4>(0) + little<4>(54 + int(palette.size())) + little<4>(40) + little<4>(3) +
         little<4>(height) + little<2>(1) + little<2>(bits) + little<4>(packing) + little<4>(0) + little<8>(0) +
         little<4>(5) + little<4>(0) + palette + rows;
}

// A layout of 0x20 puts the first pixel at the top left. Without that bit rows run from below, and
// 0x10 makes them run from right to left.
Bytes makeTga(int type, int bits, Bytes const& rows, int layout = 0x20) {
  // True for types 1 and 9, the plain and the run-length coded form of palette pictures.
  bool const hasPalette = type % 8 == 1;
  // The length has to be given for the zero byte, because a string made from "\0" alone would be
  // empty and shift the whole header by one.
  return Bytes("\0", 1) + char(hasPalette) + char(type) + little<2>(0) + little<2>(hasPalette ? 5 : 0) +
         char(hasPalette ? 32 : 0) + little<4>(0) + little<2>(3) + little<2>(2) + char(bits) + char(layout) +
         (hasPalette ? PALETTE : Bytes()) + rows;
}

// Numbers are big-endian here, and height comes before width. Three length-prefixed sections
// follow the 26 bytes of header: colour data and resources, both empty, then the layers. The
// merged picture, which starts with its packing, comes last.
Bytes makePsd(int planes, int depth, int mode, int packing, Bytes const& data, Bytes const& layers = {}) {
  return "8BPS" + big<2>(1) + Bytes(6, '\0') + big<2>(planes) + big<4>(2) + big<4>(3) + big<2>(depth) + big<2>(mode) +
         big<4>(0) + big<4>(0) + big<4>(int64_t(layers.size())) + layers + big<2>(packing) + data;
}

struct Memory final : Content {
  explicit Memory(Bytes content = {}) : bytes(std::move(content)) {}
  uint64_t getSize() const override { return bytes.size(); }
  size_t read(void* to, size_t count, uint64_t place) override {
    // The check is needed because std::string::copy throws when the place lies beyond the end. A
    // read that crosses the end returns just the bytes that are there.
    return place < bytes.size() ? bytes.copy(static_cast<char*>(to), count, place) : 0;
  }
  bool write(void const* from, size_t count, uint64_t place) override {
    // Growing comes first, since replace throws for a place beyond the end. A gap is filled with
    // zeros, and writing over earlier bytes leaves the size as it is.
    bytes.resize(std::max(bytes.size(), place + count));
    bytes.replace(place, count, static_cast<char const*>(from), count);
    return true;
  }
  Bytes bytes;
};

// Gives a test its own folder and removes it with all files afterwards. The process number in its
// name keeps test programs that run at the same time apart.
class PictureTest : public testing::Test {
 protected:
  PictureTest() { fs::create_directories(folder); }
  ~PictureTest() override { fs::remove_all(folder); }
  std::string write(std::string const& name, Bytes const& content) {
    // The stream is a temporary, so it is flushed and closed at the end of this statement and the
    // caller can open the file at once. An existing file of that name is replaced.
    std::ofstream(folder / name, std::ios::binary).write(content.data(), std::streamsize(content.size()));
    return folder / name;
  }

  fs::path const folder = fs::temp_directory_path() / ("pictures_" + std::to_string(getpid()));
};

// Returns one letter per pixel, row by row, or the problem if reading fails, so that a failed
// comparison shows the reason. Channels beyond the third are left out; missing ones stay zero.
std::string describe(Picture& picture) {
  int const channels = std::min(picture.getHeader().getChannelCount(), 3);
  std::vector<uint8_t> pixels(size_t(picture.getHeader().width) * size_t(picture.getHeader().height) * 3);
  if (!picture.read(0, channels, Number::Byte, pixels.data(), 3)) return picture.getProblem();
  std::string text;
  for (size_t i = 0; i < pixels.size(); i += 3) {
    // Red counts 1, green 2 and blue 4, which is the index into the letters: red with green gives
    // 3, a y for yellow, and all three give 7, a w for white. A value of 250 or less counts as
    // dark.
    int const bits = (pixels[i] > 250) | (pixels[i + 1] > 250) << 1 | (pixels[i + 2] > 250) << 2;
    text += "krgybmcw"[bits];
  }
  return text;
}

TEST_F(PictureTest, OurOwnReadersKnowTheWaysInWhichPixelsArePacked) {
  struct Case {
    char const *what, *name;
    Bytes content;
  };
  // Whole planes follow one another: six values of red, then green, then blue. The first pixel
  // takes the first value of each, 255, 0 and 0.
  Bytes const planes = bytes({255, 0, 0, 0, 255, 255, 0, 255, 0, 0, 255, 0, 0, 0, 255, 0, 255, 0});
  // Packed data starts with the packed size of each row: four planes of two rows make eight sizes.
  // The last two belong to the selection, whose rows take two bytes.
  Bytes const rowSizes = big<2>(4) + big<2>(4) + big<2>(4) + big<2>(4) + big<2>(4) + big<2>(4) + big<2>(2) + big<2>(2);
  // A count n up to 127 is followed by n + 1 plain bytes, and one above 128 repeats the next byte
  // 257 - n times. So 0, 255, 255, 0 gives 255, 0, 0, and 254, 7 gives three sevens, the selection
  // that describe leaves out.
  Bytes const packedRows =
      bytes({0, 255, 255, 0, 2, 0, 255, 255, 2, 0, 255, 0, 2, 0, 255, 0, 2, 0, 0, 255, 2, 0, 255, 0, 254, 7, 254, 7});
  // The nines in the BMP rows are padding to a multiple of four bytes and would show up as wrong
  // colours if they were read as pixels. In the runs of 8 bits, 0, 3 announces three plain
  // indices, 0, 0 ends a row and 0, 1 the picture. The PPM file is called a.png to show that the
  // content decides.
  for (Case const& test : {
           Case{"BMP, 8 bits", "a.bmp", makeBmp(8, 0, bytes({0, 4, 1, 9, 1, 2, 3, 9}))},
           Case{"BMP, 4 bits", "a.bmp", makeBmp(4, 0, bytes({0x04, 0x10, 9, 9, 0x12, 0x30, 9, 9}))},
           Case{"BMP, 24 bits from the top", "a.bmp",
                makeBmp(24, 0,
                        bytes({0, 0, 255, 0, 255, 0, 255, 0, 0, 9, 9, 9, 0, 0, 0, 255, 255, 255, 0, 0, 255, 9, 9, 9}),
                        {}, -2)},
           Case{"BMP, 16 bits with masks", "a.bmp",
                makeBmp(16, 3, bytes({0, 0, 0xff, 0xff, 0, 0xf8, 9, 9, 0, 0xf8, 0xe0, 0x07, 0x1f, 0, 9, 9}),
                        little<4>(0xf800) + little<4>(0x7e0) + little<4>(0x1f))},
           Case{"BMP, runs of 8 bits", "a.bmp", makeBmp(8, 1, bytes({0, 3, 0, 4, 1, 9, 0, 0, 1, 1, 1, 2, 1, 3, 0, 1}))},
           Case{"BMP, runs of 4 bits", "a.bmp", makeBmp(4, 2, bytes({2, 0x04, 1, 0x10, 0, 0, 0, 3, 0x12, 0x30, 0, 1}))},
           Case{"TGA, 24 bits", "a.tga",
                makeTga(2, 24, bytes({0, 0, 255, 0, 255, 0, 255, 0, 0, 0, 0, 0, 255, 255, 255, 0, 0, 255}))},
           Case{"TGA, 15 bits from below and the right", "a.TGA",
                makeTga(2, 15, bytes({0, 0x7c, 0xff, 0x7f, 0, 0, 0x1f, 0, 0xe0, 3, 0, 0x7c}), 0x10)},
           Case{"TGA, runs of palette colours", "a.tga", makeTga(9, 8, bytes({2, 1, 2, 3, 0x80, 0, 1, 4, 1}))},
           Case{"PSD", "a.psd", makePsd(3, 8, 3, 0, planes)},
           Case{"PSD, packed, with a selection", "a.psd", makePsd(4, 8, 3, 1, rowSizes + packedRows)},
           Case{"PPM", "a.png",
                "P6\n# made by hand\n3 2 255\n" +
                    bytes({255, 0, 0, 0, 255, 0, 0, 0, 255, 0, 0, 0, 255, 255, 255, 255, 0, 0})},
       }) {
    SCOPED_TRACE(test.what);
    Picture picture(write(test.name, test.content));
    ASSERT_TRUE(picture.isOpen()) << picture.getProblem();
    EXPECT_EQ(describe(picture), "rgbkwr");
  }
}

TEST_F(PictureTest, PngFilesShowWhatWasSavedWhateverTheirFilterExpects) {
  constexpr int WIDTH = 37, HEIGHT = 20;
  std::mt19937 random(7);
  for (int channels = 1; channels <= 4; ++channels)
    for (int filter : {8, 16, 32, 64, 128, 248}) {
      SCOPED_TRACE(std::to_string(channels) + " channels, filter " + std::to_string(filter));
      std::vector<uint8_t> saved(size_t(WIDTH * HEIGHT * channels)), alpha;
      // A slope with noise and occasional jumps by 128 makes neighbouring bytes differ by small
      // and large amounts, also across the wrap from 255 to 0.
      for (size_t i = 0; i < saved.size(); ++i) saved[i] = uint8_t(i * 3 + random() % 40 + (random() % 8 ? 0 : 128));
      // Collects the last channel of each pixel, which is alpha for two and four channels and an
      // ordinary colour otherwise.
      for (size_t i = size_t(channels) - 1; i < saved.size(); i += size_t(channels)) alpha.push_back(saved[i]);

      std::string const name = folder / "a.png";
      OIIO::ImageSpec spec(WIDTH, HEIGHT, channels, OIIO::TypeDesc::UINT8);
      spec["png:filter"] = filter;
      // Keeps the library from treating colours as multiplied by alpha, which would change the
      // bytes and break the exact comparison.
      spec["oiio:UnassociatedAlpha"] = 1;
      auto const output = OIIO::ImageOutput::create(name);
      ASSERT_TRUE(output->open(name, spec) && output->write_image(spec.format, saved.data()) && output->close());

      Picture picture(name);
      std::vector<uint8_t> all(saved.size()), last(alpha.size());
      EXPECT_TRUE(picture.read(0, channels, Number::Byte, all.data(), size_t(channels)));
      EXPECT_EQ(all, saved);
      // Channels are given as first and end, so this asks for the last one alone, and the step of
      // 1 packs its values tightly. The same picture is read a second time here.
      EXPECT_TRUE(picture.read(channels - 1, channels, Number::Byte, last.data(), 1));
      EXPECT_EQ(last, alpha);
    }
}

// A damaged or unusual file is left to the library: then both are the same.
TEST_F(PictureTest, OurOwnReadersSeeWhatTheImageLibrarySees) {
  struct Case {
    char const* name;
    int channels;
    char const *attribute, *value;
    OIIO::TypeDesc type = OIIO::TypeDesc::UINT8;
  };
  constexpr int WIDTH = 61, HEIGHT = 35;
  std::mt19937 random(7);
  std::vector<uint8_t> const profile = Picture(SOURCE_DIR "/examples/first.png").getHeader().profile;
  // With an empty profile the comparison of profiles below would prove nothing.
  ASSERT_FALSE(profile.empty());
  // Has room for the largest case, four channels of two bytes; the others use the beginning.
  std::vector<uint8_t> pixels(size_t(WIDTH * HEIGHT * 4 * 2));
  for (size_t i = 0; i < pixels.size(); ++i) pixels[i] = uint8_t(i / 7 + random() % 40);
  for (Case const& test : {Case{"a.png", 3, "oiio:ColorSpace", "sRGB"},
                           {"a.png", 4, "oiio:ColorSpace", "Linear"},
                           {"a.png", 2, "oiio:ColorSpace", ""},
                           {"a.png", 1, "oiio:ColorSpace", "sRGB"},
                           {"a.png", 4, "oiio:ColorSpace", "sRGB", OIIO::TypeDesc::UINT16},
                           {"a.jpg", 3, "jpeg:subsampling", "4:2:0"},
                           {"a.jpg", 3, "jpeg:subsampling", "4:4:4"},
                           {"a.jpg", 1, "jpeg:subsampling", "4:4:4"}}) {
    SCOPED_TRACE(std::string(test.name) + ' ' + std::to_string(test.channels) + ' ' + test.value);
    std::string const name = folder / test.name;
    OIIO::ImageSpec spec(WIDTH, HEIGHT, test.channels, test.type);
    spec[test.attribute] = test.value;
    if (test.channels > 2)
      spec.attribute("ICCProfile", OIIO::TypeDesc(OIIO::TypeDesc::UINT8, int(profile.size())), profile.data());
    auto const output = OIIO::ImageOutput::create(name);
    ASSERT_TRUE(output->open(name, spec) && output->write_image(spec.format, pixels.data()) && output->close());

    Picture picture(name);
    // Opens the same file through the library directly, with the format given by hand, so that
    // none of our own readers takes part.
    auto const other = ImageLibrary::get().open(name.ends_with("png") ? "png" : "jpeg", name, nullptr);
    FileHeader const &own = picture.getHeader(), &known = other->getHeader();
    EXPECT_EQ(own.channels, known.channels);
    EXPECT_EQ(own.alpha, known.alpha);
    EXPECT_EQ(own.number, known.number);
    EXPECT_EQ(own.profile, known.profile);
    EXPECT_EQ(own.isLinear(), known.isLinear());
    // Runs either reader with the same arguments into a fresh buffer. The step between pixels is
    // in bytes, for example 4 x 2 = 8 for four channels as Short.
    auto const read = [&](auto&& read, Number number) {
      std::vector<uint8_t> values(size_t(WIDTH * HEIGHT * test.channels) * getSize(number));
      read(0, test.channels, number, values.data(), size_t(test.channels) * getSize(number), Progress());
      return values;
    };
    // Byte comes again at the end because both pictures stay open through all rounds: reading must
    // work repeatedly and not depend on the number type asked for before.
    for (Number const number : {Number::Byte, Number::Short, Number::Float, Number::Byte})
      EXPECT_EQ(read([&](auto&&... all) { EXPECT_TRUE(picture.read(all...)); }, number),
                read([&](auto&&... all) { other->read(all...); }, number))
          << int(number);
  }
}

// What our readers would show wrongly, or not at all
TEST_F(PictureTest, UnusualFilesAreLeftToTheImageLibrary) {
  struct Case {
    char const *name, *format;
    int channels;
  };
  for (Case const& test : {Case{"cmyk.jpg", "jpeg", 3}, {"cut.jpg", "jpeg", 3}, {"transparent.png", "png", 2}}) {
    SCOPED_TRACE(test.name);
    std::string const name = std::string(FIXTURES "/") + test.name;
    auto const library = ImageLibrary::get().open(test.format, name, nullptr);
    FileHeader const& header = library->getHeader();
    ASSERT_EQ(header.getChannelCount(), test.channels);
    std::vector<uint8_t> expected(header.getImageSize());
    library->read(0, test.channels, Number::Byte, expected.data(), header.getPixelSize(), {});
    // A picture of a single value could equal a buffer that was never filled, so the fixture must
    // contain at least two.
    EXPECT_GT(std::set(expected.begin(), expected.end()).size(), 1);

    std::ifstream file(name, std::ios::binary);
    Memory memory(Bytes(std::istreambuf_iterator<char>(file), {}));
    // The first round reads the named file, the second the same bytes through Content. The casts
    // give both entries one type, without which the list could not be deduced.
    for (Content* const content : {static_cast<Content*>(nullptr), static_cast<Content*>(&memory)}) {
      Picture picture(name, content);
      ASSERT_EQ(picture.getHeader().channels, header.channels) << picture.getProblem();
      std::vector<uint8_t> found(expected.size());
      EXPECT_TRUE(picture.read(0, test.channels, Number::Byte, found.data(), header.getPixelSize()))
          << picture.getProblem();
      EXPECT_EQ(found, expected);
    }
  }
}

// Not every reader looks at all sums, but some refuse a file for the last one.
bool hasRightSums(Bytes const& png) {
  // Skips the signature of eight bytes.
  size_t at = 8;
  while (at + 12 <= png.size()) {
    size_t size = 0;
    for (size_t i = 0; i < 4; ++i) size = size << 8 | uint8_t(png[at + i]);
    // Subtracting on this side avoids an overflow for huge sizes, and the loop condition ensures
    // that the difference is not negative.
    if (size > png.size() - at - 12) return false;
    uint32_t sum = ~0u;
    // The sum covers the type and the data, but not the size in front of them.
    for (char const byte : png.substr(at + 4, 4 + size)) {
      sum ^= uint8_t(byte);
      // CRC-32 one bit at a time, lowest bit first; the inverted start value above and the
      // inversion in the comparison below belong to it.
      for (int bit = 0; bit < 8; ++bit) sum = sum >> 1 ^ (sum & 1 ? 0xedb88320 : 0);
    }
    if (png.substr(at + 8 + size, 4) != big<4>(~sum)) return false;
    at += 12 + size;
  }
  // Bytes left over after the last whole chunk make the file wrong, as does one shorter than the
  // signature.
  return at == png.size();
}

TEST_F(PictureTest, WrittenPngFilesHoldThePicture) {
  struct Case {
    int width, height, channels;
    Number number;
    char const* colorSpace;
  };
  std::mt19937 random(7);
  for (Case const& test : {Case{1, 1, 3, Number::Byte, "sRGB"},
                           {37, 20, 1, Number::Byte, "sRGB"},
                           {5, 300, 2, Number::Short, "Linear"},
                           {1703, 9, 3, Number::Byte, "sRGB"},
                           {64, 33, 3, Number::Short, "sRGB"},
                           {33, 64, 4, Number::Byte, "Linear"},
                           {51, 48, 4, Number::Short, "sRGB"}}) {
    SCOPED_TRACE(std::to_string(test.width) + " x " + std::to_string(test.height));
    FileHeader header;
    header.width = test.width;
    header.height = test.height;
    header.number = test.number;
    header.channels.resize(size_t(test.channels));
    header.colorSpace = test.colorSpace;

    // Rows of noise, of a slope, of one colour, and of what is no colour
    std::vector<float> pixels(size_t(test.width * test.height * test.channels));
    std::vector<uint16_t> expected;
    float const white = test.number == Number::Byte ? 255 : 65535;
    for (size_t i = 0; i < pixels.size(); ++i) {
      size_t const y = i / size_t(test.width * test.channels);
      // Values in the fourth kind of row are whole numbers from -2 to 2, so the writer has to
      // clamp them to 0 and 1.
      pixels[i] = y % 4 == 0   ? float(random() % 1000) / 999
                  : y % 4 == 1 ? float(i) / float(pixels.size())
                  : y % 4 == 2 ? 0.25f
                               : float(random() % 5) - 2;
      float const stored = std::round(std::clamp(pixels[i], 0.f, 1.f) * white);
      // The library is asked for 16 bits below, where a byte is widened by 257, as 255 x 257 =
      // 65535. A value of 0.25 is stored as 64 in a byte and expected as 16448.
      expected.push_back(uint16_t(test.number == Number::Byte ? stored * 257 : stored));
    }
    Memory memory;
    auto const writer = startPicture("png", header, memory);
    // Rows are handed over in two parts to show that the writer carries its state from call to
    // call. The pointer belongs to the first row of the part: for 37 x 20 with one channel the
    // second starts at value 7 x 37 = 259.
    int const part = std::min(test.height, 7);
    writer->writeRows(0, part, pixels.data());
    writer->writeRows(part, test.height, &pixels[size_t(part * test.width * test.channels)]);
    writer->finish();
    EXPECT_TRUE(hasRightSums(memory.bytes));

    OIIO::ImageSpec settings;
    // Asks for the stored colours as they are, not multiplied by alpha.
    settings["oiio:UnassociatedAlpha"] = 1;
    auto const input = OIIO::ImageInput::open(write("a.png", memory.bytes), &settings);
    ASSERT_TRUE(input) << OIIO::geterror();
    OIIO::ImageSpec const& spec = input->spec();
    EXPECT_EQ(spec.get_string_attribute("oiio:ColorSpace"), test.colorSpace);
    EXPECT_EQ(spec.format, test.number == Number::Byte ? OIIO::TypeDesc::UINT8 : OIIO::TypeDesc::UINT16);
    // Must hold before reading, because the buffer is sized for the expected picture.
    ASSERT_EQ(std::tuple(spec.width, spec.height, spec.nchannels), std::tuple(test.width, test.height, test.channels));
    std::vector<uint16_t> found(expected.size());
    EXPECT_TRUE(input->read_image(0, 0, 0, test.channels, OIIO::TypeDesc::UINT16, found.data())) << input->geterror();
    EXPECT_EQ(found, expected);
    // Others know neither our note of the colour space nor look for one.
    bool const isLinear = test.colorSpace == std::string("Linear");
    EXPECT_EQ(Picture(folder / "a.png").getHeader().isLinear(), isLinear);
  }
}

TEST_F(PictureTest, DamagedPngFilesAreNoPictures) {
  constexpr int SIZE = 64;
  std::string const name = folder / "a.png";
  OIIO::ImageSpec const spec(SIZE, SIZE, 3, OIIO::TypeDesc::UINT8);
  std::mt19937 random(7);
  std::vector<uint8_t> pixels(size_t(SIZE * SIZE * 3));
  // Noise hardly shrinks, so pixel data fills nearly the whole file and the middle used below lies
  // within it.
  for (uint8_t& value : pixels) value = uint8_t(random());
  auto const output = OIIO::ImageOutput::create(name);
  ASSERT_TRUE(output->open(name, spec) && output->write_image(spec.format, pixels.data()) && output->close());
  std::ifstream file(name, std::ios::binary);
  Bytes const content(std::istreambuf_iterator<char>(file), {});
  // The four bytes before the type IDAT hold the size of that chunk, which is why the replacement
  // below starts at data - 4.
  size_t const data = content.find("IDAT"), middle = content.size() / 2;
  for (auto const& [what, damaged] :
       {std::pair("cut off", content.substr(0, middle)),
        std::pair("a part that is longer than the file", Bytes(content).replace(data - 4, 4, big<4>(0x7fffffff))),
        std::pair("another byte", Bytes(content).replace(middle, 1, 1, char(~content[middle])))}) {
    Picture picture(write("damaged.png", damaged));
    // The damage may be noticed on opening or only on reading; either counts, as long as a problem
    // is reported.
    EXPECT_FALSE(picture.isOpen() && picture.read(0, 3, Number::Byte, pixels.data(), 3)) << what;
    EXPECT_NE(picture.getProblem(), "") << what;
  }
}

// A name says nothing: whoever sends a picture chooses it.
TEST_F(PictureTest, OtherFilesAreRefusedAtOnce) {
  struct Case {
    char const* name;
    Bytes content;
    char const* reason;
  };
  // The BMP header promises 1048576 x 1048576 pixels, a terabyte, without having any. In the PSD,
  // byte 26 is where the length of the colour data starts, so that section claims two gigabytes.
  for (Case const& test : {
           Case{"animation.png", bytes({'G', 'I', 'F', '8', '9', 'a', 255, 255, 255, 255, 128, 0, 0,   0, 0, 0,  0,
                                        ',', 0,   0,   0,   0,   255, 255, 255, 255, 0,   2,   2, 'L', 1, 0, ';'}),
                "no picture that can be read"},
           Case{"volume.png", bytes({' ', 'B', 'D', 'V', 0, 0, 0, 0}), "no picture that can be read"},
           Case{"empty.png", "", "no picture that can be read"},
           Case{"text.tga", "This was never a picture", "no TGA picture"},
           Case{"promise.bmp", makeBmp(8, 0, "", "", 1 << 20).replace(18, 4, little<4>(1 << 20)),
                "too short for its 1048576 x 1048576"},
           Case{"short.psd", makePsd(3, 8, 3, 0, "").replace(26, 4, big<4>(0x7fffffff)), "ends too early"},
           // An attribute of two gigabytes in a few bytes
           Case{"attribute.exr",
                bytes({0x76, 0x2f, 0x31, 1, 2, 0, 0, 0}) + Bytes("name\0string\0", 12) + little<4>(0x7fffffff) + "me",
                "ends too early"},
       }) {
    SCOPED_TRACE(test.name);
    Picture const picture(write(test.name, test.content));
    EXPECT_FALSE(picture.isOpen());
    EXPECT_NE(picture.getProblem().find(test.reason), std::string::npos) << picture.getProblem();
  }

  // As power cuts and broken downloads leave them
  fs::resize_file(write("zeros.png", ""), uintmax_t(2) << 30);
  EXPECT_FALSE(Picture(folder / "zeros.png").isOpen());
}

TEST_F(PictureTest, DamagedFilesAreReadOrRefused) {
  std::mt19937 random(7);
  Bytes const data(600, '\x81');
  // One valid-looking start for each kind of header and packing, followed by 600 equal bytes, so
  // that changes reach many different paths.
  Bytes const wholes[] = {makeBmp(8, 1, data),        makeBmp(4, 2, data),
                          makeBmp(32, 3, data, data), makeBmp(1, 0, data),
                          makeTga(9, 8, data),        makeTga(10, 32, data),
                          makeTga(3, 16, data),       makePsd(4, 8, 3, 1, data, bytes({0, 0, 0, 4, 255, 255, 0, 0})),
                          makePsd(3, 32, 3, 0, data), makePsd(1, 1, 0, 1, data),
                          "P6 3 2 65535 " + data};
  for (int i = 0; i < 5000; ++i) {
    Bytes content = wholes[random() % std::size(wholes)];
    for (int changes = 1 + int(random() % 4); changes > 0; --changes) {
      // Changes stay within the first 80 bytes, where sizes, types and lengths are.
      size_t const place = random() % std::min<size_t>(content.size(), 80);
      // Half of the new bytes are arbitrary, the others -1, 0 or 1, values at which sizes and
      // counts tend to go over an edge.
      content[place] = random() % 2 ? char(random()) : char(random() % 3 - 1);
    }
    // About every fourth file is also cut off, possibly down to nothing.
    if (random() % 4 == 0) content.resize(random() % content.size());
    Memory memory(content);
    Picture picture("damaged.tga", &memory);
    if (!picture.isOpen()) {
      ASSERT_FALSE(picture.getProblem().empty());
    } else if (picture.getHeader().getImageSize() < 100000) {
      describe(picture);
    }
  }
}

}
}
