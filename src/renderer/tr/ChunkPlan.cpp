/*
 * Decides which chunk of the picture a client sends next and counts the passes gathered for each.
 * chooseNext stamps the chosen chunk with the time, which sets its age for later choices; add then
 * credits the passes that arrived.
 */
#include "renderer/tr/ChunkPlan.h"

#include <utility>

namespace Kestal::Nubrix::TeamRender {

void ChunkPlan::begin(C4DUuid const& client, int64_t now) {
  mClients[client] = {0, std::vector<Client::Chunk>(mPasses.size(), {0, now - 1})};
}

ChunkPlan::Client& ChunkPlan::find(C4DUuid const& client, int64_t now) {
  if (!mClients.contains(client)) begin(client, now);
  return mClients[client];
}

Optional<int> ChunkPlan::chooseNext(C4DUuid const& client, bool renders, int64_t now) {
  Client& own = find(client, now);
  double const others = std::max(double(mClients.size()) - 1, 1.0);
  auto const getAge = [&](size_t chunk) {
    int64_t all = 0;
    for (auto const& [id, each] : mClients) all += now - each.chunks[chunk].time;
    int64_t const ownAge = now - own.chunks[chunk].time;
    // With an own age of 10 and one other client at 4, the result is 24.
    return 2 * double(ownAge) + double(all - ownAge) / others;  // else two clients could share the bands out for ever
  };
  Optional<int> next;
  double oldest = 0;
  for (size_t chunk = 0; chunk < mPasses.size(); ++chunk) {
    bool const isNeeded = !isFull(chunk) && (renders || !own.chunks[chunk].isFinal);
    if (double const age = getAge(chunk); isNeeded && (!next || age > oldest)) {
      next = int(chunk);
      oldest = age;
    }
  }
  if (next) own.chunks[size_t(*next)].time = now;
  return next;
}

void ChunkPlan::add(C4DUuid const& client, int chunk, uint64_t passes, bool renders, int64_t now) {
  Client& from = find(client, now);
  from.passes += passes;
  Client::Chunk& sent = from.chunks[size_t(chunk)];
  // A chunk gains all that its client rendered since it last sent that chunk: after 3 passes with
  // chunk 0 and then 2 with chunk 1, chunk 1 gains 5.
  mPasses[size_t(chunk)] += from.passes - std::exchange(sent.passes, from.passes);
  sent.isFinal = !renders;
}

int ChunkPlan::countLacking() const {
  int count = 0;
  for (size_t chunk = 0; chunk < mPasses.size(); ++chunk) count += !isFull(chunk);
  return count;
}

}
