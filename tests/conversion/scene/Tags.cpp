// What conversions know of tags, and what becomes of them.
#include "conversion/scene/ConversionTest.h"
#include "conversion/scene/definitions/lights/NubrixSun.h"
#include "conversion/scene/definitions/objects/CinemaCamera.h"
#include "conversion/scene/definitions/tags/CinemaCompositingTag.h"
#include "conversion/scene/definitions/tags/NubrixCameraTag.h"
#include "conversion/scene/definitions/tags/NubrixCompositingTag.h"
#include "conversion/scene/definitions/tags/NubrixSkyTag.h"
#include "conversion/scene/definitions/tags/TargetTag.h"
#include "conversion/scene/definitions/tags/TarvCameraTag.h"
#include "conversion/scene/definitions/tags/TarvCompositingTag.h"
#include "conversion/scene/definitions/tags/TarvLightTag.h"
#include "conversion/scene/definitions/tags/TextureTag.h"

using namespace Conversion::Tags;

namespace {
class ForeignTags : public ConversionTest {};
}

TEST_F(ForeignTags, HaveTheValuesOfNewNodes) {
  using Ids = std::set<Int32>;
  EXPECT_EQ(getDifferences<Tarv::LightTag>(), Ids{});
  EXPECT_EQ(getDifferences<Cinema::TextureTag>(), Ids{});
  EXPECT_EQ(getDifferences<Cinema::TargetTag>(), Ids{});
  EXPECT_EQ(getDifferences<Nubrix::CompositingTag>(), Ids{});
  EXPECT_EQ(getDifferences<Nubrix::SkyTag>(), Ids{});
  EXPECT_EQ(getDifferences<Tarv::CameraTag>(), Ids{});
  EXPECT_EQ(getDifferences<Tarv::CompositingTag>(), Ids{});
  EXPECT_EQ(getDifferences<Cinema::CompositingTag>(), Ids{});
  EXPECT_EQ(getDifferences<Nubrix::CameraTag>(), Ids{});
  EXPECT_EQ(getDifferences<Conversion::Lights::Nubrix::Sun>(), Ids{});
  EXPECT_EQ(getDifferences<Conversion::Objects::Cinema::Camera>(), Ids{});
}
