#pragma once

#include "cinema/BaseContainer.h"
#include "cinema/Filename.h"
#include "cinema/NetRender.h"
#include "cinema/Render.h"
#include "foundation/Optional.h"
#include "nubrix/Forward.h"
#include "utils/ContainerWrapper.h"

namespace Kestal::Nubrix {

// Distributed rendering. Not built yet: this process is neither client nor server, and every message goes unanswered.
namespace TeamRender {

// One frame that this machine gives out to others.
struct ServerContext {
  BaseDocument* document;
  BaseVideoPost* videoPost;
  RenderJob* job;
  Int32 machineCount;
  NetRenderData const* netRenderData;
  MultipassBitmap* bitmap;
  BaseThread* thread;
};

enum class StopType : int { LetDenoise = 0, Cancel = 1, CancelAndWait = 2 };

class TeamRenderHandler {
 public:
  using StopType = TeamRender::StopType;
  static void initializeTeamRender() {}
  static bool handleClientMessage(BaseContainer const&) { return false; }
  static bool isTrClient(VideoPostStruct const& call) { return call.netContext && !call.netServer; }
  static bool isSingleImageClient(VideoPostStruct const& call) {
    return call.netContext && call.netContext->singleImage;
  }
  Optional<int> getServerState() const { return {}; }
  bool startServer(RenderSession&, ServerContext const&) { return false; }
  void stopServer(StopType) {}
  bool handleMessage(C4DUuid const& /* sender */, NetRenderBuffer const&, NetRenderBuffer* /* answer */) {
    return false;
  }
  bool initializeClient(RenderSession&, ConstContainerWrapper const& /* renderSettings */) { return false; }
  void clientRenderLoop(RenderSession&, BaseThread*) {}
  void finalize(GeListNode*) {}
};

}

}
