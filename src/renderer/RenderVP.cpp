/*
 * Carries the render settings node through its life in the host: creation with defaults, loading
 * and conversion, copying for a render, and host messages. Init makes the session that the later
 * methods rely on; Free and the end of a render both go through endSession. Loading takes two
 * steps: Read converts the node and keeps the saved level, then the document's Loaded message runs
 * the delayed conversion and clears that level. A changed parameter goes to onParameterSet, which
 * settles dependent switches first and then passes post-processing values on to the picture being
 * shown.
 */
#include "renderer/RenderVP.h"

#include "app/Plugin.h"
#include "cinema/BaseDraw.h"
#include "cinema/BaseMaterial.h"
#include "cinema/Files.h"
#include "cinema/HostDialogs.h"
#include "cinema/NodeMessages.h"
#include "cinema/NodeTypes.h"
#include "cinema/RenderData.h"
#include "dialogs/WxFrameBuffer.h"
#include "gui/LutFileSelectionHelper.h"
#include "kestal/FileUtils.h"
#include "kestal/MainThread.h"
#include "legacy/Legacy.h"
#include "nubrixcore/SettingIds.h"
#include "plugin/PluginInitialization.h"
#include "renderer/GlobalRenderInterface.h"
#include "renderer/Multipass.h"
#include "renderer/RenderFrameData.h"
#include "renderer/RenderParameters.h"
#include "renderer/RenderSession.h"
#include "renderer/utils/CameraHandler.h"
#include "renderer/utils/CameraPostProcessing.h"
#include "renderer/utils/FrameBufferHandler.h"
#include "renderer/utils/RenderCourse.h"
#include "renderer/utils/RenderSettingSynchronizer.h"
#include "renderer/utils/SynchronizedSettings.h"
#include "utils/Converter.h"
#include "utils/Defaults.h"
#include "utils/Logging.h"
#include "utils/NodeUtils.h"
#include "utils/debugging/RayObjectLister.h"

using namespace Kestal::Nubrix::RenderParameters;
using Kestal::Nubrix::CameraPostProcessingProperties;
using Kestal::Nubrix::Default;
using Kestal::Nubrix::DefaultSettings;
using Kestal::Nubrix::getNubrixPlugin;
using Kestal::Nubrix::GlobalRenderInterface;
using Kestal::Nubrix::PostProcessPropertyInfo;
using Kestal::Nubrix::RenderSession;

namespace {

// Set by the first Read on the main thread and cleared by a deferred task. It is only compared
// with other pointers, not followed, so it does no harm if the node goes away first.
BaseVideoPost* gFirstVpBeingLoaded = nullptr;  // of the document that loads; main thread

// Parameters that the core has no default for.
constexpr Default DEFAULTS[] = {
    {GiPreset, 2},
    {PrimaryGi, 42},
    {Solver, 2},
    {PassLimit, 0},
    {FNumber, 16.0},
    {Shutter, 50.0},
    {SensorWidth, 35.0},
    {FocusDistance, 100.0},
    {SensorFromCamera, true},
    {Blades, 6},
    {MotionSegments, 4},
    {EnvironmentLengthU, 1.0},
    {EnvironmentLengthV, 1.0},
    {CameraLengthU, 1.0},
    {CameraLengthV, 1.0},
    {ReflectionLengthU, 1.0},
    {ReflectionLengthV, 1.0},
    {RefractionLengthU, 1.0},
    {RefractionLengthV, 1.0},
    {EnvironmentCaustics, true},
    {CausticElements, true},
    {SimpleExposure, true},
    {CacheReuse, 0},
    {NewNoisePerFrame, true},
    {DisplacementByScreenSize, true},
    {ClearFrameBuffer, true},
    {OverrideMode, 1},
    {TeamRenderMode, 1},
    {TeamRenderInterval, 5},
    {TeamRenderPacketSize, 64},
    {ShownComponent, 0},
    {PrepareOnAllProcessors, true},
    {InteractiveNullObjects, true},
    {InteractiveMotionBlur, true},
    {InteractiveMotionCopy, true},
    {InteractiveEveryPass, false},
    {ConvertForeignNodes, true},
    {DirectLight, 2},
    {MaskChildren, true},
    {OverrideChildren, true},
};

// Of two switches one is on: setting one clears the other.
struct ExclusivePair {
  Int32 set, cleared;
};
// Each pair is listed in both directions, because onParameterSet looks up only the `set` side.
constexpr ExclusivePair EXCLUSIVE[] = {
    {SensorFromCamera, SensorFromSettings},
    {SensorFromSettings, SensorFromCamera},
    {DisplacementByScreenSize, DisplacementInWorldSize},
    {DisplacementInWorldSize, DisplacementByScreenSize},
    {PhotographicExposure, SimpleExposure},
    {SimpleExposure, PhotographicExposure},
};

// A look-up table that moved with the installation is found again by its name.
void relinkLut(BaseContainer& c) {
  // Nothing is touched while the table is off or its file is still where the node says.
  if (!c.GetBool(LutOn) || FileExists(c.GetFilename(LutFile))) return;
  Kestal::Optional<Kestal::Io::Path> const luts = Kestal::Io::StandardPaths::lutBundle();
  if (!luts) return;
  Kestal::Io::Path stored;
  Converter::convertPath(c.GetFilename(LutFile), stored);
  // Only the file name is kept: a stored folder/x.cube is looked for as x.cube directly in the
  // bundle folder. If it isn't there either, the node keeps its old path.
  Filename found;
  Converter::convertPath(*luts / Kestal::Io::Path(stored.getFileName()), found);
  if (FileExists(found)) c.SetFilename(LutFile, found);
}

}

RenderVP::~RenderVP() { GeMarker::Free(mSourceDocumentMarker); }

Bool RenderVP::registerPlugin() {
  constexpr Int32 RENDERER = 8 | 64, DISK_LEVEL = 20;
  return NubrixNodePlugin::registerPlugin("vprendersettings", DISK_LEVEL, RENDERER);
}

Bool PluginInitialization::RegisterRenderer() {
  getNubrixPlugin()->registerNubrixPlugin<RenderVP>();
  getNubrixPlugin()->registerNubrixPlugin<GlobalRenderInterface>();
  return true;
}

void PluginInitialization::RegisterRendererClasses() {
  getNubrixPlugin()->registerNubrixPlugin<Kestal::Nubrix::VolumeDataInterfaceHook>();
  getNubrixPlugin()->registerNubrixPlugin<Kestal::Nubrix::Multipass::NubrixMultipassHook>();
}

Bool RenderVP::Init(GeListNode* node) {
  // Marks a node that was not read from a file, so the Loaded message has nothing to convert.
  mReadVersion = -1;
  mSession = Kestal::makeSharedPtr<RenderSession>(false);
  // The settings are attached to the node before they are reset. This happens even when the
  // container check below makes Init fail.
  mSession->settings->attachNode(node);
  mSession->settings->reset();
  BaseContainer* c = node ? static_cast<BaseList2D*>(node)->GetDataInstance() : nullptr;
  if (!c) return false;

  // The core's defaults go in first; DEFAULTS and the lines after it add to them or overwrite
  // them, so the order decides which value stays.
  Kestal::Nubrix::RenderSettingSynchronizer::resetNodeToDefaults(*node);
  setDefaults(*c, DEFAULTS);
  // Both secondary methods start alike: 1 is PathTracing and 4 is UhdCache in the description
  // code. With Solver 2, PrimaryGi 42 and GiPreset 2 from DEFAULTS, a value of 4 makes a new node
  // show the UHD cache group.
  int const secondary = Kestal::isDevelopmentEnviro() ? 1 : 4;
  c->SetInt32(PresetSecondaryGi, secondary);
  c->SetInt32(SecondaryGi, secondary);
  String stamp;
  Converter::ConvertString(DefaultSettings::getInstance().get(Kestal::Nubrix::Setting::RenderStamp).toString(), stamp);
  c->SetString(RenderStamp, String("D") + stamp);
  c->SetFilename(LutFile, Kestal::Nubrix::LutFileSelectionHelper::getDefaultFile());
  mVolumeData = nullptr;
  return true;
}

void RenderVP::endSession() {
  // The session may not exist if Init never ran. It is finalized but not released here, so the
  // pointer stays valid for later calls.
  if (mSession) mSession->finalize({});
  // Flags and container were attached for one render; left in place, they would carry over into
  // the next.
  mRenderingFlags = {};
  mAttachedContainer.Clear();
  mVolumeData = nullptr;
}

void RenderVP::Free(GeListNode*) { endSession(); }

Bool RenderVP::Read(GeListNode* node, HyperFile* file, Int32 level) {
  // Only the first node read on the main thread is noted; later reads find the pointer set. The
  // deferred task runs after the current call has returned to the main loop, so the pointer is
  // still there for the rest of this Read.
  if (!gFirstVpBeingLoaded && GeIsMainThread()) {
    gFirstVpBeingLoaded = static_cast<BaseVideoPost*>(node);
    Kestal::executeInMainThread([] { gFirstVpBeingLoaded = nullptr; }, Kestal::MainThreadFlag::Deferred);
  }
  // The base class fills the container first, since the conversion and the table lookup below work
  // on the values from the file. Both also run when reading fails, and the caller still gets the
  // base class's result.
  Bool const read = VideoPostData::Read(node, file, level);
  // Kept for the Loaded message, because part of the conversion needs the complete document.
  mReadVersion = level;
  Kestal::Nubrix::Legacy::convertRenderVP(*static_cast<BaseVideoPost*>(node), level);
  relinkLut(*static_cast<BaseList2D*>(node)->GetDataInstance());
  return read;
}

Bool RenderVP::CopyTo(NodeData* dest, GeListNode* source, GeListNode* destNode, COPYFLAGS flags, AliasTrans* trans) {
  auto& copy = *static_cast<RenderVP*>(dest);
  // The base class knows nothing of these members, so without this a render's copy would lose the
  // flags attached to the original. The session is not handed over: the copy has the one from its
  // own Init.
  copy.mRenderingFlags = mRenderingFlags;
  copy.mAttachedContainer = mAttachedContainer;
  if (source) copy.noteSource(source->GetDocument());
  return VideoPostData::CopyTo(dest, source, destNode, flags, trans);
}

// A render works on a copy: it knows the user's document and camera by their identities.
void RenderVP::noteSource(BaseDocument* document) {
  // Cleared first, so that every early return leaves no camera from an earlier copy.
  mRenderCameraUuid = {};
  if (!document) {
    GeMarker::Free(mSourceDocumentMarker);
    return;
  }
  // The marker is allocated once and reused by later calls.
  if (!mSourceDocumentMarker) mSourceDocumentMarker = GeMarker::Alloc();
  if (!mSourceDocumentMarker) return;
  // Takes over the identity of the document rather than a pointer to it, so it can still be
  // compared when the render has a document of its own.
  mSourceDocumentMarker->Set(document->GetMarker());
  if (BaseDraw* view = document->GetRenderBaseDraw())
    if (BaseObject* camera = view->GetSceneCamera(document); camera && camera != view->GetEditorCamera())
      mRenderCameraUuid = Kestal::Nubrix::C4DNodeUuid(camera);
}

void RenderVP::AllocateBuffers(BaseVideoPost*, Render* render, BaseDocument* document) {
  mSession->frameBufferHandler.allocateBuffers(*document, render);
}

Int32 RenderVP::GetRenderInfo(BaseVideoPost*) { return 0x40C0; }

Bool RenderVP::RenderEngineCheck(BaseVideoPost*, Int32 id) {
  constexpr Int32 HOST_HAIR = 1017325;
  // False turns the option down: ids 3 to 8 and the host's hair are refused, so 5 gives false and
  // 9 gives true.
  return !(id >= 3 && id <= 8) && id != HOST_HAIR;
}

Bool RenderVP::Message(GeListNode* node, Int32 type, void* data) {
  auto* videoPost = static_cast<BaseVideoPost*>(node);
  switch (type) {
    case NodeMessage::Command:
      if (data) runCommand(static_cast<DescriptionCommand*>(data)->id[0].id);
      break;
    case NodeMessage::PostSet:
      // The one case that returns without reaching the base class.
      if (!data || !node || !videoPost->GetDataInstance()) return false;
      onParameterSet(*videoPost, (*static_cast<DescriptionPostSet*>(data)->id)[0].id);
      break;
    case NodeMessage::RenderNotification: {
      auto const& notification = *static_cast<RenderNotificationData*>(data);
      // Must be read before endSession, which clears the flags; afterwards every preview would
      // look like an ordinary render and be announced.
      bool const isThumbnail = mRenderingFlags.has(Kestal::Nubrix::RenderSessionFlag::Preview);
      // Only a session that was really started is ended, so stop messages for other renders leave
      // this one alone.
      if (!notification.start && mSession && mSession->isInitialised()) endSession();
      if (!isThumbnail) GlobalRenderInterface::notifyRenderingState(notification);
      break;
    }
    case NodeMessage::DocumentInfo: {
      auto const& info = *static_cast<DocumentInfoData*>(data);
      // A negative version means that the node was not read from a file or that its delayed
      // conversion is done.
      if (info.type != DocumentEvent::Loaded || mReadVersion < 0) break;
      Kestal::Nubrix::Legacy::convertRenderVPDelayed(*info.doc, *videoPost, mReadVersion, isFirstLoaded(info));
      // A second Loaded message must not convert the already converted values again.
      mReadVersion = -1;
      break;
    }
    case NodeMessage::MarkMaterials:
      // The data may be null here, which selects marking instead of relinking.
      markMaterials(*videoPost, static_cast<MarkMaterials*>(data));
      break;
  }
  return VideoPostData::Message(node, type, data);
}

void RenderVP::runCommand(Int32 id) {
  if (id == TestMessages) {
    Kestal::Nubrix::reportError("Dummy error message triggered by pressing the button in the development section.");
    Kestal::Nubrix::reportWarning("Dummy warning message triggered by pressing the button in the development section.");
  } else if (id == MemoryUsage) {
    String text;
    Converter::ConvertString("Memory usage:\n\n" + getNubrixPlugin()->getMemoryStatistics(), text);
    GeOutString(text, 0);
  } else if (id == ListRayObjects) {
    constexpr Int32 NON_MODAL = 20, WIDTH = 880, HEIGHT = 590;
    Kestal::Nubrix::RayObjectLister& lister = *getNubrixPlugin()->getRayObjectLister();
    // An open window is left as it is.
    if (!lister.IsOpen()) lister.Open(NON_MODAL, PLUGIN_ID, -1, -1, WIDTH, HEIGHT);
  }
}

void RenderVP::onParameterSet(BaseVideoPost& videoPost, Int32 id) {
  BaseContainer& c = *videoPost.GetDataInstance();
  for (ExclusivePair const& pair : EXCLUSIVE) {
    if (pair.set != id) continue;
    // Written as true even when the user has just switched it off, so the pair behaves like radio
    // buttons. Clearing SensorFromCamera puts it back on and leaves SensorFromSettings off.
    c.SetBool(pair.set, true);
    c.SetBool(pair.cleared, false);
  }
  // Without AdvancedGlare the panel allows no fewer than 2 streaks, so a count of 1 left from the
  // advanced mode is raised to 2.
  if (id == AdvancedGlare && !c.GetBool(id) && c.GetInt32(StreakCount) == 1) c.SetInt32(StreakCount, 2);

  // A post-processing value reaches the picture that is shown: of this document in the frame-buffer window, or the one
  // in a view.
  if (id == SimpleExposure) id = PhotographicExposure;
  bool const inWindow = isSessionRenderer(&videoPost);
  // The copied shared pointer keeps the session alive until the update is through, even if the
  // global one is replaced meanwhile.
  Kestal::SharedPtr<RenderSession> const running = GlobalRenderInterface::getSession();
  bool const inViewport = running && running->isInteractiveViewport();
  if (!inWindow && !inViewport) return;
  for (PostProcessPropertyInfo const& info : PostProcessPropertyInfo::getProperties()) {
    // Properties without a setting have an id of 0 or less and must not match. Parameters that
    // belong to no property simply run through the loop without effect.
    if (info.settingsId <= 0 || info.settingsId != id || !info.isValue()) continue;
    using Kestal::Nubrix::Property;
    // Read from the container after the pairs were settled: a click on SimpleExposure arrives here
    // as PhotographicExposure with the value false.
    Property const value = id == RenderRegions ? Kestal::Nubrix::reinterpretVec2Array(id, c, info.type)
                                               : Kestal::Nubrix::reinterpret<Property>(c.GetData(id), info.type);
    constexpr auto SETTINGS = CameraPostProcessingProperties::UpdateTarget::Settings;
    // Both targets can apply to one change, so neither excludes the other.
    if (inWindow) CameraPostProcessingProperties::broadcastChanges(value, info.coreId, SETTINGS);
    if (inViewport) {
      CameraPostProcessingProperties& shown = running->cameraHandler.getPostProcessing();
      // The order matters: the value goes into the post-processing, from there into the session's
      // settings, and only then is the session told to refresh.
      shown.update(value, info.coreId, SETTINGS);
      shown.store(*running->settings);
      running->updatePostProcessing();
    }
    return;
  }
}

void RenderVP::markMaterials(BaseVideoPost& videoPost, MarkMaterials const* record) {
  BrowseContainer entries(videoPost.GetDataInstance());
  Int32 id;
  GeData* value;
  while (entries.GetNext(&id, &value)) {
    // Only links are of interest; a link's type can be told without resolving it.
    if (value->GetType() != DataType::Link) continue;
    BaseList2D* linked = value->GetLink(videoPost.GetDocument());
    // Without a record the linked materials are marked as used. With one, links to the old node
    // are turned to its replacement, in place in the node's container.
    if (!record) {
      if (linked && linked->IsInstanceOf(NodeType::Material)) linked->SetBits(NodeBit::Marked);
    } else if (record->old && value->GetLink(nullptr) == record->old) {
      value->GetBaseLink()->SetLink(record->replacement);
    }
  }
}

bool RenderVP::isFirstLoaded(DocumentInfoData const& info) {
  if (!info.fromLoad) return false;
  // If there is no document or no noted node to compare with, the document counts as the first.
  if (!info.doc || !gFirstVpBeingLoaded) return true;
  using Iterator = Kestal::Nubrix::Detail::C4DNodeIterator<RenderData>;
  // All render settings are searched, not just the active ones. If node P was read first, the
  // document that holds P gives true, and another one loaded along with it gives false.
  for (Iterator settings(info.doc->GetFirstRenderData()); settings; ++settings)
    for (BaseVideoPost* post = (*settings)->GetFirstVideoPost(); post; post = post->GetNext())
      if (post == gFirstVpBeingLoaded) return true;
  return false;
}

void RenderVP::attachRenderingFlags(SessionFlags flags, BaseContainer const* container) {
  mRenderingFlags = flags;
  // The container is copied, so the caller keeps its own. Null empties the one from an earlier
  // call.
  mAttachedContainer = container ? *container : BaseContainer();
}

BaseVideoPost* RenderVP::find(BaseDocument const* document) {
  RenderData const* const settings = document ? document->GetActiveRenderData() : nullptr;
  BaseVideoPost* post = settings ? settings->GetFirstVideoPost() : nullptr;
  while (post && !post->IsInstanceOf(PLUGIN_ID)) post = post->GetNext();
  return post;
}

void RenderVP::attachRenderingFlags(BaseDocument* document, SessionFlags flags, BaseContainer const* container) {
  // A document without this renderer in its active settings is passed over silently.
  if (BaseVideoPost* const post = find(document)) post->GetNodeData<RenderVP>()->attachRenderingFlags(flags, container);
}

bool RenderVP::isSessionRenderer(GeListNode* node) {
  Kestal::SharedPtr<RenderSession> const& session = getNubrixPlugin()->globalSession;
  BaseDocument* const document = node->GetDocument();
  // The session's frame must belong to the same document; a render of another document doesn't
  // count.
  if (!session || !document || !session->frameData.isOfDocument(*document)) return false;
  RenderData* settings = document->GetActiveRenderData();
  // The node itself is looked for, not its type, so a renderer in inactive settings of the same
  // document gives false.
  for (BaseVideoPost* post = settings ? settings->GetFirstVideoPost() : nullptr; post; post = post->GetNext())
    if (post == node) return true;
  return false;
}

void RenderVP::updateStatus(Kestal::String const& text) {
  showInHost(text);
  if (mUseFrameBufferWindow)
    WxFrameBuffer::getInstance()->updateStatus(text, WxFrameBuffer::StatusBarUpdateType::Normal);
}

void RenderVP::showInHost(Kestal::String const& status) const {
  // Loaded once into a local, so the check and the call below use the same pointer even if another
  // thread clears the member in between.
  if (VolumeData* vd = mVolumeData) {
    String const hostText = Kestal::Nubrix::RenderCourse::toHostStatus(status, *mSession);
    // The interactive view's text is set later on the main thread, so the lambda holds its own
    // copy of the string.
    if (mSession->isInteractiveViewport())
      Kestal::executeInMainThread([hostText] { StatusSetText(hostText); }, Kestal::MainThreadFlag::Idle);
    else
      vd->StatusSetText(hostText);
  }
}
