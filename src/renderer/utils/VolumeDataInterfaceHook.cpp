/*
 * Replaces four entries in the host's table of volume data functions with versions that answer
 * from a frame's store while it renders, and otherwise call the saved originals. Queries by index
 * or hit find the store through the marked custom data of the volume data. The query from object
 * to number finds it through the object's userPointer, which holds the address of a slot in a
 * fixed table. Slots are written under a lock but read without one, as atomics. A store has to be
 * registered before insertUserData can tie objects to it.
 */
#include "renderer/utils/VolumeDataInterfaceHook.h"

#include <atomic>
#include <mutex>

#include "nubrix/utils/VDPool.h"
#include "renderer/RenderFrameData.h"

namespace Kestal::Nubrix {

namespace {

// The host's functions that were replaced; null until then.
struct HostFunctions {
  // The table's entries are read with load(); decltype of that call gives the plain function
  // pointer type to keep here.
  decltype(VolumeDataFunctions::objectCount.load()) objectCount = nullptr;
  decltype(VolumeDataFunctions::object.load()) object = nullptr;
  decltype(VolumeDataFunctions::objectNumber.load()) objectNumber = nullptr;
  decltype(VolumeDataFunctions::objectOfHit.load()) objectOfHit = nullptr;
};
HostFunctions hostFunctions;

// A ray object points to its store's slot. In the lowest bit it tells that the host made it and knows its number.
constexpr int SLOT_COUNT = 32;
// Slots hold pointers and are aligned accordingly, so the lowest bit of a slot's address is always
// 0 and free for this mark.
constexpr uintptr_t MADE_BY_HOST = 1;
RenderFrameData* registeredStores[SLOT_COUNT];
SimpleLock registrationLock;

// The acquire pairs with the release in writeSlot: a thread that sees the store also sees
// everything written to it before it was registered.
RenderFrameData* readSlot(RenderFrameData*& slot) { return std::atomic_ref(slot).load(std::memory_order_acquire); }
void writeSlot(RenderFrameData*& slot, RenderFrameData* store) {
  std::atomic_ref(slot).store(store, std::memory_order_release);
}

// The store that answers for a volume data; null: the host does.
RenderFrameData* findActiveStore(VolumeData const* volumeData) {
  // The marker has to match before customData is cast, since only then does it point to a
  // VolumeDataContext.
  if (!volumeData || volumeData->customId != VolumeDataContext::MARKER || !volumeData->customData) return nullptr;
  RenderFrameData* store = static_cast<VolumeDataContext const*>(volumeData->customData)->frameData;
  return store && store->rendering ? store : nullptr;
}

// isKnown says that the pointer lies in the table; frameData can still be null when that slot is
// empty.
struct Owner {
  bool isKnown = false;
  VolumeDataInterfaceHook::UserData data;
};
Owner findOwner(RayObject const& object) {
  auto const pointer = reinterpret_cast<uintptr_t>(object.userPointer);
  auto const first = reinterpret_cast<uintptr_t>(registeredStores);
  if (pointer < first || pointer >= first + sizeof(registeredStores)) return {};
  // The division drops the host's mark: with pointers of 8 bytes, slot 2 starts at offset 16, and
  // 17 / 8 is 2 as well.
  RenderFrameData* store = readSlot(registeredStores[(pointer - first) / sizeof(RenderFrameData*)]);
  if (!(pointer & MADE_BY_HOST)) return {true, {int(object.userValue), store}};
  if (!store || !store->videoPostStruct) return {true, {-1, store}};
  // Has to use the saved function, because the one in the table is now customObjToNum, which would
  // come back here without end.
  return {true, {hostFunctions.objectNumber(store->videoPostStruct->vd, &object), store}};
}

}

bool VolumeDataInterfaceHook::registerPlugin() { return true; }
void VolumeDataInterfaceHook::unregisterPlugin() {}

void VolumeDataInterfaceHook::initializeHook() {
  // A second run would save the custom functions as the host's, and passing a query on would then
  // call itself for ever.
  if (hostFunctions.objectCount) return;
  VolumeDataFunctions& table = GetVolumeDataFunctions();
  // Saved before the table changes, since another thread may call a custom function as soon as its
  // entry is written.
  hostFunctions = {table.objectCount, table.object, table.objectNumber, table.objectOfHit};
  table.objectCount = &customGetObjCount;
  table.object = &customGetObj;
  table.objectNumber = &customObjToNum;
  table.objectOfHit = &customIdToObj;
}

VolumeDataInterfaceHook::Registration VolumeDataInterfaceHook::registerFrameData(RenderFrameData* store) {
  std::lock_guard lock(registrationLock);
  initializeHook();
  for (RenderFrameData*& slot : registeredStores) {
    if (slot) continue;
    writeSlot(slot, store);
    // The slot's address is the registration that insertUserData later writes into ray objects.
    return &slot;
  }
  return nullptr;
}

void VolumeDataInterfaceHook::unregisterFrameData(RenderFrameData* store) {
  std::lock_guard lock(registrationLock);
  for (RenderFrameData*& slot : registeredStores) {
    if (slot != store) continue;
    writeSlot(slot, nullptr);
    return;
  }
}

// An owned object carries its handle in userValue. One made by the host keeps its userValue and
// gets the mark instead, so that findOwner asks the host for its number. A null registration gives
// a pointer outside the table, and the object then counts as unknown.
void VolumeDataInterfaceHook::insertUserData(ManualRayObject& object, RenderFrameData* store, int handle) {
  RayObject& target = *object.getRayObject();
  auto const slot = reinterpret_cast<uintptr_t>(store->registration);
  target.userPointer = reinterpret_cast<void*>(object.isOwned() ? slot : slot | MADE_BY_HOST);
  if (object.isOwned()) target.userValue = handle;
}

VolumeDataInterfaceHook::UserData VolumeDataInterfaceHook::getRayObjectUserData(RayObject const& object,
                                                                                VolumeData const*) {
  // An object that no slot accounts for gives handle -1 and a null store.
  return findOwner(object).data;
}

// Once the hook is in place this goes straight to the saved function, past the custom one; before
// that the ordinary query does.
int VolumeDataInterfaceHook::getHostObjectCount(VolumeData const* volumeData) {
  return hostFunctions.objectCount ? hostFunctions.objectCount(volumeData) : VolumeData::GetObjectCount(volumeData);
}
RayObject* VolumeDataInterfaceHook::getHostObject(VolumeData const* volumeData, int index) {
  return hostFunctions.object ? hostFunctions.object(volumeData, index) : VolumeData::GetObject(volumeData, index);
}

// --- what the host calls, from any thread ---

Int32 VolumeDataInterfaceHook::customGetObjCount(VolumeData const* volumeData) {
  RenderFrameData* store = findActiveStore(volumeData);
  // customGetObj takes the index as a handle, so the count reported has to be the limit of
  // handles.
  return store ? store->getObjects().getHandleLimit() : hostFunctions.objectCount(volumeData);
}

RayObject* VolumeDataInterfaceHook::customGetObj(VolumeData const* volumeData, Int32 index) {
  RenderFrameData* store = findActiveStore(volumeData);
  return store ? store->tryGetRawRayObject({index}) : hostFunctions.object(volumeData, index);
}

Int32 VolumeDataInterfaceHook::customObjToNum(VolumeData const* volumeData, RayObject const* object) {
  if (object) {
    Owner const owner = findOwner(*object);
    // A handle of -1 is reported to the host as 0. Null objects, foreign objects and those of a
    // store that is not rendering go to the host below.
    if (owner.isKnown && owner.data.frameData && owner.data.frameData->rendering) return std::max(0, owner.data.handle);
  }
  return hostFunctions.objectNumber(volumeData, object);
}

RayObject* VolumeDataInterfaceHook::customIdToObj(VolumeData const* volumeData, RayHitID const& hit) {
  // A hit whose low 32 bits are all zero is left to the host, even while a store renders.
  RenderFrameData* store = uint32_t(hit.bits) != 0 ? findActiveStore(volumeData) : nullptr;
  return store ? store->tryGetRawRayObject({hit.GetObjectNumber()}) : hostFunctions.objectOfHit(volumeData, hit);
}

}
