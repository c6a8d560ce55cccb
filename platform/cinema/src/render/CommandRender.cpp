/*
 * Runs one render at a time on its own thread and shows its pictures in the picture viewer. Begin
 * takes the output choice, sets the flags and posts Release, which copies the document of a take
 * render and starts the thread. Main then completes the settings, makes the bitmap and hands both
 * to RenderIntoViewer. mActive goes up in Begin and comes down where the render ends: in Release
 * when nothing starts, at the end of Main, or in EndAndWait.
 */
#include "cinema/src/render/CommandRender.h"

#include <algorithm>

#include "cinema/BaseDocument.h"
#include "cinema/BaseLink.h"
#include "cinema/Console.h"
#include "cinema/MainLoop.h"
#include "cinema/MultipassBitmap.h"
#include "cinema/NodeMessages.h"
#include "cinema/PictureViewer.h"
#include "cinema/RenderData.h"
#include "cinema/src/DocumentEvents.h"
#include "cinema/src/net/NetJob.h"
#include "cinema/src/render/PictureNodes.h"

namespace {
String GetShownName(Filename document) {
  document.SetSuffix("");
  return document.IsSet() ? document.GetString() : String("Untitled");
}

// Of the render settings.
constexpr Int32 FirstTime = 5017, LastTime = 5018, FrameRate = 5020, FrameStep = 5081, SaveImage = 5076,
                ImageFile = 5041;
}

CommandRender& CommandRender::Get() {
  static CommandRender render;
  return render;
}

CommandRender::~CommandRender() { End(true); }

Bool CommandRender::Begin(BaseDocument* document, Bool takes, Bool shared) {
  if (!document || mActive) return false;
  BaseLink link;
  link.SetLink(document);
  OutputChoice output;
  // The document can close, or another render can begin, while the user is being asked. So the
  // link and mActive are tested again afterwards.
  if (!output.Ask(*document) || link.ForceGetLink() != document || mActive) return false;
  mOutput = std::move(output);
  if (takes) {
    mSource = document;
  } else {
    mDocument = document->GetClone(COPYFLAGS::Document);
    if (!mDocument) return false;
    SendDocumentEvent(*mDocument, DocumentEvent::Cloned);
  }
  mTakes = takes;
  mShared = shared;
  mBreak = false;
  mWaits = true;
  mActive = true;
  PostToMainThread([this] { Release(); });
  return true;
}

void CommandRender::Release() {
  // Break and the posted call can both arrive here for the same render; the exchange lets just one
  // of them go on.
  if (!mWaits.exchange(false)) return;
  // Without takes the main take is rendered once. The document may have been closed since the command.
  for (BaseDocument* open = GetFirstDocument(); open && !mDocument; open = open->GetNext()) {
    // Open documents are compared by address, so a source that has been closed is not touched, and
    // mDocument stays null.
    if (open == mSource) mDocument = open->GetClone(COPYFLAGS::Document);
  }
  mSource = nullptr;
  if (!mDocument || mBreak || !Start()) {
    BaseList2D::Free(mDocument);
    mActive = false;
  }
}

Bool CommandRender::Break() {
  // Read before Release, which can clear mActive.
  const Bool wasActive = mActive;
  mBreak = true;
  if (GeIsMainThread()) Release();  // who waits here for the end would keep it from beginning
  return wasActive;
}

void CommandRender::EndAndWait() {
  Break();
  End(true);
  BaseList2D::Free(mDocument);
  mSource = nullptr;
  mActive = false;
}

void CommandRender::Main() {
  RenderData const* renderData = mDocument->GetActiveRenderData();
  BaseContainer settings = renderData ? renderData->GetData() : BaseContainer();
  mOutput.Apply(settings);
  RenderRun::CompleteTimes(settings, *mDocument);
  AutoAlloc<MultipassBitmap> bitmap(settings.GetInt32(5008), settings.GetInt32(5009), ColourMode::RgbaFloat);
  const Int32 result = bitmap ? RenderIntoViewer(*bitmap, settings) : RenderResult::Failed;
  if (result == RenderResult::Failed) GePrint("Rendering to the picture viewer failed");
  mOutput.Remember(*mDocument, settings);
  BaseList2D::Free(mDocument);
  // Last, because from here on Begin may run again and write mDocument and mOutput.
  mActive = false;
}

Int32 CommandRender::RenderIntoViewer(BaseBitmap& bitmap, BaseContainer const& settings) {
  PictureViewer& viewer = *CreatePictureViewer(-2);
  const Float rate = std::max(1.0, settings.GetFloat(FrameRate));
  const BaseTime firstTime = settings.GetTime(FirstTime);
  // The step is at least 1, as it divides the frame numbers below.
  const Int64 step = std::max(1, settings.GetInt32(FrameStep, 1)), first = firstTime.GetFrame(rate),
              last = settings.GetTime(LastTime).GetFrame(rate);
  const String name = GetShownName(mDocument->GetDocumentName());
  // Frames 10 to 20 with a step of 5 give 10 / 5 = 2 and 2 + 10 / 5 = 4: three pictures, 2 to 4.
  BaseList2D* rendering =
      viewer.OpenRendering(name, rate, Int32(first / step), Int32(first / step + (last - first) / step), settings);
  const Int32 start = GeGetTimer();
  bitmap.SetData(PictureLabel::StartTime, start);
  auto const beginPicture = [&](BaseTime const& time) {
    return viewer.BeginRendering(rendering, &bitmap, name, time, time.GetFrame(rate), {});
  };
  const Bool isSavedWhenDone = settings.GetBool(SaveImage) && settings.GetFilename(ImageFile).IsSet();
  // The seconds count from the start of the whole render, not of this picture, and are cut to
  // whole ones: 2500 ms give 2.
  auto const endPicture = [&](BaseList2D* picture, Bool isDone) {
    bitmap.SetData(PictureLabel::Seconds, (GeGetTimer() - start) / 1000);
    if (isDone && isSavedWhenDone) MarkSaved(bitmap);
    viewer.EndRendering(picture, 1);
  };

  // The first picture is there before the renderer starts; further frames get their own.
  BaseList2D* picture = beginPicture(firstTime);
  viewer.Open();
  RenderRequest request;
  request.document = mDocument;
  request.settings = settings;
  mProgress = -1;
  request.hook = [](Float progress, void* render) { static_cast<CommandRender*>(render)->mProgress = progress; };
  request.user = this;
  request.bitmap = &bitmap;
  request.flags = RENDERFLAGS::ExternalRender | RENDERFLAGS::PictureViewer;
  request.thread = this;
  request.isPrivateCopy = true;
  // The first call finds its picture already begun and does nothing. Each later call ends the
  // previous picture as done and begins its own; the last one is ended after Run has returned.
  request.frameStarts = [&, isFirst = true](BaseTime const& time) mutable {
    if (!std::exchange(isFirst, false)) {
      endPicture(picture, true);
      picture = beginPicture(time);
    }
  };
  const Int32 result = mShared ? NetJob::Run(std::move(request)) : RenderRun::Run(std::move(request));
  endPicture(picture, result == RenderResult::Ok);
  viewer.CloseRendering(rendering);
  return result;
}
