/*
 * Hands core messages to message plug-ins, dialogs and panels, and runs the plug-ins' timers.
 * PostCoreMessage only queues a message under a lock; DeliverCoreMessages later empties the queue
 * and passes each one to SendCoreMessage, which calls the receivers directly.
 */
#include "cinema/MessageData.h"

#include <map>
#include <mutex>
#include <utility>
#include <vector>

#include "cinema/BasePlugin.h"
#include "cinema/src/HostState.h"
#include "cinema/src/PluginTable.h"
#include "cinema/src/gui/AttributeManager.h"
#include "cinema/src/gui/HostDialog.h"
#include "cinema/src/gui/Panel.h"
#include "cinema/src/gui/desk/Desk.h"

namespace {

std::mutex gMessageLock;
std::vector<BaseContainer> gPostedMessages;  // the container's id is the message

std::map<BasePlugin*, Int64> gLastTimer;  // when each registered object had its last timer call; main thread

MessageData* MessageDataOf(BasePlugin* plugin) { return static_cast<MessageData*>(plugin->GetPluginStructure()); }

}  // namespace

Int32 MessageData::GetTimer() { return 0; }
Bool MessageData::CoreMessage(Int32, BaseContainer const&) { return true; }

void SendCoreMessage(Int32 id, BaseContainer const& msg) {
  BaseContainer message = msg;
  // The id given here replaces the one that the container came with.
  message.SetId(id);
  for (BasePlugin* plugin : PluginTable::OfType(PluginType::Message)) MessageDataOf(plugin)->CoreMessage(id, message);
  HostDialog::SendCoreToAll(id, message);
  constexpr Int32 Recalculated = FourCC("drcl"), PreviewReady = -1008;
  // The selection is followed first, so that the panels refresh with it already in place.
  if (id == Recalculated) FollowSelection();
  if (id == Recalculated || id == PreviewReady) Panel::RefreshAll();
  if (id == PreviewReady) Desk::Refresh();
}

void PostCoreMessage(Int32 id, BaseContainer const& msg) {
  BaseContainer message = msg;
  message.SetId(id);
  std::lock_guard guard(gMessageLock);
  gPostedMessages.push_back(std::move(message));
}

void DeliverCoreMessages() {
  std::vector<BaseContainer> messages;
  {
    std::lock_guard guard(gMessageLock);
    // Taken out under the lock but sent without it: a receiver that posts again would otherwise
    // lock the mutex twice. Its message waits for the next delivery.
    messages.swap(gPostedMessages);
  }
  for (BaseContainer const& message : messages) SendCoreMessage(message.GetId(), message);
}

void RunMessageTimers() {
  constexpr Int32 TimerMessage = 0;
  for (BasePlugin* plugin : PluginTable::OfType(PluginType::Message)) {
    MessageData* const data = MessageDataOf(plugin);
    Int32 const interval = data->GetTimer();
    Int64 const now = GetHostClock();
    // The first sight of a plug-in only starts its clock: seen at 1000 with an interval of 500, it
    // is called at 1500 or later.
    Int64& last = gLastTimer.try_emplace(plugin, now).first->second;
    if (interval <= 0 || now - last < interval) continue;
    last = now;
    data->CoreMessage(TimerMessage, BaseContainer(TimerMessage));
  }
}
