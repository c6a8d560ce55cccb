// What the viewport shows of a volume, and the jobs that sample it.
#include <algorithm>

#include "cinema/BaseDocument.h"
#include "cinema/BaseDraw.h"
#include "cinema/C4DThread.h"
#include "cinema/MainLoop.h"
#include "cinema/NodeMessages.h"
#include "exchange/ViewportDisplay.h"
#include "exchange/volumegrid/VolumeGridObject.h"
#include "exchange/volumegrid/VolumeGridParameters.h"
#include "nubrixcore/VolumeGridPreviewPointSampler.h"
#include "utils/Converter.h"

namespace Kestal::Nubrix {

using namespace VolumeGridParameter;

// The paths count as well as the value: the same place between two samples means another picture
// once the files differ.
static bool areEqual(SampleInterpolationWithPaths const& a, SampleInterpolationWithPaths const& b) {
  return a.value.get() == b.value.get() && a.firstSamplePath.get() == b.firstSamplePath.get() &&
         a.secondSamplePath.get() == b.secondSamplePath.get();
}

// --- Points

bool VolumePointCloudKey::operator==(VolumePointCloudKey const& other) const {
  // Compares what the media hold and not the holders, so that media built separately from equal
  // settings still find the same job.
  auto const &a = medium->data, &b = other.medium->data;
  return density == other.density && a.emission.get() == b.emission.get() && a.absorption.get() == b.absorption.get() &&
         a.scattering.get() == b.scattering.get() && a.emissionTemperature.get() == b.emissionTemperature.get() &&
         a.flipYz.get() == b.flipYz.get() && areEqual(interpolation, other.interpolation);
}

// Leaves out density, temperature and flipYz, which operator== does compare. Keys that differ in
// these alone share a hash and are told apart there. The reverse would break lookups: whatever is
// added here must also be compared there.
uint64_t VolumePointCloudKey::getHash() const {
  auto const& data = medium->data;
  SampleInterpolation const sample = interpolation.value.get();
  HashBuilder hash;
  hash.add(Nubrix::getHash(data.emission.get())).add(Nubrix::getHash(data.absorption.get()));
  hash.add(Nubrix::getHash(data.scattering.get())).add(std::hash<SampleInterpolation>()(sample));
  for (Io::Path const& path : {interpolation.firstSamplePath.get(), interpolation.secondSamplePath.get()})
    hash.add(std::hash<Io::Path>()(path));
  return hash.value;
}

// Runs as a background job and therefore works from the key alone, without the object. Smoke and
// glow are sampled in passes of their own, each with a fixed seed, so the same key starts from the
// same seeds. Two points give two positions and six color parts, those of point i beginning at 3 *
// i.
VolumeGridObject::PointCloudData VolumeGridObject::PointCloudData::generate(VolumePointCloudKey const& key) {
  constexpr uint32_t SMOKE_SEED = 7911, GLOW_SEED = 57005;
  PointCloudData cloud;
  if (key.interpolation.firstSamplePath.get().empty()) return cloud;
  auto const& data = key.medium->data;
  VolumeGridPreviewPointSampler sampler;
  Stack<VolumeGridPreviewPointSampler::Point> points;
  sampler.samplePoints(key.medium, data.absorption.get(), data.scattering.get(), key.interpolation, key.box,
                       key.density, SMOKE_SEED, points);
  sampler.reset();
  sampler.samplePoints(key.medium, data.emission.get(), data.emission.get(), key.interpolation, key.box, key.density,
                       GLOW_SEED, points);
  for (auto const& [position, color] : points) {
    cloud.positions.push_back(position);
    for (float const part : {color.r, color.g, color.b}) cloud.colors.push_back(part);
  }
  return cloud;
}

// Forgetting the pending job, too, keeps updateCache from showing its result later.
void VolumeGridObject::FrameCache::invalidatePointCloud() {
  shownCloud = pendingCloud = {};
  needsNextCloud = false;
}

void VolumeGridObject::generatePointCloud(EntityHolder<VolumeGridMediumParams> const& medium) {
  // Interpolation and box come from the cache, so updateCache has to store both before a cloud is
  // asked for.
  VolumePointCloudKey const key{medium, mFrameCache.interpolation, mFrameCache.box,
                                float(getObject()->GetDataInstance()->GetFloat(PointDensity))};
  // The job holds a copy of the key because it can outlive this call. EventAdd then has the host
  // refresh, which gives updateCache its chance to take over the finished cloud.
  mFrameCache.pendingCloud = mPointCloudLoader->getOrStart(
      key, [key] { return PointCloudData::generate(key); }, [] { EventAdd(); });
  mFrameCache.needsNextCloud = false;
}

// One cloud at a time: who scrubs fast sees the next one of where he has come to.
void VolumeGridObject::updatePointCloud(EntityHolder<VolumeGridMediumParams> const& medium) {
  if (!previewModeIsPointCloud()) return mFrameCache.invalidatePointCloud();
  // While the cloud of frame 10 is being sampled, passing frames 11 to 15 only sets the flag. When
  // it is done, one job follows for the frame that the cache holds by then.
  if (mFrameCache.pendingCloud)
    mFrameCache.needsNextCloud = true;
  else
    generatePointCloud(medium);
}

// --- One frame

void VolumeGridObject::updateCache(BaseObject& object, bool isShown) {
  BaseDocument* const document = object.GetDocument();
  // Only the main thread does not wait, as that would freeze the interface. It gets null until the
  // grids are there.
  OpenVdbGridSet const* const grids = getLoadedGridsAndUpdate(!GeIsMainThread());
  FrameCache& cache = mFrameCache;
  // Has to come before the early return below: when time stands still, nothing else would bring a
  // finished cloud into view. Emptying pendingCloud also makes room for the next job.
  if (cache.pendingCloud && cache.pendingCloud.isDone()) {
    cache.shownCloud = std::exchange(cache.pendingCloud, {});
    if (cache.needsNextCloud) generatePointCloud(getMediumParamsForPreview(document));
  }

  SampleInterpolationWithPaths const interpolation = getSampleInterpolationWithPaths(document);
  Shutter const shutter = getShutter(document);
  // The cache starts out invalid, so the first call gets past this even if frame and shutter equal
  // the defaults.
  if (!cache.isInvalid && areEqual(interpolation, cache.interpolation) && shutter == cache.shutter) return;
  cache.interpolation = interpolation;
  cache.shutter = shutter;
  // Without grids the cache stays invalid, and the next call tries again although the frame is the
  // same.
  cache.isInvalid = !grids;
  cache.box = {};
  if (!grids) {
    cache.information = "Loading info from VDB files...";
    return setBBoxSize(cache.box);
  }

  auto const medium = getMediumParamsForPreview(document);
  // Views ask for the extent with a closed shutter, and only renders pass on the real one.
  cache.box = getReach(document, *grids, *medium, isShown ? Shutter() : shutter);
  setBBoxSize(cache.box);
  // Interactive renders look at counters only, and neither time nor the shutter moves one.
  object.SetDirty(Dirty::Cache);
  if (!isShown) return;
  String const error = mSequence.getErrorMessage();
  Converter::ConvertString((error.empty() ? String() : error + L"\n") + grids->getInfoString(medium->data),
                           cache.information);
  // Comes last, since the key of the cloud is read from the interpolation and box stored above.
  updatePointCloud(medium);
}

// A box that is inverted or not finite puts all corners at the origin; a flat one is kept. The
// bits of the index choose the side: point 5 has bits 1 and 4 and gets low x, high y and low z.
// The cube's polygons refer to points by index, so this order must stay.
void VolumeGridObject::setBBoxSize(BoundingBox<Pos> const& box) {
  bool const hasSize = box.isFinite() && box.min.x <= box.max.x && box.min.y <= box.max.y && box.min.z <= box.max.z;
  Pos const low = hasSize ? box.min : Pos(), high = hasSize ? box.max : Pos();
  bool isChanged = false;
  for (int i = 0; i < mCube->GetPointCount(); ++i) {
    ::Vector const corner(i & 1 ? low.x : high.x, i & 2 ? low.y : high.y, i & 4 ? low.z : high.z);
    // Corners are compared first, so that a volume at rest does not report new geometry at every
    // evaluation.
    if (mCube->GetPoints()[i] == corner) continue;
    mCube->EditPoints()[i] = corner;
    isChanged = true;
  }
  if (isChanged) mCube->Message(NodeMessage::GeometryChanged);
}

// --- The host

BaseObject* VolumeGridObject::GetVirtualObjects(BaseObject* object, HierarchyHelp* help) {
  if (!object) return nullptr;
  bool const isShown = ViewportDisplay::isForViews(help);  // renders see the cube alone
  updateCache(*object, isShown);
  // The tag is inserted once; from then on it has an object.
  if (isShown && !mDisplayTag->GetObject()) mCube->InsertTag(mDisplayTag.get());  // smoke hides nothing
  return mCube.get();
}

// Answers from the last updateCache and evaluates nothing itself.
void VolumeGridObject::GetDimension(BaseObject*, ::Vector* centre, ::Vector* radius) {
  ViewportDisplay::getDimension(mFrameCache.box, centre, radius);
}

Int32 VolumeGridObject::Draw(BaseObject* object, Int32 pass, BaseDraw* view, BaseDrawHelp* help) {
  constexpr Float POINT_SIZE = 2;
  SharedFuture<PointCloudData> const& cloud = mFrameCache.shownCloud;
  // A job that failed is done but has no value, and then no points are drawn. While a new cloud is
  // pending, the earlier one stays in view.
  if (pass == DrawPass::Object && view && object && previewModeIsPointCloud() && cloud && cloud.isFinishedWithValue()) {
    auto const& [positions, colors] = cloud.get();
    ViewportDisplay::drawPoints(*view, *object, positions, positions.size(), POINT_SIZE, colors.data());
  }
  return ObjectData::Draw(object, pass, view, help);
}

}
