/*
 * Tests an output stream that keeps its data in host memory up to a limit and puts the rest into a
 * swap file. A test hands a block to the stream, writes, and gets the content back through
 * releaseMemory(), whose result holds the block and, if data was spilled, a reader for the swap
 * file. The block belongs to the stream from construction to release and to the caller afterwards.
 * Counts of swap files and of host bytes show whether something was left behind.
 */
#include "utils/IoUtils.h"

#include <malloc.h>

#include <cstring>
#include <fstream>
#include <random>

#include "cinema/Memory.h"
#include "support/RunningHost.h"

using namespace Kestal;
using namespace Kestal::Nubrix;
using Io::SeekOrigin;

class SpillingMemory : public RunningHost {
 protected:
  void SetUp() override {
    RunningHost::SetUp();
    // Taken after the host has started, so that its own allocations do not count as a leak.
    bytesBefore = HostAllocatedBytes();
  }
  int countSwapFiles() const {
    // A folder that does not exist counts as no swap files, since the error code keeps the
    // iterator from throwing.
    std::error_code missing;
    auto const files = std::filesystem::directory_iterator(folder / "nubrix/temp", missing);
    return missing ? 0 : int(std::distance(begin(files), end(files)));
  }
  static void* makeBlock(std::string const& content) {
    void* const block = content.empty() ? nullptr : HostAlloc(Int64(content.size()));
    if (block) std::memcpy(block, content.data(), content.size());
    return block;
  }
  // The content in memory and swap file; frees both.
  static std::string take(C4DMemoryOutputStream::Released& released) {
    std::string content(static_cast<char*>(released.data), released.size);
    // Seven bytes at a time make the swap file come in many short reads. The loop relies on the
    // reader closing itself at the end of the file.
    char part[7];
    while (released.reader && released.reader->isOpen()) content.append(part, released.reader->read(part, sizeof part));
    HostFree(released.data);
    return content;
  }
  int64_t bytesBefore = 0;
};

// Random writes and seeks on both sides of the limit leave what they would leave in a plain text.
TEST_F(SpillingMemory, HoldsWhatWasWritten) {
  struct {
    std::string header;
    // What stays in memory is the limit less the spare bytes, 77 - 13 = 64, but not less than the
    // header: 20 - 13 = 7 gives way to the 11 bytes of "long header", and 5 - 13 to 0. A limit of
    // 0 means no limit.
    int limit, spare, sizeInMemory;  // negative: all
  } const CASES[] = {{"", 0, 0, -1},         {"header", 0, 13, -1},       {"", 64, 0, 64},
                     {"header", 77, 13, 64}, {"long header", 20, 13, 11}, {"", 5, 13, 0}};
  constexpr int ROUNDS = 50, OPERATIONS = 30;
  // The fixed seed repeats the same operations on each run, so a failing round can be found again
  // from its trace.
  std::mt19937 random(1);
  for (auto const& c : CASES)
    for (int round = 0; round < ROUNDS; ++round) {
      SCOPED_TRACE(c.header + " " + std::to_string(c.limit) + ", round " + std::to_string(round));
      int64_t const base = int64_t(c.header.size());
      C4DMemoryOutputStream stream(makeBlock(c.header), base, base, c.limit, c.spare);
      std::string expected = c.header;
      // Counted from the start of the block, header included, whereas tellp() counts from behind
      // the header.
      int64_t position = base;
      for (int i = 0; i < OPERATIONS; ++i) {
        if (random() % 3 == 0) {
          auto const origin = SeekOrigin(random() % 3);
          // The conversion comes before the subtraction because the generator's numbers are
          // unsigned; offsets run from -50 to 99.
          int64_t const offset = int64_t(random() % 150) - 50;
          int64_t const starts[] = {base, position, int64_t(expected.size())};
          // A seek to before the data stops behind the header: with a header of 6 bytes, position
          // 20 and offset -50 give 6, not -30. The header can thus not be overwritten.
          position = std::max(base, starts[int(origin)] + offset);
          stream.seekp(offset, origin);
        } else {
          std::string const text(1 + random() % 40, char('a' + i));
          stream.write(text.data(), int64_t(text.size()));
          // After a seek past the end, the gap is filled with zero bytes, and the stream must do
          // the same. Writes inside the text leave its length alone.
          expected.resize(std::max(expected.size(), size_t(position) + text.size()));
          expected.replace(position, text.size(), text);
          position += int64_t(text.size());
        }
        ASSERT_EQ(stream.tellp(), position - base);
      }

      auto released = stream.releaseMemory();
      int64_t const sizeInMemory = c.sizeInMemory < 0 ? int64_t(expected.size()) : c.sizeInMemory;
      EXPECT_EQ(released.size, std::min(sizeInMemory, int64_t(expected.size())));
      EXPECT_EQ(countSwapFiles(), released.reader ? 1 : 0);
      // The spare bytes are wanted even if nothing is kept in memory, as with limit 5 and spare
      // 13.
      EXPECT_GE(malloc_usable_size(released.data), size_t(released.size + c.spare));
      ASSERT_EQ(take(released), expected);
      // The swap file must be gone once it has been read to its end, although the reader still
      // exists.
      ASSERT_EQ(countSwapFiles(), 0);
      EXPECT_EQ(stream.tellp(), 0);
    }
  EXPECT_EQ(HostAllocatedBytes(), bytesBefore);
}

// The trailer goes behind the data also when nothing was added to the block.
TEST_F(SpillingMemory, LeavesRoomForATrailer) {
  std::string const header(24, 'h');
  C4DMemoryOutputStream stream(makeBlock(header), 24, 24, 0, 13);
  auto released = stream.releaseMemory();
  // Nothing was written, so no write had a reason to enlarge the block; the release itself has to
  // see to the 37 bytes.
  EXPECT_GE(malloc_usable_size(released.data), 24u + 13);
  EXPECT_EQ(take(released), header);
}

TEST_F(SpillingMemory, LeavesNothingBehindWhenDropped) {
  std::string const text(100, 'x');
  {
    C4DMemoryOutputStream stream(makeBlock("header"), 6, 6, 50, 0), released(nullptr, 0, 0, 50, 0);
    stream.write(text.data(), 100);
    released.write(text.data(), 100);
    // One stream is dropped with its data inside, the other after its release but with the reader
    // unread. Only the block is freed by hand; the swap file has to go with the reader.
    auto const unread = released.releaseMemory();
    EXPECT_EQ(countSwapFiles(), 2);
    HostFree(unread.data);
  }
  EXPECT_EQ(countSwapFiles(), 0);
  EXPECT_EQ(HostAllocatedBytes(), bytesBefore);
}

TEST_F(SpillingMemory, KeepsItsDataThroughFailures) {
  std::string const text(60, 'x');
  C4DMemoryOutputStream stream(nullptr, 0, 0, 50, 0);
  stream.write(text.data(), 10);
  // Makes the next allocation fail. The write that needs it must leave the position at 10 and the
  // stream usable.
  HostFailAllocation(0);
  EXPECT_THROW(stream.write(text.data(), 20), Exception);
  EXPECT_EQ(stream.tellp(), 10);

  // no swap file can be made where a file takes the place of its folder
  std::ofstream(folder / "nubrix") << "in the way";
  EXPECT_THROW(stream.write(text.data(), 60), Exception);
  // The failed write is not undone: 40 of its 60 bytes still fitted below the limit of 50. Ten
  // more bytes later complete the 60 that are expected.
  EXPECT_EQ(stream.tellp(), 50);
  std::filesystem::remove(folder / "nubrix");
  stream.write(text.data(), 10);

  // a swap file that cannot be opened is no reason to hand out half of the data
  std::filesystem::rename(folder / "nubrix/temp", folder / "elsewhere");
  EXPECT_FALSE(stream.releaseMemory().data);
  std::filesystem::rename(folder / "elsewhere", folder / "nubrix/temp");
  // The release that failed took nothing out of the stream, so a second one can still deliver
  // everything.
  auto released = stream.releaseMemory();
  EXPECT_EQ(take(released), text);
}
