/*
 * Groups a sample interpolation with the two paths it applies to, so that all three are stored,
 * compared and observed as properties of one object.
 */
#pragma once

#include "dataobjects/DataObject.h"
#include "kestal/Path.h"
#include "kestal/SampleInterpolation.h"

namespace Kestal {
// two paths blend by the interpolation's amount
struct SampleInterpolationWithPaths : DataObject<SampleInterpolationWithPaths> {
  Property<SampleInterpolation> value{"value"};
  Property<Io::Path> firstSamplePath{"firstSamplePath"};
  Property<Io::Path> secondSamplePath{"secondSamplePath"};
};
}
