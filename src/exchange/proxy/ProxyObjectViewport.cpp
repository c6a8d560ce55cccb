// What the viewport shows of a proxy, and the jobs that load it.
#include <algorithm>
#include <cmath>

#include "cinema/BaseDocument.h"
#include "cinema/BaseDraw.h"
#include "cinema/C4DThread.h"
#include "cinema/MainLoop.h"
#include "cinema/NodeTypes.h"
#include "exchange/ViewportDisplay.h"
#include "exchange/proxy/ProxyImporter.h"
#include "exchange/proxy/ProxyObject.h"
#include "exchange/proxy/ProxyParameters.h"
#include "utils/DocumentUtils.h"

namespace Kestal::Nubrix {

using namespace ProxyParameter;

namespace {

// Keeps the viewport's picture of a proxy in step with its file, the document's time and the
// chosen display. Each evaluation by the host goes through updateCache, which finds the file and
// the sample, drops what belonged to another sample and starts the jobs that the display needs. On
// the main thread none of this waits for a job: a box stands in, and a finished job calls for a
// redraw, whose evaluation picks up the result. What is to be seen hangs below the cache root,
// except points, which Draw paints itself. The choice of sample, the scale and loadTimeStep also
// serve renders.
void redraw() { EventAdd(); }

Pos mix(Pos const& a, Pos const& b, float amount) { return a * (1 - amount) + b * amount; }

}

// --- Which part of which file

SampleInterpolation ProxyObject::calculateSampleInterpolation(ConstContainerWrapper const& parameters,
                                                              Io::IMesh const& mesh, BaseDocument* document) {
  constexpr double MICROSECONDS = 1e6;
  if (!document || !parameters) return {};
  int const count = mesh.getAnimationSnapshotCount();
  double const step = double(mesh.getTimePerAnimationSnapshot()) / MICROSECONDS;
  double const speed = parameters->GetFloat(AnimationSpeed, 1);
  // A still mesh, a stopped clock or a step that can't be divided by all come down to the first
  // sample.
  if (count < 2 || step <= 0 || speed == 0 || !parameters->GetBool(Animate, true)) return SampleInterpolation(0);

  double const frame = document->GetFps() > 0 ? 1.0 / document->GetFps() : 0;
  // The offset counts frames of the document and isn't affected by the speed, which multiplies
  // only the time after the start. At 25 frames per second an offset of 10 delays the start by 0.4
  // s; at 1 s, with steps of 0.04 s, that gives sample 15.
  double const start =
      parameters->GetFloat(AnimationOffset) * frame + double(mesh.getAnimationTimeStart()) / MICROSECONDS;
  double const exact = (document->GetTime().Get() - start) * speed / step;
  // Files tell the step in whole microseconds, cut off. Where that matters, a sample that is all but met is the one:
  // else the last one would lie outside the range, and of meshes with a changing topology the one before would show.
  double const rounding = std::min(0.25, 1e-3 + std::abs(exact) / double(mesh.getTimePerAnimationSnapshot()));
  double const nearest = std::round(exact);
  float const sample = float(std::abs(exact - nearest) < rounding ? nearest : exact);
  constexpr int LOOP = 2;
  int const mode = parameters->GetInt32(AnimationMode, LOOP);
  // A mode outside 0 to 3 counts as LOOP.
  return SampleInterpolation::calculate(sample, count, mode >= 0 && mode <= 3 ? mode : LOOP);
}

float ProxyObject::getScale(Io::IMesh const& mesh, BaseDocument* document) {
  double const unitsPerMm = mesh.getScale() != 0 ? mesh.getScale() : 1;
  // Dividing by the file's units per mm gives mm, and dividing by the mm in a document unit gives
  // document units. A file with 1 unit per mm in a document of centimetres is scaled by 1 / 1 / 10
  // = 0.1.
  double const scale = 1 / unitsPerMm / getDocumentToMmUnitScale(document);
  constexpr double ROUNDING = 1e-6;  // of the file's number: a mesh of the same unit stays exactly as it is
  return std::abs(scale - 1) < ROUNDING ? 1 : float(scale);
}

void ProxyObject::reloadMeshFile(Io::Path const& path) {
  if (path.empty()) {
    mMeshFile = {};
  } else {
    bool const isOld = mMeshFile && mMeshFile.isFinishedWithValue() && mMeshFile.get()->needsReload;
    // The same path keeps its future, also while it is loading or after it has failed, so
    // evaluations don't start the job over and over. Only a loaded file that is marked for
    // reloading is asked for again.
    if (path == mCurrentPath && mMeshFile && !isOld) return;
    auto load = [path] {
      auto data = makeSharedPtr<MeshFileData>();
      data->file = Io::IMeshFile::create(path);
      return data;
    };
    // The job may run after this call has ended, hence its own copy of the path.
    mMeshFile = mMeshFileLoader->getOrStart(path, load, &redraw);
  }
  mCurrentPath = path;
}

void ProxyObject::updateCache(BaseObject& object, bool isShown) {
  BaseDocument* const document = object.GetDocument();
  BaseContainer const& parameters = *object.GetDataInstance();
  reloadMeshFile(getProxyFilePath(document, parameters.GetFilename(File)));
  // Off the main thread the result is needed within this very evaluation, as a later redraw
  // wouldn't help it.
  if (mMeshFile && !GeIsMainThread()) mMeshFile.getTask()->wait();
  if (mMeshFile && !mMeshFile.isDone()) return;  // what was there stays meanwhile

  Sample sample;
  if (mMeshFile && mMeshFile.isFinishedWithValue()) sample.data = mMeshFile.get();
  if (Io::IMeshFile const* const file = sample.getFile()) {
    sample.interpolation = calculateSampleInterpolation(parameters, *file, document);
    sample.scale = getScale(*file, document);
  }
  // Everything in the cache derives from file, moment and scale, so a change in one of them
  // discards it as a whole, jobs' futures included. A file that failed to load gives an empty
  // sample and clears the cache likewise.
  if (!(sample == mSample)) {
    bool const isOtherFile = !(sample.data == mSample.data);
    mSample = std::move(sample);
    mCache = {};
    if (Io::IMeshFile const* const file = mSample.getFile())
      mCache.box = loadBoundingBox(*file, mSample.interpolation, mSample.scale);
    setBBoxSize(mCache.box);
    // Interactive renders look at counters only, and time moves none.
    object.SetDirty(Dirty::Cache | (isOtherFile ? Dirty::Description : 0));
  }
  // This stands outside the comparison because the display or KeepLoaded can change while the
  // sample stays the same.
  if (isShown && mSample.interpolation.isValid()) loadShownData(parameters);
}

// --- Jobs

void ProxyObject::loadShownData(BaseContainer const& parameters) {
  Int32 const display = parameters.GetInt32(Display, TaggedBox);
  bool const keepsAll = parameters.GetBool(KeepLoaded);
  // The jobs hold this pointer, which keeps the file open to them even if the proxy moves on to
  // another one.
  SharedPtr<MeshFileData> const data = mSample.data;
  ProxyFrameKey const key{mCurrentPath, mSample.interpolation, mSample.scale};

  if ((display == PointCloud || keepsAll) && !mCache.pointCloud) {
    auto load = [data, key] { return loadPointCloud(*data->file, key.interpolation, key.scale); };
    mCache.pointCloud = mPointCloudLoader->getOrStart(key, load, &redraw);
  }

  // Leaving the full mesh gives up the private copy in any case. With KeepLoaded the shared mesh
  // stays, so coming back costs a copy and no loading.
  if (display != FullMesh) {
    mCache.ownMeshCopy = {};
    mCache.ownMesh = nullptr;
    if (!keepsAll) mCache.sharedMesh = {};
  }
  if ((display == FullMesh || keepsAll) && !mCache.sharedMesh) {
    auto load = [data, key] {
      auto mesh = makeSharedPtr<SynchronizedPolygonObject>();
      mesh->object = loadPolygonObject(*data->file, key.interpolation, key.scale);
      return mesh;
    };
    mCache.sharedMesh = mPolygonObjectLoader->getOrStart(key, load, &redraw);
  }
}

BoundingBox<Pos> ProxyObject::loadBoundingBox(Io::IMesh const& mesh, SampleInterpolation const& interpolation,
                                              float scale) {
  // Stands in where the file has no finite box: one unit wide, resting on the ground.
  constexpr BoundingBox<Pos> UNIT{{-0.5f, 0, -0.5f}, {0.5f, 1, 0.5f}};
  if (!interpolation.isValid()) return UNIT;
  BoundingBox<Pos> const first = mesh.getAnimationSnapshotBBox(interpolation.firstSample());
  if (!first.isFinite()) return UNIT;
  BoundingBox<Pos> const second =
      interpolation.isInterpolated() ? mesh.getAnimationSnapshotBBox(*interpolation.secondSample()) : first;
  float const amount = second.isFinite() ? interpolation.amount() : 0;
  if (amount == 0) return {first.min * scale, first.max * scale};
  // The corners are blended first and scaled after. With min.x at -2 and -4, an amount of 0.25 and
  // a scale of 10, the result is -2.5 * 10 = -25.
  return {mix(first.min, second.min, amount) * scale, mix(first.max, second.max, amount) * scale};
}

bool ProxyObject::loadTimeStep(IMeshToIGeometryGroupLoader& loader, Io::IMesh const& mesh,
                               SampleInterpolation const& interpolation, float scale) {
  constexpr int SLOT = 0;
  int const first = interpolation.firstSample();
  if (!interpolation.isValid()) return false;
  // When the topology changes, vertices of two samples don't correspond and can't be blended, so
  // the earlier sample is shown unblended.
  if (!interpolation.isInterpolated() || mesh.hasChangingTopology())
    return loader.loadTimeStep(mesh, first, SLOT, scale);
  return loader.loadTimeStepWithBlending(mesh, first, *interpolation.secondSample(), SLOT, interpolation.amount(),
                                         scale);
}

NodePtr<PolygonObject> ProxyObject::loadPolygonObject(Io::IMesh const& mesh, SampleInterpolation const& interpolation,
                                                      float scale) {
  IMeshToIGeometryGroupLoader loader(1);
  if (!loadTimeStep(loader, mesh, interpolation, scale)) return nullptr;
  return Io::convertMeshToPolygonObject(loader.asSnapshot(0));
}

// The points lie at the same places of the mesh at both moments.
Stack<Pos> ProxyObject::loadPointCloud(Io::IMesh const& mesh, SampleInterpolation const& interpolation, float scale) {
  constexpr float ALL = 1;
  Stack<Pos> points, next;
  mesh.getPointCloud(interpolation.firstSample(), points, ALL);
  if (interpolation.isInterpolated() && !mesh.hasChangingTopology())
    mesh.getPointCloud(*interpolation.secondSample(), next, ALL);
  // Blending needs a partner for each point. If the second cloud wasn't read or differs in size,
  // the first is used alone, which also keeps next[i] within range.
  float const amount = next.size() == points.size() ? interpolation.amount() : 0;
  for (int i = 0; i < points.size(); ++i)
    points[i] = (amount > 0 ? mix(points[i], next[i], amount) : points[i]) * scale;
  return points;
}

void ProxyObject::tryCopyPrivatePolygonObjectFromShared() {
  // Works in two steps over several evaluations: the first call after the shared mesh has arrived
  // starts the copying, and a later one takes the result. Each proxy needs a copy of its own
  // because a node can hang in only one place of a scene.
  if (mCache.ownMesh || !mCache.sharedMesh || !mCache.sharedMesh.isFinishedWithValue()) return;
  if (!mCache.ownMeshCopy) {
    Function<SharedPtr<SynchronizedPolygonObject>()> copy = [shared = mCache.sharedMesh.get()] {
      auto own = makeSharedPtr<SynchronizedPolygonObject>();
      std::lock_guard copying(shared->lock);
      // Proxies of the same file may copy at the same time, so cloning happens under the lock. A
      // shared mesh without an object gives an empty copy, and the box stays in view.
      if (shared->object) own->object.reset(static_cast<PolygonObject*>(shared->object->GetClone(COPYFLAGS::None)));
      return own;
    };
    mCache.ownMeshCopy = startJob(*mPolygonObjectLoader->scheduler, TaskPriority::Normal, std::move(copy), &redraw);
  } else if (mCache.ownMeshCopy.isFinishedWithValue()) {
    mCache.ownMesh = std::move(mCache.ownMeshCopy.get()->object);
  }
}

// --- The host

BaseObject* ProxyObject::GetVirtualObjects(BaseObject* object, HierarchyHelp* help) {
  if (!object) return nullptr;
  bool const isShown = ViewportDisplay::isForViews(help);  // renders see the root alone
  updateCache(*object, isShown);
  if (!isShown) return mCacheRoot.get();

  // The box serves both box displays, so the tag comes off first and goes back on for TaggedBox
  // alone.
  mDisplayTag->Remove();
  switch (object->GetDataInstance()->GetInt32(Display, TaggedBox)) {
    case TaggedBox:
      mBox->InsertTag(mDisplayTag.get());
      show(mBox.get());
      break;
    case PointCloud: {
      bool const hasPoints =
          mCache.pointCloud && mCache.pointCloud.isFinishedWithValue() && !mCache.pointCloud.get().empty();
      // Nothing may hang below the root once the points are there, as Draw takes an empty root for
      // its sign to paint them.
      show(hasPoints ? nullptr : mBox.get());
      break;
    }
    case FullMesh:
      tryCopyPrivatePolygonObjectFromShared();
      show(mCache.ownMesh ? mCache.ownMesh.get() : mBox.get());
      break;
    case Box:
      show(mBox.get());
      break;
    default:
      show(nullptr);
  }
  return mCacheRoot.get();
}

// In the viewport only. Null: nothing.
void ProxyObject::show(BaseObject* shown) {
  constexpr Int32 OFF = 1;
  BaseObject* const former = mCacheRoot->GetDown();
  // Leaving an unchanged child in place spares the tree a needless removal and insertion at every
  // evaluation.
  if (former == shown) return;
  if (former) former->Remove();
  if (!shown) return;
  shown->SetRenderMode(OFF);
  shown->InsertUnder(mCacheRoot.get());
}

void ProxyObject::setBBoxSize(BoundingBox<Pos> const& box) {
  constexpr Int32 SIZE = 1100;
  bool const hasSize = box.isFinite() && box.min.x <= box.max.x && box.min.y <= box.max.y && box.min.z <= box.max.z;
  ::Vector const low = vectorCast<::Vector>(box.min), high = vectorCast<::Vector>(box.max);
  mBox->GetDataInstance()->SetVector(SIZE, hasSize ? high - low : ::Vector());
  // The position is the middle of the box. Corners (-0.5, 0, -0.5) and (0.5, 1, 0.5) give size (1,
  // 1, 1) at (0, 0.5, 0); an empty or infinite box shrinks to nothing at the origin.
  mBox->SetRelPos(hasSize ? (low + high) * 0.5 : ::Vector());
}

void ProxyObject::GetDimension(BaseObject*, ::Vector* centre, ::Vector* radius) {
  ViewportDisplay::getDimension(mCache.box, centre, radius);
}

Int32 ProxyObject::Draw(BaseObject* object, Int32 pass, BaseDraw* view, BaseDrawHelp* help) {
  constexpr Float POINT_SIZE = 5;
  BaseContainer const* const parameters = object ? object->GetDataInstance() : nullptr;
  bool const isCloud = parameters && parameters->GetInt32(Display, TaggedBox) == PointCloud && !mCacheRoot->GetDown();
  if (pass == DrawPass::Object && view && isCloud && mCache.pointCloud && mCache.pointCloud.isFinishedWithValue()) {
    Stack<Pos> const& points = mCache.pointCloud.get();
    int const share = int(parameters->GetFloat(PointShare) * points.size());
    ObjectColorProperties colour;
    object->GetColorProperties(&colour);
    view->UsePen(colour.colour);
    // At least one point is drawn however small the share, and never more than there are: 0.25 of
    // 2000 points gives 500, 0.001 of 500 gives 1. Taking the minimum last makes an empty cloud
    // come out as 0.
    ViewportDisplay::drawPoints(*view, *object, points, std::min(std::max(share, 1), points.size()), POINT_SIZE);
  }
  return ObjectData::Draw(object, pass, view, help);
}

}
