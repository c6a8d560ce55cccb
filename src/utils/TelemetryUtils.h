#pragma once

#include "nubrix/Forward.h"
#include "nubrixcore/Core.h"
#include "pulsaro/Messages.h"

namespace Kestal::Nubrix {

// What a report tells of the host, of documents and of renders. None of it names the user's files or nodes.
class C4DTelemetry {
 public:
  class C4DRenderSettingsProvider : public Telemetry::IRenderSettingsProvider {
   public:
    explicit C4DRenderSettingsProvider(SynchronizedSettings const& settings) : mSettings(settings) {}
    Optional<int> getIntParam(int id) const override;
    Optional<bool> getBoolParam(int id) const override;
    Optional<float> getFloatParam(int id) const override;
    Optional<String> getStringParam(int id) const override;
    Optional<Rgb> getVec3Param(int id) const override;

   private:
    SynchronizedSettings const& mSettings;
  };
  using Software = Telemetry::AppSessionBeginMessage::Software;

  static Function<void()> initialize();  // before the first report; gives what is to run when the plug-in ends
  static Software gatherC4dVersionData();
  static Stack<Software> gatherActivePluginsMessageData();  // module files, without their folders
  static Telemetry::SceneStatisticsMessage gatherSceneStatisticsMessageData(BaseDocument*);  // how many of which type
  static Telemetry::RenderFrameRecord gatherRenderFrameData(IRenderingCore&);
  static Telemetry::RenderEndState convertToTelemetryRenderEndState(UserStopState);
};

}
