/*
 * Tests how records travel between two ends, and how their bytes are packed. The fixture joins a
 * real connection to a bare socket, into which the test writes heads and bytes by hand, true or
 * false ones. What the connection reads arrives through callbacks on another thread, which fulfil
 * promises the test waits for. The tests of far connections need no socket: they pack into memory,
 * unpack from it and compare.
 */
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <future>
#include <random>
#include <span>

#include "cinema/src/net/Connection.h"

namespace {

// Refused stands for a record that arrives without bytes; no real size can be negative.
constexpr Int64 Longest = 1 << 10, Refused = -1;

// One end is a connection; the test writes into the other, as a client that says what it likes.
class Connections : public testing::Test {
 protected:
  Connections() {
    int ends[2];
    if (::socketpair(AF_UNIX, SOCK_STREAM, 0, ends) != 0) throw std::runtime_error("no sockets");
    other = ends[1];
    // The length check lets negative lengths pass, so the connection has to refuse those itself.
    // Each promise takes one value only, so a test that awaits a second record must replace
    // received first.
    connection = std::make_unique<Connection>(
        ends[0], ends[0], Connection::Near, [](Int64 length) { return length <= Longest; },
        [this](Record&& record) { received.set_value(record.bytes ? record.bytes->GetSize() : Refused); },
        [this] { closed.set_value(); });
    std::string start(Connection::Start.size(), ' ');
    ::recv(other, start.data(), start.size(), MSG_WAITALL);
    // The connection waits for its own start mark to come back. The greeting in front of it makes
    // sure that text before the mark is skipped.
    start.insert(0, "Welcome to this machine!\n");  // its shell
    ::send(other, start.data(), start.size(), MSG_NOSIGNAL);
  }
  ~Connections() override {
    // The connection goes first, while the promises its callbacks fulfil still exist.
    connection.reset();
    ::close(other);
  }

  // Sent and read as raw memory, so order and sizes of the fields have to match the head that the
  // connection uses.
  struct Head {
    RecordKind kind;
    Int32 number;
    Int64 length;
  };
  // The length that is claimed and the number of bytes that follow are separate, so a test can
  // announce what it never sends.
  void Write(RecordKind kind, Int32 number, Int64 length, Int64 sent) {
    Head const head{kind, number, length};
    std::string const bytes(std::size_t(sent), 'x');
    ASSERT_EQ(::send(other, &head, sizeof head, MSG_NOSIGNAL), ssize_t(sizeof head));
    if (sent > 0) { ASSERT_EQ(::send(other, bytes.data(), bytes.size(), MSG_NOSIGNAL), ssize_t(sent)); }
  }

  // The bytes behind the head are read as well, so that the next call starts at the next head.
  Int32 ReadNumberOfQuestion() {
    Head head{};
    EXPECT_EQ(::recv(other, &head, sizeof head, MSG_WAITALL), ssize_t(sizeof head));
    std::string bytes(std::size_t(head.length), ' ');
    EXPECT_EQ(::recv(other, bytes.data(), bytes.size(), MSG_WAITALL), ssize_t(bytes.size()));
    return head.number;
  }

  int other = -1;
  std::promise<Int64> received;
  std::promise<void> closed;
  std::unique_ptr<Connection> connection;
};

}

TEST_F(Connections, EndWithTheFirstImpossibleLength) {
  Write(RecordKind::Buffer, 1, 5, 5);
  EXPECT_EQ(received.get_future().get(), 5);
  // With a length of -1 nobody can tell where the next head begins, so the connection ends instead
  // of reading on. A later question then fails at once.
  Write(RecordKind::Buffer, 2, -1, 0);
  closed.get_future().wait();
  Record answer;
  EXPECT_EQ(connection->Ask(RecordKind::Message, PackNumber(1), nullptr, 0, answer), NetResult::NetworkFailure);
}

TEST_F(Connections, GoOnBehindWhatIsTooLong) {
  // One byte too many, but all 1025 are sent. The connection has to read past them to find the
  // head of the next record.
  Write(RecordKind::Buffer, 1, Longest + 1, Longest + 1);
  EXPECT_EQ(received.get_future().get(), Refused);
  received = {};
  Write(RecordKind::Buffer, 2, 5, 5);
  EXPECT_EQ(received.get_future().get(), 5);
}

// Whoever asked may free what it lent as soon as it hears of the break.
TEST_F(Connections, HoldTheAskerWhileTheyReadWhatItLent) {
  struct Asker : C4DThread {
    explicit Asker(Connection& connection) : connection(connection) {}
    void Main() override {
      // The bytes are lent, not handed over, so Ask may not return while the connection still
      // reads them.
      result = connection.Ask(RecordKind::Buffer, PackNumber(1), this, 0, answer, {lent.data(), Int64(lent.size())});
    }
    char const* GetThreadName() override { return "Asker"; }
    Connection& connection;
    std::string const lent = std::string(16 << 20, 'x');  // more than a socket takes in
    Record answer;
    Int32 result = 0;
  } asker(*connection);
  ASSERT_TRUE(asker.Start());
  char first = 0;
  // One byte received proves that sending has begun. The rest does not fit into the socket, so the
  // connection is now in the middle of the lent bytes.
  ASSERT_EQ(::recv(other, &first, 1, 0), 1);
  // This only requests the end, without waiting. The asker must go on running until the shutdown
  // breaks the sending; its result is read after End(true) has waited for it.
  asker.End(false);
  GeSleep(100);
  EXPECT_TRUE(asker.IsRunning());
  ::shutdown(other, SHUT_RDWR);
  asker.End(true);
  EXPECT_EQ(asker.result, NetResult::NetworkFailure);
}

TEST_F(Connections, GiveEveryQuestionItsOwnAnswer) {
  Record answer;
  auto const ask = [&](Int32 limit) {
    return connection->Ask(RecordKind::Message, PackNumber(1), nullptr, limit, answer);
  };
  EXPECT_EQ(ask(20), NetResult::CommunicationFailure);  // nobody answers the first
  // The question needs a thread of its own from the start, because this one has to read it and
  // answer.
  auto second = std::async(std::launch::async, ask, 0);
  // The question that was given up is still in the socket and comes out first. Its late answer has
  // 3 bytes and the awaited one 4, so a size of 4 shows that the late one was not taken for the
  // other.
  Int32 const late = ReadNumberOfQuestion(), awaited = ReadNumberOfQuestion();
  Write(RecordKind::MessageAnswer, late, 3, 3);
  Write(RecordKind::MessageAnswer, awaited, 4, 4);
  EXPECT_EQ(second.get(), NetResult::Delivered);
  EXPECT_EQ(answer.bytes->GetSize(), 4);
}

TEST_F(Connections, WaitForNobodyWhoIsGone) {
  Record answer;
  auto question = std::async(std::launch::async,
                             [&] { return connection->Ask(RecordKind::Message, PackNumber(1), nullptr, 0, answer); });
  ::shutdown(other, SHUT_RDWR);
  EXPECT_EQ(question.get(), NetResult::NetworkFailure);
}

// Also through what passes on whole lines only: all that was written can be read behind the last end of a line.
TEST(FarConnections, CompressWhatTheySend) {
  std::string line;
  auto const write = [&](void const* bytes, Int64 count) {
    line.append(static_cast<char const*>(bytes), std::size_t(count));
    return true;
  };
  Packer packer(write);
  std::size_t next = 0;
  Unpacker unpacker([&](void* into, Int64 count) {
    // Nothing can be read beyond what has been written, so an unpacker that wanted bytes from
    // behind the last flush would fail here instead of waiting.
    if (line.size() - next < std::size_t(count)) return false;
    line.copy(static_cast<char*>(into), std::size_t(count), next);
    next += std::size_t(count);
    return true;
  });
  std::vector<float> picture(1 << 20);
  // Runs of 64 equal values compress well: all sizes together must take less than one byte for
  // each float of the picture, which has four.
  for (std::size_t i = 0; i < picture.size(); ++i) picture[i] = float(i / 64) / 256;
  for (Int64 const size : {1, 16, 1001, Int32(picture.size() * sizeof(float))}) {
    ASSERT_TRUE(packer.Add(picture.data(), size) && packer.Flush());
    EXPECT_EQ(line.back(), '\n');
    std::vector<float> received(picture.size());
    ASSERT_TRUE(unpacker.Take(received.data(), size));
    EXPECT_EQ(std::memcmp(received.data(), picture.data(), std::size_t(size)), 0);
    EXPECT_EQ(next, line.size());
  }
  EXPECT_LT(line.size(), picture.size());

  // Noise of 16 binary digits, the first of which is always one, takes no more than those, wherever it begins.
  std::mt19937 random;
  // The values run from 32768 to 65535, so each holds 15 random bits, or 1.875 bytes. The limit of
  // 1.95 leaves about 4 percent for everything else.
  std::ranges::generate(picture, [&] { return float(0x8000 + random() % 0x8000); });
  std::size_t const before = line.size();
  Int64 const size = Int64(picture.size() * sizeof(float)) - 3;
  // Starting 3 bytes in puts the borders of the floats off the start of the data.
  ASSERT_TRUE(packer.Add(reinterpret_cast<UChar const*>(picture.data()) + 3, size, true) && packer.Flush());
  EXPECT_LT(line.size() - before, picture.size() * 1.95);
  std::vector<UChar> received(std::size_t(size), 0);
  // Taking one byte and then the rest shows that reads need not be cut like the writes.
  ASSERT_TRUE(unpacker.Take(received.data(), 1) && unpacker.Take(received.data() + 1, size - 1));
  EXPECT_EQ(std::memcmp(received.data(), reinterpret_cast<UChar const*>(picture.data()) + 3, std::size_t(size)), 0);

  char more = 0;
  EXPECT_FALSE(unpacker.Take(&more, 1));
}

// A film sends a large document once, not for every frame.
TEST(FarConnections, SendOnlyWhatIsNewInTheNextFrame) {
  ByteBuffer former, next;
  // The size is a multiple of 8, so the random numbers fill the buffer completely. Random bytes do
  // not compress, so a small result can only come from reusing the former document.
  ASSERT_TRUE(former.Resize(160 << 20) && next.Resize(former.GetSize() + 100));
  std::mt19937_64 random;
  std::ranges::generate(std::span(reinterpret_cast<UInt64*>(former.GetData()), std::size_t(former.GetSize() / 8)),
                        random);
  // Something has changed at the start, and something has been added.
  std::memcpy(next.GetData(), former.GetData(), 1000);
  // Bytes 500 to 999 are replaced and 100 more inserted, so all that follows sits 100 bytes
  // further on. Comparing equal positions would find nothing in common there.
  std::memset(next.GetData() + 500, 'x', 600);
  std::memcpy(next.GetData() + 1100, former.GetData() + 1000, std::size_t(former.GetSize() - 1000));

  Bytes const changes = PackChanges(former, next);
  ASSERT_TRUE(changes);
  EXPECT_LT(changes->GetSize(), former.GetSize() / 100);
  Bytes const received = ApplyChanges(former, *changes);
  ASSERT_TRUE(received);
  // The sizes must agree before the comparison, which would otherwise read past the shorter
  // buffer.
  ASSERT_EQ(received->GetSize(), next.GetSize());
  EXPECT_EQ(std::memcmp(received->GetData(), next.GetData(), std::size_t(next.GetSize())), 0);
  EXPECT_FALSE(ApplyChanges(next, ByteBuffer()));
}
