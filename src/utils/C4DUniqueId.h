/*
 * Declares a two-part id that serves as a value and as a hash key: default construction makes a
 * new one, and read restores a stored one.
 */
#pragma once

#include "cinema/HyperFile.h"
#include "foundation/Optional.h"
#include "utils/ContainerWrapper.h"

namespace Kestal::Nubrix {

// Unique across processes and within one.
class C4DUniqueID {
 public:
  // Takes a number from the counter each time, so two ids made this way differ.
  C4DUniqueID() : mSession(getSessionUid()), mLocal(getLocalUid()) {}
  static uint64_t getSessionUid();
  static uint64_t getLocalUid();
  static Optional<C4DUniqueID> read(HyperFile&);
  static C4DUniqueID read(ArrayView<std::byte const>);
  static Optional<C4DUniqueID> read(ConstContainerWrapper const&, int id);
  bool write(HyperFile&) const;
  void write(ArrayView<std::byte>) const;
  void write(ContainerWrapper const&, int id) const;
  bool operator==(C4DUniqueID const&) const = default;
  struct Hasher {
    // With session 12, local 5 hashes to 9 and local 6 to 10.
    size_t operator()(C4DUniqueID const& id) const { return id.mSession ^ id.mLocal; }
  };

 private:
  C4DUniqueID(uint64_t session, uint64_t local) : mSession(session), mLocal(local) {}
  uint64_t mSession, mLocal;
};

}
