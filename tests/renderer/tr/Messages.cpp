// Messages of the protocol in which the server asks for results, over a network that the test plays.
#include <gtest/gtest.h>

#include <cstring>

#include "cinema/Memory.h"
#include "renderer/tr/NetworkMessageData.h"
#include "renderer/tr/NetworkTransferInfo.h"
#include "renderer/tr/ReceivedResult.h"
#include "support/RunningHost.h"
#include "utils/IoUtils.h"

using namespace Kestal::Nubrix;
using namespace Kestal::Nubrix::TeamRender;
using namespace Kestal::Nubrix::TeamRender::ArbitratedProtocol;

namespace {

// Puts the packets together again and answers them.
class PlayedServer : public NetRenderService {
 public:
  RenderJob* GetActive() override { return &job; }
  Int32 SendData(C4DUuid const&, NetRenderBuffer const& out, NetRenderBuffer& answer, BaseThread*) override {
    // A planned failure returns before the packet is read, so neither `packets` nor `bytes` moves
    // and the sender has to offer the same packet again.
    if (failures-- > 0) return failure;
    ReceivedNetworkMessage const message(out);
    EXPECT_TRUE(message.isValid());
    EXPECT_EQ(message.metadata()->GetString(77), ::String("kept"));
    largestPacket = std::max(largestPacket, out.size);
    ++packets;
    // The offset has to equal what has arrived so far, so a skipped, repeated or swapped packet
    // shows here and not first in the comparison of the whole.
    EXPECT_EQ(message.getOffset(), Int64(bytes.size()));
    if (auto const input = message.readBinaryData()) {
      std::string piece(size_t(message.getBinarySize()), ' ');
      input->read(piece.data(), message.getBinarySize());
      bytes += piece;
    }
    isComplete = message.isLast();
    BaseContainer values;
    values.SetInt32(SEED, 5);
    EXPECT_TRUE(message.setResponse(answer, ack, values, version));
    return NetResult::Delivered;
  }

  RenderJob job{C4DUuid::Create(), C4DUuid::Create(), this, true};
  AckResult ack = AckResult::Accepted;
  int version = PROTOCOL_VERSION, failures = 0, failure = NetResult::NetworkFailure, packets = 0;
  Int32 largestPacket = 0;
  std::string bytes;
  bool isComplete = false;
};

// Large results pass through the host's folder.
class Messages : public RunningHost {};

// What went wrong, if anything.
std::string send(PlayedServer& server, std::string const& data = {}, int packetSize = 0) {
  NetworkMessageData message(server.job, PROTOCOL_VERSION);
  message.metadata()->SetId(RESULT);
  message.metadata()->SetString(77, ::String("kept"));
  uint8_t* const room = data.empty() ? nullptr : message.writeBinaryData(Int64(data.size()), packetSize);
  // Without data `room` is null, and copying an empty range touches nothing.
  std::ranges::copy(data, room);
  NetworkTransferInfo info;
  // Equal bounds leave the size no room to adapt to the measured speed.
  info.minPacketSize = info.maxPacketSize = packetSize;
  Kestal::Expected<BaseContainer> const answer = message.sendToServer(info, nullptr, PROTOCOL_VERSION);
  // Sending must leave the payload in the message's buffer as it was, also after several packets
  // and repeats.
  EXPECT_TRUE(std::ranges::equal(data, std::string_view(reinterpret_cast<char*>(room), data.size()))) << "still whole";
  if (!answer) return answer.error().toUtf8();
  EXPECT_EQ(answer->GetInt32(SEED), 5);
  return {};
}

}

// Also packets that are exactly full, and answers that were lost.
TEST_F(Messages, ArriveWholeInPacketsOfTheWantedSize) {
  constexpr int PACKET = 16 << 10;
  PlayedServer first;
  EXPECT_EQ(send(first, "x"), "");
  // A packet with one byte of data gives the overhead: were it 200 bytes long, the overhead would
  // be 199, and 16384 - 199 = 16185 bytes of data would fill a packet.
  int const room = PACKET - (first.largestPacket - 1);
  for (int size : {1, room - 1, room, room + 1, 2 * room, 3 * room, 3 * room + 1, 20 * room}) {
    SCOPED_TRACE(size);
    std::string data(size_t(size), ' ');
    // The pattern repeats after 2048 bytes, so a piece put down a few bytes off would not match.
    for (int i = 0; i < size; ++i) data[i] = char(i * 31 >> 3);
    PlayedServer server;
    server.failures = 2;
    EXPECT_EQ(send(server, data, PACKET), "");
    EXPECT_TRUE(server.bytes == data);
    EXPECT_TRUE(server.isComplete);
    EXPECT_LE(server.largestPacket, PACKET);
    // A division rounded up: `room` bytes make one packet, `room + 1` two and `3 * room + 1` four.
    // Failed sends are not counted.
    EXPECT_EQ(server.packets, (size + room - 1) / room);
  }
}

TEST_F(Messages, TellWhatWentWrong) {
  struct {
    char const* expected;
    int failure, version, ack;
  } constexpr CASES[] = {
      {"", 0, 2, 0},
      {"Network Error", NetResult::NetworkFailure, 2, 0},
      {"Communication Error", NetResult::CommunicationFailure, 2, 0},
      {"Memory Error", NetResult::OutOfMemory, 2, 0},
      {"Unknown Error", 7, 2, 0},
      {"Unsupported protocol - please update plugin on client", 0, 3, 0},
      {"Unsupported protocol - please update plugin on server", 0, 1, 0},
      {"Message not accepted by server", 0, 2, 1},
  };
  for (auto const& [expected, failure, version, ack] : CASES) {
    SCOPED_TRACE(expected);
    PlayedServer server;
    // A hundred failures have to outlast the sender's patience, so that it reports the error. With
    // none, the version or the ack of the answer decides.
    server.failures = failure ? 100 : 0;
    server.failure = failure;
    // An answer with a newer version than the client's blames the client, one with an older
    // version the server.
    server.version = version;
    server.ack = AckResult(ack);
    EXPECT_EQ(send(server), expected);
  }
}
