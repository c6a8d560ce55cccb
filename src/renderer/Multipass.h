#pragma once

#include "cinema/BaseDocument.h"
#include "cinema/BaseObject.h"
#include "cinema/SceneHookData.h"
#include "plugin/BasePlugin.h"
#include "plugin/PluginIds.h"
#include "renderer/utils/FrameChannelCopier.h"

namespace Kestal::Nubrix::Multipass {

class BasePassInterface;

// Parameters of the hook's node, which stand for the list as a whole.
namespace PassListParameter {
constexpr Int32 Enabled = 10000, BeautyEnabled = 10002, NoiseStopOff = 10003, LightMixSetup = 10004;
}

// What the passes may use to build their render elements. A copy of a finished picture has only the core.
struct PassInitializationData {
  enum class InitializationType : int { Full = 0, CoreOnly = 1 };
  PassInitializationData() = default;
  PassInitializationData(RenderSession&, InitializationType);
  IRenderingCore* core = nullptr;
  MaterialPool* materialPool = nullptr;
  C4DSky const* sky = nullptr;       // set up: it knows the nodes behind the environment
  BaseDocument* document = nullptr;  // that is rendered
};

// Walks the passes of a list that are rendered, in the order of their render elements: those in folders too, none that
// is disabled or lies below something disabled.
//   PassInterfaceIterator pass(passes);
//   while (BasePassInterface const* passInterface = pass.nextInterface()) use(*passInterface, *pass.getNode());
class PassInterfaceIterator {
 public:
  explicit PassInterfaceIterator(GeListHead const* passes);  // null: there are none
  BasePassInterface const* nextInterface();                  // null after the last
  BaseObject* getNode() const { return mNode; }              // of the interface that was given last

 private:
  GeListNode* mNext;
  BaseObject* mNode = nullptr;
};

// Every document has one, which owns the document's list of render passes: pass nodes (HiddenType::Pass), some in
// folders. The host's own list of multipass layers follows it while the document is evaluated. The main thread edits
// the list, the video-post thread reads that of the document it renders.
class NubrixMultipassHook final : public NubrixNodePlugin<NubrixMultipassHook, SceneHookData, HiddenType::PassesHook> {
 public:
  enum class CinemaSynchronization : int {
    Follow = 0,  // switches what the host's list has, if that is what the renderer needs
    Rebuild = 1  // also makes it what the renderer needs
  };

  static Bool registerPlugin();
  // Null when the document's passes are switched off.
  static NubrixMultipassHook* getActiveMultipass(BaseDocument const&);
  static GeListHead* getActiveMultipassHead(BaseDocument const&);
  static bool showsVelocity(BaseDocument const&);  // in one of the passes that are rendered
  static void synchronizeCinemaPasses(GeListNode* hookNode, CinemaSynchronization);

  Stack<FrameChannelCopier> allocateCopiers();  // one for each pass that is rendered
  // Adds the passes' elements to the frame buffer and tells the copiers, which begin with that of the beauty.
  void buildPasses(IFrameBuffer&, PassInitializationData const&, Stack<FrameChannelCopier>&);

  Bool Init(GeListNode*) override;
  Bool Read(GeListNode*, HyperFile*, Int32 level) override;
  Bool Write(GeListNode*, HyperFile*) override;
  Bool Message(GeListNode*, Int32 type, void* data) override;  // NodeMessage::PrivateData gives the GeListHead
  // The host copies what lies in the branch, and leaves it alone when it undoes an edit of the hook's parameters.
  Int32 GetBranchInfo(GeListNode*, BranchEntry info[], Int32 max, Int32 flags) override;
  Bool GetDDescription(GeListNode*, Description*, DESCFLAGS_DESC&) override;
  Bool TranslateDescID(GeListNode*, DescID const&, DescID& realId, C4DAtom*& target) override;
  EXECUTIONRESULT Execute(BaseList2D* hook, BaseDocument*, BaseThread*, Int32 priority, EXECUTIONFLAGS) override;
  Bool AddToExecution(BaseList2D* hook, PriorityList*) override;

 private:
  GeListHead mPasses;
};

}
