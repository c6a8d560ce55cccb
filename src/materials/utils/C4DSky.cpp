/*
 * Keeps the renderer's suns, environment and global volume in step with the host document. On each
 * setup the four ray channels first take materials from the render settings, and sky and
 * background objects then fill the channels still empty. The chosen sources are compared with
 * those remembered from the former call, so costly records are rebuilt and the scene is told only
 * where something differs. Channels that show different things are joined by a map that switches
 * on the ray type. While such a map is evaluated, a per-thread override tells host textures which
 * mapping to use.
 */
#include "materials/utils/C4DSky.h"

#include <algorithm>

#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/NodeTypes.h"
#include "cinema/RenderData.h"
#include "conversion/Converter.h"
#include "conversion/scene/Conversion.h"
#include "renderer/RenderParameters.h"
#include "tintora/RaySwitcherMap.h"
#include "utils/NodeUtils.h"

namespace Kestal::Nubrix {

namespace {

// Suns and sky objects are compared by this count, so moving or turning one is a change just as
// editing it is.
constexpr Int32 ANY_CHANGE = Dirty::Data | Dirty::Matrix;
constexpr int CHANNELS = 4;

// The mapping parameters of a settings material lie on five consecutive ids, beginning with the
// projection id in the table of fillEnvironmentFromRenderSettings.
VirtualTexData::IdSet getMappingIds(int base) { return {base, base + 1, base + 2, base + 3, base + 4}; }

}

C4DSky::C4DSky() = default;
C4DSky::~C4DSky() = default;

// Returned by reference so that MappingScope can set it. Each thread has its own pointer, so
// threads that evaluate different maps at once need no lock.
TexData*& C4DSky::mappingOverride() {
  thread_local TexData* override = nullptr;
  return override;
}

TexData* C4DSky::getTexData(RayType type) const {
  SharedPtr<RayChannelData::SkyData> const& sky = mChannels[int(type)].sky;
  return sky ? sky->texData.getTexData() : nullptr;
}

// Forgets what was sent without touching the scene. The next setup finds no former suns or volume
// and sends the present ones again.
void C4DSky::reset() {
  for (RayChannelData& channel : mChannels) channel = {};
  mSuns.clear();
  mVolumeMaterial = nullptr;
  mVolumeDirty = -1;
  mEnvironmentFlag = true;
}

void C4DSky::setup(IScene& scene, MaterialPool& pool, RenderFrameData& frameData) {
  // Suns need just a document, so they are handled before the stricter test below, which may end
  // the call.
  setupSuns(scene, frameData);
  // Emptied before the early return, so that links to objects of the former frame don't outlive
  // it.
  mSources = {};
  if (!frameData.videoPost || !frameData.settings || !frameData.videoPostStruct || !frameData.videoPostStruct->document)
    return;

  Sources sources;
  int const filled = fillEnvironmentFromRenderSettings(frameData, sources);
  // Materials from the render settings win over objects in the scene; the skies get the number of
  // channels still open.
  if (filled < CHANNELS)
    fillEnvironmentFromCinemaSkies(frameData, collectEnvironmentObjects(frameData), sources, CHANNELS - filled);
  bool isChanged = updateChannels(pool, frameData, sources);

  // Read after updateChannels, which refreshes channel 0. A change of this flag alone is enough to
  // send the environment again.
  bool const flag = frameData.settings->GetBool(RenderParameters::EnvironmentCaustics) && mChannels[0].source.node &&
                    mChannels[0].environmentFlag;
  isChanged |= flag != mEnvironmentFlag;
  mEnvironmentFlag = flag;
  if (isChanged) scene.setEnvironment(createMap(), {});

  setupGlobalVolume(scene, pool, frameData);
  // Channels fed by a material or by nothing have no ray object, and their entry stays empty.
  for (int i = 0; i < CHANNELS; ++i)
    if (auto const& sky = mChannels[i].sky; sky && sky->rayObject) mSources[i] = sky->rayObject.getRayObject()->link;
}

// --- suns ---

BaseObject* C4DSky::setupSuns(IScene& scene, RenderFrameData& frameData) {
  BaseDocument* const document = frameData.videoPostStruct ? frameData.videoPostStruct->document : nullptr;
  if (!document) return nullptr;
  Stack<BaseObject*> suns;
  BaseObject* const mainSun = Conversion::Environment::collectAllSuns(*document, &suns);

  FlatMap<BaseObject*, uint32_t> known;
  for (BaseObject* sun : suns) {
    // The count is recorded before the test for changes, because unchanged suns must be in the new
    // list too; the loop below would otherwise remove them from the scene.
    known[sun] = sun->GetDirty(ANY_CHANGE);
    auto const* former = mSuns.find(sun);
    if (former != mSuns.end() && former->value == known[sun]) continue;
    Sun data;
    Conversion::Environment::sunData(*sun, data);
    scene.setSun(data, OpaqueHandle(sun));
  }
  // These suns may no longer exist in the document, so their pointers serve as keys and handles
  // and must not be followed.
  for (auto const& [sun, changes] : mSuns)
    if (!known.contains(sun)) scene.removeSun(OpaqueHandle(sun));
  mSuns = std::move(known);
  return mainSun;
}

// --- what the channels show ---

int C4DSky::fillEnvironmentFromRenderSettings(RenderFrameData& frameData, Sources& sources) {
  using namespace RenderParameters;
  // Its row has to stay last, since channels already taken are skipped. With camera and
  // environment materials both on, the camera's goes to direct rays and the environment's to the
  // other three.
  constexpr int ALL_EMPTY = -1;  // the last material fills what the others leave
  constexpr struct {
    int enabled, material, mapping, channel;
  } ENVIRONMENTS[] = {{CameraOn, CameraMaterial, CameraProjection, int(RayType::direct)},
                      {ReflectionOn, ReflectionMaterial, ReflectionProjection, int(RayType::reflected)},
                      {RefractionOn, RefractionMaterial, RefractionProjection, int(RayType::refracted)},
                      {EnvironmentOn, EnvironmentMaterial, EnvironmentProjection, ALL_EMPTY}};
  BaseContainer const& settings = *frameData.settings;
  int filled = 0;
  for (auto const& row : ENVIRONMENTS) {
    if (!settings.GetBool(row.enabled)) continue;
    BaseList2D* const material =
        settings.GetLink(row.material, frameData.videoPostStruct->document, NodeType::Material);
    if (!material) continue;
    // The count is that of the video post, where changed settings show up. An edit of the material
    // itself needs no count, because updateMap asks the pool for its map on each call.
    RayChannelSource const source{material, frameData.videoPost->GetDirty(Dirty::Data), nullptr, row.mapping};
    for (int i = 0; i < CHANNELS; ++i) {
      if (sources[i].node || (row.channel != ALL_EMPTY && row.channel != i)) continue;
      sources[i] = source;
      ++filled;
    }
  }
  return filled;
}

C4DSky::EnvironmentObjects C4DSky::collectEnvironmentObjects(RenderFrameData& frameData) {
  constexpr int GENERATOR_ON = 906, STAGE_SKY = 1101, STAGE_FOREGROUND = 1102, STAGE_BACKGROUND = 1103,
                STAGE_ENVIRONMENT = 1104;
  BaseDocument* const document = frameData.videoPostStruct->document;
  EnvironmentObjects found;
  bool hasStage = false;
  // For objects met on the way the first one counts. A choice made by a stage replaces it, and
  // later objects can't displace that choice, so the order of stage and objects in the scene
  // doesn't matter.
  auto keepFirst = [](BaseObject*& kept, BaseObject* object) {
    if (!kept) kept = object;
  };
  Flags<CacheIterationFlag> const everythingVisible =
      Flags(CacheIterationFlag::Children) | CacheIterationFlag::RootSiblings | CacheIterationFlag::CacheContents |
      CacheIterationFlag::RenderVisible;
  for (BaseObject* object : Detail::C4DCacheIterator(document->GetFirstObject(), everythingVisible)) {
    switch (object->GetType()) {
      case Osky:
        // A stage met earlier may have put this sky in the list already.
        if (std::find(found.skies.begin(), found.skies.end(), object) == found.skies.end())
          found.skies.push_back(object);
        break;
      case NodeType::Environment:
        keepFirst(found.environment, object);
        break;
      case NodeType::Foreground:
        keepFirst(found.foreground, object);
        break;
      case NodeType::Background:
        keepFirst(found.background, object);
        break;
      case NodeType::Stage: {
        // The first stage that is on chooses before all others.
        BaseContainer const& stage = *object->GetDataInstance();
        if (hasStage || !stage.GetBool(GENERATOR_ON, true)) break;
        hasStage = true;
        // An empty link, or one to an object of another type, leaves the present choice as it is.
        auto choose = [&](BaseObject*& kept, int id, int type) {
          BaseObject* const linked = stage.GetObjectLink(id, document);
          if (linked && linked->IsInstanceOf(type)) kept = linked;
        };
        choose(found.foreground, STAGE_FOREGROUND, NodeType::Foreground);
        choose(found.background, STAGE_BACKGROUND, NodeType::Background);
        choose(found.environment, STAGE_ENVIRONMENT, NodeType::Environment);
        BaseObject* sky = nullptr;
        choose(sky, STAGE_SKY, Osky);
        if (!sky) break;
        // The stage's sky goes to the front, because earlier skies claim channels first. It is
        // taken out of its old place so that it isn't listed twice: A, B with B chosen becomes B,
        // A.
        auto* const listed = std::find(found.skies.begin(), found.skies.end(), sky);
        if (listed != found.skies.end()) found.skies.erase(int(listed - found.skies.begin()));
        found.skies.insert(0, sky);
        break;
      }
    }
  }
  return found;
}

void C4DSky::fillEnvironmentFromCinemaSkies(RenderFrameData& frameData, EnvironmentObjects const& objects,
                                            Sources& sources, int remaining) {
  // An interactive render keeps its own list of objects; else the host's records are there.
  constexpr int BACKGROUND = 5;
  VolumeData const* const vd = frameData.videoPostStruct->vd;
  if (frameData.interactive || !vd) {
    for (int i = 0; i < objects.skies.size() && remaining > 0; ++i)
      remaining -= fillEnvironmentFromCinemaSky(*objects.skies[i], nullptr, sources);
    // The background comes last on both paths and gets just the channels that the skies have left.
    if (objects.background && remaining > 0) fillEnvironmentFromCinemaSky(*objects.background, nullptr, sources);
    return;
  }
  auto fill = [&](RayObject* ray) {
    if (ray && ray->link && remaining > 0) remaining -= fillEnvironmentFromCinemaSky(*ray->link, ray, sources);
  };
  for (int i = 0; i < vd->GetSkyCount(); ++i) fill(vd->GetSky(i));
  fill(vd->GetSpecialObject(BACKGROUND));
}

int C4DSky::fillEnvironmentFromCinemaSky(BaseObject& object, RayObject* ray, Sources& sources) {
  MaterialRayVisibility visible =
      ray ? MaterialRayVisibility(*ray) : MaterialRayVisibility(object, CastShadowsHandling::Ignore);
  // The mask can only take channels away, so a background hidden by its own settings stays hidden.
  if (object.IsInstanceOf(NodeType::Background))
    visible = visible & MaterialRayVisibility(false, false, true, true);  // neither lights nor mirrors itself
  int filled = 0;
  for (int i = 0; i < CHANNELS; ++i) {
    // A sky that some rays can't see leaves those channels open for the next one. If the first sky
    // is hidden from reflections, a second can appear there while the first fills the rest.
    if (sources[i].node || !visible[RayType(i)]) continue;
    sources[i] = {&object, object.GetDirty(ANY_CHANGE), ray, 0};
    ++filled;
  }
  return filled;
}

// --- what becomes of it ---

bool C4DSky::updateChannels(MaterialPool& pool, RenderFrameData& frameData, Sources const& sources) {
  BaseThread* const thread = frameData.videoPostStruct->thread;
  bool isChanged = false;
  for (int i = 0; i < CHANNELS; ++i) {
    RayChannelData& channel = mChannels[i];
    // With the same node and count the records made earlier are kept, and just the map is asked
    // for again below.
    if (channel.source.node != sources[i].node || channel.source.dirtyCount != sources[i].dirtyCount) {
      // A source shared with an earlier channel is not built twice: one sky for all four is made
      // for the first and copied to the others. The earlier channel is already up to date at this
      // point, and the copy shares its sky data.
      int same = 0;
      while (same < i && !(sources[same] == sources[i])) ++same;
      if (same < i) {
        isChanged |= !(channel.map == mChannels[same].map);
        channel = mChannels[same];
        continue;
      }
      updateChannel(frameData, channel, sources[i]);
    }
    // This runs for unchanged sources too, as their material may have been edited. The |= still
    // makes the call when a change is already known; a short-circuit would leave later channels
    // stale.
    isChanged |= updateMap(pool, thread, channel);
  }
  return isChanged;
}

void C4DSky::updateChannel(RenderFrameData& frameData, RayChannelData& channel, RayChannelSource const& source) {
  VideoPostStruct const& call = *frameData.videoPostStruct;
  channel.source = source;
  // The old records go first. If there is no source or no volume data, the channel stays without a
  // sky and updateMap gives it an empty map.
  channel.sky = {};
  if (!source.node || !call.vd) return;

  channel.sky = makeSharedPtr<RayChannelData::SkyData>();
  auto& [rayObject, texData] = *channel.sky;
  if (source.node->IsInstanceOf(NodeType::Material)) {
    texData = VirtualTexData(*call.vd, call.document, static_cast<BaseMaterial*>(source.node), *frameData.settings,
                             getMappingIds(source.mappingBaseId), nullptr);
    return;
  }
  // The host's own record is taken where there is one; otherwise one is built from the object, as
  // on the interactive path.
  rayObject = source.rayObject
                  ? ManualRayObject(source.rayObject)
                  : ManualRayObject(*call.vd, call.document, static_cast<BaseObject*>(source.node), nullptr);
  // Only the first texture counts. An object without textures gets none, and updateMap falls back
  // to its plain colour.
  if (rayObject && rayObject.getRayObject()->textureCount > 0)
    texData = VirtualTexData(*call.vd, *rayObject.getRayObject(), 0);
}

bool C4DSky::updateMap(MaterialPool& pool, BaseThread* thread, RayChannelData& channel) {
  MaterialPool::EnvironmentMap shown;
  shown.flag = true;
  if (channel.sky) {
    TexData const* const texData = channel.sky->texData.getTexData();
    if (texData && texData->material)
      shown = pool.getEnvironmentMap(texData->material, thread);
    else if (channel.sky->rayObject)
      shown.map = Converter::toRgb(channel.sky->rayObject.getRayObject()->colour);
  }
  // The comparison has to come before the new values are stored, as it is what tells setup to send
  // the environment.
  bool const isChanged = !(channel.map == shown.map) || channel.environmentFlag != shown.flag;
  channel.map = shown.map;
  channel.environmentFlag = shown.flag;
  return isChanged;
}

ColorOrMap C4DSky::createMap() const {
  auto hasSource = [](RayChannelData const& channel) { return channel.source.node != nullptr; };
  auto isLikeFirst = [&](RayChannelData const& channel) {
    return hasSource(channel) && channel.map == mChannels[0].map;
  };
  if (std::none_of(mChannels.begin(), mChannels.end(), hasSource)) return {};
  // If all four channels have a source and show the same map, that map is enough and no switch by
  // ray type is needed.
  if (std::all_of(mChannels.begin(), mChannels.end(), isLikeFirst)) return mChannels[0].map;

  // Channels without a source get no override, and the switcher is left to its default for them.
  EntityHolder<RaySwitcherMap> const switcher = makeEntity<RaySwitcherMap>();
  for (int i = 0; i < CHANNELS; ++i)
    if (hasSource(mChannels[i])) switcher->addOverride(mChannels[i].map, RayType(i));
  return ColorOrMap(switcher);
}

void C4DSky::setupGlobalVolume(IScene& scene, MaterialPool& pool, RenderFrameData& frameData) {
  VideoPostStruct const& call = *frameData.videoPostStruct;
  auto* const material = frameData.settings->GetBool(RenderParameters::VolumeOn)
                             ? static_cast<BaseMaterial*>(frameData.settings->GetLink(
                                   RenderParameters::VolumeMaterial, call.document, NodeType::Material))
                             : nullptr;
  if (!material) {
    // Forgetting the material matters: if the same one is switched on again unchanged, the
    // comparison below would otherwise find it already sent and the medium would stay empty.
    mVolumeMaterial = nullptr;
    mVolumeDirty = -1;
    scene.setGlobalMedium({});
    return;
  }
  int const changes = int(material->GetDirty(Dirty::Data));
  if (material == mVolumeMaterial && changes == mVolumeDirty) return;
  mVolumeMaterial = material;
  mVolumeDirty = changes;
  scene.setGlobalMedium(pool.getVolumeMaterial(material, call.thread));
}

// --- NubrixEnviroMap ---

namespace {

// The mapping that host textures of the calling thread take meanwhile.
class MappingScope : public Noncopyable {
 public:
  explicit MappingScope(TexData* texData) { C4DSky::mappingOverride() = texData; }
  // The end clears the override and does not restore a former one, so scopes must not be nested on
  // one thread. Copying is barred because the end of a copy would clear it too early.
  ~MappingScope() { C4DSky::mappingOverride() = nullptr; }
};

}

RgbAlpha NubrixEnviroMap::evalColorImpl(IShadeContext const& context, MapCache* cache) const {
  // The scope has to live until the inner map has returned, since textures look up the override
  // during evaluation.
  MappingScope const scope(mTexData);
  return mInner.evalColor(context, cache);
}
MonoAlpha NubrixEnviroMap::evalMonoImpl(IShadeContext const& context, MapCache* cache) const {
  MappingScope const scope(mTexData);
  return mInner.evalMono(context, cache);
}
// The environment gives no bump, so the inner map isn't asked and no mapping is set.
Dir NubrixEnviroMap::evalBumpImpl(IShadeContext const&, MapCache*) const { return {}; }

}
