#pragma once

#include "cinema/C4DUuid.h"
#include "cinema/NetRender.h"
#include "nubrix/Forward.h"
#include "renderer/tr/ITrClient.h"

class Machine;

namespace Kestal::Nubrix::TeamRender {

class ServerRenderingThread;

// The frame that this machine gives out to others, as the host hands it over.
struct ServerContext {
  BaseDocument* document = nullptr;
  BaseVideoPost* videoPost = nullptr;  // the renderer's settings
  RenderJob* job = nullptr;
  Int32 machineCount = 0;
  NetRenderData const* netRenderData = nullptr;  // size of the frame
  MultipassBitmap* bitmap = nullptr;
  BaseThread* thread = nullptr;  // its break cancels the job

  BaseContainer getRenderDataContainer() const;  // a copy
};

// LetDenoise: waits for what the clients still have
enum class StopType : int { LetDenoise = 0, Cancel = 1, CancelAndWait = 2 };

// This machine gathers what its clients render, shows it and saves it.
class ITrServer : public Noncopyable, public KestalAllocated {
 public:
  enum class TeamRenderPhase : Int32 {
    INITIALIZATION,
    WAITING_FOR_CLIENTS,
    RENDERING,
    WAITING_FOR_CHUNKS,
    FINISHED,
    POSTPROCESSING
  };

  virtual ~ITrServer() = default;
  virtual bool start(RenderSession&, TrSettings const&, ServerContext const&) = 0;
  virtual void stop(StopType) = 0;     // any thread
  virtual Int32 getState() const = 0;  // 1 while the job runs, else 0; any thread
  // One message of a client, and the answer to it. Several threads at once, each client's messages in their order.
  virtual bool handleMessage(C4DUuid const& sender, NetRenderBuffer const& in, NetRenderBuffer* out) = 0;
  virtual void finalize(BaseDocument&) = 0;  // ends all threads, brings in the picture and saves it

 protected:
  // Start and end of a job
  static void initializeSession(RenderSession&, ServerContext&);
  static void initializeMainOutputBuffer(ServerContext&);
  static void setRightColorProfile(ServerContext&);
  // The host's, with what is merged; else only the render passes that somebody looks at
  static void updatePicture(RenderSession&, ServerContext&, bool isWhole);
  static void finishPicture(RenderSession&, ServerContext&, ServerRenderingThread&);  // and saves it
  static void saveFinalRender(ServerContext&);
  // Only what the client says: it may come from another version.
  static void parsePostProcessFromClient(RenderSession&, ConstContainerWrapper metadata);

  static void setProgress(RenderSession&, ServerContext&, TeamRenderPhase, int nodes);
  static Machine* getMachine(ServerContext const&, C4DUuid const&);  // null: the host does not know it
  static ::String getMachineName(ServerContext const&, C4DUuid const&);
};

::String plural(int n, ::String const& one, ::String const& many);  // "3 nodes": the words bring their own blank

// For maps by machine.
struct UuidHasherAndComparer {
  std::size_t operator()(C4DUuid const& id) const { return id.Hash(); }
  bool operator()(C4DUuid const& a, C4DUuid const& b) const { return a == b; }
};

}
