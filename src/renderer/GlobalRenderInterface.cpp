/*
 * Decides where a render goes and sees it through to its end. A start picks a target, then either
 * hands the active document to the host's command or clones it and renders the clone on the thread
 * of gCall, which frees it. What both ways share is kept in gRunning, and getRunningState derives
 * the present state from that, from gCall and from the host. A stop asks answerStop first, then
 * the session, and last the thread or the host. registerPlugin has to run before a start or a
 * stop, since both use gCall without a test.
 */
#include "renderer/GlobalRenderInterface.h"

#include <utility>

#include "app/Plugin.h"
#include "cinema/CommandData.h"
#include "cinema/MultipassBitmap.h"
#include "cinema/RenderData.h"
#include "cinema/RenderDocument.h"
#include "dialogs/Questions.h"
#include "dialogs/StopRenderDialog.h"
#include "dialogs/WxFrameBuffer.h"
#include "foundation/Guarded.h"
#include "foundation/StringUtils.h"
#include "gui/GlobalPreferences.h"
#include "kestal/FileDialogs.h"
#include "kestal/Image.h"
#include "menu/CommandHook.h"
#include "nubrixcore/SettingIds.h"
#include "renderer/Hair.h"
#include "renderer/InteractiveViewport.h"
#include "renderer/RenderSession.h"
#include "renderer/RenderVP.h"
#include "renderer/newir/InteractiveHandler.h"
#include "renderer/utils/FrameBufferHandler.h"
#include "renderer/utils/StartChecks.h"
#include "renderer/utils/StoredRender.h"
#include "renderer/utils/SynchronizedSettings.h"
#include "utils/Logging.h"
#include "utils/PictureViewer.h"
#include "utils/RenderSettingsParameters.h"
#include "utils/Utils.h"

namespace Kestal::Nubrix {

namespace {

using Interface = GlobalRenderInterface;
using StartFlag = Interface::StartFlag;
using StartFlags = Flags<StartFlag>;
using SessionFlags = Flags<RenderSessionFlag>;
namespace Size = RenderSettingsParameter;

// The waiting loops sleep POLL_MS between two looks, so they notice an end about 20 ms late at
// worst.
constexpr Int32 COMMAND_RENDER = 3, POLL_MS = 20;

// The render that was started here; one at a time.
struct RunningRender {
  // Not cleared when the render ends, so they describe the present only together with
  // getRunningState.
  StartFlags flags;        // of its start
  // Cleared late: by getRunningState once the host's command no longer runs, or by
  // notifyDocumentClone.
  bool isCommand = false;  // the host's command renders it, else a call of our own
  // Set by the first tryStopRendering and cleared by the next start, which is how a second stop is
  // told from the first.
  bool isStopWanted = false;
  // Belongs to RenderCall::Main and is set only while that renders.
  MultipassBitmap* bitmap = nullptr;   // of a call of our own
  // Weak, so that this record does not keep a view's session alive after its render.
  WeakPtr<RenderSession> viewSession;  // when a view shows it
  int hostRenders = 0;                 // all that this renderer takes part in, whoever started them
};
// Shared by the main thread, the render thread and whoever asks for the state, hence reached
// through access() alone.
Guarded<RunningRender> gRunning;

// The copies that the host makes while its command starts.
class CopyCapture : public Noncopyable {
 public:
  // These must not nest: the end of an inner one would leave the outer one without notifications.
  CopyCapture() { sRunning = this; }
  ~CopyCapture() { sRunning = nullptr; }
  // Copies made on other threads, or while no command is being started, are ignored. Of several
  // copies the last one stays.
  static void note(BaseDocument* copy) {
    if (GeIsMainThread() && sRunning) sRunning->copy = copy;
  }
  // Borrowed from the host, and null when it made no copy during the call.
  BaseDocument* copy = nullptr;

 private:
  inline static CopyCapture* sRunning = nullptr;  // main thread
};

// Renders the copy of a document, and frees it.
class RenderCall final : public C4DThread {
 public:
  // Main uses members of this class, so it has to have returned before they are destroyed.
  ~RenderCall() override { End(true); }
  // On true the copy belongs to the thread, which frees it; on false it is still the caller's. The
  // flags are stored before Start() because Main reads them at once.
  bool start(BaseDocument& copy, StartFlags flags) {
    gRunning.access()->flags = flags;
    mDocument = &copy;
    return Start();
  }
  char const* GetThreadName() override { return "VfbRenderThread"; }
  void Main() override;

 private:
  BaseDocument* mDocument = nullptr;
};
AutoPtr<RenderCall> gCall;  // main thread

// Takes the size from the copy's own settings, so a limit set by limitSize is already in it. The
// copy is freed at the end whether or not the bitmap could be allocated.
void RenderCall::Main() {
  BaseContainer const settings = mDocument->GetActiveRenderData()->GetData();
  Int32 const width = settings.GetInt32(Size::Width), height = settings.GetInt32(Size::Height);
  if (MultipassBitmap* bitmap = MultipassBitmap::Alloc(width, height, ColourMode::RgbaFloat)) {
    // Published before the render begins, so that cloneRunningPicture can copy it while it fills.
    gRunning.access()->bitmap = bitmap;
    StartFlags const flags = gRunning.access()->flags;
    bool const isFinal = !flags.has(StartFlag::Interactive);
    if (isFinal) PictureViewerUtils::startManualRender(*mDocument, *bitmap);
    // This leaves interactive renders in the window; one in a view does not touch what the picture
    // viewer knows of the last render.
    if (!isFinal && !flags.has(StartFlag::Viewport)) PictureViewerUtils::forgetLastRender();
    // The document is a copy already, so the host need not clone it again. Passing this thread
    // lets the host notice when End() asks it to stop.
    RenderDocument(mDocument, settings, nullptr, nullptr, bitmap,
                   RENDERFLAGS::ExternalRender | RENDERFLAGS::NoDocumentClone, this);
    if (isFinal) PictureViewerUtils::stopManualRender();
    // Withdrawn before it is freed, else cloneRunningPicture could copy from freed memory.
    gRunning.access()->bitmap = nullptr;
    MultipassBitmap::Free(bitmap);
    if (flags.has(StartFlag::Viewport)) InteractiveViewport::redraw();  // without the picture
  } else {
    reportError("There is no memory for a picture of " + toStr(width) + " x " + toStr(height) + " pixels.");
  }
  BaseDocument::Free(mDocument);
}

// --- the host's commands ---

bool callHostCommand(StartFlags flags) {
  namespace Id = HostCommand;
  // The row says whether it is a team render, the column which takes are rendered.
  constexpr Int32 COMMANDS[][3] = {{Id::RenderToPictureViewer, Id::RenderMarkedTakes, Id::RenderAllTakes},
                                   {Id::TeamRender, Id::TeamRenderMarkedTakes, Id::TeamRenderAllTakes}};
  // AllTakes counts only beside Takes: both give column 2, Takes alone column 1, and without Takes
  // it is column 0.
  int const takes = !flags.has(StartFlag::Takes) ? 0 : flags.has(StartFlag::AllTakes) ? 2 : 1;
  return CommandHook::callOriginalCommand(COMMANDS[flags.has(StartFlag::TeamRender)][takes]);
}

// The copy that the host makes takes the renderer's flags along.
bool startHostCommand(BaseDocument& document, StartFlags flags, SessionFlags sessionFlags) {
  PictureViewerUtils::initializeHead();
  // Has to live across callHostCommand, because the host reports its copy from within that call.
  CopyCapture capture;
  // The copy does not exist yet, so the flags go onto the document that it will be made from.
  RenderVP::attachRenderingFlags(&document, sessionFlags, nullptr);
  bool const isStarted = callHostCommand(flags);
  // Taken off again whether or not the command started, so that later copies of the document do
  // not inherit them.
  RenderVP::attachRenderingFlags(&document, {}, nullptr);
  if (!isStarted) return false;
  if (capture.copy) getNubrixPlugin()->globalSession->initializeTranslationMap(document, *capture.copy);
  // Marked only after the command has started: notifyDocumentClone clears isCommand when the host
  // makes its copy, and an earlier mark would be lost.
  auto const running = gRunning.access();
  running->isCommand = true;
  running->flags = flags;
  return true;
}

// --- renders of our own ---

struct PreparedRender {
  // Held until the thread has started, since the session has to be told if that fails.
  SharedPtr<RenderSession> session;
  BaseDocument* copy = nullptr;  // null: there is nothing to render
};

// Shrinks the picture in proportion until its larger side fits the preference. With a limit of
// 1000, 4000 x 1000 becomes 1000 x 250. A limit of 0 or less means none.
void limitSize(RenderData& settings) {
  // 64 bits, so that side times limit cannot overflow below.
  Int64 const width = settings.GetDataInstance()->GetInt32(Size::Width),
              height = settings.GetDataInstance()->GetInt32(Size::Height), larger = std::max(width, height),
              limit = GlobalPreferences::getValue(GlobalPreferences::IrLargestSide).GetInt32();
  if (limit <= 0 || larger <= limit) return;
  // A very thin picture would round down to nothing: 2 * 1000 / 4000 is 0, which becomes 1.
  settings.SetParameter(DescID(Size::Width), GeData(Int32(std::max<Int64>(1, width * limit / larger))));
  settings.SetParameter(DescID(Size::Height), GeData(Int32(std::max<Int64>(1, height * limit / larger))));
}

// The copy comes back null when there is no view to render into or when cloning failed; the caller
// reports both with one message.
PreparedRender prepareInView(BaseDocument& document) {
  BaseDraw* const view = InteractiveViewport::getTarget(true);
  if (!view) return {};
  auto const [session, copy] = InteractiveHandler::cloneDocumentLocal(document);
  if (copy) InteractiveViewport::prepare(document, *view, *session, *copy, *copy->GetActiveRenderData());
  gRunning.access()->viewSession = session;
  return {session, copy};
}

// An interactive render gets its copy from the session's handler and may be made smaller. A final
// one keeps its size, and its translation map is set up here.
PreparedRender prepareInWindow(BaseDocument& document, bool interactive) {
  SharedPtr<RenderSession> const session = getNubrixPlugin()->globalSession;
  BaseDocument* const copy =
      interactive ? session->interactiveHandler.cloneDocument(document) : document.GetClone(COPYFLAGS::Document);
  if (copy && interactive)
    limitSize(*copy->GetActiveRenderData());
  else if (copy)
    session->initializeTranslationMap(document, *copy);
  return {session, copy};
}

// Only there renders share the session that keeps the last picture.
bool hasWindows() {
  if (getNubrixPlugin()->isUiAllowed()) return true;
  reportError("Rendering into the frame-buffer window or a view, and resuming, need a host with windows.");
  return false;
}

// Everything that the copy needs is done before the thread starts, because from then on the copy
// belongs to that thread.
bool startOwnRender(BaseDocument& document, StartFlags flags, SessionFlags sessionFlags) {
  if (!hasWindows()) return false;
  bool const interactive = flags.has(StartFlag::Interactive), inView = getTarget(sessionFlags) == Target::View;
  PreparedRender render = inView ? prepareInView(document) : prepareInWindow(document, interactive);
  if (!render.copy) {
    reportError(String::fromAscii(inView ? "The render needs an open view, and memory for a copy of the document."
                                         : "There is no memory for a copy of the document."));
    return false;
  }

  // These are the settings of the copy; those of the user's document stay as they are.
  RenderData& settings = *render.copy->GetActiveRenderData();
  settings.SetParameter(DescID(RDATA_RENDERENGINE), GeData(VideoPostType::Renderer));
  Hair::disableCinemaHair(settings);
  if (interactive) StartChecks::narrowPixelFilter(*render.copy, false);
  RenderVP::attachRenderingFlags(render.copy, sessionFlags, nullptr);
  if (!inView) WxFrameBuffer::getInstance()->open();
  if (gCall->start(*render.copy, flags)) return true;
  // Main has not run, so the clean-up falls to this function: the handler learns that nothing
  // renders, and the copy is still ours to free.
  render.session->interactiveHandler.onRenderStopped();
  BaseDocument::Free(render.copy);
  return false;
}

// --- start ---

// The host shows no interactive renders.
Target chooseTarget(StartFlags flags) {
  constexpr int IN_WINDOW = 1;
  // The order settles combinations: Viewport wins over the rest, and Interactive with
  // PictureViewer ends in the window. The preference is asked only when no flag has decided.
  if (flags.has(StartFlag::Viewport)) return Target::View;
  if (flags.has(StartFlag::Interactive) || flags.has(StartFlag::FrameBufferWindow)) return Target::Window;
  if (flags.has(StartFlag::PictureViewer)) return Target::Host;
  bool const prefersWindow = GlobalPreferences::getValue(GlobalPreferences::IrStart).GetInt32() == IN_WINDOW;
  return prefersWindow ? Target::Window : Target::Host;
}

// FinalRender stands here for any target but a view, so an interactive render in the window
// carries FinalRender, FrameBufferWindow and Interactive together.
SessionFlags getSessionFlags(StartFlags flags, Target target, bool resume) {
  SessionFlags result =
      target == Target::View ? RenderSessionFlag::InteractiveViewport : RenderSessionFlag::FinalRender;
  if (target == Target::Window) result = result | RenderSessionFlag::FrameBufferWindow;
  if (flags.has(StartFlag::Interactive)) result = result | RenderSessionFlag::Interactive;
  if (resume) result = result | RenderSessionFlag::Resume;
  return result;
}

// The common end of all starts, called once nothing else renders. True means that the render was
// handed over, not that it has finished.
bool start(StartFlags flags, bool resume) {
  BaseDocument* const document = GetActiveDocument();
  RenderData* const settings = document ? document->GetActiveRenderData() : nullptr;
  if (!settings) return false;
  // Else the first stop of this render would count as the second and could cancel it.
  gRunning.access()->isStopWanted = false;
  CommandHook::activateHooks(CommandHook::ActiveCondition::FirstRender);

  // What other renderers do is the host's own affair.
  bool const interactive = flags.has(StartFlag::Interactive);
  Target const target = chooseTarget(flags);
  // Left to the host whatever the engine is, hence before the engine is looked at.
  if (target == Target::View && !interactive) return CallCommand(HostCommand::RenderView);
  bool const isOurs = settings->GetDataInstance()->GetInt32(RDATA_RENDERENGINE) == VideoPostType::Renderer;
  // gRunning is not told of such a render, so getRunningState reports it as HostRender.
  if (!interactive && !isOurs) return callHostCommand(flags);

  // Asked before anything is copied, so a refusal leaves nothing to undo. The second check runs
  // only if the first has passed.
  if (interactive && !(StartChecks::ensureRenderer(*document) && StartChecks::disableExternalReferences(*document)))
    return false;
  // Done on the document itself, since the host may make the copy; an interactive start does it on
  // its own copy later.
  if (!interactive) StartChecks::narrowPixelFilter(*document, getNubrixPlugin()->isUiAllowed());
  SessionFlags const sessionFlags = getSessionFlags(flags, target, resume);
  return target == Target::Host ? startHostCommand(*document, flags, sessionFlags)
                                : startOwnRender(*document, flags, sessionFlags);
}

bool isFree(StartFlags flags) {
  using Stop = Interface::StopFlag;
  // Without Restart a running render keeps its place and the new start fails. With it the running
  // one is ended first, the host's too, unless the user says no.
  return !Interface::getRunningState() ||
         (flags.has(StartFlag::Restart) &&
          Interface::cancelRendering(Flags(Stop::Wait) | Stop::StopHostRender | Stop::Ask));
}

// Passes of two documents would be mixed into one picture.
bool isPictureOfDocumentInFront() {
  BaseDocument const* const shown = WxFrameBuffer::findDocument();
  if (shown == GetActiveDocument()) return true;
  reportError("The last picture is of " + WxFrameBuffer::describe(*shown) + ". To render on, bring that to the front.");
  return false;
}

}

bool Interface::registerPlugin() {
  gCall = makeAutoPtr<RenderCall>();
  return true;
}

void Interface::unregisterPlugin() {
  // First the thread, which this waits for: at its end Main may still redraw the view that the
  // next line forgets.
  gCall.reset();
  InteractiveViewport::forget();
}

bool Interface::startRendering(Flags<StartFlag> flags) { return isFree(flags) && start(flags, false); }
bool Interface::resumeLastRender(Flags<StartFlag> flags) {
  // isFree comes late because it may end the running render, which must not happen for a resume
  // that is then refused.
  return hasWindows() && isPictureOfDocumentInFront() && isFree(flags) && start(flags, true);
}

bool Interface::resumeRenderFromFile(Flags<StartFlag> flags, Io::Path const& file) {
  BaseDocument const* const document = GetActiveDocument();
  RenderData const* const settings = document ? document->GetActiveRenderData() : nullptr;
  if (!settings || !hasWindows() || !isFree(flags)) return false;
  BaseContainer const values = settings->GetData();
  Pixel const size{values.GetInt32(Size::Width), values.GetInt32(Size::Height)};
  // The core's picture is about to be replaced by the stored one, so whoever still reads it is
  // waited for.
  getNubrixPlugin()->globalSession->frameBufferHandler.waitForReaders();
  // An empty reason means success. By now a render that was running has ended, and a file that
  // cannot be used does not bring it back.
  if (String const reason = loadStoredRender(*getNubrixPlugin()->globalSession->core, file, size); !reason.empty()) {
    reportError(file.nativeStr() + " cannot be resumed: " + reason);
    return false;
  }
  // Not through startRendering, which would start without the resume flag.
  return start(flags, true);
}

bool Interface::resumeRenderFromFile(Flags<StartFlag> flags) {
  // Asked before the dialog, so that nobody picks a file for a start that would be refused anyway.
  if (getRunningState() && !flags.has(StartFlag::Restart)) return false;
  constexpr int EXISTING_FILE = 0;
  Io::Path const file = Wx::filenameSaveDlg(getMainC4DWindowHandle(), "Select file(s)", getNubrixExrFileDialogFilter(),
                                            EXISTING_FILE, {});
  return !file.empty() && resumeRenderFromFile(flags, file);
}

// --- stop ---

namespace {

// A count and not a switch, because waits nest: cancelRendering holds one while waitForHost adds
// another, whose end must not hide the outer one.
std::atomic<int> gMainThreadWaits{0};

class MainThreadWait : public Noncopyable {
 public:
  // The bool adds 1 for a real wait on the main thread, else 0. It is kept so that the destructor
  // takes off the same amount.
  explicit MainThreadWait(bool waits) : mCounts(waits && GeIsMainThread()) { gMainThreadWaits += mCounts; }
  ~MainThreadWait() { gMainThreadWaits -= mCounts; }

 private:
  bool const mCounts;
};

void waitForHost() {
  MainThreadWait const waiting(true);
  while (CheckIsRunning(COMMAND_RENDER)) GeSleep(POLL_MS);
}

// What can be said before the renderer is asked; empty: it has to be.
Optional<bool> answerStop(Flags<Interface::StopFlag> flags) {
  using Stop = Interface::StopFlag;
  // In this order: nothing runs, so the answer is yes; a render of the host's own is settled here;
  // for one of ours the user may be asked, and an empty answer sends the caller on.
  int const state = Interface::getRunningState();
  if (!state) return true;
  if (state == int(Interface::RenderingCheckFlag::HostRender)) {
    if (!flags.has(Stop::StopHostRender) || !StopExternalRenderer()) return false;
    // The host asks one render at a time, and ours in a view counts until it has told us of its end.
    MainThreadWait const waiting(flags.has(Stop::Wait));
    while (flags.has(Stop::Wait) && Interface::getRunningState() && StopExternalRenderer()) GeSleep(POLL_MS);
    // Without Wait the host was asked just once, so this can be false although the stop is on its
    // way.
    return !Interface::getRunningState();
  }
  if (flags.has(Stop::Ask) && !Interface::askForTermination()) return false;
  return {};
}

}

bool Interface::cancelRendering(Flags<StopFlag> flags) {
  if (Optional<bool> const answer = answerStop(flags)) return *answer;
  bool const wait = flags.has(StopFlag::Wait);
  MainThreadWait const waiting(wait);
  // Before the thread is ended: End(true) waits for Main, and Main cannot return until
  // RenderDocument does.
  if (SharedPtr<RenderSession> const session = getSession()) session->cancelRender(wait);
  if (gCall->IsRunning()) {
    gCall->End(wait);
  } else if (StopExternalRenderer() && wait) {
    waitForHost();
  }
  // The host may have rendered into a view at the same time.
  int const left = getRunningState();
  // If the state changes again before answerStop looks, it may have no answer, which counts as not
  // stopped.
  return left == int(RenderingCheckFlag::HostRender) ? answerStop(flags).value_or(false) : !left;
}

// A view may render meanwhile, for itself.
static bool hasCommandBegun(RenderSession& session) {
  constexpr Int32 VIEW_RENDER = 2;
  int const ofHost = gRunning.access()->hostRenders;
  // A lone view render counts 1 on both sides, and 1 > 1 is false; with the command's own render
  // it is 2 > 1. If the view is running but not counted, the session has to be rendering as well.
  return ofHost > int(CheckIsRunning(VIEW_RENDER)) || (ofHost > 0 && session.isRendering());
}

// What takes longer than a moment is shown, and can be cancelled: before the denoiser has all processors.
static bool stopBesideUser(RenderSession& session) {
  constexpr int64_t MOMENT_MS = 200;
  constexpr int ONLY_FIREFLIES = 3;
  int const denoiser = session.settings->get(Setting::DenoiseMode).toInt();
  bool hasRendered = false;  // else it is being prepared, which ends there
  // One attempt to stop, repeated here and by the dialog until it returns true. That means there
  // is nothing more to wait for, not that the render has ended.
  auto const endPasses = [&] {
    if (!Interface::getRunningState()) return true;
    // The result of the cancel is dropped on purpose: the attempts are over either way, and the
    // last line asks for the state afresh.
    if (!gCall->IsRunning() && !hasCommandBegun(session)) return Interface::cancelRendering({}), true;
    if (session.isRendering())
      hasRendered = true;
    else if (session.stopAfterCallbacks())
      return true;
    // Before any pass has been seen running, a true from the session is not taken as the end.
    return session.endPasses() && hasRendered;
  };
  bool isOver = false;
  // About ten attempts within 200 ms; with other denoisers the dialog opens at once.
  if (denoiser == 0 || denoiser == ONLY_FIREFLIES)
    for (Timer moment(MOMENT_MS); !(isOver = endPasses()) && !moment.check();) GeSleep(POLL_MS);
  if (!isOver) {
    StopRenderDialog::open(endPasses);
    endPasses();  // also where it could not open
  }
  return !Interface::getRunningState();
}

// A render that is still being prepared ends there, or as soon as the core can be asked.
bool Interface::tryStopRendering(Flags<StopFlag> flags) {
  if (Optional<bool> const answer = answerStop(flags)) return *answer;
  bool const wait = flags.has(StopFlag::Wait);
  // Drops Ask, as answerStop has put the question already, and StopHostRender, as no foreign
  // render gets this far.
  Flags<StopFlag> const onlyWait = flags & StopFlag::Wait;
  // The first stop finds false here and leaves true, whatever its flags are. A later one with
  // CancelWhenStopped asks the user and then cancels.
  if (std::exchange(gRunning.access()->isStopWanted, true) && flags.has(StopFlag::CancelWhenStopped))
    return cancelRendering(onlyWait | StopFlag::Ask);
  SharedPtr<RenderSession> const session = getSession();
  // Without windows only the host reaches the session; that of a view is gone as soon as its render ends.
  if (!getNubrixPlugin()->isUiAllowed() || !session) return cancelRendering(onlyWait);
  // A caller that wants to wait gets the loop below instead of the dialog.
  if (flags.has(StopFlag::StopDialog) && !wait) return stopBesideUser(*session);
  for (; getRunningState(); GeSleep(POLL_MS)) {
    // The host's command begins when the main thread is free, which may be waiting here.
    if (!gCall->IsRunning() && !hasCommandBegun(*session)) return cancelRendering(onlyWait);
    // Read before the stop is requested, because the request may change it.
    bool const isRendering = session->isRendering();
    // Still being prepared: the session will stop by itself later, so false means not yet over.
    if (!isRendering && !wait && session->stopAfterCallbacks()) return false;
    bool const isStopped = session->tryStopRender(wait);
    // Without Wait, a running render has now been asked to stop and the caller is not held up. In
    // the other cases the loop goes on until the state is 0.
    if (!isStopped || (isRendering && !wait)) return false;
  }
  return true;
}

bool Interface::startAgain() {
  // Copied before the cancel, during which they could change. A render that was resumed begins
  // anew, since startRendering does not resume.
  StartFlags const flags = gRunning.access()->flags;
  return cancelRendering(Flags(StopFlag::Wait) | StopFlag::StopHostRender) && startRendering(flags);
}

bool Interface::isMainThreadWaiting() { return gMainThreadWaits > 0; }
// With nobody to ask, the answer is yes.
bool Interface::askForTermination() { return !getNubrixPlugin()->isUiAllowed() || Questions::endRender(); }

// --- state ---

int Interface::getRunningState() {
  using State = RenderingCheckFlag;
  // gCall is null before registerPlugin and after unregisterPlugin, and the state may be asked
  // even then.
  bool const isOwn = gCall && gCall->IsRunning();
  auto const running = gRunning.access();
  if (!isOwn) {
    bool const isHostRendering = CheckIsRunning(COMMAND_RENDER);
    // Once the command is over the mark stays off, so that a later render of the host is not taken
    // for ours.
    running->isCommand &= isHostRendering;
    // The count also catches renders that CheckIsRunning does not report under this number.
    if (!running->isCommand) return isHostRendering || running->hostRenders > 0 ? int(State::HostRender) : 0;
  }
  StartFlags const flags = running->flags;
  // Interactive is looked at first: with Viewport it gives InteractiveViewport, alone Interactive.
  if (flags.has(StartFlag::Interactive))
    return int(flags.has(StartFlag::Viewport) ? State::InteractiveViewport : State::Interactive);
  return int(flags.has(StartFlag::TeamRender) ? State::TeamRender : State::FinalRender);
}

// Only who starts by hand may end what somebody else has started.
bool Interface::isStartedByUser() {
  int const state = getRunningState();
  // HostRender is ruled out first, because the flags then belong to an earlier start.
  return state && state != int(RenderingCheckFlag::HostRender) && gRunning.access()->flags.has(StartFlag::Restart);
}

void Interface::notifyRenderingState(RenderNotificationData const& data) {
  // Each start needs its end, else the count stays above 0 and the state never returns to 0.
  gRunning.access()->hostRenders += data.start ? 1 : -1;
}

void Interface::notifyDocumentClone(BaseDocument* copy) {
  gRunning.access()->isCommand = false;  // that one is over when the host begins another
  CopyCapture::note(copy);
}

SharedPtr<RenderSession> Interface::getSession() {
  if (!isRunning(RenderingCheckFlag::InteractiveViewport)) return getNubrixPlugin()->globalSession;
  // Null once the view's session is gone, so callers have to test the result.
  return gRunning.access()->viewSession.lock();
}

SharedPtr<RenderSession> Interface::getInteractiveSession() {
  SharedPtr<RenderSession> const session = getSession();
  return session && session->isInteractive() && session->isRendering() ? session : SharedPtr<RenderSession>();
}

MultipassBitmap* Interface::cloneRunningPicture() {
  // Held until the copy is made, so that Main cannot free the bitmap meanwhile.
  auto const running = gRunning.access();
  return running->bitmap ? running->bitmap->GetClone() : nullptr;
}

// From the render core, which may be read at any moment; the host's picture has one thread that writes it.
MultipassBitmap* Interface::cloneMultipassBitmap(BaseThread* thread, Flags<CloneBitmapFlag> flags) {
  if (gCall->IsRunning()) {
    // A caller that does not ask for running pictures gets none while our thread renders, rather
    // than an older one.
    if (!flags.has(CloneBitmapFlag::CloneRunning)) return nullptr;
    if (flags.has(CloneBitmapFlag::IncludeViewport) && isRunning(RenderingCheckFlag::InteractiveViewport))
      return InteractiveViewport::clonePicture();
  }
  return FrameBufferHandler::copyLastSession(thread);
}

}
