#pragma once

#include "foundation/SharedPtr.h"
#include "kestal/Path.h"

namespace Kestal {

class Scheduler;

namespace Telemetry {

class Backend : public Polymorphic {
 public:
  virtual void send(StringView kind, String const& json) = 0;
  static SharedPtr<Backend> combine(Stack<SharedPtr<Backend>>);  // in the given order
};
// keeps the newest messages
class PreviewBackend : public Backend {
 public:
  explicit PreviewBackend(int capacity);  // callers pass 20
  void send(StringView kind, String const& json) override;
  bool writeToFile(Io::Path const&) const;
  Stack<String> getMessages() const;  // readable text, oldest first
};
class NetworkBackend : public Backend {
 public:
  NetworkBackend(String const& url, Scheduler*);
  void send(StringView kind, String const& json) override;
  static String getDefaultUrl();
};

}

}
