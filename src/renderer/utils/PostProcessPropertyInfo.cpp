/*
 * Carries post-process settings between the host's containers and the core's properties, driven by
 * a table of entries. Storing reads the present value first, through the same conversion, and
 * writes only what differs. Ids below 1 are ignored in both directions. Shutter and render regions
 * have conversions of their own.
 */
#include "cinema/BaseDocument.h"
#include "kestal/MainThread.h"
#include "nubrixcore/SettingIds.h"
#include "renderer/RenderParameters.h"
#include "renderer/utils/CameraPostProcessing.h"
#include "renderer/utils/RenderSettingSynchronizer.h"
#include "tags/CameraParameters.h"

namespace Kestal::Nubrix {

namespace {

enum Group {
  None = 0,
  Exposure = 1,
  ToneMapping = 2,
  Vignette = 4,
  BloomGlare = 8,
  WhiteBalance = 16,
  Sharpening = 32
};
using enum PostProcessPropertyInfo::Kind;
namespace Node = RenderParameters;
namespace Tag = CameraTagParameter;
constexpr PostProcessPropertyInfo postProcessProperties[] = {
#include "renderer/utils/PostProcessProperties.inc"
};
// Compilation stops when an entry is added or dropped and this count is not changed with it.
static_assert(std::size(postProcessProperties) == 82);

}

ArrayView<PostProcessPropertyInfo const> PostProcessPropertyInfo::getProperties() { return postProcessProperties; }

Property PostProcessPropertyInfo::getDefaultValue() const {
  PropertyDescriptor const* descriptor = PropertyDescriptor::get(coreId);
  return descriptor ? descriptor->defaultValue : Property();
}

void PostProcessPropertyInfo::updateProperty(int id, ConstContainerWrapper container, Property& value) const {
  if (id < 1) return;
  if (coreId == Setting::Shutter) {  // the host keeps the exposure time, the core its reciprocal
    // The -1 stands for a missing entry, which leaves the value alone. Times below 0.001 count as
    // 0.001: 0.02 gives 50, and 0 gives 1000.
    double const time = container->GetFloat(id, -1);
    if (time >= 0) value = float(1 / std::max(time, 0.001));
  } else if (coreId == Setting::RenderRegions) {
    value = reinterpretVec2Array(id, container, type);
  } else if (container->GetType(id) != DataType::None) {
    value = reinterpret<Property>(container->GetData(id), type);
  }
  // Where the container had nothing, the caller's value stays, and only an empty one becomes the
  // default. That is empty too when the core has no descriptor for the id.
  if (value.getType() == PropertyType::Empty) value = getDefaultValue();
}

void PostProcessPropertyInfo::storeProperty(int id, Property const& value, BaseList2D& node) const {
  if (id < 1) return;
  Property present;
  // It starts out empty, so where the node has nothing it becomes the default, and storing that
  // default writes nothing.
  updateProperty(id, node.GetDataInstance(), present);
  if (value == present) return;  // the user's own number stays, with all its digits
  switch (coreId) {
    case Setting::Shutter:
      // The reverse of the reading: 50 is stored as 0.02. The lower limit keeps 0 from being a
      // divisor and stores it as 1000.
      node.SetParameter(DescID(id), Float(1 / std::max(value.toFloat(), 0.001f)));
      break;
    case Setting::RenderRegions:
      // This must come before the parameter is set, since it compares with the points that are
      // then replaced.
      if (renderRegionsChanged(value, ContainerWrapper(&node), id))
        executeInMainThread(
            [] {
              if (BaseDocument* document = GetActiveDocument()) document->SetChanged();
            },
            MainThreadFlag::Deferred);
      node.SetParameter(DescID(id), GeData(reinterpretVec2Array(value)));
      break;
    default:
      node.SetParameter(DescID(id), reinterpret<GeData>(value, coreId == Setting::LutFile ? DataType::Filename : -1));
      // The two kinds of exposure are switched on, never off: each ends the other.
      if (id == RenderParameters::PhotographicExposure && !value.toBool())
        node.SetParameter(DescID(RenderParameters::SimpleExposure), true);
  }
}

bool PostProcessPropertyInfo::renderRegionsChanged(Property const& value, ContainerWrapper const& container,
                                                   int id) const {
  // Without a stored container there is nothing to compare with, and the answer is no.
  BaseContainer const* stored = container ? container->FindContainer(id) : nullptr;
  if (!stored) return false;
  ArrayView<Vector2 const> const points = value.toVec2Array();
  // Entry 0 holds the number of points, so point i stands at i + 1.
  if (stored->GetInt32(0) != int(points.size())) return true;
  if (points.size() <= 4) return false;
  for (int i = 0; i < int(points.size()); ++i) {
    ::Vector const former = stored->GetVector(i + 1);
    if (former.x != points[i].x || former.y != points[i].y) return true;
  }
  return false;
}

}
