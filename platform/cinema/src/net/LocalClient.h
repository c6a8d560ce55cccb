#pragma once

#include "cinema/C4DThread.h"
#include "cinema/src/net/Records.h"

class LoopbackMachine;

// A client inside the process of its server: it renders a copy of the document on threads that speak for a machine of
// their own.
class LocalClient final : public C4DThread {
 public:
  explicit LocalClient(LoopbackMachine&);
  ~LocalClient() override;  // main thread
  void BeginJob(Bytes job);
  Int32 SendMessage(BaseContainer const& message, BaseThread*);  // to the plug-ins, on the main thread; a NetResult

 private:
  class Service;
  void Main() override;
  char const* GetThreadName() override { return "Network render"; }

  LoopbackMachine& mMachine;
  std::shared_ptr<Service> const mService;
  Bytes mJob;
};
