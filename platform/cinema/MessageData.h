#pragma once

#include "cinema/BaseContainer.h"

class MessageData : public BaseData {
 public:
  virtual Int32 GetTimer();  // 0 = no timer; else CoreMessage(0, …) every so many ms
  virtual Bool CoreMessage(Int32 id, BaseContainer const& msg);
};
void SendCoreMessage(Int32 id, BaseContainer const& msg = {});  // the same at once, main thread
void PostCoreMessage(Int32 id, BaseContainer const& msg = {});  // queues for MessageData, dialogs, GUIs and areas
