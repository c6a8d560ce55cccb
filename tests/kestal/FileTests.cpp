/*
 * Checks paths, file functions, streams, file sequences and data sources of Kestal against real
 * files. The Files fixture gives a test a folder of its own, which add fills, while tests of pure
 * path and memory functions do without it. Results are mostly turned into plain text first, so
 * that one comparison covers both content and order.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/file.h>
#include <sys/stat.h>

#include <filesystem>
#include <fstream>
#include <set>

#include "kestal/DataSource.h"
#include "kestal/FileSequence.h"
#include "kestal/FileUtils.h"
#include "kestal/Image.h"

using namespace Kestal;
using Io::Path;

namespace {

Path path(std::string_view text) { return Path(String::fromUtf8(text)); }

// Joins the names without their folders and puts a space after each, so the comparison also checks
// the order.
std::string names(auto const& files) {
  std::string text;
  for (auto const& file : files) text += file.getFileName().toUtf8() + " ";
  return text;
}

class Files : public testing::Test {
 protected:
  void SetUp() override {
    folder = path(testing::TempDir()) / Path("kestal-files-" + StringView(String::fromUtf8(std::to_string(getpid()))));
    // The subfolder brings its parent into being as well, so one call prepares both.
    ASSERT_TRUE(Io::createDirs(folder / Path("below")));
  }
  void TearDown() override { std::filesystem::remove_all(folder.nativeStr().toUtf8()); }
  // Writes the content, replacing an earlier file of that name, and returns the full path. The
  // stream closes within the statement, so the file is complete on return. Zero bytes in the
  // content are kept.
  Path add(std::string_view name, std::string_view content = "x") {
    Path file = folder / path(name);
    std::ofstream(file.nativeStr().toUtf8()) << content;
    return file;
  }

  Path folder;
};

}

TEST(Path, PartsAndJoining) {
  struct Case {
    char const *text, *parent, *stem, *extension;
  };
  // Only the last dot separates an extension, a leading dot belongs to the stem, and ".." has no
  // extension. The parent of a file directly in a volume keeps the scheme and the volume.
  for (Case const& c : {Case{"/a/b.c/d.tar.gz", "/a/b.c", "d.tar", "gz"},
                        {"name", "", "name", ""},
                        {"/.hidden", "/", ".hidden", ""},
                        {"mfs://volume/a.png", "mfs://volume", "a", "png"},
                        {"/a/..", "/a", "..", ""}}) {
    EXPECT_EQ(path(c.text).getParent(), path(c.parent)) << c.text;
    EXPECT_EQ(path(c.text).getStem().toUtf8(), c.stem) << c.text;
    EXPECT_EQ(path(c.text).getExtension().toUtf8(), c.extension) << c.text;
  }
  EXPECT_EQ(Path("/a") / Path("b"), Path("/a/b"));
  // A right side that is absolute or has a scheme replaces the left one, and an empty one leaves
  // it unchanged.
  EXPECT_EQ(Path("/a/") / Path("/b"), Path("/b"));
  EXPECT_EQ(Path("/a") / Path("asset://b"), Path("asset://b"));
  EXPECT_EQ(Path("/a") / Path(), Path("/a"));
  // The argument decides whether the dot is dropped, as with 1, or stays with the extension, as
  // with 0.
  EXPECT_EQ(Path("a.png").split(1).extension, "png");
  EXPECT_EQ(Path("a.png").split(0).extension, ".png");
}

TEST(Path, NormalizedAndRelative) {
  // Going up from the root stays at the root, but a relative path keeps the steps it cannot
  // resolve: in ../a/../../b one step cancels a and two remain. A path that cancels out becomes a
  // dot, while an empty one stays empty.
  for (auto [given, expected] : std::initializer_list<std::pair<char const*, char const*>>{{"/a//b/./../c/", "/a/c"},
                                                                                           {"/../a", "/a"},
                                                                                           {"../a/../../b", "../../b"},
                                                                                           {"a/..", "."},
                                                                                           {"mfs://a/../b", "mfs://b"},
                                                                                           {"/", "/"},
                                                                                           {"", ""}})
    EXPECT_EQ(path(given).normalized(), path(expected)) << given;
  struct Case {
    char const *to, *base, *relative;
  };
  // From /a/b/c two steps lead up to the shared /a, hence ../../x. Without a common root the
  // target comes back unchanged.
  for (Case const& c : {Case{"/a/b/c", "/a", "b/c"},
                        {"/a/x", "/a/b/c", "../../x"},
                        {"/a", "/a/", "."},
                        {"/a", "/", "a"},
                        {"mfs://a", "/b", "mfs://a"}})
    EXPECT_EQ(path(c.to).getRelativeTo(path(c.base)), path(c.relative)) << c.to;
}

TEST_F(Files, AreFoundByExtension) {
  for (char const* name : {"b.cube", "a.CUBE", "c.txt", "below/d.cube"}) add(name);
  // With 0 only the folder itself is searched, with 1 the level below it too. Upper and lower case
  // count as equal in extensions, and the result is sorted although b.cube was added first.
  EXPECT_EQ(names(Io::getFiles(folder, 0, {String("cube")})), "a.CUBE b.cube ");
  EXPECT_EQ(names(Io::getFiles(folder, 1, {String("cube")})), "a.CUBE b.cube d.cube ");
  EXPECT_TRUE(Io::getFiles(folder / Path("none"), 1, {}).empty());
}

TEST_F(Files, GetNamesOfTheirOwn) {
  Path scene = add("scene.c4d");
  EXPECT_EQ(Io::getUniqueFileName(folder / Path("new.c4d")), folder / Path("new.c4d"));
  // A free name is returned as it is; a taken one gets the first free number before its extension.
  EXPECT_EQ(Io::getUniqueFileName(scene).getFileName(), "scene_1.c4d");
  add("scene_1.c4d");
  EXPECT_EQ(Io::getUniqueFileName(scene).getFileName(), "scene_2.c4d");

  Expected<Path> random = Io::createRandomNamedFile(folder, "tmp");
  ASSERT_TRUE(random);
  struct stat status;
  ASSERT_EQ(stat(random->nativeStr().toUtf8().c_str(), &status), 0);
  // Only the owner may read and write the new file, whatever is in it.
  EXPECT_EQ(status.st_mode & 0777, 0600u);
  EXPECT_FALSE(Io::createRandomNamedFile(folder / Path("none"), "tmp"));
}

TEST_F(Files, TextIsDecoded) {
  using Io::TextEncoding;
  struct Case {
    std::string content;
    TextEncoding encoding;
  };
  // All four contents spell the same word, and a byte order mark must not appear in the text. For
  // Utf16 the mark also decides the byte order. The literals are split before the e, which would
  // otherwise count as another hexadecimal digit, and those with zero bytes need their length of
  // 12.
  for (Case const& c : {Case{"\xef\xbb\xbfGr\xc3\xb6\xc3\x9f"
                             "e",
                             TextEncoding::Utf8},
                        {"Gr\xf6\xdf"
                         "e",
                         TextEncoding::Latin1},
                        {std::string("\xff\xfeG\0r\0\xf6\0\xdf\0e\0", 12), TextEncoding::Utf16},
                        {std::string("\xfe\xff\0G\0r\0\xf6\0\xdf\0e", 12), TextEncoding::Utf16}}) {
    Optional<String> text = Io::readTextFile(add("text", c.content), c.encoding, Io::OpenFlag::Read);
    EXPECT_EQ(text->toUtf8(), "Größe") << int(c.encoding);
  }
  EXPECT_FALSE(Io::readTextFile(folder / Path("none"), TextEncoding::Utf8, Io::OpenFlag::Read));
}

TEST_F(Files, StreamsReadWriteAndReport) {
  Path file = folder / Path("data");
  Io::FileOutputStream output;
  output.open(file, Io::OpenFlag::Write);
  output.write("0123456789", 10);
  // Overwrites in place, giving 01ab456789; the appended mark makes it 11 bytes long.
  output.seekp(2);
  output.write("ab", 2);
  output.close();
  output.open(file, Io::OpenFlag::Append);
  output.write("!", 1);
  output.close();

  Io::FileInputStream input;
  input.open(file);
  EXPECT_EQ(input.getSize(), 11);
  char text[20] = {};
  input.seekg(-3, Io::SeekOrigin::End);
  EXPECT_EQ(input.read(text, 20), 3);
  EXPECT_STREQ(text, "89!");
  EXPECT_TRUE(input.eof());
  // Bytes that were put back are read before the file goes on, so the end is no longer reached.
  // Two of the three are taken, and seeking must then discard the z, or the next read would begin
  // with it.
  input.putBack("xyz", 3);
  EXPECT_FALSE(input.eof());
  input.read(text, 2);
  input.seekg(0);
  input.read(text + 2, 4);
  EXPECT_STREQ(text, "xy01ab");

  // Passes only if the action throws an Exception that names the file concerned.
  auto expectError = [](auto action, std::string const& part) {
    try {
      action();
      ADD_FAILURE() << part;
    } catch (Exception const& failure) {
      EXPECT_NE(std::string(failure.what()).find(part), std::string::npos) << failure.what();
    }
  };
  expectError([&] { input.open(folder / Path("none")); }, "none");
  expectError([&] { input.open(folder); }, "kestal-files");
  Path pipe = folder / Path("pipe");
  ASSERT_EQ(mkfifo(pipe.nativeStr().toUtf8().c_str(), 0600), 0);
  expectError([&] { input.open(pipe); }, "pipe");  // instead of waiting for a writer
  expectError([&] { Image image(pipe, {}, {}); }, "pipe");
  Io::FileOutputStream full;
  // This Linux device refuses all data as if the disk were full. The single byte still waits in
  // the buffer, so the error has to come from close and must not be lost there.
  full.open(Path("/dev/full"), Io::OpenFlag::Write);
  full.write("x", 1);
  expectError([&] { full.close(); }, "/dev/full");
}

TEST_F(Files, WrittenNextRemoveWhatKilledProcessesLeft) {
  auto const addOld = [&](char const* name) {
    std::string const file = add(name).nativeStr().toUtf8();
    std::filesystem::last_write_time(file, std::filesystem::file_time_type::clock::now() - std::chrono::hours(2));
    return file;
  };
  addOld("unfinished-1.part");
  // The lock belongs to this open descriptor, so it also holds against another one opened in the
  // same process. It has to stay open until the replacement is done.
  int const owner = ::open(addOld("unfinished-2.part").c_str(), O_RDONLY);  // somebody writes for hours
  ASSERT_EQ(::flock(owner, LOCK_EX), 0);
  addOld("unfinished-3");
  add("unfinished-4.part");
  Io::replaceFile(folder / Path("new"), [](Io::FileOutputStream& file) { file.write("x", 1); });
  ::close(owner);
  std::set<std::string> left;
  for (auto const& entry : std::filesystem::directory_iterator(folder.nativeStr().toUtf8()))
    left.insert(entry.path().filename());
  // Only unfinished-1.part is gone: it is old, unlocked and ends in .part, and each of the other
  // three lacks one of these.
  EXPECT_EQ(left, (std::set<std::string>{"below", "new", "unfinished-2.part", "unfinished-3", "unfinished-4.part"}));
}

TEST(MemoryStreams, GrowOrReportTheEnd) {
  char block[4];
  Io::MemoryOutputStream fixed(block, 4), growing;
  // A stream on a given block can fill it to the last byte but not grow, unlike the one that keeps
  // its own memory.
  fixed.write("1234", 4);
  EXPECT_THROW(fixed.write("5", 1), Exception);
  for (int i = 0; i < 1000; ++i) growing.write("12345", 5);
  growing.seekp(1);
  growing.write("x", 1);
  // Going back to change one byte does not shorten the content: the length is the end of all that
  // was written, not the current position.
  EXPECT_EQ(growing.getWrittenLength(), 5000);
  Io::MemoryInputStream input(growing.getData(), growing.getWrittenLength());
  char text[6] = {};
  EXPECT_EQ(input.read(text, 5), 5);
  EXPECT_STREQ(text, "1x345");
  EXPECT_THROW(input.seekg(5001), Exception);
}

TEST_F(Files, SequencesFollowThePattern) {
  // Finds the last number in a name, as the lookahead rejects one with a digit anywhere behind it.
  RegExp lastNumber("(-?\\d+)(?!.*\\d)");
  auto frames = [](FileSequence const& sequence) {
    std::string text;
    for (auto const& entry : sequence)
      text += std::to_string(entry.frame) + ":" + entry.path.getFileName().toUtf8() + " ";
    return text;
  };
  for (char const* name : {"v2-0010.vdb", "v2-0009.vdb", "v2-8.vdb", "v3-0009.vdb", "v2-0009.txt", "v2-a.vdb",
                           "f_-1.vdb", "f_2.vdb", "plain.vdb"})
    add(name);
  // Zeros in front do not matter, and entries are sorted by number. Another prefix or extension,
  // or no number in that place, keeps a file out. The minus after v2 is a hyphen here, while in
  // f_-1 it is a sign, although the expression matches both.
  EXPECT_EQ(frames(*FileSequence::fromPattern(folder / Path("v2-0010.vdb"), lastNumber)),
            "8:v2-8.vdb 9:v2-0009.vdb 10:v2-0010.vdb ");
  EXPECT_EQ(frames(*FileSequence::fromPattern(folder / Path("f_2.vdb"), lastNumber)), "-1:f_-1.vdb 2:f_2.vdb ");
  EXPECT_FALSE(FileSequence::fromPattern(folder / Path("plain.vdb"), lastNumber));

  Stack<Path> chosen{Path("/x/b.vdb"), Path("/x/a_7.vdb"), Path("/x/c_7.vdb"), Path("/x/d.vdb")};
  FileSequence sequence{ArrayView<Path const>(chosen)};
  // Files chosen by hand keep their order. One without a number, or whose number is not above the
  // frame before, takes the next frame: c_7 becomes 8 because 7 is taken.
  EXPECT_EQ(frames(sequence), "0:b.vdb 7:a_7.vdb 8:c_7.vdb 9:d.vdb ");
  // Finds the first entry at or after the given frame, and nothing beyond the last.
  EXPECT_EQ(sequence.lowerBound(1)->frame, 7);
  EXPECT_FALSE(sequence.lowerBound(10));
}

TEST_F(Files, DataSourceTellsOfItsFile) {
  FileDataSource source(add("wood.png", "12345"), {});
  // The type comes from the extension, as the content is no PNG picture.
  EXPECT_EQ(source.getMimeType(), Optional<String>("image/png"));
  EXPECT_EQ(source.getSize(), Optional<int64_t>(5));
  EXPECT_TRUE(source.getTimeStamp());
  char text[6] = {};
  EXPECT_EQ(source.openForReading()->read(text, 6), 5);
  // The size is looked up anew after the path changes; a folder has none, and opening it throws.
  source.data.path = folder;
  EXPECT_FALSE(source.getSize());
  EXPECT_THROW(source.openForReading(), Exception);
}
