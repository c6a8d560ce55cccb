/*
 * Turns the host's shaders into maps for the renderer and keeps a slot per shader, so that one
 * used in several places need not be built again. getShader answers from the slot or lets
 * buildShaderMap choose how to translate the shader; a projector goes through getShader a second
 * time for its inner shader. mLock stays held while a map is built, so it must let the same thread
 * enter again. Auxiliary maps are registered apart, behind a lock of their own, so that they can
 * be detached from the pool together.
 */
#include "cinema/NodeTypes.h"
#include "conversion/Converter.h"
#include "materials/maps/C4DShaderMap.h"
#include "materials/maps/SimpleMaps.h"
#include "materials/shaders/ShaderExport.h"
#include "plugin/ShaderPlugin.h"
#include "renderer/MaterialPool.h"
#include "utils/Logging.h"

namespace Kestal::Nubrix {

namespace {

// Volume data to prepare shaders with; null before the render has any.
VolumeData* getPreparationData(SharedMaterialTLS const& tls) {
  return tls.getEntries().empty() ? nullptr : tls.getEntries()[0].volumeData;
}

void warnOfShader(BaseShader& shader, Int32 result) {
  constexpr Int32 BITMAP_FILE = 1000;
  auto const quote = [](::String const& name) { return " \"" + Converter::convertString(name) + "\""; };
  String text = "The shader " + Converter::convertString(shader.GetLabel());
  if (GeListNode* const owner = shader.GetMain())
    text << " of " + Converter::convertString(static_cast<BaseList2D*>(owner)->GetLabel());
  text << String(" cannot be used");
  if (shader.IsInstanceOf(NodeType::BitmapShader) && result == InitRenderResult::AssetMissing)
    text << ": its file" + quote(shader.GetDataInstance()->GetFilename(BITMAP_FILE).GetString()) + " cannot be read";
  reportWarning(text);
}

}

EntityHolder<IMap> MaterialPool::getShader(BaseShader* shader, BaseThread* thread, Flags<ShaderFlag> flags,
                                           MapProperties properties) {
  if (!shader || !mDocument) return {};
  if (mFlags.has(Flag::ExternalShaders)) return makeEntity<ExternalColorMixMap>(shader, MixInfo());

  std::lock_guard lock(mLock);
  // Inner shaders can add slots while this reference is in use, so the container must not move its
  // elements.
  ShaderSlot& slot = mShaderSlots[shader];
  // The first build decides: flags and properties of later calls do not change a map that is
  // already there.
  if (slot.map) return slot.map;
  // As the lock is held throughout, only a nested call of the same thread can find this mark. A
  // shader that leads back to itself gets the fallback map instead of endless recursion.
  if (slot.building) return mFallbackMap;
  BuildingMark const mark(slot.building);

  // A projector lays its inner shader out in a texture space of its own.
  VolumeData* const vd = getPreparationData(mSharedTls);
  if (shader->IsInstanceOf(NodeType::ProjectorShader) && !mFlags.has(Flag::NoHostShading) && vd) {
    // Goes in as the projector and comes back as its inner shader. If it comes back null, the
    // answer is an empty map.
    BaseShader* inner = shader;
    SharedPtr<VirtualTexData> const texData = makeSharedPtr<VirtualTexData>(*vd, mDocument, inner);
    if (texData->getTexData() && !inner) return {};
    if (texData->getTexData()) {
      slot.map = getShaderVariation(getShader(inner, thread, flags, properties),
                                    AbstractCinemaMap::MapVariation::Default, texData);
      return slot.map;
    }
  }

  // Stored before the build, which reads both from the slot.
  slot.properties = properties;
  slot.flags = flags;
  slot.map = buildShaderMap(*shader, thread, slot);
  // A failure is kept as the fallback map, so that the shader is not built and reported again at
  // every request.
  if (!slot.map) slot.map = mFallbackMap;
  if (mFlags.has(Flag::Interactive)) addDependenciesFor(*shader, slot.dependencies);
  return slot.map;
}

EntityHolder<IMap> MaterialPool::buildShaderMap(BaseShader& shader, BaseThread* thread, ShaderSlot const& slot) {
  BaseNubrixShader::BuildShaderData request{mDocument, this, slot.flags, thread, slot.properties};
  // The order is a ranking: a replacement wins over the shader's own map, and evaluation by the
  // host comes last, if it is allowed at all.
  if (auto* replacement = BaseNubrixShaderReplacement::findReplacement(&shader, slot.properties))
    return replacement->buildMap(request, &shader);
  if (BaseNubrixShader* own = BaseNubrixShader::nubrixShaderCast(&shader)) return own->buildMap(request);
  if (mFlags.has(Flag::NoHostShading)) {
    if (mFlags.has(Flag::ExportShaders)) return exportC4DShader(shader);
    return makeEntity<ExternalColorMixMap>(&shader, MixInfo());
  }

  auto const holder = makeSharedPtr<C4DShaderHolder>(shader, getPreparationData(mSharedTls), request);
  if (!holder->getShader() || holder->getInitResult() != InitRenderResult::Ok) {
    warnOfShader(shader, holder->getInitResult());
    return {};
  }
  return makeEntity<C4DShaderMap>(*this, holder, slot.properties);
}

EntityHolder<IMap> MaterialPool::getShaderVariation(EntityHolder<IMap> const& map,
                                                    AbstractCinemaMap::MapVariation variation,
                                                    SharedPtr<VirtualTexData> texData) {
  // Maps that are not an AbstractCinemaMap, empty ones included, come back unchanged.
  auto const hostMap = dynamicPointerCast<AbstractCinemaMap>(map);
  return hostMap ? hostMap->getMapVariation(variation, texData) : map;
}

EntityHolder<IMap> MaterialPool::getSpecialMap(Detail::MaterialPoolSpecialMap) const { return mFallbackMap; }

void MaterialPool::detachSlotShaderFromContext(ShaderSlot& slot) {
  if (auto const hostMap = dynamicPointerCast<AbstractCinemaMap>(slot.map)) hostMap->detachFromRenderContext(this);
}

void MaterialPool::removeShader(BaseShader* shader) {
  std::lock_guard lock(mLock);
  auto const entry = mShaderSlots.find(shader);
  if (entry == mShaderSlots.end()) return;
  // Detached before the slot goes, for others may still hold the map afterwards.
  detachSlotShaderFromContext(entry->second);
  mShaderSlots.erase(entry);
}

void MaterialPool::storeManualShader(BaseShader* shader, BaseMaterial* material) {
  mManualShaderList->InsertLast(shader);
  mManualShaders.emplace(material, shader);
}

// --- registry of the maps that refer to this pool ---

void MaterialPool::addAuxiliaryMap(EntityHolder<AuxiliaryCinemaMap> const& map) {
  std::lock_guard lock(mAuxiliaryLock);
  // Weak, so that the registry keeps no map alive. A new map can get the address of a dead one,
  // and assigning then replaces the stale entry.
  mAuxiliaryMaps.insert_or_assign(map.get(), WeakEntityHolder<AuxiliaryCinemaMap>(map));
}

void MaterialPool::removeAuxiliaryMap(AuxiliaryCinemaMap* map) {
  std::lock_guard lock(mAuxiliaryLock);
  mAuxiliaryMaps.erase(map);
}

// All but the one that the special materials keep from frame to frame. Detaching and destroying a map come back here,
// so both happen after the lock is released.
void MaterialPool::detachAuxiliaryMaps() {
  // Declared outside the block, so that these handles, perhaps the last ones, are released after
  // the lock.
  Stack<EntityHolder<AuxiliaryCinemaMap>> maps;
  {
    std::lock_guard lock(mAuxiliaryLock);
    for (auto& [key, registered] : mAuxiliaryMaps)
      if (EntityHolder<AuxiliaryCinemaMap> map = registered.lock(); map && !(map == mExitOpacityMap))
        maps.push_back(std::move(map));
    mAuxiliaryMaps.clear();
  }
  if (mExitOpacityMap) addAuxiliaryMap(mExitOpacityMap);
  for (EntityHolder<AuxiliaryCinemaMap> const& map : maps) map->detachFromRenderContext(this);
}

}
