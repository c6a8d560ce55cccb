#pragma once

#include "cinema/MultipassBitmap.h"

// The images that a render fills: the main one, which is the caller's bitmap or passes every line on to it, and the
// layers of post effects in it.
class RenderBuffers {
 public:
  ~RenderBuffers();
  // false: out of memory
  Bool Create(BaseBitmap* target, BaseContainer const& settings, RenderData const* renderData);

  VPBuffer* Find(Int32 type, Int32 subId) const;  // null = none
  Int32 AddPostEffect(String const& name, Bool visible);
  void Fill(Vector const& colour);  // what the host itself shows without a renderer
  MultipassBitmap* GetMain() const { return mMain; }

 private:
  MultipassBitmap* mMain = nullptr;
  std::unique_ptr<MultipassBitmap> mOwn;  // when the caller's bitmap has no float pixels
  Bool mPostEffects = false;
  Int32 mLastSubId = 0;
};
