#pragma once

#include <atomic>
#include <deque>

#include "foundation/Guarded.h"
#include "renderer/newir/DocumentCheck.h"
#include "renderer/newir/SceneUpdate.h"
#include "utils/DelayedExecutionThread.h"

namespace Kestal::Nubrix {

// Keeps a running interactive render in step with the user's document. The render works on a copy; every edit is found
// on the main thread, waits in a queue, and is repeated in the copy by the render thread, which is the host's
// video-post thread. Every session owns a handler.
//
// Locks, each of which is taken before those after it: the check lock; the session's translation map; the frame data;
// the update lock, with the copy; the queue lock, with the edits. Nobody waits for the main thread while holding one.
class InteractiveHandler : public Noncopyable {
 public:
  enum class DocumentCheckType : int { Immediate, Request };
  struct LocalCopy {
    SharedPtr<RenderSession> session;  // of the copy's own renderer; it renders, not the one of the user's document
    BaseDocument* document = nullptr;  // the caller's; null: the host could not copy it, or it has no such renderer
  };

  explicit InteractiveHandler(RenderSession& session) : mSession(session) {}

  // Start, on the main thread. When no render comes of it, the caller calls onRenderStopped before it frees the copy.
  BaseDocument* cloneDocument(BaseDocument& user);  // null: no memory; the caller's
  static LocalCopy cloneDocumentLocal(BaseDocument& user);

  // The user's document; main thread, but for isRenderingDocument. Only for the document that is rendered: the host
  // also evaluates copies and tells the same hooks.
  bool isRenderingDocument(BaseDocument const*) const;
  void scheduleDocumentChangesCheck(DocumentCheckType);  // a requested check waits until the last edits are seen
  void checkContainerChanges();                          // the render settings alone
  void noteUndo() { mChecks.access()->document.noteUndo(); }

  // The core renders all edits, or is through with them; any thread.
  bool isUpToDate();

  // The user's object for one of the copy, of a cache its generator; null: none, or the user has deleted it.
  BaseObject* findOriginalObject(BaseDocument& user, BaseObject const* rendered);

  // The render thread
  void onFrameDataReady(RenderFrameData*);  // follows edits from now on
  bool tryPerformUpdate(BaseThread*);       // true: the core was interrupted and renders again
  void interruptRendering();                // once per update; the copy may be edited then
  void onRenderStopped();
  void continueCheck();  // for a requested check that waits: what the last edits brought may be shown now

  // The rendered copy under the update lock. Not for those who were handed the copy.
  Guarded<RenderedCopy>::Access accessCopy() { return mCopy.access(); }

 private:
  struct Checks {
    DocumentCheck document;
    DelayedExecutionThread thread;  // only decides when; the check is a task of the main thread
    bool areOn = false;             // a frame is there that follows edits
  };

  void initializeFromClonedDocument(BaseDocument& user, BaseDocument& copy, NodeSynchronizationFlags);
  bool hasAppliedEdits();  // that were found
  int getCheckDelay();     // ms until the check thread asks again, unless it is woken before; 0: now
  void postCheck();
  void checkDocument();
  void queue(DocumentEdits&&);  // for the render thread
  DocumentEdits takeEdits();    // of the oldest check; empty: none wait
  void applyEdits(DocumentEdits&, RenderedCopy&);
  void evaluateCopy(RenderedCopy&);

  RenderSession& mSession;
  BaseLink mUserDocument;
  SettingsChanges mSettings;
  std::atomic<bool> mCheckRequested{false}, mCheckPosted{false};  // one after the other
  Guarded<Checks> mChecks;                                        // the check lock
  Guarded<RenderedCopy> mCopy;                                    // the update lock
  Guarded<std::deque<DocumentEdits>> mEdits;                      // the queue lock

  std::atomic<bool> mIsUpdated{false};  // but for the edits that wait

  // Render thread
  RenderFrameData* mFrameData = nullptr;  // null between renders
  SceneUpdate mScene;
  bool mIsInterrupted = false;  // by the running update
};

}
