// A plug-in that tells the console what the host does with it.
#include "cinema/Console.h"
#include "cinema/Host.h"
#include "cinema/HostInfo.h"
#include "cinema/MessageData.h"
#include "cinema/PluginEntry.h"
#include "cinema/Registration.h"

namespace {

constexpr Int32 ProbeId = 1000100;
// Set once by PluginStart and read by PluginEnd, whose last words depend on it.
Bool gStarted = false;

// The API number in each message tells apart probes built for different ones.
void Say(String const& text) { GePrint("probe " + IntToString(CINEMA_API) + ": " + text); }

}  // namespace

Bool PluginStart() {
  gStarted = RegisterMessagePlugin(ProbeId, "Probe", 0, new MessageData);
  Say((gStarted ? "starts in " : "refuses in ") + GeGetPluginPath().GetFileString());
  return gStarted;
}

// Without a registration, the connection decides which of the two other endings is told.
void PluginEnd() { Say(gStarted ? "ends" : IsHostConnected() ? "ends unused" : "ends without a host"); }
Bool PluginMessage(Int32 id, void*) { return id == 1000; }
void PluginIdle() {}
