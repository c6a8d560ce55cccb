/*
 * Makes and stores ids of two 64-bit halves, one made once per process from a hashed UUID, the
 * other from a counter. Files and containers hold them as a container with two typed entries,
 * which are checked on reading, while the byte form is sixteen raw bytes. Each write mirrors a
 * read, so a change of layout must be made in both.
 */
#include "utils/C4DUniqueId.h"

#include <atomic>
#include <cstring>

#include "cinema/Console.h"
#include "foundation/Random.h"
#include "foundation/String.h"
#include "kestal/Environment.h"

namespace Kestal::Nubrix {

// These keys are stored with the data, so renumbering them would break the reading of saved ids.
enum UniqueIdEntry : int { Session = 0, Local = 1 };

static BaseContainer toContainer(uint64_t session, uint64_t local) {
  BaseContainer container;
  container.SetUInt64(UniqueIdEntry::Session, session);
  container.SetUInt64(UniqueIdEntry::Local, local);
  return container;
}
static bool holdsId(BaseContainer const& container) {
  return container.GetType(UniqueIdEntry::Session) == DataType::Integer64 &&
         container.GetType(UniqueIdEntry::Local) == DataType::Integer64;
}

uint64_t C4DUniqueID::getSessionUid() {
  static std::atomic<uint64_t> sessionUid{0};  // 0: not made yet
  uint64_t known = sessionUid;
  if (known) return known;
  std::string const uuid = generateUuidAsString().toUtf8();
  uint64_t made = HashBuilder().addBytes(uuid.data(), int64_t(uuid.size())).value;
  if (!made) made = 666;
  // When two threads get here together, the first to store wins; the failed exchange loads its
  // value into `known`, so both return the same number.
  return sessionUid.compare_exchange_strong(known, made) ? made : known;
}

uint64_t C4DUniqueID::getLocalUid() {
  // Starts at a random number seeded from the timer; the atomic increment gives concurrent callers
  // different values.
  static std::atomic<uint64_t> counter{Xorshift64StarRng(uint32_t(GeGetTimer())).next()};
  return counter++;
}

Optional<C4DUniqueID> C4DUniqueID::read(HyperFile& file) {
  BaseContainer container;
  if (!file.ReadContainer(&container) || !holdsId(container)) return {};
  return C4DUniqueID(container.GetUInt64(UniqueIdEntry::Session), container.GetUInt64(UniqueIdEntry::Local));
}

C4DUniqueID C4DUniqueID::read(ArrayView<std::byte const> bytes) {
  // Built from zeros, so no local number is used up. The caller must pass at least 16 bytes.
  C4DUniqueID id(0, 0);
  std::memcpy(&id.mSession, bytes.data(), sizeof id.mSession);
  std::memcpy(&id.mLocal, bytes.data() + sizeof id.mSession, sizeof id.mLocal);
  return id;
}

Optional<C4DUniqueID> C4DUniqueID::read(ConstContainerWrapper const& container, int id) {
  BaseContainer const* stored = container ? container->FindContainer(id) : nullptr;
  if (!stored || !holdsId(*stored)) return {};
  return C4DUniqueID(stored->GetUInt64(UniqueIdEntry::Session), stored->GetUInt64(UniqueIdEntry::Local));
}

bool C4DUniqueID::write(HyperFile& file) const { return file.WriteContainer(toContainer(mSession, mLocal)); }

void C4DUniqueID::write(ArrayView<std::byte> bytes) const {
  std::memcpy(bytes.data(), &mSession, sizeof mSession);
  std::memcpy(bytes.data() + sizeof mSession, &mLocal, sizeof mLocal);
}

void C4DUniqueID::write(ContainerWrapper const& container, int id) const {
  if (container) container->SetContainer(id, toContainer(mSession, mLocal));
}

}
