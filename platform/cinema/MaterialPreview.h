#pragma once

#include "cinema/BaseContainer.h"
#include "cinema/C4DAtom.h"

// Records of the messages by which a material renders its own preview picture (NodeMessage::PreviewPrepare …).

struct MatPreviewPrepareScene {
  BaseDocument* document;
  BaseLink* material;
  Bool prepared;
  GeListNode* source;
};
struct MatPreviewGenerateImage {
  BaseDocument* document;
  BaseBitmap* bitmap;
  BaseThread* thread;
  Float size;
  Bool reduced;
  Int32 result;
};
struct MatPreviewObjectInfo {
  Bool handlePreview, needsOwnScene, noStandardScene;
  Int32 flags;
};

Bool GetDParameterPreview(const BaseContainer& container, GeData* value, DESCFLAGS_GET& flags, Int32 id, Int32 dirty,
                          BaseMaterial* material);
Bool SetDParameterPreview(BaseContainer& container, const GeData& value, DESCFLAGS_SET& flags, Int32 id);

// tests: the whole run, on the calling thread; the caller's
BaseBitmap* RenderMaterialPreview(BaseMaterial* material, Int32 size);
Bool WaitForPreviews(Int32 milliseconds);  // pumps the main loop until none is due
// asks InitGLImage for a square of 2^(Int32 500) pixels; null when refused; the caller's
BaseBitmap* GetViewportTexture(BaseMaterial* material);
