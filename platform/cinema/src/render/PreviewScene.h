#pragma once

#include "cinema/BaseBitmap.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"

// A copy of a material in a document of its own. It is made on the main thread; then any thread paints pictures of it
// while the user edits the material. The pictures are the caller's; null: failed, refused or broken off.
class PreviewScene {
 public:
  explicit PreviewScene(BaseMaterial& source);
  BaseBitmap* RenderThumbnail(Int32 size, BaseThread* thread) const;
  BaseBitmap* DrawViewTexture(BaseThread* thread) const;  // a square of 2^(parameter 500) pixels

 private:
  AutoAlloc<BaseDocument> mDocument;
  BaseMaterial* mMaterial = nullptr;  // in the document; null: could not be copied
  Bool mRendersItself = false;
};
