#pragma once

#include <thread>

#include "cinema/VolumeData.h"
#include "foundation/Array.h"
#include "foundation/AutoPtr.h"
#include "kestal/Locks.h"
#include "nubrix/Forward.h"
#include "tintora/IMap.h"

namespace Kestal::Nubrix {

enum class AdditionalRenderingThreadId : int { Preparation = 0, Render = 1, MainThreadTask = 2 };

// What the volume data of a plug-in thread points to while host shading runs for the core; its mark is MARKER.
struct VolumeDataContext {
  static constexpr int MARKER = 1037260;
  IShadeContext const* shadeContext = nullptr;
  MapCache* mapCache = nullptr;
  RenderFrameData* frameData = nullptr;
};

// Host shading state, one entry for every thread that shades. `init` makes them for one render: those of the host's
// render threads and three for the plug-in's own. A thread claims an entry at its first use and keeps it; when all are
// taken it gets one made for it, so that no two threads ever share the state.
class SharedMaterialTLS : public Noncopyable {
 public:
  struct SharedData {
    int threadIndex = -1;
    VolumeData* volumeData = nullptr;  // of the host's render threads: borrowed from the render
    Ray* rays = nullptr;               // three: eye, reflection, transparency
    VolumeDataContext* context = nullptr;
    ObjectTexDataResolver* resolver = nullptr;
  };

  SharedMaterialTLS() = default;
  ~SharedMaterialTLS();
  void init(RenderFrameData& frameData);
  void cleanVds();
  void setCurrentThreadId(AdditionalRenderingThreadId id);
  // The calling thread's entry, claimed when it has none in this render; null before `init`.
  SharedData* getCurrentThreadData() const;
  Array<SharedData> const& getEntries() const { return mEntries; }
  static int& threadId();  // of the calling thread, -1: none yet

 private:
  void freeEntries();
  void prepareEntry(SharedData&) const;
  SharedData& claimEntry(int& index) const;

  int mAdditionalCount = 3;
  Array<SharedData> mEntries;
  RenderFrameData* mFrameData = nullptr;
  uint64_t mRender = 0;  // number of the latest `init`, one count for the process

  mutable SimpleLock mLock;                         // guards what follows
  mutable Stack<std::thread::id> mOwners;           // of mEntries, then of mLateEntries
  mutable Stack<AutoPtr<SharedData>> mLateEntries;  // for threads that found all others taken
};

}
