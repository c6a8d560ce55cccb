#pragma once

#include "cinema/BaseContainer.h"
#include "cinema/RenderTypes.h"

using RenderProgressHook = void (*)(Float progress, void* user);  // 0..1, on the video-post thread

Int32 RenderDocument(BaseDocument* document, BaseContainer const& settings, RenderProgressHook hook, void* user,
                     BaseBitmap* bitmap, RENDERFLAGS flags, BaseThread* thread, void* write = nullptr /* always */);

Bool CheckIsRunning(Int32 kind);  // 2 editor render, 3 external render
Bool IsTakeRenderRunning();
Bool StopExternalRenderer();  // asks the command render to break, else the editor's; false: none runs
// In pixels of a view, both ends included
struct ViewPart {
  Int32 left = 0, top = 0, right = -1, bottom = -1;
};
// also c4d.StartEditorRender; into the active view; null: all of it
Bool StartEditorRender(BaseDocument* document, ViewPart const* part = nullptr);
Bool WaitForRender(Int32 milliseconds);  // command line and tests; pumps the main thread's queue
void RegisterHostRenderCommands();       // called by Host::Start
