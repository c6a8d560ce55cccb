#pragma once

#include <functional>
#include <vector>

#include "cinema/NetRender.h"
#include "cinema/RenderTypes.h"

class LoopbackMachine {
 public:
  C4DUuid GetUuid() const;
  String GetName() const;
  // a played client: a test speaks for it
  Int32 Send(NetRenderBuffer* out, NetRenderBuffer* answer);  // as NetSendData from this machine
  std::function<Bool(BaseContainer const&)> onMessage;        // server's messages; none: kept in GetMessages
  std::vector<BaseContainer> GetMessages();
  void SetJobCommand(Int32 command);
  // faults, for played and real clients; -1 = until cleared
  void FailSends(Int32 result, Int32 count = 1);  // 1001 … 1003 or any other number, server not reached
  void LoseAnswers(Int32 count = 1);              // server handles the buffer, client gets 1001
  void Delay(Int32 ms);
  void Disconnect();
  void Reconnect();  // off: 1001 both ways, job command 1000
  Int32 GetSentBytes() const;
};
class NetLoopback {
 public:
  static NetLoopback& Get();
  LoopbackMachine* AddPlayed(String const& name);
  LoopbackMachine* AddLocal(String const& name);  // a real client inside this process, at most one per job
  // `cinemahost --net-client`; null when it does not answer within 20 s
  LoopbackMachine* AddProcess(String const& name, Int32 api = 0);
  void RemoveAll();  // ends processes it started
  // blocks; render result
  Int32 RunJob(BaseDocument* doc, BaseContainer const& settings, MultipassBitmap* bitmap, RENDERFLAGS flags,
               BaseThread* thread);
};
