// The renderer's own sky objects: each has an environment entry of its own in the scene.
#include <algorithm>

#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseTag.h"
#include "conversion/scene/Environment.h"
#include "lights/NubrixSkyObject.h"
#include "lights/SkyParameters.h"
#include "renderer/utils/C4DSky.h"
#include "renderer/utils/NubrixEnviroMap.h"
#include "tintora/RaySwitcherMap.h"

namespace Kestal::Nubrix {

namespace {

// The material of the sky's texture tag decides. Without a tag, or with a tag that has no
// material, the pool's default material stands in, so there is still an environment to publish.
MaterialPool::EnvironmentMap getTagEnvironment(MaterialPool& pool, BaseThread* thread, NubrixSkyObject const& sky) {
  TextureTag const* const tag = sky.getAttachedMaterial();
  BaseMaterial* const material = tag ? tag->GetMaterial(true) : nullptr;
  return pool.getEnvironmentMap(material ? material : pool.getDefaultMaterial(), thread);
}

// Empty when there is no material or it has no shader. The setup calls this for every known sky
// and compares the handle with the one kept at the last rebuild; a different handle means the
// shader has got a new map.
EntityHolder<IMap> getTexture(MaterialPool& pool, BaseThread* thread, BaseMaterial* material) {
  BaseShader* const shader = material ? material->GetFirstShader() : nullptr;
  return shader ? pool.getShader(shader, thread, ShaderFlag::InitializeShader, {}) : EntityHolder<IMap>();
}

}

// The shaders leave the pool while the material still exists, because the pool finds them through
// it. Then the material is unlinked from the list it stands in, and only then freed.
void C4DSky::NubrixEnviroData::releaseMaterial(MaterialPool& pool) {
  if (!material) return;
  pool.removeShaders(*material);
  material->Remove();
  BaseList2D::Free(material);
}

// When one has gone, all are set up anew.
bool C4DSky::dropNubrixSkies(IScene& scene, MaterialPool& pool, Stack<BaseObject*> const& present) {
  // Entries are matched by the address of the sky object alone.
  auto isPresent = [&](auto const& entry) {
    return std::find(present.begin(), present.end(), entry.first) != present.end();
  };
  // Also the way out when no sky is known yet, since the test holds for an empty map.
  if (std::all_of(mNubrixSkies.begin(), mNubrixSkies.end(), isPresent)) return false;
  // This takes the entries of the skies that are still present as well. Their records must
  // therefore go too: the next setup then finds every sky new, builds it and publishes it again.
  scene.clearKeyedEnvironments();
  for (auto& [sky, data] : mNubrixSkies) data.releaseMaterial(pool);
  mNubrixSkies.clear();
  return true;
}

// Goes through the skies in the given order, builds anew those whose inputs have changed since the
// last call, and settles which of them gives the scene its atmosphere.
void C4DSky::setupNubrixSkies(IScene& scene, MaterialPool& pool, RenderFrameData& frameData,
                              Stack<BaseObject*> const& skies, PerChannel<bool> const& overridden, bool force,
                              BaseObject* mainSun) {
  constexpr Int32 ANY_CHANGE = Dirty::Data | Dirty::Matrix;
  // The list for the built materials is made with the first sky and then kept. Its parent is the
  // rendered document, so that materials in it belong to one.
  if (!mMaterials && !skies.empty()) {
    mMaterials = GeListHead::Alloc();
    if (!mMaterials) throw OutOfMemoryException();
    mMaterials->SetParent(frameData.videoPostStruct->document);
  }
  BaseObject* atmosphereSky = nullptr;
  for (BaseObject* sky : skies) {
    auto const* const node = sky->GetNodeData<NubrixSkyObject>();
    if (!node) continue;
    auto const [entry, isNew] = mNubrixSkies.try_emplace(sky);
    NubrixEnviroData& data = entry->second;
    uint32_t const dirtyCount = sky->GetDirty(ANY_CHANGE);
    BaseObject* const sun = node->getAttachedSun(mainSun);
    // -1 stands for no sun and is also the initial value in the record, so a sky without a sun
    // doesn't look changed.
    int64_t const sunChanges = sun ? int64_t(Conversion::Environment::countChanges(*sun)) : -1;

    // The texture is compared last, so the pool is only asked when nothing else calls for a
    // rebuild. With a material from a texture tag both handles are empty and this part stays
    // quiet.
    bool const isChanged = isNew || force || data.dirtyCount != dirtyCount || !(data.overridden == overridden) ||
                           data.sun != sun || data.sunChanges != sunChanges ||
                           data.texture != getTexture(pool, frameData.videoPostStruct->thread, data.material);
    if (isChanged) {
      data.dirtyCount = dirtyCount;
      data.sun = sun;
      data.sunChanges = sunChanges;
      data.overridden = overridden;
      rebuildNubrixSkyMaterial(scene, pool, frameData, *sky, data, mainSun);
      pool.markDependenciesDirty(*sky);  // shadow catchers show it
    } else if (node->getEnvironmentType() == NubrixSkyObject::EnvironmentType::Material) {
      // The tag's material is not part of the sky's count of changes, so it is looked up on each
      // call even if the sky itself rests.
      updateNubrixSkyExternalMaterial(scene, pool, frameData, *sky, data);
    }

    // The first sky that has an atmosphere gives it to the scene.
    if (atmosphereSky || !node->hasAtmosphericShader()) continue;
    atmosphereSky = sky;
    // An unchanged sky keeps the atmosphere it gave before. If A and B are listed and only B has
    // one, B gives it; once A gets one too, A differs from the remembered sky and replaces it.
    if (isChanged || sky != mAtmosphereSky)
      scene.setAtmosphere(IVolumeShader::createAtmosphericShader(data.shown.map.map));
  }
  if (!atmosphereSky) scene.setAtmosphere({});
  mAtmosphereSky = atmosphereSky;
}

// Drops what the last build left, fetches or builds the map according to the environment type, and
// publishes it under the sky.
void C4DSky::rebuildNubrixSkyMaterial(IScene& scene, MaterialPool& pool, RenderFrameData& frameData, BaseObject& sky,
                                      NubrixEnviroData& data, BaseObject* mainSun) {
  namespace Sky = SkyObjectParameter;
  constexpr VirtualTexData::IdSet MAPPING{Sky::Projection, Sky::OffsetX, Sky::OffsetY, Sky::LengthX, Sky::LengthY};
  using Type = NubrixSkyObject::EnvironmentType;
  VideoPostStruct const& call = *frameData.videoPostStruct;
  auto const& node = *sky.GetNodeData<NubrixSkyObject>();
  // All three are cleared first because neither branch below sets every one of them. Otherwise a
  // sky switched from a shader to a tag material would keep the old mapping or texture.
  data.releaseMaterial(pool);
  data.texture = {};
  data.texData = {};
  // This material belongs to the document, so it isn't noted in data.material, which would have it
  // freed at the next rebuild.
  if (node.getEnvironmentType() == Type::Material) {
    data.shown = getTagEnvironment(pool, call.thread, node);
    if (call.vd) data.texData = VirtualTexData(*call.vd, call.document, node.getAttachedMaterial(), true);
  } else {
    NubrixSkyObject::BuiltMap const built = node.buildMap(pool, call.thread, mMaterials, mainSun);
    data.shown = {built.map, true, {}};
    data.material = built.material;
    data.texture = getTexture(pool, call.thread, data.material);
    // Here the mapping comes from the sky's own projection, offset and length parameters, not from
    // a tag. Other built types get none and are published as they are.
    if (call.vd && built.material && node.getEnvironmentType() == Type::Shader)
      data.texData = VirtualTexData(*call.vd, call.document, built.material, *sky.GetDataInstance(), MAPPING, &sky);
  }
  publishNubrixSky(scene, sky, data);
}

// The material of the texture tag may have changed without the sky.
void C4DSky::updateNubrixSkyExternalMaterial(IScene& scene, MaterialPool& pool, RenderFrameData& frameData,
                                             BaseObject& sky, NubrixEnviroData& data) {
  // Publishes only on a difference in map, flag or visibility. The mapping stays that of the last
  // rebuild.
  MaterialPool::EnvironmentMap const shown =
      getTagEnvironment(pool, frameData.videoPostStruct->thread, *sky.GetNodeData<NubrixSkyObject>());
  if (shown.map == data.shown.map && shown.flag == data.shown.flag && shown.visibility == data.shown.visibility) return;
  data.shown = shown;
  publishNubrixSky(scene, sky, data);
}

// Works on a copy. data.shown.map has to stay bare: it is compared with the pool's map later, and
// a wrapped one would be wrapped again at the next publishing.
void C4DSky::publishNubrixSky(IScene& scene, BaseObject& sky, NubrixEnviroData const& data) const {
  ColorOrMap shown = data.shown.map;
  if (TexData* const texData = data.texData.getTexData(); texData && shown.map)
    shown = ColorOrMap(makeEntity<NubrixEnviroMap>(shown, texData));
  // A ray type sees the sky only if both the material and the sky object allow it.
  wrapInRaySwitcher(shown, data.shown.visibility & sky.GetNodeData<NubrixSkyObject>()->getVisibility(),
                    data.overridden);
  // The address of the sky is the key, the same at every publishing.
  scene.setEnvironment(shown, OpaqueHandle(&sky));
}

// Shows the environment to the rays that may see it. Those for which the render settings choose another one see that in
// the common environment, once for all skies.
void C4DSky::wrapInRaySwitcher(ColorOrMap& shown, MaterialRayVisibility const& visible,
                               PerChannel<bool> const& overridden) const {
  // With full visibility and only overridden[1] set, seen lacks reflection, and the switcher below
  // gets the map for the normal, refracted and direct rays.
  MaterialRayVisibility const seen =
      visible & MaterialRayVisibility(!overridden[0], !overridden[1], !overridden[2], !overridden[3]);
  if (seen.isFull()) return;
  // No ray sees it: the entry is published empty, without a switcher.
  if (seen.isEmpty()) {
    shown = {};
    return;
  }
  auto const switcher = makeEntity<RaySwitcherMap>();
  for (RayType type : {RayType::normal, RayType::reflected, RayType::refracted, RayType::direct})
    if (seen[type]) switcher->addOverride(shown, type);
  shown = ColorOrMap(switcher);
}

}
