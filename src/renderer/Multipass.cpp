/*
 * Keeps a document's list of render passes and carries it to the frame buffer and to the host's
 * own multipass list. PassInterfaceIterator decides which passes count and in what order;
 * allocateCopiers(), buildPasses() and showsVelocity() all walk with it and therefore agree. In
 * the other direction, synchronizeCinemaPasses() writes the hook's switches into the active render
 * settings, during Execute() or when called directly. The node callbacks at the end store, copy
 * and show the one list they share, mPasses.
 */
#include "renderer/Multipass.h"

#include "cinema/Description.h"
#include "cinema/NodeMessages.h"
#include "cinema/NodeTypes.h"
#include "cinema/RenderData.h"
#include "gui/multipass/C4DLightMixSetup.h"
#include "gui/multipass/passes/BasePassInterface.h"
#include "gui/multipass/passes/LightSelectParameters.h"
#include "legacy/Legacy.h"
#include "renderer/MaterialPool.h"
#include "renderer/RenderFrameData.h"
#include "renderer/RenderParameters.h"
#include "renderer/RenderSession.h"
#include "renderer/RenderVP.h"
#include "renderer/utils/C4DSky.h"
#include "utils/RenderSettingsParameters.h"

namespace Kestal::Nubrix::Multipass {

namespace {

constexpr Int32 CONFIGURATION = 1033783;  // description
// AddToExecution() asks for this priority and Execute() compares with it, so both have to use the
// same value.
constexpr Int32 PRIORITY = 1000;

// The host's own list of layers, in its render settings.
constexpr Int32 ENTRY_KIND = 1000, IMAGE_ENTRY = 1, POST_EFFECTS_ENTRY = 12;

// A missing entry gives 0, which is neither of the two kinds, so a list that is too short fails
// the same test as one with wrong entries.
Int32 getKind(MultipassEntry* entry) { return entry ? entry->GetDataInstance()->GetInt32(ENTRY_KIND) : 0; }

void setEnabled(MultipassEntry& entry, bool on) {
  on ? entry.ClearBits(NodeBit::Disabled) : entry.SetBits(NodeBit::Disabled);
}

// Frees the given entry and those behind it, not those before it. Given the third entry, it leaves
// the first two.
void removeFrom(MultipassEntry* entry) {
  while (entry) {
    // Has to be read first: the entry loses its neighbours with Remove() and its memory with
    // Free().
    MultipassEntry* const next = entry->GetNext();
    entry->Remove();
    BaseList2D::Free(entry);
    entry = next;
  }
}

// The renderer writes its picture into the image layer and its passes into those of post effects. Returns false when
// there is no memory.
bool makeEntries(RenderData& settings) {
  removeFrom(settings.GetFirstMultipass());
  MultipassEntry* last = nullptr;
  for (Int32 const kind : {IMAGE_ENTRY, POST_EFFECTS_ENTRY}) {
    MultipassEntry* const entry = MultipassEntry::Alloc();
    // The old entries are gone by now, so a failure leaves the list empty or with the image layer
    // alone. A later Rebuild starts over from there.
    if (!entry) return false;
    entry->GetDataInstance()->SetInt32(ENTRY_KIND, kind);
    // Inserting behind the last one keeps the order image, post effects, which
    // synchronizeCinemaPasses() tests for.
    settings.InsertMultipass(entry, last);
    last = entry;
  }
  return true;
}

}

PassInitializationData::PassInitializationData(RenderSession& session, InitializationType type)
    : core(session.core.get()) {
  // The other pointers keep their null defaults, so a pass that is built from the core alone must
  // not count on them.
  if (type != InitializationType::Full) return;
  materialPool = &session.materialPool;
  sky = &session.sky;
  // The document also stays null in a full initialization when the session has no video-post call
  // at hand.
  if (VideoPostStruct const* call = session.frameData.videoPostStruct) document = call->document;
}

// --- the walk ---

PassInterfaceIterator::PassInterfaceIterator(GeListHead const* passes) : mNext(passes ? passes->GetFirst() : nullptr) {}

BasePassInterface const* PassInterfaceIterator::nextInterface() {
  while (GeListNode* const node = mNext) {
    // Parents first.
    bool const isOn = !node->HasBits(NodeBit::Disabled);
    // The successor is settled before the node is judged, so each "continue" below moves on. A
    // disabled node does not offer its children, which skips all that lies below it.
    mNext = isOn ? node->GetDown() : nullptr;
    // Without a child, the next sibling follows, or that of the nearest ancestor that has one. In
    // the list A(B, C), D the step from C finds no sibling, climbs to A and gives D.
    for (GeListNode* up = node; !mNext && up; up = up->GetUp()) mNext = up->GetNext();

    if (!isOn || node->GetType() != HiddenType::Pass) continue;
    mNode = static_cast<BaseObject*>(node);  // a folder has another type than passes
    Int32 const type = mNode->GetDataInstance()->GetInt32(PassParameter::Type, Int32(RenderPassType::Invalid));
    // The number comes from the node's stored parameters and may lie outside the known passes;
    // such a node is passed over without being asked.
    if (type < 0 || type >= BasePassInterface::getNumberOfPasses()) continue;
    RetrievePrivateData answer;
    // The node itself hands out its interface. One that does not answer, or answers with null, is
    // left out of the walk.
    if (node->Message(NodeMessage::PrivateData, &answer) && answer.data)
      return static_cast<BasePassInterface const*>(answer.data);
  }
  mNode = nullptr;
  return nullptr;
}

// --- the passes of a render ---

NubrixMultipassHook* NubrixMultipassHook::getActiveMultipass(BaseDocument const& document) {
  BaseList2D* const hook = document.FindSceneHook(PLUGIN_ID);
  bool const isOn = hook && hook->GetDataInstance()->GetBool(PassListParameter::Enabled);
  return isOn ? hook->GetNodeData<NubrixMultipassHook>() : nullptr;
}

GeListHead* NubrixMultipassHook::getActiveMultipassHead(BaseDocument const& document) {
  NubrixMultipassHook* const hook = getActiveMultipass(document);
  return hook ? &hook->mPasses : nullptr;
}

bool NubrixMultipassHook::showsVelocity(BaseDocument const& document) {
  // The head is null when the passes are switched off; the iterator then ends at once and the
  // answer is false.
  PassInterfaceIterator pass(getActiveMultipassHead(document));
  while (BasePassInterface const* passInterface = pass.nextInterface())
    if (passInterface->getType() == RenderPassType::Velocity) return true;
  return false;
}

Stack<FrameChannelCopier> NubrixMultipassHook::allocateCopiers() {
  Stack<FrameChannelCopier> copiers;
  PassInterfaceIterator pass(&mPasses);
  while (BasePassInterface const* passInterface = pass.nextInterface())
    copiers.push_back(passInterface->createCopier(pass.getNode()));
  return copiers;
}

void NubrixMultipassHook::buildPasses(IFrameBuffer& frameBuffer, PassInitializationData const& data,
                                      Stack<FrameChannelCopier>& copiers) {
  PassInterfaceIterator pass(&mPasses);
  // The count starts at 1 because copier 0 is that of the beauty. It also rises for a pass that
  // gives no element, so copiers stay with their passes: if the second of three gives none, the
  // third still gets copiers[3].
  for (int i = 1; BasePassInterface const* passInterface = pass.nextInterface(); ++i) {
    Optional<RenderElementData> const element = passInterface->buildPass(pass.getNode(), data);
    if (!element) continue;
    int const index = frameBuffer.addElement(*element);
    // A pass beyond the copiers still gets its element in the frame buffer, only without a copier.
    if (i < copiers.size()) copiers[i].attachPassIndex(index);
  }
}

// --- the host's list ---

void NubrixMultipassHook::synchronizeCinemaPasses(GeListNode* node, CinemaSynchronization mode) {
  BaseDocument* const document = node ? node->GetDocument() : nullptr;
  RenderData* const settings = document ? document->GetActiveRenderData() : nullptr;
  // Render settings that use another renderer are left untouched.
  if (!settings || settings->GetDataInstance()->GetInt32(RDATA_RENDERENGINE) != VideoPostType::Renderer) return;
  BaseContainer const& c = *static_cast<BaseList2D*>(node)->GetDataInstance();
  bool const isOn = c.GetBool(PassListParameter::Enabled);
  settings->GetDataInstance()->SetBool(RenderSettingsParameter::Multipass, isOn);
  // Switched off, only the host's main switch changes; its entries stay for the next time.
  if (!isOn) return;

  // What the user has put there otherwise stays, unless a rebuild was asked for.
  bool const mayChange = mode == CinemaSynchronization::Rebuild;
  MultipassEntry* image = settings->GetFirstMultipass();
  MultipassEntry* const second = image ? image->GetNext() : nullptr;
  // The first two entries must be these kinds in this order. Otherwise Follow gives up, while
  // Rebuild replaces the whole list.
  if (getKind(image) != IMAGE_ENTRY || getKind(second) != POST_EFFECTS_ENTRY) {
    if (!mayChange || !makeEntries(*settings)) return;
    // makeEntries() has freed the entry that this pointer held.
    image = settings->GetFirstMultipass();
  } else if (MultipassEntry* const others = second->GetNext()) {
    if (!mayChange) return;
    removeFrom(others);
  }
  setEnabled(*image, c.GetBool(PassListParameter::BeautyEnabled, true));
  // Asked for anew, because "second" points to a freed entry after makeEntries().
  setEnabled(*image->GetNext(), true);
}

EXECUTIONRESULT NubrixMultipassHook::Execute(BaseList2D* hook, BaseDocument*, BaseThread*, Int32 priority,
                                             EXECUTIONFLAGS) {
  if (priority == PRIORITY) synchronizeCinemaPasses(hook, CinemaSynchronization::Follow);
  return EXECUTIONRESULT::Ok;
}

Bool NubrixMultipassHook::AddToExecution(BaseList2D* hook, PriorityList* list) {
  if (list) list->Add(hook, PRIORITY, {});
  return true;
}

// --- the node ---

Bool NubrixMultipassHook::registerPlugin() {
  constexpr Int32 INFO = 4;
  return NubrixNodePlugin::registerPlugin(nullptr, 0, INFO);
}

Bool NubrixMultipassHook::Init(GeListNode* node) {
  if (!node) return false;
  // Ties the list to its node, through which the host finds the owner of what lies in the list.
  mPasses.SetParent(node);
  BaseContainer& c = *static_cast<BaseList2D*>(node)->GetDataInstance();
  c.SetBool(PassListParameter::BeautyEnabled, true);
  LightSelectParameter::loadMixDefaults(c);
  return true;
}

// Read() has to take from the file just what Write() puts there: the list and nothing else.
Bool NubrixMultipassHook::Read(GeListNode*, HyperFile* file, Int32) { return mPasses.ReadObject(file, true); }
Bool NubrixMultipassHook::Write(GeListNode*, HyperFile* file) { return mPasses.WriteObject(file); }

Bool NubrixMultipassHook::Message(GeListNode* node, Int32 type, void* data) {
  switch (type) {
    case NodeMessage::DocumentInfo: {
      auto const* const info = static_cast<DocumentInfoData const*>(data);
      bool const isRead = info && (info->type == DocumentEvent::Loaded || info->type == DocumentEvent::Merged);
      // Documents merged into another one can bring old pass settings as well, so both events lead
      // here.
      if (isRead && info->doc) Legacy::convertLegacyMultipass(*info->doc);
      return info != nullptr;
    }
    case NodeMessage::Command: {
      auto const* const command = static_cast<DescriptionCommand const*>(data);
      BaseDocument* const document = node->GetDocument();
      if (command && document && command->id[0].id == PassListParameter::LightMixSetup)
        launchLightMixSetupDialog(makeSharedPtr<C4DLightMixSetup>(*document, mPasses));
      return true;
    }
    case NodeMessage::PrivateData:
      // Pass nodes answer the same message with their BasePassInterface, so the sender must know
      // which kind of node it asks.
      if (data) *static_cast<RetrievePrivateData*>(data) = {0, &mPasses};
      return data != nullptr;
    default:
      return SceneHookData::Message(node, type, data);
  }
}

Int32 NubrixMultipassHook::GetBranchInfo(GeListNode* node, BranchEntry info[], Int32 max, Int32 flags) {
  constexpr Int32 ID = 1037373, ANIMATED = 1, ONLY_FILLED = 2;
  // Static, since the entry takes the address of the name and the host reads it after this method
  // has returned.
  static ::String const NAME = "CMultipass";
  Int32 const count = SceneHookData::GetBranchInfo(node, info, max, flags);
  // The base class has filled the first entries, so "count" is the next free place. In a full
  // array nothing may be written.
  if (count >= max || ((flags & ONLY_FILLED) && !mPasses.GetFirst())) return count;
  info[count] = {&mPasses, &NAME, ID, ANIMATED};
  return count + 1;
}

Bool NubrixMultipassHook::GetDDescription(GeListNode* node, Description* description, DESCFLAGS_DESC& flags) {
  if (!description || !description->LoadDescription(CONFIGURATION)) return false;
  flags |= DESCFLAGS_DESC::Loaded;
  return SceneHookData::GetDDescription(node, description, flags);
}

// Whether passes ignore the noise limit stands in the renderer's settings.
Bool NubrixMultipassHook::TranslateDescID(GeListNode* node, DescID const& id, DescID& realId, C4DAtom*& target) {
  BaseDocument* const document = node && id[0].id == PassListParameter::NoiseStopOff ? node->GetDocument() : nullptr;
  BaseVideoPost* const renderer = RenderVP::find(document);
  if (!renderer) return SceneHookData::TranslateDescID(node, id, realId, target);
  // With the id and the target replaced, the host reads and writes the value at the renderer's
  // node, and the hook keeps no second copy that could differ.
  realId = DescID(RenderParameters::NoiseStopOff);
  target = renderer;
  return true;
}

}
