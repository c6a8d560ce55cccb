/*
 * Runs an interactive render from the copying of the document to its stop. The start clones the
 * user's document and walks both trees in step, to record which copy belongs to which original and
 * what the checks compare with later. Once onFrameDataReady has turned the checks on, a request
 * passes through the check thread to a main thread task, which puts the edits it finds in the
 * queue. tryPerformUpdate takes them out on the render thread, repeats them in the copy, updates
 * the scene and restarts the core. onRenderStopped undoes all this, the checks first, so that no
 * new edits arrive while the rest is cleared.
 */
#include "renderer/newir/InteractiveHandler.h"

#include "cinema/HostInfo.h"
#include "cinema/NodeTypes.h"
#include "cinema/RenderData.h"
#include "kestal/MainThread.h"
#include "nubrixcore/Help.h"
#include "renderer/AnimationPool.h"
#include "renderer/InteractiveViewport.h"
#include "renderer/MaterialPool.h"
#include "renderer/RenderSession.h"
#include "renderer/RenderVP.h"
#include "renderer/materials/AwaitedImages.h"
#include "renderer/newir/InteractiveDumps.h"
#include "renderer/utils/CameraHandler.h"
#include "renderer/utils/ObjectsTranslationMap.h"
#include "utils/Converter.h"
#include "utils/EventCounter.h"
#include "utils/NodeUtils.h"

namespace Kestal::Nubrix {

// --- start ---

namespace {

COPYFLAGS getCopyFlags(NodeSynchronizationFlags flags) {
  return flags.has(NodeSynchronizationFlag::SynchronizeAnimation) ? COPYFLAGS::None : COPYFLAGS::NoAnimation;
}

BaseDocument* copyDocument(BaseDocument& user, NodeSynchronizationFlags flags) {
  return user.GetClone(COPYFLAGS::Document | getCopyFlags(flags));
}

// What scene nodes have generated stands last in the copy. The first of these objects.
BaseObject* insertGeneratedObjects(BaseDocument& user, BaseObject& first, BaseDocument& copy,
                                   NodeSynchronizationFlags flags) {
  // All clones share one translation, so links between generated objects lead to their clones
  // after Translate. Links to anything else keep their goal in the user's document, which is why
  // the caller has these objects registered for translation.
  AliasTrans links;
  links.Init(&user);
  BaseObject* firstCopy = nullptr;
  for (BaseObject* object = &first; object; object = object->GetNext()) {
    BaseObject* const generated = object->GetClone(getCopyFlags(flags), &links);
    // Stops rather than skips: the clones stay the first of the originals, in their order, and the
    // walk side by side still pairs the right ones.
    if (!generated) break;
    copy.InsertObject(generated, nullptr, copy.GetLastObject());
    if (!firstCopy) firstCopy = generated;
  }
  links.Translate(true);
  return firstCopy;
}

void nameFilesForCrashReports(BaseDocument const& user) {
  Filename const folder = GeGetPluginPath();
  for (Filename const& file : {GeGetStartupApplication(), folder + "nubrix4d.cdl64", folder + "Nubrix_Release.dll",
                               user.GetDocumentPath() + user.GetDocumentName()})
    chFileAdd(Converter::convertString(file.GetString()));
}

}

BaseDocument* InteractiveHandler::cloneDocument(BaseDocument& user) {
  NodeSynchronizationFlags const flags = getIrSynchronizationFlags(user);
  BaseDocument* const copy = copyDocument(user, flags);
  if (copy) initializeFromClonedDocument(user, *copy, flags);
  return copy;
}

// The cloned renderer brings a session of its own, and it is that session's handler which is
// initialized here. Without a session the copy is freed at once, as the caller gets no pointer to
// it.
InteractiveHandler::LocalCopy InteractiveHandler::cloneDocumentLocal(BaseDocument& user) {
  NodeSynchronizationFlags const flags = getIrSynchronizationFlags(user);
  BaseDocument* copy = copyDocument(user, flags);
  BaseVideoPost* const renderer = RenderVP::find(copy);
  SharedPtr<RenderSession> const session =
      renderer ? renderer->GetNodeData<RenderVP>()->getSession() : SharedPtr<RenderSession>();
  if (!session) {
    BaseDocument::Free(copy);
    return {};
  }
  session->interactiveHandler.initializeFromClonedDocument(user, *copy, flags);
  return {session, copy};
}

void InteractiveHandler::initializeFromClonedDocument(BaseDocument& user, BaseDocument& document,
                                                      NodeSynchronizationFlags flags) {
  // Both locks are held throughout, the check lock first, so that no check compares the document
  // with a half-filled memory.
  auto const checks = mChecks.access();
  auto const copy = mCopy.access();
  mUserDocument.SetLink(&user);
  *copy = {};
  copy->document = &document;
  copy->links.closeLinks(document, document);
  checks->document.clear();
  mSettings.rememberDocument(user);

  // The copy is still like the user's document, so both are walked side by side.
  auto const remember = [&](BaseObject* first, BaseObject* firstCopy, bool hasForeignLinks) {
    Detail::C4DNodeIterator<BaseObject> original(first), object(firstCopy);
    for (; original && object; ++original, ++object) {
      // Keyed by the original's id, with a link to the copy as value: later edits name the user's
      // object and find its counterpart by this.
      C4DNodeUuid const id(*original);
      convertSingleMultiInstance(**object, **original);
      IrLinkTranslator::Branches branches;
      IrLinkTranslator::constructBranchesMap(branches, **original, **object);
      copy->objects[id].SetLink(*object);
      copy->links.updateTrackedRecords(**original, **object, branches);
      if (hasForeignLinks) copy->links.appendNodeForTranslation(**object, branches);
      // What is remembered now is what the first check compares with, so edits made between here
      // and the first frame are still found.
      checks->document.rememberObject(**original, id, flags);
    }
  };
  remember(user.GetFirstObject(), document.GetFirstObject(), false);
  // The clones are appended after the first walk, and the second one starts at the first of them.
  // Null, when nothing could be cloned, ends that walk at once.
  if (BaseObject* const generated = getSceneNodesClassicalRepresentation(user))
    remember(generated, insertGeneratedObjects(user, *generated, document, flags), true);
  // Materials are paired by their position in the list, which cloning keeps.
  BaseMaterial* material = document.GetFirstMaterial();
  for (BaseMaterial* source = user.GetFirstMaterial(); source && material;
       source = source->GetNext(), material = material->GetNext()) {
    copy->links.updateTrackedRecords(*source, *material, IrLinkTranslator::BranchesUpdate::AllBranches);
    checks->document.rememberMaterial(*source);
  }
  if (BaseVideoPost* const settings = RenderVP::find(&user), * const copied = RenderVP::find(&document);
      settings && copied)
    copy->links.updateTrackedRecords(*settings, *copied, IrLinkTranslator::BranchesUpdate::AllBranches);
  // The editor camera stands in no object list, so the walks above do not meet it.
  if (auto const camera = InteractiveViewport::getCamera(); camera.isEditorCamera)
    checks->document.rememberEditorCamera(*camera.object, flags);
  // Comes after all records are made: the first object may link to the last one, whose copy is not
  // known before the walk reaches it.
  copy->links.fixLinks();

  constexpr Int32 ONLY_CURRENT_FRAME = 5016;
  document.SetParameter(DescID(ONLY_CURRENT_FRAME), GeData(1));
  // The passes evaluate the copy at its document time, so this has to be set before them.
  document.SetTime(user.GetTime());
  evaluateCopy(*copy);
  mScene.initialize(document);
  nameFilesForCrashReports(user);
}

// --- the user's document ---

bool InteractiveHandler::isRenderingDocument(BaseDocument const* document) const {
  // The null test matters: after onRenderStopped the link is empty, and a null document would
  // otherwise match it.
  return document && mUserDocument.ForceGetLink() == document;
}

void InteractiveHandler::scheduleDocumentChangesCheck(DocumentCheckType type) {
  // An immediate check withdraws a waiting request, since it finds the same edits; postCheck then
  // sees the flag cleared and returns.
  mCheckRequested = type == DocumentCheckType::Request;
  if (type == DocumentCheckType::Immediate) return checkDocument();
  auto const checks = mChecks.access();
  if (checks->areOn) checks->thread.restart(0, false);
}

bool InteractiveHandler::isUpToDate() {
  // A check moves from requested to posted to queued edits, and the tests read in this order, so
  // one under way cannot slip through between two of them.
  return !mCheckRequested && !mCheckPosted && hasAppliedEdits() && !mSession.materialPool.getImages().isGreyShown();
}

bool InteractiveHandler::hasAppliedEdits() { return mEdits.access()->empty() && mIsUpdated; }

// The render shows the last edits before it hears of the next ones.
int InteractiveHandler::getCheckDelay() {
  constexpr int AT_LATEST = 1000;
  bool const isShown = hasAppliedEdits() && mSession.hasEnoughBitmapData();
  // With no request left the answer is 0 as well: the thread need not wait, and postCheck returns
  // without posting anything.
  return isShown || !mCheckRequested ? 0 : AT_LATEST;
}

void InteractiveHandler::continueCheck() {
  if (mCheckRequested) mChecks.access()->thread.askAgain();
}

void InteractiveHandler::postCheck() {
  if (!mCheckRequested) return;  // it was made meanwhile
  // Set before the request is cleared. The other way round there would be a moment with both flags
  // off, in which isUpToDate could say yes although a check is still to come.
  mCheckPosted = true;
  mCheckRequested = false;
  // The session may be gone by the time the main thread gets to this, hence the weak pointer. The
  // posted flag falls after the check, when its edits are already in the queue.
  executeInMainThread([session = WeakPtr<RenderSession>(mSession.sharedFromThis())] {
    SharedPtr<RenderSession> const alive = session.lock();
    if (!alive) return;
    alive->interactiveHandler.checkDocument();
    alive->interactiveHandler.mCheckPosted = false;
  });
}

void InteractiveHandler::checkDocument() {
  auto const checks = mChecks.access();
  auto* const user = static_cast<BaseDocument*>(mUserDocument.ForceGetLink());
  if (!checks->areOn || !user) return;
  DocumentEdits edits = checks->document.findEdits(*user, mSession.cameraHandler);
  edits.settings = mSettings.findEdit(*user, !edits.empty());
  // An empty entry must not get into the queue: takeEdits returns an empty value for "none wait",
  // and the loop in tryPerformUpdate would stop there with later edits still behind it.
  if (edits.empty()) return;
  InteractiveDumps::printEdits(edits);
  queue(std::move(edits));
}

void InteractiveHandler::queue(DocumentEdits&& edits) {
  // The edits are in the queue before the event is counted, so whoever reacts to it finds them.
  mEdits.access()->push_back(std::move(edits));
  mSession.events->add();
}

void InteractiveHandler::checkContainerChanges() {
  auto const checks = mChecks.access();
  auto* const user = static_cast<BaseDocument*>(mUserDocument.ForceGetLink());
  if (!checks->areOn || !user) return;
  DocumentEdits edits;
  edits.settings = mSettings.findEdit(*user, false);
  if (!edits.empty()) queue(std::move(edits));
}

BaseObject* InteractiveHandler::findOriginalObject(BaseDocument& user, BaseObject const* rendered) {
  auto const copy = mCopy.access();
  return copy->document ? ObjectsTranslationMap(*copy->document, copy->links).findObject(user, rendered) : nullptr;
}

// --- the render thread ---

void InteractiveHandler::onFrameDataReady(RenderFrameData* frameData) {
  mFrameData = frameData;
  mIsUpdated = false;
  {
    // The copy is let go at the end of this block, because the check lock taken next stands before
    // the update lock in the order.
    auto const copy = mCopy.access();
    if (!copy->document) {  // nobody edits what is rendered
      copy->document = frameData->videoPostStruct->document;
      mScene.initialize(*copy->document);
    }
    mScene.startFrame(*frameData, *copy->document);
  }
  {
    auto const checks = mChecks.access();
    // The thread belongs to the session's own handler. A strong pointer in its callbacks would let
    // the session keep itself alive.
    WeakPtr<RenderSession> const weak(mSession.sharedFromThis());
    checks->thread.cancelAndReset();
    checks->thread.setCallback([weak] {
      if (SharedPtr<RenderSession> const session = weak.lock()) session->interactiveHandler.postCheck();
    });
    checks->thread.setCondition(
        [weak] {
          SharedPtr<RenderSession> const session = weak.lock();
          return session ? session->interactiveHandler.getCheckDelay() : 0;
        },
        DelayedExecutionThread::WaitFor::DelayAndCondition);
    checks->areOn = true;
  }
  scheduleDocumentChangesCheck(DocumentCheckType::Request);  // of what was edited since the copy was made
}

DocumentEdits InteractiveHandler::takeEdits() {
  auto const edits = mEdits.access();
  if (edits->empty()) return {};
  // Cleared under the queue lock, before the entry goes. hasAppliedEdits reads both under that
  // lock and so cannot see an empty queue while the flag is still set from the update before.
  mIsUpdated = false;
  DocumentEdits first = std::move(edits->front());
  edits->pop_front();
  return first;
}

// Returns true when the core has been started again. False covers the rest: no frame data, a
// break, a failed step, or edits that left the running picture valid.
bool InteractiveHandler::tryPerformUpdate(BaseThread* thread) {
  if (!mFrameData) return false;
  auto const isAskedToBreak = [thread] { return thread && thread->TestBreak(); };
  mIsInterrupted = false;

  // Edit the copy. The core goes on when it does not matter to the picture.
  {
    auto const copy = mCopy.access();
    for (DocumentEdits edits = takeEdits(); !edits.empty(); edits = takeEdits()) {
      if (isAskedToBreak()) return false;
      applyEdits(edits, *copy);
    }
    // One evaluation serves all edits taken above. Those applied without an interrupt changed
    // nothing the caches are built from.
    if (mIsInterrupted) evaluateCopy(*copy);
    AwaitedImages& images = mSession.materialPool.getImages();
    if (images.isGreyShown()) mIsUpdated = false;  // until the picture has those that are taken now
    for (BaseShader* shader : images.takeArrived()) {
      interruptRendering();
      mSession.materialPool.markDependenciesDirty(*shader);
    }
  }
  // In the first epoch the scene is prepared and rendered even if nothing was edited.
  bool const isFirst = mFrameData->epoch == 0;
  if (!mIsInterrupted && !isFirst) {
    // The exchange tells whether the flag has just risen. A waiting check is woken then, not again
    // at each idle call that follows.
    if (!mIsUpdated.exchange(true)) continueCheck();
    return false;
  }
  // Does something in the first epoch without edits; otherwise the flag is set already and the
  // call returns at once.
  interruptRendering();
  if (isAskedToBreak()) return false;

  // Bring the scene after it, and render again.
  if (!mScene.update(thread)) return false;
  {
    auto const copy = mCopy.access();
    // Emptied after the scene update, so what was removed is still there while it runs. If the
    // update fails, the list stays for the next one.
    copy->removed.clear();
    mSettings.applyMask(*copy, mSession);
  }
  if (mSession.prepareScene() != RenderResult::Ok || isAskedToBreak()) return false;
  mIsUpdated = mSession.continueRender();
  return mIsUpdated;
}

void InteractiveHandler::interruptRendering() {
  // tryPerformUpdate resets the flag at its start; several edits of one update may call this, and
  // the first one stops the core.
  if (std::exchange(mIsInterrupted, true)) return;
  mSession.interruptRender();
  mSession.core->setClearImage(true);
}

void InteractiveHandler::applyEdits(DocumentEdits& edits, RenderedCopy& copy) {
  for (InteractiveOperation& operation : edits.objects) {
    // Asked right before each operation and not for all in advance, since the operations before it
    // have changed the copy it looks at.
    if (!operation.affectsRender(copy)) continue;
    if (!mIsInterrupted && operation.tryApplyWithoutInterrupt(copy)) continue;
    interruptRendering();
    operation.apply(copy, mSession);
  }
  for (MaterialOperation& operation : edits.materials) {
    interruptRendering();
    operation.apply(copy, mSession);
  }
  mSettings.apply(std::move(edits.settings), copy, mSession, [this] { interruptRendering(); });
  VideoPostStruct const& call = *mFrameData->videoPostStruct;
  if (edits.cameraChanged && mSession.cameraHandler.overriddenCameraDiffers(call, copy.links)) {
    interruptRendering();
    mSession.cameraHandler.useOverriddenCamera(call, copy.links);
  }
  // After the whole batch, as an edit may link to an object that a later one inserts. The rendered
  // copy goes first: links of the motion blur copy are translated by way of it.
  copy.links.fixLinks();
  if (auto const moving = mSession.animationPool.getDocumentToUpdate()) moving->links.fixLinks();
}

void InteractiveHandler::evaluateCopy(RenderedCopy& copy) {
  copy.document->ExecutePasses(GetCurrentThread(), true, true, true, BUILDFLAGS::ExternalRenderer);
  // Follows the passes, which build the caches and with them the generated objects.
  numberGenerated(*copy.document);
}

void InteractiveHandler::onRenderStopped() {
  {
    // With the checks off and the user's document unlinked under one lock, a check task that still
    // waits on the main thread returns without queueing anything; the queue can then be cleared
    // for good.
    auto const checks = mChecks.access();
    checks->thread.cancelAndReset();
    checks->areOn = false;
    checks->document.clear();
    mSettings = {};
    mUserDocument.SetLink(nullptr);
  }
  mEdits.access()->clear();
  mScene.stopFrame();
  if (mFrameData) mFrameData->clear();
  mFrameData = nullptr;
  mIsUpdated = false;
  auto const copy = mCopy.access();
  *copy = {};
}

}
