/*
 * Gives each host shader one core map and keeps it until the shader is removed or the frame ends.
 * A request returns the stored map or builds one, and building can ask for the maps of inner
 * shaders, so the lock is recursive and marks and depth limits stop circles and endless nesting.
 * Shaders made for a single material are owned here and freed with it. At the end of a frame all
 * maps that reach into the pool are detached before the shaders they may refer to are deleted.
 */
#include "renderer/materials/ShaderMaps.h"

#include <algorithm>
#include <utility>

#include "cinema/NodeTypes.h"
#include "foundation/NestedCall.h"
#include "materials/maps/C4DShaderMap.h"
#include "materials/maps/SimpleMaps.h"
#include "materials/shaders/BitmapParameters.h"
#include "materials/shaders/BitmapTexture.h"
#include "materials/shaders/ShaderExport.h"
#include "materials/utils/ShaderTree.h"
#include "nubrix/utils/VDPool.h"
#include "plugin/ShaderPlugin.h"
#include "renderer/MaterialPool.h"
#include "renderer/materials/AwaitedImages.h"
#include "renderer/materials/MaterialDependencies.h"
#include "renderer/utils/EnhancedRayObject.h"
#include "tintora/UnsupportedMap.h"
#include "utils/Converter.h"
#include "utils/Logging.h"

namespace Kestal::Nubrix {

namespace {

// Volume data to prepare shaders with; null before the render has any.
VolumeData* getPreparationData(SharedMaterialTLS const& tls) {
  return tls.getEntries().empty() ? nullptr : tls.getEntries()[0].volumeData;
}

String describeProblem(BaseShader& shader, Int32 result, TextureFinder const& finder) {
  auto const quote = [](::String const& name) { return " \"" + Converter::convertString(name) + "\""; };
  String text = describeShader(shader) + " cannot be used";
  // Tested first, as a missing plug-in explains any other failure. Causes that neither branch
  // knows leave the message without a reason.
  if (!shader.GetNodeData<ShaderData>())
    text << String(": its plug-in is missing");
  else if (shader.IsInstanceOf(NodeType::BitmapShader) && result == InitRenderResult::AssetMissing)
    text << ": its file" + quote(shader.GetDataInstance()->GetFilename(HostBitmapParameter::File).GetString()) +
                " cannot be read" + finder.describe();
  return text;
}

// Only maps that ask the host have variations. Any other map comes back unchanged and ignores the
// texture space.
EntityHolder<IMap> getShaderVariation(EntityHolder<IMap> const& map, SharedPtr<VirtualTexData> texData) {
  auto const hostMap = dynamicPointerCast<AbstractCinemaMap>(map);
  return hostMap ? hostMap->getMapVariation(AbstractCinemaMap::MapVariation::Default, texData) : map;
}

}

String describeShader(BaseShader& shader) {
  String text = "The shader " + Converter::convertString(shader.GetLabel());
  GeListNode* const owner = shader.GetMain();
  if (owner && !owner->IsInstanceOf(NodeType::Document))  // where conversions leave those that they make for a render
    text << " of " + Converter::convertString(static_cast<BaseList2D*>(owner)->GetLabel());
  return text;
}

ShaderMaps::ShaderMaps(MaterialPool& pool)
    : mPool(pool), mFallbackMap(makeEntity<SimpleColorMap>()), mManualShaderList(GeListHead::Alloc()) {
  if (!mManualShaderList) throw OutOfMemoryException();
}

ShaderMaps::~ShaderMaps() { GeListHead::Free(mManualShaderList); }

// The list's parent decides which document its shaders belong to, so it has to be set before a
// stored shader looks for its document.
void ShaderMaps::setDocument(BaseDocument* document) { mManualShaderList->SetParent(document); }

void ShaderMaps::reset() {
  mPool.getImages().clear();
  {
    auto const slots = mSlots.access();
    // Detached before the slots go, because afterwards nothing here leads to these maps any more.
    for (auto& [shader, slot] : *slots) detachSlotShaderFromContext(slot);
    slots->clear();
  }
  detachAuxiliaryMaps();
  // These are bare pointers to the shaders that the next line deletes, so they go first.
  mManualShaders.clear();
  mManualShaderList->FlushAll();
}

EntityHolder<IMap> ShaderMaps::getShader(BaseShader* shader, BaseThread* thread, Flags<ShaderFlag> flags,
                                         MapProperties properties) {
  using Flag = MaterialPool::Flag;
  if (!shader || !mPool.getDocument()) return {};
  // The wrapper is not stored: each request makes a new one.
  if (mPool.getFlags().has(Flag::ExternalShaders)) return makeEntity<ExternalColorMixMap>(shader, MixInfo());

  // Held until the function returns. Other threads wait here while a map is built, so whoever
  // finds the building mark below is the same thread, further inside the same build; that is what
  // makes it proof of a circle.
  auto const slots = mSlots.access();
  ShaderSlot& slot = (*slots)[shader];
  if (slot.map) return slot.map;
  if (slot.building) {
    if (!std::exchange(slot.isCircleReported, true))
      reportWarning(describeShader(*shader) + " is a texture of itself: its links run in a circle");
    // Not stored in the slot, which the outer build still has to fill.
    return mFallbackMap;
  }
  NestedCall<ShaderMaps> const call;
  // Nothing is stored here either, so a request that starts less deep can still build the real
  // map.
  if (call.isTooDeep()) {
    warnOnce(describeShader(*shader) + " is left out: too many textures lie inside each other");
    return mFallbackMap;
  }
  // Cleared on each way out, also by an exception; otherwise the shader would look like a circle
  // from then on.
  SlotBuildingMark const mark(slot.building);
  if (MaterialDependencies* const dependencies = mPool.getDependencies()) dependencies->recordLinks(*shader);

  // A projector lays its inner shader out in a texture space of its own.
  VolumeData* const vd = getPreparationData(mPool.getSharedTls());
  if (shader->IsInstanceOf(NodeType::ProjectorShader) && !mPool.getFlags().has(Flag::NoHostShading) && vd) {
    BaseShader* inner = shader;
    // The constructor may exchange the inner shader, which starts as the projector itself; that is
    // why it is tested for null afterwards.
    SharedPtr<VirtualTexData> const texData = makeSharedPtr<VirtualTexData>(*vd, mPool.getDocument(), inner);
    // A projector with nothing inside has no map. The slot stays empty, so the next request looks
    // again.
    if (texData->getTexData() && !inner) return {};
    if (texData->getTexData()) {
      // The inner shader keeps its ordinary map in its own slot; the projector's slot stores the
      // variation with the projected texture space.
      slot.map = getShaderVariation(getShader(inner, thread, flags, properties), texData);
      return slot.map;
    }
  }

  // Has to precede the build, which reads both values from the slot.
  slot.properties = properties;
  slot.flags = flags;
  slot.map = buildShaderMap(*shader, thread, slot);
  if (mPool.getFlags().has(Flag::ExportShaders) && dynamicPointerCast<UnsupportedMap>(slot.map))
    warnOnce(describeShader(*shader) + " cannot be exported");
  // A failure is stored as the fallback, so a broken shader is not built again with each request,
  // only after its removal or a reset.
  if (!slot.map) slot.map = mFallbackMap;
  return slot.map;
}

EntityHolder<IMap> ShaderMaps::buildShaderMap(BaseShader& shader, BaseThread* thread, ShaderSlot const& slot) {
  using Flag = MaterialPool::Flag;
  BaseNubrixShader::BuildShaderData request{mPool.getDocument(), &mPool, slot.flags, thread, slot.properties};
  // A replacement has precedence over everything else, even over a shader that could build its own
  // map.
  if (auto* replacement = BaseNubrixShaderReplacement::findReplacement(&shader, slot.properties))
    return replacement->buildMap(request, &shader);
  if (BaseNubrixShader* own = BaseNubrixShader::nubrixShaderCast(&shader)) return own->buildMap(request);
  // Without host shading nothing may ask the host later, so the shader is either exported or
  // handed over as an external map.
  if (mPool.getFlags().has(Flag::NoHostShading)) {
    if (mPool.getFlags().has(Flag::ExportShaders)) return exportC4DShader(shader);
    return makeEntity<ExternalColorMixMap>(&shader, MixInfo());
  }

  auto const holder = makeSharedPtr<C4DShaderHolder>(shader, getPreparationData(mPool.getSharedTls()), request);
  // The holder has tried to prepare the shader by now. On failure the empty result makes the
  // caller store the fallback.
  if (!shader.GetNodeData<ShaderData>() || holder->getInitResult() != InitRenderResult::Ok) {
    warnOnce(describeProblem(shader, holder->getInitResult(), TextureFinder(request)));
    return {};
  }
  return makeEntity<C4DShaderMap>(mPool, holder, slot.properties);
}

void ShaderMaps::warnOnce(String const& text) {
  // The lock ends with the condition, so reporting happens without it. A reset does not empty the
  // set: each text appears once in the life of this object.
  if (mWarnings.access()->insert(text).second) reportWarning(text);
}

void ShaderMaps::detachSlotShaderFromContext(ShaderSlot& slot) {
  if (auto const hostMap = dynamicPointerCast<AbstractCinemaMap>(slot.map)) hostMap->detachFromRenderContext(&mPool);
}

void ShaderMaps::removeShader(BaseShader* shader) {
  mPool.getImages().remove(shader);
  auto const slots = mSlots.access();
  auto const entry = slots->find(shader);
  if (entry == slots->end()) return;
  // Others may hold the map after the slot is gone, so it must let go of the pool first.
  detachSlotShaderFromContext(entry->second);
  slots->erase(entry);
}

void ShaderMaps::storeManualShader(BaseShader* shader, BaseMaterial* material) {
  mManualShaderList->InsertLast(shader);
  // One material can have several such shaders, hence the multimap.
  mManualShaders.emplace(material, shader);
  if (MaterialDependencies* const dependencies = mPool.getDependencies()) dependencies->recordUse(*shader, *material);
}

void ShaderMaps::freeManualShaders(BaseMaterial* material) {
  auto const [first, last] = mManualShaders.equal_range(material);
  for (auto entry = first; entry != last; ++entry) {
    // The shaders inside have slots of their own. All of them are removed before the tree is
    // freed, or the slots would keep keys to deleted shaders.
    visitShaders(*entry->second, [this](BaseShader& freed) {
      removeShader(&freed);
      return true;
    });
    BaseList2D::Free(entry->second);
  }
  mManualShaders.erase(first, last);
}

bool ShaderMaps::hasHostMaps() {
  // This lock is released before the slots are locked, so the two are not held together here.
  if (!mAuxiliaryMaps.access()->empty()) return true;
  auto const slots = mSlots.access();
  return std::any_of(slots->begin(), slots->end(),
                     [](auto const& entry) { return bool(dynamicPointerCast<AbstractCinemaMap>(entry.second.map)); });
}

// --- registry of the maps that refer to this pool ---

void ShaderMaps::addAuxiliaryMap(EntityHolder<AuxiliaryCinemaMap> const& map) {
  // The weak holder does not keep the map alive. If a new map gets the address of an old one, its
  // entry replaces the stale one.
  mAuxiliaryMaps.access()->insert_or_assign(map.get(), WeakEntityHolder<AuxiliaryCinemaMap>(map));
}

void ShaderMaps::removeAuxiliaryMap(AuxiliaryCinemaMap* map) { mAuxiliaryMaps.access()->erase(map); }

// Detaching and destroying a map come back here, so both happen after the lock is released.
void ShaderMaps::detachAuxiliaryMaps() {
  // Strong holders keep the maps alive until each has been detached, even if the last other owner
  // lets go meanwhile.
  Stack<EntityHolder<AuxiliaryCinemaMap>> maps;
  {
    auto const registered = mAuxiliaryMaps.access();
    for (auto& [key, map] : *registered)
      if (EntityHolder<AuxiliaryCinemaMap> alive = map.lock()) maps.push_back(std::move(alive));
    registered->clear();
  }
  for (EntityHolder<AuxiliaryCinemaMap> const& map : maps) map->detachFromRenderContext(&mPool);
}

}
