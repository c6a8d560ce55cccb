#pragma once

#include "cinema/BaseContainer.h"
#include "cinema/C4DAtom.h"

// Records of the messages by which a material renders its own preview picture (NodeMessage::PreviewPrepare …).

// To the material itself, on the main thread: put a copy of yourself into the document and link it. Not prepared: the
// host does it.
struct MatPreviewPrepareScene {
  BaseDocument* document;
  BaseLink* material;
  Bool prepared;
  GeListNode* source;
};
// To the copy, on a thread of the host.
struct MatPreviewGenerateImage {
  BaseDocument* document;
  BaseBitmap* bitmap;
  BaseThread* thread;
  Float scale;   // of the scene, as large as things are in the picture
  Bool reduced;  // half the size is enough
  Int32 result;  // 0 done, 1 no bitmap, 6 no document or break
};
struct MatPreviewObjectInfo {
  Bool handlePreview, needsOwnScene, noStandardScene;
  Int32 flags;
};

Bool GetDParameterPreview(BaseContainer const& container, GeData* value, DESCFLAGS_GET& flags, Int32 id, Int32 dirty,
                          BaseMaterial* material);
Bool SetDParameterPreview(BaseContainer& container, GeData const& value, DESCFLAGS_SET& flags, Int32 id);

// tests: the whole run, on the main thread; the caller's, null when refused
BaseBitmap* RenderMaterialPreview(BaseMaterial* material, Int32 size);
BaseBitmap* GetViewportTexture(BaseMaterial* material);  // a square of 2^(Int32 500) pixels, from InitGLImage
Bool WaitForPreviews(Int32 milliseconds);                // pumps the main loop until none is due
