/*
 * Finds out how the camera and the objects move while the shutter is open, by evaluating a clone
 * of the document at several instants. initializeFrame works out the shutter and provides the
 * clone, registerObjectInstance then enters the rendered instances into mObjects by hash, and
 * fillAnimationData steps the clone through time, finds the objects again by the same hash and
 * hands their matrices to the instances. A clone with mLinks follows edits and stays for the next
 * frame; one without is freed when its frame has been filled.
 */
#include "renderer/AnimationPool.h"

#include <cmath>

#include "cinema/BaseDraw.h"
#include "cinema/RenderData.h"
#include "nubrixcore/ShutterMotion.h"
#include "plugin/PluginIds.h"
#include "renderer/Hair.h"
#include "renderer/Multipass.h"
#include "renderer/RayObjectHasher.h"
#include "renderer/RenderParameters.h"
#include "renderer/RenderSession.h"
#include "renderer/RenderVP.h"
#include "renderer/newir/RenderedCopy.h"
#include "renderer/utils/CameraHandler.h"
#include "utils/Converter.h"
#include "utils/NodeUtils.h"

namespace Kestal::Nubrix {

namespace {

BaseObject* findSceneCamera(BaseDocument& document) {
  BaseDraw const* const view = document.GetRenderBaseDraw();
  // Null without a render view; callers have to allow for that.
  return view ? view->GetSceneCamera(&document) : nullptr;
}

// Writes a sample. Those left out before it lie on the line from the last one.
void storeSample(Array<AffineTm>& samples, int& last, int index, AffineTm const& matrix) {
  // Without an earlier sample the line starts and ends at this matrix, so an object first found at
  // sample 2 has the same place in samples 0 and 1.
  AffineTm const start = last < 0 ? matrix : samples[last];
  for (int i = last + 1; i < index; ++i)
    for (int row = 0; row < 3; ++row)
      for (int column = 0; column < 4; ++column) {
        // With the last sample at 1 and the new one at 4, samples 2 and 3 get shares of 1/3 and
        // 2/3.
        float const from = start.m[row][column], share = float(i - last) / float(index - last);
        samples[i].m[row][column] = from + (matrix.m[row][column] - from) * share;
      }
  samples[index] = matrix;
  last = index;
}

}

// --- the copy

void AnimationPool::initializeAnimation(BaseDocument* document, bool interactive) {
  BaseVideoPost* const renderer = interactive ? nullptr : RenderVP::find(document);
  if (!renderer) return;
  // Made before the first frame is evaluated: simulations cannot go back to where its shutter opens.
  MotionBlurProperties settings;
  settings.load(renderer->GetDataInstance(), CameraSensorProperties());
  // Camera blur alone makes no clone here; initializeFrame makes it when it finds none.
  if (settings.geometryBlur || Multipass::NubrixMultipassHook::showsVelocity(*document))
    cloneDocument(*document, false);
}

void AnimationPool::cloneDocument(BaseDocument& document, bool followsEdits) {
  releaseMemory();
  mDocument = document.GetClone(COPYFLAGS::NoPreview);
  // If cloning failed, mDocument is null, and registering and filling pass over the frame without
  // motion.
  if (!mDocument || !followsEdits) return;
  mLinks.emplace();
  // The clone has the same tree as the document, so walking both in step pairs each node with its
  // copy.
  Detail::C4DNodeIterator node(document.GetFirstObject()), copy(mDocument->GetFirstObject());
  for (; node && copy; ++node, ++copy)
    mLinks->updateTrackedRecords(**node, **copy, IrLinkTranslator::BranchesUpdate::AllBranches);
}

void AnimationPool::releaseMemory() {
  mObjects.clear();
  // The links point into the clone and go before it.
  mLinks.reset();
  BaseDocument::Free(mDocument);
}

std::optional<AnimationPool::UpdatedDocument> AnimationPool::getDocumentToUpdate() {
  if (!mDocument || !mLinks) return {};
  return UpdatedDocument{*mDocument, *mLinks};
}

// --- a frame

void AnimationPool::initializeFrame(RenderFrameData& frameData, MotionBlurProperties const& settings,
                                    bool interactive) {
  BaseContainer const& c = *frameData.settings;
  mObjects.clear();
  mIsInteractive = interactive;
  VideoPostStruct const& call = *frameData.videoPostStruct;
  bool const isAllowed = !interactive || c.GetBool(RenderParameters::InteractiveMotionBlur);
  bool const showsVelocity = isAllowed && Multipass::NubrixMultipassHook::showsVelocity(*call.document);
  bool const isWanted = showsVelocity || (isAllowed && (settings.cameraBlur || settings.geometryBlur));
  // Unwanted blur is stored as default settings, so that switching it on or off shows up as a
  // difference to the former ones.
  MotionBlurProperties const former = std::exchange(mSettings, isWanted ? settings : MotionBlurProperties());
  // At least one, because times are divided by it. It is done before the comparison: a raw 0
  // against the stored 1 would look like a change in each frame.
  if (isWanted) mSettings.segments = std::max(1, mSettings.segments);
  mHasOtherMotion = !(mSettings == former);
  mHasOtherMotion |= std::exchange(mShowsVelocity, showsVelocity) != showsVelocity;
  if (!isWanted) return releaseMemory();

  // The shutter is open around the time of the frame, or so many frames earlier.
  BaseTime const now = call.document->GetTime();
  constexpr double PRECISION = 10000;
  // The shutter is a reciprocal of seconds, cut to four decimals: 50 becomes 500000, and 10000 /
  // 500000 is 1/50 s. Zero or less gives a duration of zero.
  double const shutter = std::floor(settings.shutter * PRECISION);
  mDuration = shutter > 0 ? BaseTime(PRECISION, shutter) : BaseTime();
  // For a shutter of 50 at 25 frames a second, the frame at 0.4 s is exposed from 0.39 to 0.41 s;
  // a frame offset of 1 moves the start to 0.35 s.
  BaseTime const start = now - BaseTime(settings.frameOffset, call.document->GetFps()) - mDuration * BaseTime(1, 2);
  bool const isSameTime = std::exchange(mStart, start) == start;
  mHasOtherMotion |= !isSameTime || !frameData.changes.areOnlyMoves;  // what is edited may move others
  mBuildFlags = call.externalRenderer ? BUILDFLAGS::ExternalRenderer : BUILDFLAGS(0);

  // A copy that is behind catches up frame by frame, unless the document's present state will do.
  bool const followsEdits = interactive && c.GetBool(RenderParameters::InteractiveMotionCopy);
  // An interactive render can reuse a clone only if edits reach it. Otherwise a clone is kept if
  // the shutter opens before the present time, which a fresh clone would already have passed, or
  // if it is not behind that time.
  bool const isUsable =
      mDocument && (interactive ? followsEdits && mLinks : mStart < now || mDocument->GetTime() >= now);
  if (!isUsable) cloneDocument(*call.document, followsEdits);
  if (followsObjects()) mObjects.reserve(size_t(frameData.getObjects().getHandleLimit()));
}

void AnimationPool::registerObjectInstance(ManualRayObject const& object, IInstance& instance) {
  // An interactive render may have ceased to follow movement.
  if (!mShowsVelocity && instance.getUserProperty(ShutterMotion::KEY))
    instance.setUserProperties({ShutterMotion::KEY}, {Any()});
  // The hash of an empty builder identifies nothing, so such an object could not be found again in
  // the clone.
  if (!mDocument || !followsObjects() || object.getHash() == HashBuilder().value) return;
  std::lock_guard lock(mObjectsLock);
  auto const [entry, isNew] = mObjects.try_emplace(object.getHash());
  // Two objects with one hash cannot be told apart. The entry stays with a null instance, which
  // the later steps skip, so neither gets motion.
  entry->second.instance = isNew ? &instance : nullptr;
  // Keeps the place of the hair relative to its surface; recordObjects multiplies it by the
  // surface's matrix at each instant.
  if (Hair const* const hair = Hair::get(object); hair && hair->getStrands().surface)
    entry->second.onSurface = ~*hair->getStrands().surface * object.getRayObject()->link->GetMg();
}

int AnimationPool::fillAnimationData(RenderFrameData& frameData, CameraHandler& cameraHandler) {
  if (!mDocument) return RenderResult::Ok;
  VideoPostStruct const& call = *frameData.videoPostStruct;
  int const segments = mSettings.segments, geometrySegments = mSettings.geometrySegments;
  auto const getView = [&](BaseObject& camera) {
    return CameraGeometryProperties(cameraHandler.getRegion(), camera).matrix;
  };
  BaseLink camera;
  if (mSettings.cameraBlur || mShowsVelocity) camera.SetLink(findCamera(*call.document));
  // So many segments have one more end than their number.
  if (mSettings.cameraBlur && camera.ForceGetLink()) cameraHandler.setSnapshotCount(segments + 1);
  BaseObject* const shownCamera = findSceneCamera(*call.document);
  CameraMotion motion;

  // Two series of instants from the opening of the shutter to its end. Geometry has no samples, but simulations need
  // their steps.
  for (int i = 0, j = 0; i <= segments;) {
    // Compares j / geometrySegments with i / segments without rounding. Negative: a step for
    // simulations alone comes next; zero: both fall together; positive: a sample. With 2 segments
    // and 3 geometry segments the clone is evaluated at 0, 1/3, 1/2, 2/3 and 1, and samples are
    // taken at 0, 1/2 and 1.
    int64_t const order = geometrySegments ? int64_t(j) * segments - int64_t(i) * geometrySegments : 1;
    BaseTime const share = order < 0 ? BaseTime(j, geometrySegments) : BaseTime(i, segments);
    if (!evaluate(mStart + mDuration * share, call.thread)) return RenderResult::UserBreak;
    if (order <= 0) ++j;
    if (order < 0) continue;

    // An expression may have deleted the camera.
    if (auto* const present = static_cast<BaseObject*>(camera.ForceGetLink())) {
      // With camera blur the camera handler carries the camera's motion. Otherwise only the two
      // ends are needed, for velocity: the product moves things to where the shown camera sees
      // them as the moving one did, and is the identity where both agree.
      if (mSettings.cameraBlur)
        cameraHandler.setSnapshot(getView(*present), i);
      else if (shownCamera && (i == 0 || i == segments))
        motion.toView[i > 0] = getView(*shownCamera) * ~getView(*present);
    }
    if (followsObjects()) recordObjects(i);
    ++i;
  }
  storeMotion(motion);
  if (mLinks)
    mObjects.clear();
  else
    releaseMemory();
  return RenderResult::Ok;
}

// What was not found again stays where it is.
void AnimationPool::storeMotion(CameraMotion const& camera) {
  AffineTm const toView[] = {Converter::toAffineTm(camera.toView[0]), Converter::toAffineTm(camera.toView[1])};
  int const last = mSettings.segments;
  for (auto& [hash, object] : mObjects) {
    auto& [instance, onSurface, samples, lastSample] = object;
    if (!instance || lastSample < 0) continue;
    // With 4 segments and an object last found at sample 2, samples 3 and 4 repeat its matrix.
    if (lastSample < last) storeSample(samples, lastSample, last, AffineTm(samples[lastSample]));
    if (mShowsVelocity) {
      ShutterMotion const ends{{samples[0], samples[last]}, {toView[0] * samples[0], toView[1] * samples[last]}};
      instance->setUserProperties({ShutterMotion::KEY}, {Any(ends)});
    }
    if (!mSettings.geometryBlur) continue;
    AnimatedType<AffineTm> motion(samples[0]);
    // Empties the samples, so the ends for velocity have to be read before this.
    motion.samples = std::move(samples);
    instance->setTransform(motion);
  }
}

BaseObject* AnimationPool::findCamera(BaseDocument& rendered) const {
  // The links lead from the camera in the rendered document to its copy. A camera without a record
  // falls back to the one in the clone's own render view.
  if (mLinks) {
    auto const pair = mLinks->records.forward.find(findSceneCamera(rendered));
    if (pair != mLinks->records.forward.end()) return static_cast<BaseObject*>(pair->second);
  }
  return findSceneCamera(*mDocument);
}

bool AnimationPool::evaluate(BaseTime const& target, BaseThread* thread) {
  auto const show = [&](BaseTime const& time) {
    mDocument->SetTime(time);
    bool const isShown = mDocument->ExecutePasses(thread, true, true, followsObjects(), mBuildFlags);
    if (mIsInteractive) numberGenerated(*mDocument);
    return isShown;
  };
  // Whole frames lie between a later time and the present one; an earlier time is reached from the frame before it.
  int const fps = mDocument->GetFps();
  BaseTime const present = mDocument->GetTime(), frame(1, fps);
  // From frame 10 to 12.5 this shows 11 and 12 and then the target. For a target of exactly 12 the
  // loop stops after 11, so that no time is evaluated twice.
  if (target - present >= frame) {
    for (BaseTime step = BaseTime(present).Quantize(fps) + frame; step < target; step = step + frame)
      if (!show(step)) return false;
  } else if (target < present) {
    BaseTime const before = BaseTime(target).Quantize(fps);
    if (before < target && !show(before)) return false;
  }
  return show(target);
}

void AnimationPool::recordObjects(int sample) {
  RayObjectHasher().forEachObject(*mDocument, [&](Hash hash, BaseObject& object, Matrix const& toWorld) {
    auto const entry = mObjects.find(hash);
    // Skips what was not registered and what shares its hash with another object.
    if (entry == mObjects.end() || !entry->second.instance) return;
    auto& [instance, onSurface, samples, lastSample] = entry->second;
    BaseObject* const surface = onSurface ? Hair::getSurface(object) : nullptr;
    // Hair goes where its surface is now. If the surface is not found, the object's own matrix
    // serves.
    Matrix const place = surface ? surface->GetMg() * *onSurface : object.GetMg();
    // Changes the size only at the first sample of an object; later calls keep what is stored.
    samples.resize(mSettings.segments + 1);
    storeSample(samples, lastSample, sample, Converter::toAffineTm(toWorld * place));
  });
}

}
