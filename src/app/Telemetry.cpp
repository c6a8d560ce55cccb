// Connects the plug-in with the library that reports usage data.
#include "app/Plugin.h"
#include "kestal/Scheduler.h"
#include "pulsaro/Consent.h"
#include "utils/TelemetryUtils.h"

namespace Kestal::Nubrix {

using namespace Telemetry;

namespace {

// The user may withdraw the consent at any time.
class NetworkWithConsent final : public NetworkBackend {
 public:
  using NetworkBackend::NetworkBackend;
  void send(StringView kind, String const& json) override {
    // Asked for each message; without consent the message is dropped, not kept for later.
    if (getTelemetryEnabledAndUpdateUserLocalSetting()) NetworkBackend::send(kind, json);
  }
};

}

void NubrixPlugin::initializeTelemetry() {
  constexpr int KEPT_MESSAGES = 20;
  registerFinalizer(C4DTelemetry::initialize(), PluginFinalizerPhase::PluginEnd);
  telemetryPreview = makeSharedPtr<PreviewBackend>(KEPT_MESSAGES);
  SharedPtr<Backend> backend = telemetryPreview;
  // Decides whether there is a network backend at all. Consent that is given later has no effect
  // until this method runs again, while the preview gets the messages either way.
  if (getTelemetryEnabledAndUpdateUserLocalSetting()) {
    Stack<SharedPtr<Backend>> both;
    both.push_back(telemetryPreview);
    both.push_back(
        makeSharedPtr<NetworkWithConsent>(NetworkBackend::getDefaultUrl(), Scheduler::highPriorityInstance()));
    backend = Backend::combine(std::move(both));
  }
  telemetryProtocol.emplace(backend);

  AppSessionBeginMessage message;
  // Assigns only the base part of the message; the fields of the session are filled in afterwards.
  static_cast<SystemMessage&>(message) = SystemMessage::gatherData();
  message.applicationName = "NubrixForC4D";
  message.libraryVersion = getLibVersion();
  message.host = C4DTelemetry::gatherC4dVersionData();
  message.plugins = C4DTelemetry::gatherActivePluginsMessageData();
  telemetryProtocol->sendSessionBeginMessage(message);

  registerFinalizer(
      [this] {
        // The protocol goes first, since it reports to the preview. Both go at the end of the
        // activity, before the finalizer registered at the top for the plug-in's end.
        telemetryProtocol.reset();
        telemetryPreview.reset();
      },
      PluginFinalizerPhase::ActivityEnd);
}

}
