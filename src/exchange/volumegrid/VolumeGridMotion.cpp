// What a volume does while the shutter of a render is open.
#include <algorithm>
#include <cmath>

#include "cinema/BaseDocument.h"
#include "cinema/RenderData.h"
#include "exchange/volumegrid/VolumeGridObject.h"
#include "exchange/volumegrid/VolumeGridParameters.h"
#include "kestal/FileUtils.h"
#include "renderer/RenderParameters.h"
#include "renderer/RenderVP.h"
#include "renderer/utils/CameraHandler.h"

namespace Kestal::Nubrix {

using namespace VolumeGridParameter;

// As for all objects: around the time of the frame, or so many frames earlier.
VolumeGridObject::Shutter VolumeGridObject::getShutter(BaseDocument* document) const {
  BaseContainer const& parameters = *getObject()->GetDataInstance();
  BaseVideoPost* const renderer = document ? RenderVP::find(document) : nullptr;
  Int32 const mode = parameters.GetInt32(MotionBlur);
  if (!renderer || mode == Disabled || (mode == VelocityBased && isHeld(*document))) return {};
  MotionBlurProperties const blur = CameraHandler::findMotionBlur(*document);
  if (!blur.geometryBlur || !(blur.shutter > 0)) return {};
  double const half = document->GetFps() / blur.shutter / 2;
  return {float(-blur.frameOffset - half), float(-blur.frameOffset + half),
          renderer->GetDataInstance()->GetBool(RenderParameters::InteractiveMotionBlur)};
}

bool VolumeGridObject::isHeld(BaseDocument& document) const {
  constexpr Int32 HOLD = 0;
  if (!plays() || getObject()->GetDataInstance()->GetInt32(AnimationMode) != HOLD) return false;
  FileSequence const& files = mSequence.getFiles().getSequence();
  float const index = getSampleIndex(document);
  return index < 0 || index > float(files[files.size() - 1].frame - files[0].frame);
}

// One after the other, from the last one before the shutter opens to the first one after it has closed. Files that are
// missing are passed over. Empty: what is shown does not change.
std::vector<VolumeGridObject::PassingFile> VolumeGridObject::findPassingFiles(BaseDocument* document,
                                                                              Shutter const& shutter) const {
  constexpr double MOST = 16;  // of fast ones, some stand for all
  FileSequence const& files = mSequence.getFiles().getSequence();
  BaseContainer const& parameters = *getObject()->GetDataInstance();
  double const speed = parameters.GetFloat(AnimationSpeed), offset = parameters.GetFloat(AnimationOffset);
  if (!shutter.isOpen() || parameters.GetInt32(MotionBlur) != Simple || !plays() || !(speed > 0)) return {};

  double const now = document->GetTime().GetFrame(document->GetFps());
  double const first = std::floor((now + shutter.start - offset) * speed),
               last = std::ceil((now + shutter.end - offset) * speed);
  double const step = std::max(std::ceil((last - first) / MOST), 1.0);
  std::vector<PassingFile> passing;
  for (double sample = first; sample < last + step; sample += step) {
    SampleInterpolation const shown = getSample(float(sample));
    Optional<FileSequence::Entry> const file =
        shown.isValid() ? files.lowerBound(shown.firstSample()) : Optional<FileSequence::Entry>();
    if (file && file->frame == shown.firstSample()) passing.push_back({float(sample / speed + offset - now), *file});
  }
  bool const isChange = std::ranges::any_of(
      passing, [&](PassingFile const& one) { return one.file.frame != passing.front().file.frame; });
  return isChange ? passing : std::vector<PassingFile>();
}

void VolumeGridObject::addMotion(VolumeGridMediumParams& medium, BaseDocument* document, Shutter const& shutter) const {
  auto& data = medium.data;
  VolumeGridMediumParams::MotionBlurInterval interval;
  interval.start = shutter.start;
  interval.end = shutter.end;
  data.motionBlurInterval = interval;
  bool const isShown = data.sampleInterpolation.get().value.get() == getSampleInterpolation(document);
  if (!isShown) return;  // the nearest file in place of a missing one
  Io::Path const folder = getDocumentPath();
  for (PassingFile const& passing : findPassingFiles(document, shutter)) {
    Io::Path const path = OpenVdbGridSet::resolveVdbPath(passing.file.path, folder);
    if (!Io::fileExists(path)) continue;
    data.passingFiles.appendItem(path);
    data.passingTimes.appendItem(passing.time);
  }
}

// The box of all that a picture shows of the volume.
BoundingBox<Pos> VolumeGridObject::getReach(BaseDocument* document, OpenVdbGridSet const& grids,
                                            VolumeGridMediumParams const& medium, Shutter const& shutter) {
  using Mode = VolumeGridMediumParams::MotionBlurMode;
  auto const& data = medium.data;
  BoundingBox<Pos> box = grids.getBox(data, data.sampleInterpolation.get().value.get());
  if (!shutter.isOpen()) return box;
  for (PassingFile const& passing : findPassingFiles(document, shutter)) {
    BoundingBox<Pos> const other = grids.getBox(data, SampleInterpolation(passing.file.frame));
    if (!other.isFinite()) continue;
    box.extend(other.min);
    box.extend(other.max);
  }

  // An even medium fills the box, whatever is in it.
  bool const isEven = data.absorption.get().enabled && data.absorption.get().grid.kind == 0;
  if (data.motionBlurMode.get() != Mode::VelocityBased || data.velocityGrid.get().empty()) return box;
  if (isEven || !box.isFinite()) return box;
  auto const exchange = [&](Pos const& p) { return data.flipYz.get() ? Pos(p.x, p.z, p.y) : p; };
  float const way = data.velocityScale.get() / data.inverseSpeed.get();
  SampleInterpolationWithPaths const files = data.sampleInterpolation.get();
  BoundingBox<Pos> const still{exchange(box.min), exchange(box.max)};
  mFrameCache.velocities.clear();
  for (Io::Path const& path : {files.firstSamplePath.get(), files.secondSamplePath.get()}) {
    if (path.empty()) continue;
    try {
      // Kept for the render, which reads the same.
      auto const& file = mFrameCache.velocities.emplace_back(
          makeSharedPtr<OpenVdbFile const>(path, Stack<String>{data.velocityGrid.get()}));
      BoundingBox<Pos> const reach = file->getReach(0, still, shutter.start * way, shutter.end * way);
      box.extend(exchange(reach.min));
      box.extend(exchange(reach.max));
    } catch (OpenVdbException const&) {}  // the render names the file
  }
  return box;
}

}
