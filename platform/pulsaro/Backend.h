#pragma once

#include "foundation/SharedPtr.h"
#include "kestal/Locks.h"
#include "kestal/Path.h"

namespace Kestal {

class Scheduler;

namespace Telemetry {

// Where messages go. Any thread may send.
class Backend : public Polymorphic {
 public:
  virtual void send(StringView kind, String const& json) = 0;
  static SharedPtr<Backend> combine(Stack<SharedPtr<Backend>>);  // in the given order
};
// Keeps the newest messages, so that the user can see what is reported.
class PreviewBackend : public Backend {
 public:
  explicit PreviewBackend(int capacity);  // callers pass 20
  void send(StringView kind, String const& json) override;
  bool writeToFile(Io::Path const&) const;
  Stack<String> getMessages() const;  // readable text, oldest first

 private:
  mutable SimpleLock mLock;
  Stack<String> mMessages;
  int const mCapacity;
};
// Posts messages from the scheduler's workers, once each; what does not arrive is lost. Addresses: http and https,
// "file:" appends lines to a file, an empty one sends nothing.
class NetworkBackend : public Backend {
 public:
  NetworkBackend(String const& url, Scheduler*);
  void send(StringView kind, String const& json) override;
  static String getDefaultUrl();  // variable NUBRIX_TELEMETRY_URL, else empty

 private:
  String const mUrl;
  Scheduler* const mScheduler;
};

}

}
