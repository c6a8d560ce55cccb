/*
 * Keeps the suns, the environment and the global volume of the render scene in step with the host
 * document. setup() handles the suns first, because the skies after them depend on the main sun,
 * and then picks a source for each ray channel, where an earlier choice is not overwritten by a
 * later one. updateChannels() compares these sources with those of the previous call and rebuilds
 * what differs, and the scene gets a new environment only after a change. What was seen last stays
 * in members such as mChannels and mSuns until reset(). At render time, NubrixEnviroMap hands its
 * mapping to host textures through a thread-local pointer.
 */
#include "renderer/utils/C4DSky.h"

#include <algorithm>

#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/NodeTypes.h"
#include "cinema/RenderData.h"
#include "conversion/scene/Environment.h"
#include "lights/NubrixSkyObject.h"
#include "lights/NubrixSkyUi.h"
#include "renderer/RenderParameters.h"
#include "renderer/materials/MaterialSlot.h"
#include "renderer/utils/NubrixEnviroMap.h"
#include "tags/CompositingTag.h"
#include "tags/SkyTag.h"
#include "tintora/RaySwitcherMap.h"
#include "utils/Converter.h"
#include "utils/NodeUtils.h"

namespace Kestal::Nubrix {

namespace {

// Turning a sky changes what is seen in each direction, so its matrix counts as much as its data.
constexpr Int32 ANY_CHANGE = Dirty::Data | Dirty::Matrix;
constexpr int CHANNELS = 4;

// The five mapping parameters have to follow one another in the settings: a base of 100 reads 100
// to 104.
VirtualTexData::IdSet getMappingIds(int base) { return {base, base + 1, base + 2, base + 3, base + 4}; }

}

C4DSky::C4DSky() = default;
C4DSky::~C4DSky() { GeListHead::Free(mMaterials); }

// One pointer per thread, so that render threads can evaluate maps with different mappings at the
// same time. Null means that no override is in force.
thread_local TexData* C4DSky::mMappingOverride = nullptr;

TexData* C4DSky::getTexData(RayType type) const {
  SharedPtr<RayChannelData::SkyData> const& sky = mChannels[int(type)].sky;
  return sky ? sky->texData.getTexData() : nullptr;
}

void C4DSky::reset() {
  for (RayChannelData& channel : mChannels) channel = {};
  mSuns.clear();
  mVolumeMaterial = nullptr;
  mVolumeDirty = -1;
  mEnvironmentFlag = true;
  // Emptied before mMaterials is freed, so that no entry is left that could refer to a material of
  // that list.
  mNubrixSkies.clear();
  GeListHead::Free(mMaterials);
  mAtmosphereSky = nullptr;
  mEnvironmentObjects = {};
}

Stack<BaseObject*> C4DSky::getSkyObjects() const {
  Stack<BaseObject*> skies;
  for (auto const& [sky, data] : mNubrixSkies) skies.push_back(sky);
  return skies;
}

void C4DSky::materialDeleted(BaseMaterial const& material) {
  constexpr uint32_t NEVER = ~0u;
  auto const isShownBy = [&material](VirtualTexData const& texture) {
    return texture.getTexData() && texture.getTexData()->material == &material;
  };
  for (RayChannelData& channel : mChannels) {
    if (!channel.sky || !isShownBy(channel.sky->texData)) continue;
    // With the source emptied as well, the next updateChannels() sees a different node and builds
    // the channel anew. Otherwise an unchanged object would keep its channel without a sky.
    channel.sky = {};
    channel.source = {};
  }
  for (auto& [sky, data] : mNubrixSkies)
    if (isShownBy(data.texData)) data.dirtyCount = NEVER;
  // The address alone proves nothing, since a new material may be created at the same place. The
  // impossible count makes setupGlobalVolume() convert it again.
  if (mVolumeMaterial == &material) mVolumeDirty = -1;
}

void C4DSky::setup(IScene& scene, MaterialPool& pool, RenderFrameData& frameData) {
  // Comes before the checks below, so suns are updated even when there are no settings to take an
  // environment from.
  BaseObject* const mainSun = setupSuns(scene, pool, frameData);
  mSources = {};
  if (!frameData.videoPost || !frameData.settings || !frameData.videoPostStruct || !frameData.videoPostStruct->document)
    return;

  // The render settings choose first, then a sun that brings a sky, then the host's skies. The renderer's own sky
  // objects stand beside all that.
  Sources sources;
  int remaining = CHANNELS - fillEnvironmentFromRenderSettings(frameData, sources);
  // Recorded before the other sources fill in, so it marks just the channels that the render
  // settings claim. The renderer's own sky objects are told of them further down.
  PerChannel<bool> overridden{};
  for (int i = 0; i < CHANNELS; ++i) overridden[i] = sources[i].node;
  bool useCombinedMap = remaining < CHANNELS;
  // When things have only moved, the list from the last walk through the document still holds and
  // the walk is saved.
  if (!frameData.changes.areOnlyMoves) mEnvironmentObjects = {};
  EnvironmentObjects objects;
  // If the render settings fill all four channels, the document is not searched for skies and
  // objects stays empty.
  if (remaining > 0) {
    remaining -= fillEnvironmentFromTarv(scene, frameData, mainSun, sources, useCombinedMap);
    if (!mEnvironmentObjects) mEnvironmentObjects = collectEnvironmentObjects(*frameData.videoPostStruct->document);
    objects = *mEnvironmentObjects;
    // So the combined map is left out only where the renderer's own sky objects are present and no
    // other source is.
    useCombinedMap |= !objects.skies.empty() || objects.background || objects.nubrixSkies.empty();
    fillEnvironmentFromCinemaSkies(frameData, objects, sources, remaining);
  }

  PerChannel<bool> const changed = updateChannels(pool, frameData, sources, mainSun);
  bool isChanged = false, hasChangedOverride = false;
  for (int i = 0; i < CHANNELS; ++i) {
    isChanged |= changed[i];
    hasChangedOverride |= changed[i] && overridden[i];
  }
  // The compound assignment evaluates its right side even when isChanged is already true, which
  // the call needs: with a short-circuiting or, skies could fail to be dropped.
  isChanged |= dropNubrixSkies(scene, pool, objects.nubrixSkies);
  setupNubrixSkies(scene, pool, frameData, objects.nubrixSkies, overridden, hasChangedOverride, mainSun);

  bool flag = mChannels[0].source.node && mChannels[0].environmentFlag;
  for (auto const& [sky, data] : mNubrixSkies) flag |= data.shown.flag;
  flag &= bool(frameData.settings->GetBool(RenderParameters::EnvironmentCaustics));
  // Switching the caustics setting leaves the maps as they are, so the flag has to count as a
  // change of its own for the environment to be set again.
  isChanged |= flag != mEnvironmentFlag;
  mEnvironmentFlag = flag;
  if (isChanged) scene.setEnvironment(useCombinedMap ? createMap() : ColorOrMap(), {});

  setupGlobalVolume(scene, pool, frameData);
  for (int i = 0; i < CHANNELS; ++i) {
    auto const& [map, hasFlag, sky, source] = mChannels[i];
    // Names the object behind each channel. A material from the render settings has no object, so
    // its channel keeps the empty entry from above.
    if (source.isTarv)
      mSources[i] = static_cast<BaseObject*>(source.node);  // a dome, or a sun
    else if (sky && sky->rayObject)
      mSources[i] = sky->rayObject.getRayObject()->link;
  }
}

// --- suns ---

BaseObject* C4DSky::setupSuns(IScene& scene, MaterialPool& pool, RenderFrameData& frameData) {
  BaseDocument* const document = frameData.videoPostStruct ? frameData.videoPostStruct->document : nullptr;
  if (!document) return nullptr;
  Stack<BaseObject*> suns;
  BaseObject* const mainSun = Conversion::Environment::collectAllSuns(*document, &suns, &mSunCandidates);

  FlatMap<BaseObject*, uint32_t> known;
  bool isChanged = false;
  for (BaseObject* sun : suns) {
    known[sun] = Conversion::Environment::countChanges(*sun);
    auto const* former = mSuns.find(sun);
    bool const isSame = former != mSuns.end() && former->value == known[sun];
    if (isSame && frameData.changes.areOnlyMoves) continue;
    Sun data;
    Conversion::Environment::sunData(*sun, data);
    // Groups that its list names change without it.
    Optional<Sun> const shown = isSame ? scene.getSun(OpaqueHandle(sun)) : Optional<Sun>();
    // A sun is sent when its count differs, when the scene does not have it, or when its list of
    // excluded objects has become another one. The last case does not set isChanged, so it alone
    // does not mark the sky shaders dirty.
    if (!shown || !(shown->excluded.get() == data.excluded.get())) scene.setSun(data, OpaqueHandle(sun));
    isChanged |= !isSame;
  }
  // Has to run while mSuns still holds the former list, since that is the only record of suns that
  // have vanished.
  for (auto const& [sun, changes] : mSuns) {
    if (known.contains(sun)) continue;
    scene.removeSun(OpaqueHandle(sun));
    isChanged = true;
  }
  mSuns = std::move(known);
  if (isChanged) pool.markDependenciesDirty(*document);  // sky shaders have the document's sun
  return mainSun;
}

// --- what the channels show ---

int C4DSky::fillEmptyChannels(Sources& sources, RayChannelSource const& source, MaterialRayVisibility const& visible) {
  // The first source to claim a channel keeps it. A source visible to all rays that finds two
  // channels taken fills the other two and returns 2, which callers subtract from what remains.
  int filled = 0;
  for (int i = 0; i < CHANNELS; ++i) {
    if (sources[i].node || !visible[RayType(i)]) continue;
    sources[i] = source;
    ++filled;
  }
  return filled;
}

int C4DSky::fillEnvironmentFromRenderSettings(RenderFrameData& frameData, Sources& sources) {
  namespace Setting = RenderParameters;
  constexpr int ALL_EMPTY = -1;  // the last material fills what the others leave
  // The order of the rows matters: with ALL_EMPTY in front, the general material would take all
  // four channels. With only reflection and environment on, the first takes its own channel, the
  // second the other three, and the result is 4.
  constexpr struct {
    int enabled, material, mapping, channel;
  } ENVIRONMENTS[] = {
      {Setting::CameraOn, Setting::CameraMaterial, Setting::CameraProjection, int(RayType::direct)},
      {Setting::ReflectionOn, Setting::ReflectionMaterial, Setting::ReflectionProjection, int(RayType::reflected)},
      {Setting::RefractionOn, Setting::RefractionMaterial, Setting::RefractionProjection, int(RayType::refracted)},
      {Setting::EnvironmentOn, Setting::EnvironmentMaterial, Setting::EnvironmentProjection, ALL_EMPTY}};
  BaseContainer const& settings = *frameData.settings;
  int filled = 0;
  for (auto const& row : ENVIRONMENTS) {
    if (!settings.GetBool(row.enabled)) continue;
    BaseList2D* const material =
        settings.GetLink(row.material, frameData.videoPostStruct->document, NodeType::Material);
    if (!material) continue;
    // The count is that of the renderer's node, so a changed mapping is noticed here. Changes
    // inside the material are noticed later, when updateMap() asks the pool for its map.
    RayChannelSource const source{material, frameData.videoPost->GetDirty(Dirty::Data), nullptr, row.mapping};
    for (int i = 0; i < CHANNELS; ++i) {
      if (sources[i].node || (row.channel != ALL_EMPTY && row.channel != i)) continue;
      sources[i] = source;
      ++filled;
    }
  }
  return filled;
}

int C4DSky::fillEnvironmentFromTarv(IScene& scene, RenderFrameData& frameData, BaseObject* mainSun, Sources& sources,
                                    bool& useCombinedMap) {
  // Reads back what setupSuns() has put into the scene, so that has to run first.
  Optional<Sun> sun = mainSun ? scene.getSun(OpaqueHandle(mainSun)) : Optional<Sun>();
  auto const sky =
      Conversion::Environment::fakeSky(sun, mainSun, *frameData.videoPostStruct->document, &mSunCandidates);
  if (!sky.found) return 0;
  useCombinedMap = true;
  RayChannelSource source{sky.source, Conversion::Environment::countChanges(*sky.source)};
  source.isTarv = true;
  source.tarvMap = ColorOrMap(sky.color);
  source.tarvMap.map = sky.map;
  source.tarvMap.useMap = sky.mapEnabled;
  // A dome's material takes precedence: updateMap() falls back on tarvMap only when there is no
  // material to show.
  source.tarvMaterial = sky.domeMaterial;
  source.tarvProjection = sky.domeProjection;
  return fillEmptyChannels(sources, source, sky.visibility);
}

C4DSky::EnvironmentObjects C4DSky::collectEnvironmentObjects(BaseDocument& document) {
  constexpr int STAGE_SKY = 1101, STAGE_FOREGROUND = 1102, STAGE_BACKGROUND = 1103, STAGE_ENVIRONMENT = 1104;
  EnvironmentObjects found;
  bool hasStage = false;
  auto keepFirst = [](BaseObject*& kept, BaseObject* object) {
    if (!kept) kept = object;
  };
  auto isRendered = [](uint8_t visibility) { return visibility & int(C4DNodeVisibilityFlag::Render); };
  Detail::C4DCacheIterator walk(document.GetFirstObject(), Flags(CacheIterationFlag::Children) |
                                                               CacheIterationFlag::RootSiblings |
                                                               CacheIterationFlag::CacheContents);
  for (walk.begin(); BaseObject* const object = *walk; ++walk) {
    // The sky that the renderer's sky object shows in the viewport is hidden from renders: the object itself counts.
    BaseObject* const generator = object->GetCacheParent();
    // The test for the parent's visibility replaces the usual one, and the continue keeps this
    // helper from being listed as a host sky too.
    if (object->GetType() == Osky && generator && generator->GetType() == NubrixSkyObject::PLUGIN_ID) {
      if (isRendered(walk.getParentVisibility())) found.nubrixSkies.push_back(generator);
      continue;
    }
    if (!isRendered(walk.getVisibility()) || !object->GetDeformMode()) continue;
    switch (object->GetType()) {
      case Osky:
        // A stage met earlier in the walk may have put this sky on the list already.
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
        // Only the first rendered stage counts, even if it names nothing.
        if (hasStage) break;
        hasStage = true;
        auto choose = [&](BaseObject*& kept, int id, int type) {
          // Overwrites what the walk found before, while keepFirst() leaves alone what is set
          // here. So the stage's choice wins wherever the stage stands in the document.
          BaseObject* const linked = stage.GetObjectLink(id, &document);
          if (linked && linked->IsInstanceOf(type)) kept = linked;
        };
        choose(found.foreground, STAGE_FOREGROUND, NodeType::Foreground);
        choose(found.background, STAGE_BACKGROUND, NodeType::Background);
        choose(found.environment, STAGE_ENVIRONMENT, NodeType::Environment);
        BaseObject* sky = nullptr;
        choose(sky, STAGE_SKY, Osky);
        if (!sky) break;
        // Moves the chosen sky to the front, where it fills channels first: A, B with B chosen
        // becomes B, A.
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
    // Skies are asked in order until no channel is empty. The background comes last here as well
    // as below, so it gets only what the skies leave.
    for (int i = 0; i < objects.skies.size() && remaining > 0; ++i)
      remaining -= fillEnvironmentFromCinemaSky(*objects.skies[i], nullptr, sources);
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
  // The tag changes the host's record, so it must be applied before the visibility is read from
  // that record. Without a record there is nothing to override.
  if (auto const* own = CompositingTag::compositingTagCast(ray ? object.GetTag(CompositingTag::PLUGIN_ID) : nullptr))
    own->OverrideVisibility(*ray);
  // Nothing lies behind a sky: whether it casts shadows says nothing about its light.
  MaterialRayVisibility visible = ray ? MaterialRayVisibility(*ray, CastShadowsHandling::Ignore)
                                      : MaterialRayVisibility(object, CastShadowsHandling::Ignore);
  if (object.IsInstanceOf(NodeType::Background))
    visible = visible & MaterialRayVisibility(false, false, true, true);  // neither lights nor mirrors itself
  return fillEmptyChannels(sources, {&object, object.GetDirty(ANY_CHANGE), ray}, visible);
}

// --- what becomes of it ---

// Tells which channels show something else than before.
C4DSky::PerChannel<bool> C4DSky::updateChannels(MaterialPool& pool, RenderFrameData& frameData, Sources const& sources,
                                                BaseObject* mainSun) {
  BaseThread* const thread = frameData.videoPostStruct->thread;
  PerChannel<bool> changed{};
  for (int i = 0; i < CHANNELS; ++i) {
    RayChannelData& channel = mChannels[i];
    if (channel.source.node != sources[i].node || channel.source.dirtyCount != sources[i].dirtyCount) {
      // The next material of a dome light may get the address of this one.
      if (channel.source.tarvMaterial) pool.removeMaterial(*channel.source.tarvMaterial);
      // Searches only channels before this one, because those are already up to date in this call.
      // If one sky feeds all four, channel 0 is built and the others copy it, sharing its sky
      // data.
      int same = 0;
      while (same < i && !(sources[same] == sources[i])) ++same;
      if (same < i) {
        // Compared before the copy, which overwrites the old map.
        changed[i] = !(channel.map == mChannels[same].map);
        channel = mChannels[same];
        continue;
      }
      updateChannel(frameData, channel, sources[i]);
    }
    // Also needed when the source is the same: a texture or the main sun can alter the map without
    // touching the node's count.
    changed[i] = updateMap(pool, thread, channel, mainSun);
  }
  return changed;
}

void C4DSky::updateChannel(RenderFrameData& frameData, RayChannelData& channel, RayChannelSource const& source) {
  VideoPostStruct const& call = *frameData.videoPostStruct;
  channel.sky = {};
  // Stored even if it is empty, so that the next call has something to compare with.
  channel.source = source;
  if (!source.node || !call.vd) return;

  channel.sky = makeSharedPtr<RayChannelData::SkyData>();
  auto& [rayObject, texData] = *channel.sky;
  if (source.isTarv) {
    constexpr int PROJECTION = 1;
    BaseContainer mapping;
    // A dome light has no mapping parameters in the render settings, so a container with this
    // single value takes their place. Without a dome material the texture stays empty.
    mapping.SetInt32(PROJECTION, source.tarvProjection);
    if (source.tarvMaterial)
      texData = VirtualTexData(*call.vd, call.document, source.tarvMaterial.get(), mapping, {PROJECTION},
                               static_cast<BaseObject*>(source.node));
    return;
  }
  // The mapping is read from the render settings, and no object is passed, so rayObject stays
  // empty.
  if (source.node->IsInstanceOf(NodeType::Material)) {
    texData = VirtualTexData(*call.vd, call.document, static_cast<BaseMaterial*>(source.node), *frameData.settings,
                             getMappingIds(source.mappingBaseId), nullptr);
    return;
  }
  rayObject = source.rayObject
                  ? ManualRayObject(source.rayObject)
                  : ManualRayObject(*call.vd, call.document, static_cast<BaseObject*>(source.node), nullptr);
  // Index 0 exists only if there is a texture. Without one, updateMap() shows the object's plain
  // colour.
  if (rayObject && rayObject.getRayObject()->textureCount > 0)
    texData = VirtualTexData(*call.vd, *rayObject.getRayObject(), 0);
}

bool C4DSky::updateMap(MaterialPool& pool, BaseThread* thread, RayChannelData& channel, BaseObject* mainSun) {
  MaterialPool::EnvironmentMap shown;
  // Only the pool's answer can change this, since it replaces the whole record. A channel without
  // a sky ends with an empty map and the flag set.
  shown.flag = true;
  if (channel.sky) {
    TexData const* const texData = channel.sky->texData.getTexData();
    RayObject const* const ray = channel.sky->rayObject.getRayObject();
    BaseTag* const skyTag = ray && ray->link ? ray->link->GetTag(SkyTag::PLUGIN_ID) : nullptr;
    // A sky tag replaces the textures, even one that no plug-in knows: then the colour is left.
    if (skyTag && skyTag->GetNodeData<SkyTag>())
      shown.map = createSkyMap(*skyTag, mainSun);
    else if (!skyTag && texData && texData->material)
      shown = pool.getEnvironmentMap(texData->material, thread);
    else if (channel.source.isTarv)
      shown.map = channel.source.tarvMap;
    else if (ray)
      shown.map = Converter::toRgb(ray->colour);
  }
  // Compared before the stored values are replaced. A new flag counts even if the map is the same.
  bool const isChanged = !(channel.map == shown.map) || channel.environmentFlag != shown.flag;
  channel.map = shown.map;
  channel.environmentFlag = shown.flag;
  return isChanged;
}

ColorOrMap C4DSky::createSkyMap(BaseTag& tag, BaseObject* mainSun) {
  auto const map = makeEntity<SkyMap>();
  // Requires a tag that has SkyTag data, which updateMap() checks before it calls.
  map->data = tag.GetNodeData<SkyTag>()->getSkyParams();
  // Works on the parameters just copied; in the other order the copy would overwrite the sun.
  NubrixSkyUi::fillSunParamsForNode(&tag, mainSun, map->data);
  return ColorOrMap(map);
}

ColorOrMap C4DSky::createMap() const {
  auto hasSource = [](RayChannelData const& channel) { return channel.source.node != nullptr; };
  // Also asks for a source, because an empty channel must not be taken for one that shows the same
  // map as the first.
  auto isLikeFirst = [&](RayChannelData const& channel) {
    return hasSource(channel) && channel.map == mChannels[0].map;
  };
  if (std::none_of(mChannels.begin(), mChannels.end(), hasSource)) return {};
  if (std::all_of(mChannels.begin(), mChannels.end(), isLikeFirst)) return mChannels[0].map;

  EntityHolder<RaySwitcherMap> const switcher = makeEntity<RaySwitcherMap>();
  // Reached when the channels differ or some are empty. With a sky for direct and reflected rays
  // only, the switcher gets two overrides and none for the other rays.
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
    mVolumeMaterial = nullptr;
    mVolumeDirty = -1;
    scene.setGlobalMedium({});
    return;
  }
  // What it selects or contains may have changed without it.
  MaterialPool::MaterialSlot const* const slot = pool.getMaterialSlot(material);
  int const changes = int(material->GetDirty(Dirty::Data));
  // The conversion is skipped only if the pool has a clean slot and both the material and its
  // count are those of the last call. A material without a slot is therefore converted.
  if (slot && !slot->dirty && material == mVolumeMaterial && changes == mVolumeDirty) return;
  mVolumeMaterial = material;
  mVolumeDirty = changes;
  scene.setGlobalMedium(pool.getVolumeMaterial(material, call.thread));
}

// --- NubrixEnviroMap ---

namespace {

// The mapping that host textures of the calling thread take meanwhile.
class MappingScope : public Noncopyable {
 public:
  // The destructor clears the pointer instead of restoring a former one, so scopes on the same
  // thread must not be nested.
  explicit MappingScope(TexData* texData) { C4DSky::mMappingOverride = texData; }
  ~MappingScope() { C4DSky::mMappingOverride = nullptr; }
};

}

RgbAlpha NubrixEnviroMap::evalColorImpl(IShadeContext const& context, MapCache* cache) const {
  // The scope needs a name: an unnamed temporary would end at the semicolon, before the inner map
  // is evaluated. As it is, the mapping is cleared after the result has been computed.
  MappingScope const scope(mTexData);
  return mInner.evalColor(context, cache);
}
MonoAlpha NubrixEnviroMap::evalMonoImpl(IShadeContext const& context, MapCache* cache) const {
  MappingScope const scope(mTexData);
  return mInner.evalMono(context, cache);
}
// An environment bends no surface normal, so the inner map is not asked.
Dir NubrixEnviroMap::evalBumpImpl(IShadeContext const&, MapCache*) const { return {}; }

}
