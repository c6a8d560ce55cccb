// Linked into every plug-in: each has its own copy of the state below, and only the entry point is seen from outside.
#include "cinema/PluginEntry.h"

#include "cinema/Host.h"
#include "cinema/HostInfo.h"

namespace {

constexpr Int32 Refused = -3;

Int32 gInitCalls = 0;
Bool gConnected = false;

Int32 InitPlugin(void const* pluginPath) {
  gConnected = true;
  ++gInitCalls;
  return pluginPath && GetApiVersion() >= CINEMA_API ? 0 : Refused;
}

void EndPlugin() {
  if (gInitCalls == 0 || --gInitCalls > 0) return;
  PluginEnd();
  gConnected = false;
}

}  // namespace

Bool IsHostConnected() { return gConnected; }

extern "C" __attribute__((visibility("default"))) Int32 CinemaPluginEntry(EntryAction action, Int32 id, void* data) {
  switch (action) {
    case EntryAction::Init:
      return InitPlugin(data);
    case EntryAction::Start:
      return PluginStart() ? 1 : 0;
    case EntryAction::Message:
      return PluginMessage(id, data) ? 1 : -1;
    case EntryAction::Idle:
      PluginIdle();
      return 0;
    case EntryAction::End:
      EndPlugin();
      return 0;
    case EntryAction::Api:
      return CINEMA_API;
  }
  return 0;
}
