#pragma once

#include "cinema/VolumeData.h"
#include "foundation/Array.h"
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

// Host shading state, one entry for every thread that shades: the host's render threads and three more. Entries are
// made by `init` for one render; a thread claims an entry at its first use and keeps it.
class SharedMaterialTLS : public Noncopyable {
 public:
  struct SharedData {
    int threadIndex = -1;
    VolumeData* volumeData = nullptr;
    Ray* rays = nullptr;  // three: eye, transparency, reflection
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
  int mAdditionalCount = 3;
  Array<SharedData> mEntries;
};

}
