#pragma once

#include "cinema/BaseContainer.h"
#include "cinema/Filename.h"
#include "cinema/NetRender.h"
#include "cinema/Render.h"
#include "foundation/Optional.h"
#include "nubrix/Forward.h"

namespace Kestal::Nubrix {

// Distributed rendering. Not built yet: this process is neither client nor server, and every message goes unanswered.
namespace TeamRender {
class TeamRenderHandler {
 public:
  enum class StopType : int { LetDenoise = 0, Cancel = 1, CancelAndWait = 2 };
  static void initializeTeamRender() {}
  static bool handleClientMessage(BaseContainer const&) { return false; }
  static bool isTrClient(VideoPostStruct const& call) { return call.netContext && !call.netServer; }
  static bool isSingleImageClient(VideoPostStruct const& call) {
    return call.netContext && call.netContext->singleImage;
  }
  Optional<int> getServerState() const { return {}; }
  void stopServer(StopType) {}
  bool initializeClient(RenderSession&, BaseContainer const&) { return false; }
  void finalize(GeListNode*) {}
};
}

}
