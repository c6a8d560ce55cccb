// Files of the host: typed streams, plain files, JSON.
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>

#include "cinema/BaseLink.h"
#include "cinema/BaseObject.h"
#include "cinema/CustomData.h"
#include "cinema/HyperFile.h"
#include "cinema/Json.h"
#include "cinema/Memory.h"
#include "cinema/NodeTypes.h"
#include "cinema/src/NodeCore.h"

namespace fs = std::filesystem;

namespace {

// Writes values, files and JSON texts, reads them back, and then repeats this with damaged,
// refused or interrupted input. The stream tests go through Written, which collects the output of
// a HyperFile in memory, and OpenBytes, which opens such bytes for reading, so they need no disk.
// The file tests work in a TemporaryFolder that vanishes with the test. A recurring rule is that a
// failed call must leave something behind as it was: the position in a stream, the former value or
// the folder.
constexpr Int32 kIdent = FourCC("test");

// Runs write on an open file and returns the finished bytes. The file must be closed before
// Detach, as Close completes the output. Detach hands the buffer to the caller, so it is copied
// into the vector and then released with HostFree.
std::vector<UChar> Written(std::function<void(HyperFile&)> const& write) {
  AutoAlloc<MemoryFileStruct> memory;
  Filename name;
  name.SetMemoryWrite(memory);
  AutoAlloc<HyperFile> file;
  EXPECT_TRUE(file->Open(kIdent, name, FILEOPEN::Write));
  write(*file);
  EXPECT_TRUE(file->Close());
  void* data = nullptr;
  Int64 size = 0;
  EXPECT_TRUE(memory->Detach(data, size));
  std::vector<UChar> bytes(static_cast<UChar*>(data), static_cast<UChar*>(data) + size);
  HostFree(data);
  return bytes;
}

// The name receives just a pointer and a length. Callers declare the bytes before the file, so
// that they outlive its reading.
Bool OpenBytes(HyperFile& file, std::vector<UChar> const& bytes) {
  Filename name;
  name.SetMemoryRead(bytes.data(), Int64(bytes.size()));
  return file.Open(kIdent, name, FILEOPEN::Read);
}

// Gives one container with plain values, a repeated id, a nested container, an empty value and
// several custom types. Both the round trip and the cut-off test use it, so a kind added here is
// covered by both.
BaseContainer EveryKind() {
  BaseContainer inner(3), data(7);
  inner.SetString(1, "\xC3\xA4");
  data.Append(1, true);
  data.Append(1, Int32(-5));  // a repeated id
  // The value 2^40 does not fit into 32 bits, so a stream that shortened it would be noticed.
  data.Append(2, Int64(1) << 40);
  data.Append(3, 1.5);
  data.Append(4, Vector(1, 2, 3));
  data.Append(5, BaseTime(3, 25));
  data.Append(6, "text");
  data.Append(7, Filename("/a/b"));
  data.Append(8, inner);
  data.Append(9, GeData());
  for (Int32 const type : {1000481, 1009060, 1009290, 200000275, 1009369, 1009398, 1000486})
    data.Append(type, GeData::MakeDefault(type));
  // Two of the custom values are moved away from their defaults. Otherwise a reader that merely
  // created defaults would pass the comparison.
  static_cast<Gradient*>(data.FindCustomData(1000481, 1000481))->InsertKnot({.colour = {1, 0, 0}, .position = 0.5});
  static_cast<DescIDData*>(data.FindCustomData(1000486, 1000486))->id = DescID({5, 19, 7}, {1000});
  return data;
}

// The process id keeps test runs at the same time apart. The destructor also clears the folder
// when a failed assertion leaves the test early.
struct TemporaryFolder {
  fs::path path = fs::temp_directory_path() / ("hostdata-" + std::to_string(getpid()));
  TemporaryFolder() { fs::create_directories(path); }
  ~TemporaryFolder() { fs::remove_all(path); }
  Filename operator/(char const* name) const { return Filename((path / name).c_str()); }
};

}  // namespace

TEST(Streams, GiveBackEveryKind) {
  BaseContainer const data = EveryKind();
  Int32 const numbers[] = {1, 2, 3};
  std::vector<UChar> const bytes = Written([&](HyperFile& file) {
    EXPECT_TRUE(file.WriteContainer(data));
    EXPECT_TRUE(file.WriteMemory("abc", 3));
    EXPECT_TRUE(file.WriteArray(numbers, 15, 4, 3));
    // An address means nothing in a file, so the pointer is written as an empty value. It still
    // takes its place in the stream and is read back as one.
    EXPECT_TRUE(file.WriteData(GeData::FromPointer(&file)));
  });
  AutoAlloc<HyperFile> file;
  ASSERT_TRUE(OpenBytes(*file, bytes));

  // another kind than the next value changes nothing and moves nothing
  Int32 number = 42;
  EXPECT_FALSE(file->ReadInt32(&number));
  EXPECT_EQ(number, 42);
  BaseContainer read;
  // This works only because the refused ReadInt32 before it has not moved the position.
  ASSERT_TRUE(file->ReadContainer(&read));
  EXPECT_EQ(read, data);
  // The id is checked on its own, since comparing containers does not cover it, as the next test
  // shows with id 99.
  EXPECT_EQ(read.GetId(), 7);

  void* memory = nullptr;
  Int64 size = 0;
  ASSERT_TRUE(file->ReadMemory(&memory, &size));
  EXPECT_EQ(std::string(static_cast<char*>(memory), std::size_t(size)), "abc");
  HostFree(memory);
  Int32 back[4] = {};
  // Three numbers were written, so asking for four is refused as a whole. The position stays, and
  // the next call reads the three.
  EXPECT_FALSE(file->ReadArray(back, 15, 4, 4));
  EXPECT_TRUE(file->ReadArray(back, 15, 4, 3));
  EXPECT_EQ(back[2], 3);
  // It starts as an integer, so the type None below can only come from the read.
  GeData pointer = Int32(1);
  EXPECT_TRUE(file->ReadData(&pointer));
  EXPECT_EQ(pointer.GetType(), DataType::None);
  // The stream has no further value, so reading past its end fails.
  EXPECT_FALSE(file->ReadData(&pointer));
}

// Tries every length shorter than the whole. The file opens from 8 bytes on, but the container is
// incomplete at each of these lengths. A failed read must leave it empty, not half filled, and
// must keep its id.
TEST(Streams, EndWhereTheFileIsCutOff) {
  std::vector<UChar> const bytes = Written([](HyperFile& file) { file.WriteContainer(EveryKind()); });
  for (std::size_t size = 0; size < bytes.size(); ++size) {
    std::vector<UChar> const cut(bytes.begin(), bytes.begin() + Int64(size));
    AutoAlloc<HyperFile> file;
    BaseContainer read(99);
    EXPECT_EQ(OpenBytes(*file, cut), size >= 8);
    EXPECT_FALSE(file->ReadContainer(&read)) << size;
    EXPECT_EQ(read, BaseContainer());
    EXPECT_EQ(read.GetId(), 99);
  }
}

// Two living nodes share one marker here, so the marker alone does not tell which is meant. While
// the LinkScope lives, its map decides, and the link written for object leads to loaded.
TEST(Streams, FindLinkedNodesAmongThoseBeingLoaded) {
  BaseObject* object = BaseObject::Alloc(Onull);
  BaseObject* loaded = object->GetClone(COPYFLAGS::NoChildren);  // the same marker
  std::vector<UChar> const bytes = Written([&](HyperFile& file) {
    file.WriteData(object);
    file.WriteLink(nullptr);
  });
  NodeCore::MarkerMap const nodes{{loaded->GetMarker(), loaded}};
  NodeCore::LinkScope const scope(nodes);
  AutoAlloc<HyperFile> file;
  ASSERT_TRUE(OpenBytes(*file, bytes));
  AutoAlloc<BaseLink> link;
  EXPECT_TRUE(file->ReadLink(link));
  EXPECT_EQ(link->ForceGetLink(), loaded);
  // Reading an empty link succeeds and clears what the previous read has set.
  EXPECT_TRUE(file->ReadLink(link));
  EXPECT_EQ(link->ForceGetLink(), nullptr);
  BaseObject::Free(object);
  BaseObject::Free(loaded);
}

TEST(Files, StayAsTheyWereWhenSavingFails) {
  TemporaryFolder const folder;
  // A file name on Linux may have 255 bytes at most, so a temporary file whose name were this one
  // plus a suffix could not be created.
  Filename const name = folder / std::string(255, 'n').c_str();  // the longest there is
  ASSERT_TRUE(WriteWholeFile(name, "former", 6));
  // The second write has to keep these permissions, even if it puts a new file in the place of the
  // old one.
  chmod(name.GetString().ToUtf8().c_str(), 0640);
  ASSERT_TRUE(WriteWholeFile(name, "newer", 5));
  std::vector<UChar> bytes;
  ASSERT_TRUE(ReadWholeFile(name, bytes));
  EXPECT_EQ(std::string(bytes.begin(), bytes.end()), "newer");
  struct stat status;
  ASSERT_EQ(stat(name.GetString().ToUtf8().c_str(), &status), 0);
  EXPECT_EQ(status.st_mode & 0777, 0640u);
  EXPECT_EQ(std::distance(fs::directory_iterator(folder.path), {}), 1);  // nothing is left beside it

  AutoAlloc<HyperFile> file;
  EXPECT_FALSE(file->Open(kIdent, "/nowhere/scene", FILEOPEN::Write));
  EXPECT_EQ(file->GetError(), FILEERROR::Open);
  // On Linux, each write to this device fails for lack of space. WriteInt32 still succeeds because
  // the data is buffered, so the error shows up at Close, whose result must therefore be checked.
  ASSERT_TRUE(file->Open(kIdent, "/dev/full", FILEOPEN::Write));
  EXPECT_TRUE(file->WriteInt32(1));
  EXPECT_FALSE(file->Close());
  EXPECT_EQ(file->GetError(), FILEERROR::Write);
}

TEST(Files, KeepLinksAndRefuseProtectedFiles) {
  TemporaryFolder const folder;
  // The target does not exist yet. The first round creates it through the link and the second
  // replaces its content; in both, the link itself must stay a link.
  fs::create_symlink("linked", folder.path / "link");
  for (char const* text : {"made", "changed"}) {
    ASSERT_TRUE(WriteWholeFile(folder / "link", text, Int64(std::strlen(text))));
    EXPECT_TRUE(fs::is_symlink(folder.path / "link"));
    EXPECT_EQ(fs::file_size(folder.path / "linked"), std::strlen(text));
  }

  // A user who may write into the folder, but not to the file.
  constexpr UInt32 Somebody = 65534;
  // Folder permissions decide who may replace a file by renaming another over it. With the folder
  // open to everyone, only a look at the file's own permissions can refuse the write.
  chmod(folder.path.c_str(), 0777);
  chmod((folder.path / "linked").c_str(), 0444);
  auto const write = [&](char const* name) {
    // The user is changed in a child process, as the test could not return to its own rights
    // afterwards. The exit status carries errno, which fits into its eight bits.
    if (fork() == 0) {
      (void)!setuid(Somebody);
      // Leaving by _Exit skips the destructors. Otherwise the child would delete the folder that
      // the parent still uses.
      std::_Exit(WriteWholeFile(folder / name, "x", 1) ? 0 : errno);
    }
    int status = 0;
    wait(&status);
    return WEXITSTATUS(status);
  };
  EXPECT_EQ(write("linked"), EACCES);
  // Creating a file works in the same folder, so the refusal above comes from the file and not
  // from the folder.
  EXPECT_EQ(write("new"), 0);
}

TEST(Files, LiveOnDiskOrInMemory) {
  TemporaryFolder const folder;
  for (Filename const& name : {folder / "file", Filename("mfs://file")}) {
    AutoAlloc<BaseFile> file;
    char text[8] = {};
    EXPECT_FALSE(file->Open(name));
    ASSERT_TRUE(file->Open(name, FILEOPEN::Write));
    EXPECT_TRUE(file->WriteBytes("0123456789", 10));
    EXPECT_TRUE(file->Close());
    ASSERT_TRUE(file->Open(name));
    EXPECT_EQ(file->GetLength(), 10);
    EXPECT_TRUE(file->Seek(7));
    // Three of the ten bytes are left after position 7, so asking for 8 gives 3. The buffer was
    // zeroed, so the text is still terminated.
    EXPECT_EQ(file->TryReadBytes(text, 8), 3);
    EXPECT_STREQ(text, "789");
    EXPECT_EQ(file->TryReadBytes(text, 8), 0);
    // The position may be at most the length, which is 10.
    EXPECT_FALSE(file->Seek(11));
    EXPECT_FALSE(file->WriteBytes("x", 1));
    ASSERT_TRUE(file->Open(name, FILEOPEN::ReadWrite));
    // The chain of && fixes the order of the steps. Going back 2 from the start is refused, then
    // "ab" replaces the bytes at 2 and 3, so the file begins with "01ab4".
    EXPECT_TRUE(file->Seek(-2, true) == false && file->Seek(2) && file->WriteBytes("ab", 2) && file->Seek(0));
    EXPECT_EQ(file->TryReadBytes(text, 5), 5);
    EXPECT_EQ(std::string(text, 5), "01ab4");
  }
  // A memory file outlasts the BaseFile that wrote it and stays until it is removed, which
  // succeeds once.
  EXPECT_TRUE(RemoveMemoryFile("mfs://file"));
  EXPECT_FALSE(RemoveMemoryFile("mfs://file"));
}

TEST(Json, ReadsWhatItWrites) {
  char const text[] = R"({ // comments and a last comma are allowed
    "whole": -12, "real": 12.0, "power": 1e3, /* two
    lines */ "text": "a\n\"\u00e4\ud83c\udfa8", "list": [[1, 2], [], {}, null, true,],
  })";
  JsonValue value, again;
  String error;
  // The length leaves out the terminating zero, which is no part of the JSON text.
  ASSERT_TRUE(ParseJson(text, sizeof text - 1, value, &error)) << error.ToUtf8();
  EXPECT_EQ(value.Find("whole")->GetKind(), JsonValue::Integer);
  EXPECT_EQ(value.Find("real")->GetKind(), JsonValue::Real);
  EXPECT_EQ(value.Find("power")->GetFloat(), 1000);
  EXPECT_EQ(value.Find("text")->GetText(), "a\n\"\xC3\xA4\xF0\x9F\x8E\xA8");
  EXPECT_EQ(value.Find("text")->GetLine(), 3);
  EXPECT_EQ(value.Find("list")->GetCount(), 5);
  EXPECT_EQ(value.Find("missing"), nullptr);

  std::string const written = WriteJson(value);
  ASSERT_TRUE(ParseJson(written.data(), Int64(written.size()), again, &error)) << error.ToUtf8() << written;
  // The texts are compared, so writing has to give the same result after another round of reading.
  EXPECT_EQ(WriteJson(again), written);
  // 12.0 must be written so that it does not come back as the integer 12.
  EXPECT_EQ(again.Find("real")->GetKind(), JsonValue::Real);
}

TEST(Json, NamesThePlaceOfAFault) {
  struct {
    std::string text;
    char const* error;
  } const cases[] = {{"{\n\"a\": 1,\n\"a\": 2}", "line 3: \"a\" is used twice"},
                     {"{\"a\" 1}", "line 1: a colon is missing after \"a\""},
                     {"[1\n2]", "line 1: a comma is missing"},
                     {"[1,\n2", "line 2: the text ends too early"},
                     {"", "line 1: the text ends too early"},
                     {"[1] 2", "line 1: unexpected text after the end"},
                     {"[99999999999999999999]", "line 1: the number 99999999999999999999 is too large"},
                     {"[1-2]", "line 1: \"1-2\" is no number"},
                     {"[nul]", "line 1: a value is missing or not understood"},
                     {"\"abc", "line 1: a text does not end"},
                     {"\"a\\", "line 1: an escape sequence is not understood"},
                     {"\"\\ud800\"", "line 1: half a character is missing"},
                     {"\"\xE4\"", "line 1: a text is not in UTF-8"},
                     {"/* a", "line 1: a comment does not end"},
                     {std::string(100000, '['), "line 1: more than 1000 levels inside each other"}};
  for (auto const& each : cases) {
    // A failed parse must not touch the value it was given, so the 5 has to survive.
    JsonValue value = JsonValue::FromInt(5);
    String error;
    EXPECT_FALSE(ParseJson(each.text.data(), Int64(each.text.size()), value, &error));
    EXPECT_EQ(error.ToUtf8(), each.error);
    EXPECT_EQ(value.GetInt(), 5);
  }
}
