/*
 * Gives each shading thread its own volume data, rays, context and resolver. init builds the
 * entries for a render, and getCurrentThreadData returns the caller's through a thread-local
 * claim, taking the lock only when that claim is from another render or missing. Host entries come
 * first in mEntries, then the additional ones, and mLateEntries continues the numbering; mOwners
 * runs parallel to both. init and cleanVds take no lock, so they must not overlap with shading.
 */
#include "nubrix/utils/VDPool.h"

#include <algorithm>
#include <atomic>

#include "cinema/BaseDocument.h"
#include "cinema/BaseDraw.h"
#include "cinema/Render.h"
#include "kestal/Scheduler.h"
#include "nubrix/utils/ObjectTexData.h"
#include "renderer/RenderFrameData.h"

namespace Kestal::Nubrix {

namespace {

// The calling thread's entry. It counts only while the pool is in the render in which it was claimed.
struct ThreadClaim {
  int index = -1;
  uint64_t render = 0;
  SharedMaterialTLS::SharedData* entry = nullptr;
};
thread_local ThreadClaim threadClaim;

constexpr int RAY_COUNT = 3;

// The memory arrives raw, hence the construction in place; freeCompanions must return it with
// kestalFree, not delete.
Ray* makeRays() {
  auto* rays = static_cast<Ray*>(kestalMalloc(RAY_COUNT * sizeof(Ray), 16));
  std::uninitialized_value_construct_n(rays, RAY_COUNT);
  for (int i = 0; i < RAY_COUNT; ++i) rays[i].refractionIndex = 1;
  return rays;
}
// Volume data is not freed here. Where the pool owns it, that has to happen beforehand, since the
// reset at the end drops the pointer.
void freeCompanions(SharedMaterialTLS::SharedData& entry) {
  delete entry.resolver;
  delete entry.context;
  kestalFree(entry.rays);
  entry = {};
}
void markVolumeData(SharedMaterialTLS::SharedData const& entry) {
  if (!entry.volumeData) return;
  entry.volumeData->customId = VolumeDataContext::MARKER;
  entry.volumeData->customData = entry.context;
}
VolumeData* copyVolumeData(VolumeData const* source) {
  VolumeData* copy = VolumeData::Alloc();
  if (copy && source) copy->InitFrom(source);
  return copy;
}

}

int& SharedMaterialTLS::threadId() { return threadClaim.index; }

SharedMaterialTLS::~SharedMaterialTLS() { freeEntries(); }

void SharedMaterialTLS::freeEntries() {
  // The host's volume data is borrowed, so only the copies at the end are freed: with 8 host
  // threads, entries 8 to 10. An empty pool would start at -3, hence the maximum.
  for (int i = std::max(0, mEntries.size() - mAdditionalCount); i < mEntries.size(); ++i)
    VolumeData::Free(mEntries[i].volumeData);
  for (SharedData& entry : mEntries) freeCompanions(entry);
  for (AutoPtr<SharedData>& entry : mLateEntries) {
    VolumeData::Free(entry->volumeData);
    freeCompanions(*entry);
  }
  mLateEntries.clear();
  mOwners.clear();
}

void SharedMaterialTLS::init(RenderFrameData& frameData) {
  Render& render = *frameData.videoPostStruct->render;
  VolumeData* first = render.GetInitialVolumeData(0);
  if (!first) return;

  static std::atomic<uint64_t> renderCount{0};
  // Must precede the resize, because the copies are found by counting back from the end of the old
  // array.
  freeEntries();
  mRender = ++renderCount;
  mFrameData = &frameData;
  int hostThreads = std::max(1, first->GetThreadCount());
  int count = hostThreads + mAdditionalCount;
  if (mEntries.size() != count) mEntries.resize(count);
  mOwners.resize(count);

  for (int i = 0; i < hostThreads; ++i) mEntries[i].volumeData = render.GetInitialVolumeData(i);
  for (int i = hostThreads; i < count; ++i)
    mEntries[i].volumeData = copyVolumeData(mEntries[i % hostThreads].volumeData);
  for (SharedData& entry : mEntries) prepareEntry(entry);
}

void SharedMaterialTLS::prepareEntry(SharedData& entry) const {
  VideoPostStruct const& call = *mFrameData->videoPostStruct;
  entry.rays = makeRays();
  entry.context = new VolumeDataContext{nullptr, nullptr, mFrameData};
  // Read from entry 0, as the entry's own volume data may be null after a failed copy.
  entry.resolver = new ObjectTexDataResolver(*mEntries[0].volumeData);
  if (!entry.volumeData) return;

  entry.volumeData->ray = &entry.rays[0];
  entry.volumeData->reflectionRay = &entry.rays[1];
  entry.volumeData->transparencyRay = &entry.rays[2];
  markVolumeData(entry);

  BaseDraw* view = call.document->GetRenderBaseDraw();
  if (!view) return;
  BaseObject* camera = view->GetSceneCamera(call.document);
  entry.volumeData->SetupCamera(camera ? camera : view->GetEditorCamera(), call.render->GetRenderData(), 0);
}

void SharedMaterialTLS::cleanVds() {
  auto detach = [](SharedData& entry) {
    if (!entry.volumeData) return;
    // The rays belong to the pool, but the host's volume data does not, so it must not keep
    // pointing to them.
    entry.volumeData->ray = entry.volumeData->reflectionRay = entry.volumeData->transparencyRay = nullptr;
    entry.volumeData->SetupCamera(nullptr, BaseContainer(), 0);
  };
  for (SharedData& entry : mEntries) detach(entry);
  for (AutoPtr<SharedData>& entry : mLateEntries) detach(*entry);
}

void SharedMaterialTLS::setCurrentThreadId(AdditionalRenderingThreadId id) {
  threadClaim = {};
  if (mEntries.empty()) return;
  std::lock_guard lock(mLock);
  int index = mEntries.size() - mAdditionalCount + int(id);
  // A thread that changes its role gives up its earlier entry, so that claimEntry finds a single
  // one for it.
  std::replace(mOwners.begin(), mOwners.end(), std::this_thread::get_id(), std::thread::id());
  mOwners[index] = std::this_thread::get_id();
  mEntries[index].threadIndex = index;
  threadClaim = {index, mRender, &mEntries[index]};
}

SharedMaterialTLS::SharedData* SharedMaterialTLS::getCurrentThreadData() const {
  if (mEntries.empty()) return nullptr;
  if (threadClaim.index < 0 || threadClaim.render != mRender) {
    int index = -1;
    SharedData& entry = claimEntry(index);
    threadClaim = {index, mRender, &entry};
  }
  markVolumeData(*threadClaim.entry);
  return threadClaim.entry;
}

SharedMaterialTLS::SharedData& SharedMaterialTLS::claimEntry(int& index) const {
  std::lock_guard lock(mLock);
  std::thread::id self = std::this_thread::get_id();
  int hostThreads = mEntries.size() - mAdditionalCount;
  auto findOwned = [&](std::thread::id owner, int limit) {
    return int(std::find(mOwners.begin(), mOwners.begin() + limit, owner) - mOwners.begin());
  };

  // The thread's own entry, when it has shaded for another pool meanwhile; else that of its worker index, else any.
  index = findOwned(self, mOwners.size());
  if (index == mOwners.size()) {
    index = Scheduler::getWorkerThreadIndex();
    // The search for a free entry stops before the additional ones, which are handed out by
    // setCurrentThreadId alone. Finding none gives hostThreads itself.
    if (index >= hostThreads || mOwners[index] != std::thread::id()) index = findOwned({}, hostThreads);
    if (index == hostThreads) {
      auto late = makeAutoPtr<SharedData>();
      late->volumeData = copyVolumeData(mEntries[0].volumeData);
      prepareEntry(*late);
      // With 11 entries the first late one gets index 11 and lies at mLateEntries[0]. The AutoPtr
      // keeps its address fixed when the stack grows, which the thread claims rely on.
      index = mOwners.size();
      mOwners.emplace_back();
      mLateEntries.push_back(std::move(late));
    }
    mOwners[index] = self;
  }
  SharedData& entry =
      index < mEntries.size() ? const_cast<SharedData&>(mEntries[index]) : *mLateEntries[index - mEntries.size()];
  entry.threadIndex = index;
  return entry;
}

}
