#include "materials/maps/TextureSteps.h"

#include <cmath>

namespace Kestal::Nubrix {

namespace {

enum Projection : int { Spherical = 0, Cylindrical = 1, Uvw = 6 };

bool project(ShaderMapper const& mapper, ::Vector const& step, ::Vector& uvw) {
  VolumeData const* const vd = mapper.getVolumeData();
  return vd && vd->ProjectPoint(mapper.getTexData(), mapper.getHitId(), mapper.getPosition() + step,
                                mapper.getChannelData().normal, uvw);
}

}

TextureSteps::TextureSteps(IShadeContext const& context, ShaderMapper const& mapper) : mMapper(mapper) {
  TexData const* const texData = mapper.getTexData();
  if (!texData) return;
  if (texData->projection != Uvw) {
    mIsKnown = project(mapper, {}, mStart);
    return;
  }
  Optional<StaticArray<Pos, 3>> const vertices = context.getTriangleVertices();
  Optional<StaticArray<Pos, 3>> const uvws = context.getTriangleUvws(getUvwSet(*texData));
  if (!vertices || !uvws) return;
  mIsKnown = mIsTriangle = true;
  for (int i = 0; i < 3; ++i) mUvws[i] = vectorCast<::Vector>((*uvws)[i]);
  ::Vector const last = vectorCast<::Vector>((*vertices)[2]);
  ::Vector const a = vectorCast<::Vector>((*vertices)[0]) - last, b = vectorCast<::Vector>((*vertices)[1]) - last;
  mAcrossB = a - b * (Dot(a, b) / b.GetSquaredLength());
  mAcrossA = b - a * (Dot(a, b) / a.GetSquaredLength());
}

::Vector TextureSteps::get(::Vector const& step) const {
  if (!mIsKnown) return {};
  TexData const& texData = *mMapper.getTexData();
  if (mIsTriangle) {
    double const first = Dot(step, mAcrossB) / mAcrossB.GetSquaredLength(),
                 second = Dot(step, mAcrossA) / mAcrossA.GetSquaredLength();
    ::Vector const change = mUvws[0] * first + mUvws[1] * second - mUvws[2] * (first + second);
    auto scale = [](double value, double length) { return length != 0 ? value / length : 0; };
    return {scale(change.x, texData.lenx), scale(change.y, texData.leny), 0};
  }
  ::Vector change;
  if (!project(mMapper, step, change)) return {};
  change = change - mStart;
  // Where a texture closes around the object, it begins again.
  if ((texData.projection == Spherical || texData.projection == Cylindrical) && texData.lenx != 0)
    change.x -= std::round(change.x * texData.lenx) / texData.lenx;
  return change;
}

}
