#include "cinema/src/render/Previews.h"

#include <deque>
#include <map>
#include <memory>
#include <mutex>

#include "cinema/BaseLink.h"
#include "cinema/BaseMaterial.h"
#include "cinema/C4DThread.h"
#include "cinema/Host.h"
#include "cinema/MainLoop.h"
#include "cinema/MaterialPreview.h"
#include "cinema/MessageData.h"
#include "cinema/src/HostState.h"
#include "cinema/src/render/PreviewRun.h"

namespace {
constexpr Int32 PictureSize = 90;
constexpr Int32 PreviewFinished = -1008;  // core message

struct LinkFreeing {
  void operator()(BaseLink* link) const { BaseLink::Free(link); }
};
using LinkPointer = std::unique_ptr<BaseLink, LinkFreeing>;
LinkPointer MakeLink(BaseMaterial* material) {
  LinkPointer link(BaseLink::Alloc());
  if (link) link->SetLink(material);
  return link;
}
BaseMaterial* Reach(const LinkPointer& link) {
  return link ? static_cast<BaseMaterial*>(link->ForceGetLink()) : nullptr;
}

struct FinishedPicture {
  LinkPointer material;  // tells whether the key still is that material
  std::unique_ptr<BaseBitmap> bitmap;
};

// Renders what was asked for, one after the other. Finished pictures change hands on the main thread, where the user's
// windows read them.
class PreviewThread final : public C4DThread {
 public:
  ~PreviewThread() override { End(true); }

  Bool Request(BaseMaterial* material) {
    LinkPointer link = MakeLink(material);
    if (!link || IsHostStopping()) return false;
    std::lock_guard lock(mLock);
    if (mCurrent == material) mOutdated = true;
    std::erase_if(mDue, [&](const LinkPointer& due) { return Reach(due) == material; });
    mDue.push_back(std::move(link));
    PostToMainThread([this] { Continue(); });
    return true;
  }

  // Main thread. Starts again when something is left.
  void Continue() {
    {
      std::lock_guard lock(mLock);
      if (mWorks || mDue.empty() || IsHostStopping()) return;
      mWorks = true;
    }
    End(true);  // the former run may still be on its way out
    if (!Start()) mWorks = false;
  }

  void Interrupt() {
    End(true);
    if (IsHostStopping()) {
      mFinished.clear();
      mDue.clear();
    } else if (HasWork()) {
      PostToMainThread([this] { Continue(); });
    }
  }

  Bool HasWork() {
    std::lock_guard lock(mLock);
    return !mDue.empty() || mWorks;
  }

  BaseBitmap* GetFinished(BaseMaterial* material) {
    const auto known = mFinished.find(material);
    return known != mFinished.end() && Reach(known->second.material) == material ? known->second.bitmap.get() : nullptr;
  }

 private:
  const char* GetThreadName() override { return "Material previews"; }
  Bool TestDBreak() override { return mOutdated; }

  void Main() override {
    while (BaseMaterial* material = TakeNext()) {
      std::shared_ptr<BaseBitmap> bitmap(BaseBitmap::Alloc());
      const Bool done = bitmap->Init(PictureSize, PictureSize) == 1 && RenderPreviewInto(*bitmap, material, this) == 0;
      std::lock_guard lock(mLock);
      mCurrent = nullptr;
      if (TestBreak() && !mOutdated) {
        mDue.push_front(MakeLink(material));  // stopped from outside: again later
        mWorks = false;
        return;
      }
      if (done && !mOutdated) {
        std::shared_ptr<BaseLink> link(MakeLink(material).release(), LinkFreeing());
        PostToMainThread([this, link, bitmap] { Deliver(*link, *bitmap); });
      }
    }
  }

  BaseMaterial* TakeNext() {
    std::lock_guard lock(mLock);
    mOutdated = false;
    mCurrent = nullptr;
    while (!mDue.empty() && !mCurrent && !TestBreak()) {
      mCurrent = Reach(mDue.front());  // null: deleted meanwhile
      mDue.pop_front();
    }
    if (!mCurrent) mWorks = false;
    return mCurrent;
  }

  void Deliver(const BaseLink& link, const BaseBitmap& bitmap) {
    auto* material = static_cast<BaseMaterial*>(link.ForceGetLink());
    if (!material) return;
    std::erase_if(mFinished, [](const auto& entry) { return Reach(entry.second.material) != entry.first; });
    mFinished[material] = {MakeLink(material), std::unique_ptr<BaseBitmap>(bitmap.GetClone())};
    BaseContainer message;
    message.SetLink(FourCC("Mci1"), material);
    SendCoreMessage(PreviewFinished, message);
  }

  std::mutex mLock;
  std::deque<LinkPointer> mDue;
  BaseMaterial* mCurrent = nullptr;
  std::atomic<Bool> mWorks = false;                    // from the start until nothing is left to do
  std::atomic<Bool> mOutdated = false;                 // the current material has changed again
  std::map<BaseMaterial*, FinishedPicture> mFinished;  // main thread
};

PreviewThread& GetThread() {
  static PreviewThread thread;
  return thread;
}
}

BaseBitmap* GetFinishedPreview(BaseMaterial* material) { return GetThread().GetFinished(material); }
Bool RequestPreview(BaseMaterial* material) { return GetThread().Request(material); }
void EndPreviews() { GetThread().Interrupt(); }

Bool WaitForPreviews(Int32 milliseconds) {
  const Bool done = Host::Get()->PumpUntil([] { return !GetThread().HasWork(); }, milliseconds);
  Host::Get()->Pump();  // hands the last picture over
  return done;
}
