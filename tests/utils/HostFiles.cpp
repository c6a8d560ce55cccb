/*
 * Checks reading disk files through the host: the input stream itself, the data source that wraps
 * a path, and the test that tells plain paths from names with a scheme. The fixture writes ten
 * digits to a file in the folder inherited from RunningHost, and the sizes and offsets in the
 * tests count on those ten bytes.
 */
#include <fstream>

#include "support/RunningHost.h"
#include "utils/C4DFileDataSource.h"
#include "utils/C4DFileInputStream.h"

using namespace Kestal;
using namespace Kestal::Io;

class HostFiles : public RunningHost {
 protected:
  void SetUp() override {
    RunningHost::SetUp();
    std::filesystem::create_directories(folder);
    // The temporary stream closes at the end of the statement, so the digits are on disk before a
    // test opens the file.
    std::ofstream(folder / "text.txt") << "0123456789";
  }
  Path getPath(char const* name) const { return Path(Kestal::String::fromAscii((folder / name).c_str())); }
};

TEST_F(HostFiles, AreReadThroughTheHost) {
  C4DFileInputStream stream(Filename(folder.c_str()), Filename("./text.txt"));
  EXPECT_EQ(stream.getSize(), 10);
  char text[4] = {};
  // Three back from ten is offset 7, so the read gets "789" and the zeroed fourth byte ends the
  // text.
  stream.seekgImpl(-3, SeekOrigin::End);
  EXPECT_EQ(stream.readImpl(text, 3), 3);
  EXPECT_STREQ(text, "789");
  // The end is known as soon as the last byte is read; one more read throws instead of returning
  // 0.
  EXPECT_TRUE(stream.eofImpl());
  EXPECT_THROW(stream.readImpl(text, 1), Exception);

  EXPECT_THROW(stream.open(Filename("other")), Exception);  // one file at a time
  EXPECT_TRUE(stream.isOpen());
  stream.close();
  EXPECT_THROW(stream.tellg(), Exception);
  EXPECT_THROW(stream.open(Filename("/no/such/file")), Exception);
  EXPECT_FALSE(stream.isOpen());
}

TEST_F(HostFiles, AreSourcesOfData) {
  C4DFileDataSource const source(getPath("text.txt"), {}), missing(getPath("missing"), {});
  EXPECT_EQ(source.getSize().value_or(0), 10);
  // Asking a missing file for its size gives an empty value, while opening it throws.
  EXPECT_FALSE(missing.getSize());
  EXPECT_THROW(missing.openForReading(), Exception);
  EXPECT_THROW(source.openForWriting(), Exception);
  EXPECT_EQ(source.getCacheKey(), C4DFileDataSource(getPath("text.txt"), {}).getCacheKey());
  EXPECT_FALSE(source.getCacheKey() == missing.getCacheKey());

  auto const copy = staticPointerCast<C4DFileDataSource>(source.createInstance());
  copy->getDataObject()->assign(*const_cast<C4DFileDataSource&>(source).getDataObject());
  EXPECT_EQ(copy->getSize().value_or(0), 10);
}

TEST(HostFileNames, TellWhatOnlyTheHostReads) {
  struct {
    char const* name;
    bool isPlain;
  } const CASES[] = {{"/folder/file", true}, {"mfs://file", false}, {"asset://file", false}, {"file", true}};
  for (auto const& c : CASES)
    EXPECT_EQ(C4DFileInputStream::hasAccessibleFilePath(Path(Kestal::String::fromAscii(c.name))), c.isPlain) << c.name;
}
