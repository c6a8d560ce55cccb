/*
 * Declares the node that joins the host's render settings to a render session. One half serves the
 * settings: creating, loading and copying them, building their panel and reacting to changes. The
 * other half drives a render, from Execute through the start and stop handlers. Both share the
 * session and the flags and container that a caller attaches before the render, which CopyTo takes
 * along to the render's copy.
 */
#pragma once

#include "cinema/NodeMessages.h"
#include "cinema/VideoPostData.h"
#include "foundation/Optional.h"
#include "foundation/SharedPtr.h"
#include "nubrix/C4DNodeUuid.h"
#include "nubrix/Forward.h"
#include "plugin/BasePlugin.h"
#include "plugin/PluginIds.h"
#include "pulsaro/Protocol.h"
#include "renderer/RenderSessionFlag.h"
#include "utils/ContainerWrapper.h"

// The renderer's node in the host's render settings. The host drives a render through its `Execute`, phase by phase, on
// the video-post thread.
class RenderVP : public NubrixNodePlugin<RenderVP, VideoPostData, Kestal::Nubrix::VideoPostType::Renderer> {
 public:
  using SessionFlags = Kestal::Flags<Kestal::Nubrix::RenderSessionFlag>;

  ~RenderVP() override;
  Bool Init(GeListNode*) override;
  void Free(GeListNode*) override;
  Bool Read(GeListNode*, HyperFile*, Int32 level) override;
  Bool CopyTo(NodeData*, GeListNode*, GeListNode*, COPYFLAGS, AliasTrans*) override;
  Bool Message(GeListNode*, Int32 type, void* data) override;
  Bool GetDDescription(GeListNode*, Description*, DESCFLAGS_DESC&) override;
  // Judges by the given container alone, so the answer follows the values passed in.
  bool isEnabled(Int32 id, BaseContainer const&) const override;
  void AllocateBuffers(BaseVideoPost*, Render*, BaseDocument*) override;
  Int32 GetRenderInfo(BaseVideoPost*) override;
  Int32 Execute(BaseVideoPost*, VideoPostStruct*) override;
  Bool RenderEngineCheck(BaseVideoPost*, Int32 id) override;
  Bool NetFrameInit(BaseVideoPost*, BaseDocument*, RenderJob*, Int32 machineCount, NetRenderData*, BaseBitmap*,
                    BaseThread*, Int32& result) override;
  void NetFrameFree(BaseVideoPost*) override;
  Bool NetFrameMessage(BaseVideoPost*, C4DUuid const& sender, NetRenderBuffer const&, NetRenderBuffer* out) override;
  Bool NetCreateBuffer(BaseVideoPost*) override { return true; }

  static Bool registerPlugin();
  // Replaces what was attached before rather than adding to it; a null container means an empty
  // one.
  void attachRenderingFlags(SessionFlags, BaseContainer const*);
  static BaseVideoPost* find(BaseDocument const*);  // the renderer in the active render settings; null: none
  static void attachRenderingFlags(BaseDocument*, SessionFlags, BaseContainer const*);
  void updateStatus(Kestal::String const&);  // of the running render
  // The node must not be null. True only for a node in the active settings of the document that
  // the global session renders.
  static bool isSessionRenderer(GeListNode*);
  // The shown camera or its tag, when its value counts instead of a render setting's. `field`: see LinkedFieldGui.
  static BaseList2D* findOverridingNode(ContainerWrapper field);
  Kestal::SharedPtr<Kestal::Nubrix::RenderSession> const& getSession() const { return mSession; }

 private:
  void runCommand(Int32 id);
  void onParameterSet(BaseVideoPost&, Int32 id);
  static void markMaterials(BaseVideoPost&, MarkMaterials const*);
  static bool isFirstLoaded(DocumentInfoData const&);
  void noteSource(BaseDocument*);
  void endSession();

  Int32 onFrameSequenceStart(BaseVideoPost*, VideoPostStruct*);
  bool initializeRendering(BaseVideoPost*, VideoPostStruct*);
  Int32 onRenderStart(VideoPostStruct*);
  Int32 onRenderStop(VideoPostStruct*);
  Int32 onInnerStart(VideoPostStruct*);
  Int32 onInnerStop(VideoPostStruct*);
  Int32 RenderScene(VideoPostStruct*);
  Int32 watchRender(BaseThread*);
  void showInHost(Kestal::String const& status) const;
  void showPasses(bool isOver) const;
  void updateProgress();
  void abortRendering();
  bool isTelemetryActiveForThisRenderKind() const;
  void sendRenderBeginTelemetry(BaseDocument*);
  void sendRenderEndTelemetry();

  // Made in Init, one for each node, and kept after a render has ended.
  Kestal::SharedPtr<Kestal::Nubrix::RenderSession> mSession;
  // Null when no render call is running; showInHost then skips the host's status.
  std::atomic<VolumeData*> mVolumeData{nullptr};  // of the running render call
  // The saved level while the delayed conversion is still due, otherwise -1.
  Int32 mReadVersion = -1;
  // Identifies the document that this node was copied from. Null before the first copy and after
  // one without a document.
  GeMarker* mSourceDocumentMarker = nullptr;  // owned
  // Empty when the source document's render view uses the editor camera.
  Kestal::Nubrix::C4DNodeUuid mRenderCameraUuid;
  // With mUseFrameBufferWindow set, updateStatus writes to that window as well as to the host.
  bool mUseFrameBufferWindow = false, mIsAnimation = false, mIsScenePrepared = false;
  // Attached from outside for one render, and cleared together with the container by endSession.
  SessionFlags mRenderingFlags;
  BaseContainer mAttachedContainer;
  Kestal::Optional<Kestal::Telemetry::RenderProtocol> mRenderProtocol;  // while the render's course is reported
};
