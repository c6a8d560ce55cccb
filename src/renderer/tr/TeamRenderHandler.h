#pragma once

#include "cinema/Render.h"
#include "foundation/AutoPtr.h"
#include "foundation/Guarded.h"
#include "foundation/Optional.h"
#include "renderer/tr/ITrServer.h"

namespace Kestal::Nubrix::TeamRender {

// The part that a render session plays when several machines render one frame: client, server, or none.
class TeamRenderHandler : public Noncopyable {
 public:
  using StopType = TeamRender::StopType;

  ~TeamRenderHandler();
  static bool handleClientMessage(BaseContainer const&);  // from the server to this process's client; any thread
  static bool isTrClient(VideoPostStruct const& call) { return call.netContext && !call.netServer; }
  static bool isSingleImageClient(VideoPostStruct const& call) {
    return call.netContext && call.netContext->singleImage;
  }
  static TrSettings loadSettings(ConstContainerWrapper renderSettings);  // of the renderer's node

  // On the video-post thread
  bool initializeClient(RenderSession&, ConstContainerWrapper renderSettings);  // false: it has no part in the job
  void clientRenderLoop(RenderSession&, BaseThread*);
  bool startServer(RenderSession&, ServerContext const&);
  void finalize(GeListNode*);  // the renderer's node, for the document that the picture is saved by

  // Any thread
  bool handleMessage(C4DUuid const& sender, NetRenderBuffer const& in, NetRenderBuffer* out);
  Optional<int> getServerState() const;  // empty: this is no server
  void stopServer(StopType);

 private:
  SharedPtr<ITrServer> getServer() const;

  AutoPtr<ITrClient> mClient;
  mutable Guarded<SharedPtr<ITrServer>> mServer;  // who calls it keeps it alive
};

}
