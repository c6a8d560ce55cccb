#include "cinema/src/render/Previews.h"

#include <algorithm>
#include <atomic>
#include <deque>
#include <map>
#include <memory>
#include <optional>

#include "cinema/BaseLink.h"
#include "cinema/C4DThread.h"
#include "cinema/Host.h"
#include "cinema/MainLoop.h"
#include "cinema/MaterialPreview.h"
#include "cinema/MessageData.h"
#include "cinema/NodeMessages.h"
#include "cinema/src/HostState.h"
#include "cinema/src/render/PreviewScene.h"

namespace {
// What a picture shows. The material tells of changes that the host cannot see, as in another one that it uses.
struct Look {
  UInt32 data = 0;
  Int32 told = 0;
  Bool operator==(Look const&) const = default;
};
Look GetLook(BaseMaterial* material) {
  Look look{material->GetDirty(Dirty::Data), 0};
  Int32 parameter = 0;
  GeData preview;
  const Bool tells = material->Message(NodeMessage::PreviewParameter, &parameter) && parameter;
  if (tells && material->GetParameter(parameter, preview)) look.told = GetShownChange(preview);
  return look;
}

// Keeps one kind of picture of every material that somebody has looked at, and paints what is due, one after the other.
// All on the main thread, but for the painting itself.
class Painter final : public C4DThread {
 public:
  using Paint = BaseBitmap* (*)(PreviewScene const&, BaseThread*);
  Painter(char const* name, Paint paint, void (*tell)(BaseMaterial*)) : mName(name), mPaint(paint), mTell(tell) {}
  ~Painter() override { End(true); }

  BaseBitmap* LookAt(BaseMaterial* material) {
    auto const known = mPictures.find(material);
    const Bool isKnown = known != mPictures.end() && known->second.IsOf(material);
    if (!isKnown || known->second.look != GetLook(material)) Request(material);
    return isKnown ? known->second.bitmap.get() : nullptr;
  }

  Bool Request(BaseMaterial* material) {
    if (!material || IsHostStopping()) return false;
    Picture& picture = mPictures[material];
    if (!picture.IsOf(material)) picture = {BaseLink(), {}, nullptr};
    picture.material.SetLink(material);
    picture.look = GetLook(material);
    if (mJob && mJob->material.ForceGetLink() == material) {
      mJob->isOutdated = true;
      End(false);
    } else if (std::none_of(mDue.begin(), mDue.end(), [&](auto& due) { return due.ForceGetLink() == material; })) {
      mDue.push_back(picture.material);
      PostToMainThread([this] { Continue(); });
    }
    return true;
  }

  void Interrupt() {
    End(true);
    if (!IsHostStopping()) return;
    mJob.reset();
    mDue.clear();
    mPictures.clear();
  }

  Bool HasWork() const { return mJob || !mDue.empty(); }

 private:
  struct Picture {
    BaseLink material;  // tells whether the key still is that material
    Look look;          // when it was asked for
    std::unique_ptr<BaseBitmap> bitmap;
    Bool IsOf(BaseMaterial const* key) const { return material.ForceGetLink() == key; }
  };
  struct Job {
    explicit Job(BaseMaterial& source) : scene(source) { material.SetLink(&source); }
    BaseLink material;
    PreviewScene scene;
    std::unique_ptr<BaseBitmap> bitmap;
    Bool isBroken = false, isOutdated = false;  // either way it begins anew
    std::atomic<Bool> isOver = false;           // the painting thread has left it
  };

  char const* GetThreadName() override { return mName; }

  void Main() override {
    try {
      mJob->bitmap.reset(mPaint(mJob->scene, this));
    } catch (std::bad_alloc const&) {}  // no picture then
    mJob->isBroken = TestBreak();
    mJob->isOver = true;
    PostToMainThread([this] { Continue(); });
  }

  // Takes over what is painted, and begins with the next.
  void Continue() {
    if ((mJob && !mJob->isOver) || IsHostStopping()) return;
    End(true);  // it may still be on its way out
    if (mJob) Deliver(*mJob);
    mJob.reset();
    while (!mJob && !mDue.empty()) {
      auto* const material = static_cast<BaseMaterial*>(mDue.front().ForceGetLink());
      mDue.pop_front();
      if (material && material->GetDocument())
        mJob.emplace(*material);
      else
        mPictures.erase(material);  // an undone step may keep it, but not the folder of its images
    }
    if (!mJob) std::erase_if(mPictures, [](auto const& entry) { return !entry.second.IsOf(entry.first); });
    if (mJob && !Start()) mJob.reset();
  }

  void Deliver(Job& job) {
    auto* material = static_cast<BaseMaterial*>(job.material.ForceGetLink());
    if (!material) return;
    if (job.isBroken || job.isOutdated) {
      mDue.push_front(job.material);
      return;
    }
    mPictures[material].bitmap = std::move(job.bitmap);
    mTell(material);
  }

  char const* const mName;
  const Paint mPaint;
  void (*const mTell)(BaseMaterial*);
  std::deque<BaseLink> mDue;
  std::optional<Job> mJob;
  std::map<BaseMaterial*, Picture> mPictures;
};

void TellOfThumbnail(BaseMaterial* material) {
  constexpr Int32 PreviewFinished = -1008;
  BaseContainer message;
  message.SetLink(FourCC("Mci1"), material);
  SendCoreMessage(PreviewFinished, message);
  GeUpdateUI();  // views show it of materials that have no colour of their own
}

Painter& GetThumbnails() {
  constexpr Int32 Size = 90;
  static Painter painter(
      "Material previews",
      [](PreviewScene const& scene, BaseThread* thread) { return scene.RenderThumbnail(Size, thread); },
      TellOfThumbnail);
  return painter;
}
Painter& GetViewTextures() {
  static Painter painter(
      "View textures", [](PreviewScene const& scene, BaseThread* thread) { return scene.DrawViewTexture(thread); },
      [](BaseMaterial*) { GeUpdateUI(); });
  return painter;
}
}

BaseBitmap* LookAtThumbnail(BaseMaterial* material) { return GetThumbnails().LookAt(material); }
BaseBitmap* LookAtViewTexture(BaseMaterial* material) { return GetViewTextures().LookAt(material); }
Bool RequestThumbnail(BaseMaterial* material) { return GetThumbnails().Request(material); }

void EndPreviews() {
  GetThumbnails().Interrupt();
  GetViewTextures().Interrupt();
}

Bool WaitForPreviews(Int32 milliseconds) {
  return Host::Get()->PumpUntil([] { return !GetThumbnails().HasWork() && !GetViewTextures().HasWork(); },
                                milliseconds);
}
