#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <future>

#include "cinema/src/net/Connection.h"

namespace {

constexpr Int64 Longest = 1 << 10, Refused = -1;

// One end is a connection; the test writes into the other, as a client that says what it likes.
class Connections : public testing::Test {
 protected:
  Connections() {
    int ends[2];
    if (::socketpair(AF_UNIX, SOCK_STREAM, 0, ends) != 0) throw std::runtime_error("no sockets");
    other = ends[1];
    connection = std::make_unique<Connection>(
        ends[0], [](Int64 length) { return length <= Longest; },
        [this](Record&& record) { received.set_value(record.bytes ? record.bytes->GetSize() : Refused); },
        [this] { closed.set_value(); });
  }
  ~Connections() override {
    connection.reset();
    ::close(other);
  }

  struct Head {
    RecordKind kind;
    Int32 number;
    Int64 length;
  };
  void Write(RecordKind kind, Int32 number, Int64 length, Int64 sent) {
    Head const head{kind, number, length};
    std::string const bytes(std::size_t(sent), 'x');
    ASSERT_EQ(::send(other, &head, sizeof head, MSG_NOSIGNAL), ssize_t(sizeof head));
    if (sent > 0) { ASSERT_EQ(::send(other, bytes.data(), bytes.size(), MSG_NOSIGNAL), ssize_t(sent)); }
  }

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
  Write(RecordKind::Buffer, 2, -1, 0);
  closed.get_future().wait();
  Record answer;
  EXPECT_EQ(connection->Ask(RecordKind::Message, PackNumber(1), nullptr, 0, answer), NetResult::NetworkFailure);
}

TEST_F(Connections, GoOnBehindWhatIsTooLong) {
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
  ASSERT_EQ(::recv(other, &first, 1, 0), 1);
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
  auto second = std::async(std::launch::async, ask, 0);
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
