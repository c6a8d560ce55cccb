/*
 * Starts, watches and stops renders, and offers them as host commands. RenderDocument hands a
 * request straight to a local or network run and returns its result, while the commands go through
 * two shared objects: ViewRender for the editor view and CommandRender for the picture viewer. The
 * state queries and StopExternalRenderer ask these same two objects, so they do not cover direct
 * RenderDocument calls. RegisterHostRenderCommands ties it together and also sets up the clean-up
 * for when threads are stopped.
 */
#include "cinema/RenderDocument.h"

#include "cinema/CommandData.h"
#include "cinema/Host.h"
#include "cinema/MainLoop.h"
#include "cinema/NetLoopback.h"
#include "cinema/src/HostCommands.h"
#include "cinema/src/HostState.h"
#include "cinema/src/net/MachinesPage.h"
#include "cinema/src/net/NetJob.h"
#include "cinema/src/render/CommandRender.h"
#include "cinema/src/render/PictureNodes.h"
#include "cinema/src/render/Previews.h"
#include "cinema/src/render/RenderRun.h"
#include "cinema/src/render/ViewRender.h"

namespace {
constexpr Int32 EditorRenderKind = 2, ExternalRenderKind = 3;

// Command renders work on their own copy and may go on while documents change; they end with the host.
void EndHostThreads() {
  EndPreviews();
  ViewRender::Get().EndAndWait();
  if (!IsHostStopping()) return;
  CommandRender::Get().EndAndWait();
  // Comes last, when the previews, the view render and the command render have all ended.
  ForgetPictures();
}
}

Int32 RenderDocument(BaseDocument* document, BaseContainer const& settings, RenderProgressHook hook, void* user,
                     BaseBitmap* bitmap, RENDERFLAGS flags, BaseThread* thread, void*) {
  RenderRequest request;
  request.document = document;
  request.settings = settings;
  request.hook = hook;
  request.user = user;
  request.bitmap = bitmap;
  request.flags = flags;
  request.thread = thread;
  // The network bit alone decides: flags 515 = 512 + 3 go to the network job, plain 3 renders
  // here. Only one branch runs, so the request is moved once.
  return Has(flags, RENDERFLAGS::NetworkRender) ? NetJob::Run(std::move(request)) : RenderRun::Run(std::move(request));
}

Bool CheckIsRunning(Int32 kind) {
  if (kind == EditorRenderKind) return ViewRender::Get().IsActive();
  // Kinds other than 2 and 3 count as not running.
  return kind == ExternalRenderKind && CommandRender::Get().IsActive();
}
Bool StartEditorRender(BaseDocument* document, ViewPart const* part) {
  // The part is copied, so the caller's may go away once this returns. No part means the whole
  // view.
  return ViewRender::Get().Begin(document, part ? std::optional(*part) : std::nullopt);
}
Bool IsTakeRenderRunning() { return CommandRender::Get().RendersTakes(); }
// The editor render is asked only when the command render had nothing to break, so with both
// running one call reaches just the command render.
Bool StopExternalRenderer() { return CommandRender::Get().Break() || ViewRender::Get().Break(); }

Bool WaitForRender(Int32 milliseconds) {
  // Both kinds must have ended, whichever of them the caller started.
  auto const isDone = [] { return !CheckIsRunning(EditorRenderKind) && !CheckIsRunning(ExternalRenderKind); };
  return Host::Get()->PumpUntil(isDone, milliseconds);
}

void RegisterHostRenderCommands() {
  // The static makes this happen once per process, so calling the function again does not add the
  // handler a second time. The registrations below run on every call.
  static const Bool isKnown = (OnStopAllThreads(EndHostThreads), true);
  (void)isKnown;
  RegisterPictureNodes();
  RegisterPreviewType();
  RegisterMachinesPage();

  using namespace HostCommand;
  // Builds the handler for a picture-viewer command. The inner lambda copies `takes` and `shared`,
  // because it runs long after this call has returned.
  auto const render = [](Bool takes, Bool shared = false) {
    return [=](BaseDocument* document) {
      // Listed machines are called before the render begins, since being listed is enough to
      // enable the team command.
      if (shared) NetLoopback::Get().CallMachines(GetListedMachines());
      return CommandRender::Get().Begin(document, takes, shared);
    };
  };
  // The lambda supplies the default second argument, which a plain pointer to StartEditorRender
  // could not.
  AddHostCommand(RenderView, "Render View", [](BaseDocument* document) { return StartEditorRender(document); });
  AddHostCommand(RenderRegion, "Render Region",
                 [](BaseDocument* document) { return ViewRender::Get().BeginRegion(document); });
  AddHostCommand(
      InteractiveRegion, "Interactive Render Region",
      [](BaseDocument* document) { return ViewRender::Get().SwitchRegion(document); },
      [](BaseDocument*) { return ViewRender::Get().IsRegionOn() ? CommandChecked : CommandEnabled; });
  AddHostCommand(RenderToPictureViewer, "Render to Picture Viewer", render(false));
  // Zero means neither enabled nor checked: the take commands are listed but cannot be chosen.
  auto const whenThereAreTakes = [](BaseDocument*) { return 0; };  // documents of this host have the main one only
  AddHostCommand(RenderMarkedTakes, "Render Marked Takes to Picture Viewer", render(true), whenThereAreTakes);
  AddHostCommand(RenderAllTakes, "Render All Takes to Picture Viewer", render(true), whenThereAreTakes);
  AddHostCommand(
      StopRendering, "Stop Rendering", [](BaseDocument*) { return StopExternalRenderer(); },
      [](BaseDocument*) {
        return CheckIsRunning(EditorRenderKind) || CheckIsRunning(ExternalRenderKind) ? CommandEnabled : 0;
      });

  // One machine that is connected or merely listed is enough.
  auto const whenThereAreClients = [](BaseDocument*) {
    return NetLoopback::Get().HasMachines() || !GetListedMachines().empty() ? CommandEnabled : 0;
  };
  AddHostCommand(TeamRender, "Team Render to Picture Viewer", render(false, true), whenThereAreClients);
  AddHostCommand(TeamRenderMarkedTakes, "Team Render Marked Takes to Picture Viewer", render(true, true),
                 whenThereAreTakes);
  AddHostCommand(TeamRenderAllTakes, "Team Render All Takes to Picture Viewer", render(true, true), whenThereAreTakes);
}
