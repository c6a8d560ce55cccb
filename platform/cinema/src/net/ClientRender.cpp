/*
 * Reads a document from the record of a job, renders it into a float bitmap of the job's size and
 * frees it again, whatever the render came to.
 */
#include "cinema/src/net/ClientRender.h"

#include "cinema/BaseDocument.h"
#include "cinema/Console.h"
#include "cinema/MultipassBitmap.h"
#include "cinema/src/render/RenderRun.h"

Int32 RenderReceivedJob(ByteBuffer const& record, Filename const& place, NetRenderService& service, BaseThread& thread,
                        std::function<void(JobRecord const&)> const& begins) {
  JobRecord job;
  String reason;
  BaseDocument* document = ReadJob(record, job, place, reason);
  if (!document) {
    GePrint("A job of the render network cannot be rendered: " + reason);
    return RenderResult::Failed;
  }
  // Before the render, because LocalClient makes the job active in this call, and the service has
  // none to give until then.
  begins(job);
  NetRenderContext context{true, &service};
  AutoAlloc<MultipassBitmap> bitmap(job.width, job.height, ColourMode::RgbaFloat);
  RenderRequest request;
  request.document = document;
  request.settings = job.settings;
  request.bitmap = bitmap;
  request.flags = RENDERFLAGS::ExternalRender | RENDERFLAGS::NetworkRender;
  // The document was made from the record just now, and nobody else works on it.
  request.isPrivateCopy = true;
  request.thread = &thread;
  request.net = &context;
  Int32 const result = RenderRun::Run(std::move(request));
  BaseDocument::Free(document);
  // A break by the user is no failure to report.
  if (result != RenderResult::Ok && result != RenderResult::UserBreak) GePrint("A job of the render network failed.");
  return result;
}
