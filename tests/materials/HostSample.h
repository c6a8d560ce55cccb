#pragma once

#include <gtest/gtest.h>

#include "cinema/BaseShader.h"
#include "cinema/ShaderSampling.h"
#include "cinema/VolumeData.h"
#include "utils/Converter.h"

// A shader as the host's own renders and previews sample it.
class HostSample {
 public:
  // Data, as opposed to colours for the eye, are taken as they are stored.
  HostSample(BaseShader* shader, BaseDocument* document, bool isData = false) : mShader(shader) {
    InitRenderStruct init(document);
    if (isData) init.colourProfile = 1;
    EXPECT_TRUE(shader && shader->InitRender(init) == InitRenderResult::Ok);
    mPoint->ray = &mRay;
    mTexture->matrix = MatrixScale({100, 100, 100});  // of a new texture tag
    mTexture->inverse = ~mTexture->matrix;
    mPoint->texData = mTexture;
  }
  ~HostSample() {
    if (mShader) mShader->FreeRender();
  }
  Kestal::Rgb at(Kestal::Pos const& uvw, Vector const& normal = {0, 0, 1}, Vector const& ray = {0, 0, 1}) {
    mRay.direction = ray;
    mPoint->position = {uvw.x, uvw.y, uvw.z};
    mPoint->normal = normal;
    ChannelData channel{};
    channel.position = mPoint->position;
    channel.normal = normal;
    channel.vd = mPoint;
    return mShader ? Converter::toRgb(mShader->Sample(&channel)) : Kestal::Rgb();
  }

 private:
  BaseShader* mShader;
  Ray mRay;
  AutoAlloc<VolumeData> mPoint;
  AutoAlloc<TexData> mTexture;
};

inline void expectNear(Kestal::Rgb const& actual, Kestal::Rgb const& expected, double tolerance = 1e-4) {
  EXPECT_NEAR(actual.r, expected.r, tolerance);
  EXPECT_NEAR(actual.g, expected.g, tolerance);
  EXPECT_NEAR(actual.b, expected.b, tolerance);
}
