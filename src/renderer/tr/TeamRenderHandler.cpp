/*
 * Chooses one of two protocols from the render settings and passes calls on to the client or
 * server made for it. The handler owns its client and also publishes it in a global pointer, whose
 * lock is held while a message is handled. The server is shared: calls copy the pointer under the
 * lock and run without it, so a server that is replaced meanwhile lives until they return. The
 * destructor ends both through finalize.
 */
#include "renderer/tr/TeamRenderHandler.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "cinema/BaseDocument.h"
#include "cinema/RenderData.h"
#include "plugin/PluginIds.h"
#include "renderer/RenderParameters.h"
#include "renderer/tr/ArbitratedTrClient.h"
#include "renderer/tr/ArbitratingTrServer.h"
#include "renderer/tr/TeamRenderClient.h"
#include "renderer/tr/TeamRenderServer.h"

namespace Kestal::Nubrix::TeamRender {

namespace {

// Who gets the server's messages. A client stays while it handles one.
Guarded<ITrClient*> gCurrentClient;

// Converting a double beyond the range of Int32 is undefined, so it is clamped first: 3e9 becomes
// 2147483647. NaN would pass through the clamp and is caught before.
Int32 toInt32(double value) {
  if (std::isnan(value)) return 0;
  return Int32(std::clamp<double>(value, std::numeric_limits<Int32>::min(), std::numeric_limits<Int32>::max()));
}

}

TeamRenderHandler::~TeamRenderHandler() { finalize(nullptr); }

TrSettings TeamRenderHandler::loadSettings(ConstContainerWrapper renderSettings) {
  using namespace RenderParameters;
  enum Mode { Classic = 0, ClassicAutomatic = 1, Arbitrated = 2, ArbitratedAutomatic = 3 };
  Int32 const mode = renderSettings->GetInt32(TeamRenderMode, ClassicAutomatic);
  TrSettings settings;
  settings.arbitrated = mode == Arbitrated || mode == ArbitratedAutomatic;
  settings.automatic = mode == ClassicAutomatic || mode == ArbitratedAutomatic;
  // Smaller bands keep a slow line in use to the end. The server that asks for results gets whole pictures.
  if (mode == ClassicAutomatic) settings.packetSize = 16 << 20;
  // Automatic modes ignore the interval and packet size in the render settings.
  if (settings.automatic) return settings;
  constexpr double MEBIBYTE = 1 << 20;
  // Seconds become milliseconds as a double, so a large interval ends at the greatest Int32
  // instead of overflowing; 5 becomes 5000.
  settings.syncInterval = toInt32(renderSettings->GetInt32(TeamRenderInterval, 5) * 1000.0);
  // 64 becomes 67108864 bytes; 2048 and more end at the greatest Int32.
  settings.packetSize = toInt32(renderSettings->GetFloat(TeamRenderPacketSize, 64) * MEBIBYTE);
  return settings;
}

// --- client ---

bool TeamRenderHandler::initializeClient(RenderSession& session, ConstContainerWrapper renderSettings) {
  if (mClient) return false;
  TrSettings const settings = loadSettings(renderSettings);
  AutoPtr<ITrClient> client;
  if (settings.arbitrated)
    client.reset(new ArbitratedTrClient);
  else
    client.reset(new TeamRenderClient);
  // A client that fails here is deleted on return and was never published. mClient stays empty, so
  // initializeClient can be called again.
  if (!client->initialize(session, settings)) return false;
  mClient = std::move(client);
  auto const current = gCurrentClient.access();
  *current = mClient.get();
  return true;
}

void TeamRenderHandler::clientRenderLoop(RenderSession& session, BaseThread* thread) {
  if (mClient) mClient->renderLoop(session, thread);
}

bool TeamRenderHandler::handleClientMessage(BaseContainer const& message) {
  auto const current = gCurrentClient.access();
  // Runs under the lock, so finalize has to wait for it before it can delete the client. A handler
  // that calls finalize from here would wait for itself.
  return *current && (*current)->handleMessage(message);
}

// --- server ---

SharedPtr<ITrServer> TeamRenderHandler::getServer() const {
  auto const server = mServer.access();
  return *server;
}

bool TeamRenderHandler::startServer(RenderSession& session, ServerContext const& context) {
  TrSettings const settings = loadSettings(context.videoPost ? *context.videoPost->GetDataInstance() : BaseContainer());
  SharedPtr<ITrServer> server;
  if (settings.arbitrated)
    server = makeSharedPtr<ArbitratingTrServer>();
  else
    server = makeSharedPtr<TeamRenderServer>();
  SharedPtr<ITrServer> const former = getServer();  // ends outside the lock
  {
    auto const current = mServer.access();
    *current = server;
  }
  // The server is already in place when it starts, so messages that come in meanwhile reach it. It
  // also stays there when start gives false.
  return server->start(session, settings, context);
}

bool TeamRenderHandler::handleMessage(C4DUuid const& sender, NetRenderBuffer const& in, NetRenderBuffer* out) {
  SharedPtr<ITrServer> const server = getServer();
  // Buffers with another plugin's id are left alone, and without a server the answer is false.
  return server && in.id == VideoPostType::Renderer && server->handleMessage(sender, in, out);
}

Optional<int> TeamRenderHandler::getServerState() const {
  SharedPtr<ITrServer> const server = getServer();
  // An empty result means that there is no server, which no state number could say.
  return server ? Optional<int>(server->getState()) : Optional<int>();
}

void TeamRenderHandler::stopServer(StopType type) {
  if (SharedPtr<ITrServer> const server = getServer()) server->stop(type);
}

// --- end ---

void TeamRenderHandler::finalize(GeListNode* node) {
  if (mClient) {
    {
      auto const current = gCurrentClient.access();
      // Another handler may have published its own client since; that one must stay. The block
      // ends before the reset, so the client is deleted without the lock.
      if (*current == mClient.get()) *current = nullptr;
    }
    mClient.reset();
  }

  SharedPtr<ITrServer> const server = getServer();
  BaseDocument* const document = node ? node->GetDocument() : nullptr;
  // The destructor passes no node, so there the server is released without this call.
  if (server && document) server->finalize(*document);
  auto const current = mServer.access();
  current->reset();  // `server` outlives the lock
}

}
