#include "cinema/RenderDocument.h"

#include "cinema/src/render/RenderRun.h"

Int32 RenderDocument(BaseDocument* document, const BaseContainer& settings, RenderProgressHook hook, void* user,
                     BaseBitmap* bitmap, RENDERFLAGS flags, BaseThread* thread, void*) {
  RenderRequest request;
  request.document = document;
  request.settings = settings;
  request.hook = hook;
  request.user = user;
  request.bitmap = bitmap;
  request.flags = flags;
  request.thread = thread;
  return RenderRun::Run(std::move(request));
}
