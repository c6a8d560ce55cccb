/*
 * Declares the two senders of a telemetry session. The session object makes RenderProtocol
 * objects, which hold the backend, the session id and their number themselves and so can outlive
 * it.
 */
#pragma once

#include "pulsaro/Backend.h"
#include "pulsaro/Messages.h"

namespace Kestal::Telemetry {

// one render; keeps the backend alive
class RenderProtocol {
 public:
  RenderProtocol(SharedPtr<Backend>, String session, int render);
  void sendRenderBeginMessage(RenderSettingsMessage const&, SceneStatisticsMessage const&, int threads,
                              bool isTeamRender, int width, int height);
  void sendRenderEndMessage(RenderEndState, ArrayView<RenderFrameRecord const>);

 private:
  SharedPtr<Backend> mBackend;
  String mSession;
  // Sent with both messages, which lets begin and end be matched.
  int mRender;
};
// One run of the application; its renders are numbered from 1.
class RenderAppSessionProtocol : public Polymorphic {
 public:
  explicit RenderAppSessionProtocol(SharedPtr<Backend>);
  void sendSessionBeginMessage(AppSessionBeginMessage const&);
  RenderProtocol getRenderProtocol();

 private:
  struct Session;
  SharedPtr<Session> mSession;
};

}
