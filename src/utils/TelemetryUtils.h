#pragma once

#include "nubrix/Forward.h"
#include "nubrixcore/Core.h"
#include "pulsaro/Messages.h"

namespace Kestal::Nubrix {

// What a report tells of documents and renders. Not built yet: there is no session of reports that could send it.
class C4DTelemetry {
 public:
  class C4DRenderSettingsProvider : public Telemetry::IRenderSettingsProvider {
   public:
    explicit C4DRenderSettingsProvider(SynchronizedSettings const&) {}
    Optional<int> getIntParam(int) const override { return {}; }
    Optional<bool> getBoolParam(int) const override { return {}; }
    Optional<float> getFloatParam(int) const override { return {}; }
    Optional<String> getStringParam(int) const override { return {}; }
    Optional<Rgb> getVec3Param(int) const override { return {}; }
  };
  static Telemetry::SceneStatisticsMessage gatherSceneStatisticsMessageData(BaseDocument*) { return {}; }
  static Telemetry::RenderFrameRecord gatherRenderFrameData(IRenderingCore&) { return {}; }
  static Telemetry::RenderEndState convertToTelemetryRenderEndState(UserStopState) {
    return Telemetry::RenderEndState::Unknown;
  }
};

}
