#pragma once

#include <unordered_map>
#include <vector>

#include "foundation/Optional.h"
#include "renderer/tr/ITrServer.h"

namespace Kestal::Nubrix::TeamRender {

// Which bands of the picture still lack passes, and which one each client sends next.
class ChunkPlan {
 public:
  ChunkPlan() = default;
  ChunkPlan(int chunkCount, int passLimit) : mPassLimit(passLimit), mPasses(size_t(chunkCount)) {}

  void begin(C4DUuid const& client, int64_t now);  // it has no samples yet; times in ms
  // The band that this one and the others sent longest ago. This client is taken to begin with it now. Empty: nothing
  // more is needed of it; who no longer renders sends each band once.
  Optional<int> chooseNext(C4DUuid const& client, bool renders, int64_t now);
  // The samples of a band have come, and with them the client tells of so many more passes over the whole picture.
  void add(C4DUuid const& client, int chunk, uint64_t passes, bool renders, int64_t now);
  int countLacking() const;  // bands; without a limit always all

 private:
  struct Client {
    uint64_t passes = 0;
    struct Chunk {
      uint64_t passes = 0;  // that the client had when it sent the band
      int64_t time = 0;
      bool isFinal = false;
    };
    std::vector<Chunk> chunks;
  };
  using Clients = std::unordered_map<C4DUuid, Client, UuidHasherAndComparer, UuidHasherAndComparer>;
  Client& find(C4DUuid const& client, int64_t now);
  bool isFull(size_t chunk) const { return mPassLimit > 0 && mPasses[chunk] >= uint64_t(mPassLimit); }

  int mPassLimit = 0;
  std::vector<uint64_t> mPasses;  // of all clients, by band
  Clients mClients;
};

}
