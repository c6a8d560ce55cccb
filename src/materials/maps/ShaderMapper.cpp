/*
 * Sets the calling thread's shared shading state to one point and works out where textures lie
 * there. The constructor sets aside what an enclosing evaluation needs, fills the channel data and
 * looks up the texture data; the destructor puts the state back. In between, resolveTextureMapping
 * computes coordinates and leaves them in the channel data under a flag, so that a mapper nested
 * at the same point finds them. The methods for other spaces only convert the stored position.
 * Mappers of one thread must end in the reverse order of their making, as they do on the stack.
 */
#include "materials/maps/ShaderMapper.h"

#include <algorithm>
#include <cmath>

#include "nubrix/utils/InstanceData.h"
#include "renderer/MaterialPool.h"
#include "renderer/RenderSession.h"
#include "renderer/utils/C4DSky.h"
#include "utils/Converter.h"
#include "utils/TextureTagParameters.h"

namespace Kestal::Nubrix {

namespace {

enum DefaultTexData { ForObjects = 0, ForEnvironment = 1 };
using Flag = ObjectTexDataResolver::Flag;

// Projector shaders count from a number of their own.
int getProjection(TexData const& texData) {
  // A projector's 53 becomes 6 and its 47 becomes 0, while a 6 stays 6; after that both kinds
  // compare with the same constants.
  constexpr int FIRST_PROJECTOR = 47;
  return texData.projection >= FIRST_PROJECTOR ? texData.projection - FIRST_PROJECTOR : texData.projection;
}
// A texture of zero length gives the coordinate 0 instead of infinity or NaN.
double divide(double value, double length) { return length != 0 ? value / length : 0; }

TexData* getEnvironmentTexData(MaterialPool const& pool, IShadeContext const& context) {
  // The override wins over the sky of the session, and the pool's default comes last.
  if (C4DSky::mMappingOverride) return C4DSky::mMappingOverride;
  TexData* texData = pool.getSession() ? pool.getSession()->sky.getTexData(context.getRayType()) : nullptr;
  return texData ? texData : pool.getDefaultTexData(ForEnvironment).getTexData();
}

}

// All that shading at another point overwrites. A host shader may contain a map that traces rays, and the surfaces that
// these meet may have host shaders too.
struct ShaderMapper::OuterPoint {
  // Copies the objects themselves, not the pointers in the entry: nested shading writes into the
  // same objects.
  explicit OuterPoint(SharedMaterialTLS::SharedData const& entry) : resolver(*entry.resolver) {
    if (entry.volumeData) volumeData = *entry.volumeData;
    std::copy_n(entry.rays, 3, rays);
  }
  void restore(SharedMaterialTLS::SharedData const& entry) const {
    *entry.resolver = resolver;
    if (entry.volumeData) *entry.volumeData = volumeData;
    std::copy_n(rays, 3, entry.rays);
  }

  ObjectTexDataResolver resolver;
  VolumeData volumeData{};
  Ray rays[3];
};

// The order matters: the position decides whether the outer point is left, and that has to be
// saved before anything here writes to the resolver or the volume data.
ShaderMapper::ShaderMapper(MaterialPool& pool, IShadeContext const& context, VirtualTexData* virtualTexData,
                           MaterialMappingToAttach const* mapping)
    : mSlot(pool.getSharedTls().getCurrentThreadData()) {
  if (!mSlot) KESTAL_STOP();  // maps of a pool are sampled only while it renders
  mResolver = mSlot->resolver;
  mVolumeData = mSlot->volumeData;

  bool const isDirectional = virtualTexData && virtualTexData->isDirectional();
  int const hitType = context.getHitType();
  mHasVirtualTexData = virtualTexData;
  // A directional texture space makes even a surface point count as environment: the ray's
  // direction then takes the place of the position.
  mIsEnvironment = hitType == HitType::Environment || isDirectional;
  mPosition = mIsEnvironment ? vectorCast<::Vector>(context.getRay().direction)
                             : vectorCast<::Vector>(context.getWorldPosition());
  // At exactly the same position the enclosing evaluation's channel data and coordinates are used
  // again. At another one they would be wrong, so they are set aside and the flags cleared, which
  // makes prepareHit run below.
  if ((mResolver->flags & Flag::ChannelDataReady) && !(mResolver->position == mPosition)) leaveOuterPoint();
  if (mVolumeData) {
    // Needed when the point stays the same: there is no full copy then, and the destructor puts
    // back just these three.
    mOuterHitObject = mVolumeData->hitObject;
    mOuterHitId = mVolumeData->hit;
    mOuterTexData = mVolumeData->texData;
  }
  if (!(mResolver->flags & Flag::ChannelDataReady)) prepareHit(context, isDirectional);
  getChannelData().delta = {};

  // Texture data: of the mapping or the texture space that the caller asks for, else what applies at the point.
  InstanceData const* const instance = mIsEnvironment ? nullptr : InstanceData::get(context);
  // A mapping to attach goes before a texture space, but it takes effect only on an instance.
  if (mapping && instance) {
    instance->retrieveC4DHitInfo(context, mRayObject, mHitId);
    attachMapping(context, *mResolver, *mapping);
    mTexData = mResolver->active.texData;
  } else if (virtualTexData) {
    if (instance) instance->retrieveC4DHitInfo(context, mRayObject, mHitId);
    mTexData = virtualTexData->getTexData();
  } else if (mIsEnvironment) {
    mTexData = getEnvironmentTexData(pool, context);
  } else if (instance && hitType == HitType::PointInVolume) {
    // Inside a volume only the hit is looked up; the texture data stay null here and become the
    // pool's default below.
    instance->retrieveC4DHitInfo(context, mRayObject, mHitId);
  } else if (instance) {
    instance->retrieveC4DHitInfoAndTexData(context, *mResolver, mRayObject, mHitId, mTexData);
  }
  // An attached mapping without texture data keeps null, and resolveTextureMapping then answers
  // with the bare position.
  if (!mTexData && !mapping && !mIsEnvironment) mTexData = pool.getDefaultTexData(ForObjects).getTexData();
}

// After another point the full copy goes back. At the same point only the flags that this mapper
// set are cleared, so coordinates which the enclosing mapper resolved stay valid.
ShaderMapper::~ShaderMapper() {
  if (mOuterPoint) {
    mOuterPoint->restore(*mSlot);
    return;
  }
  mResolver->flags &= ~mSetFlags;
  if (!mVolumeData) return;
  mVolumeData->hitObject = mOuterHitObject;
  mVolumeData->hit = mOuterHitId;
  mVolumeData->texData = mOuterTexData;
}

void ShaderMapper::leaveOuterPoint() {
  // The copy has to be made before the next two lines change the resolver.
  mOuterPoint = makeAutoPtr<OuterPoint>(*mSlot);
  mResolver->flags &= Flag::IorQuery;   // whoever is asked for the answer does not ask again, wherever it shades
  mResolver->active = mResolver->next;  // from the texture tags that cover the new point
}

void ShaderMapper::prepareHit(IShadeContext const& context, bool isDirectional) {
  Dir normal = context.getRay().direction;
  if (context.getHitType() == HitType::Surface && !isDirectional) {
    normal = context.getNormal(NormalType::Host);
    // A NaN in x marks a host normal that is not there.
    if (std::isnan(normal.x)) normal = context.getNormal(NormalType::Shading);
    if (context.isBacksideHit()) normal = -normal;
  }
  getChannelData().normal = vectorCast<::Vector>(normal);

  // Position and flag belong together: a nested mapper compares its own position with this one as
  // soon as the flag is set.
  mResolver->position = mPosition;
  mResolver->flags |= Flag::ChannelDataReady;
  mSetFlags |= Flag::ChannelDataReady;
}

void ShaderMapper::locateOnScreen(IShadeContext const& context) const {
  if (!mVolumeData) return;
  // A direction has no place in the picture, so the point one step along it from the camera stands
  // in. Elsewhere the empty value leaves the point to the context.
  Optional<WorldPos> const seen =
      mIsEnvironment ? context.getCameraPosition() + vectorCast<WorldPos>(mPosition) : Optional<WorldPos>();
  // In an image 100 pixels high, y = 30 from the bottom is handed on as 70.
  Vector2 const pixel = context.unprojectPoint(seen);
  // The core counts pixels from the bottom, the host from the top.
  mVolumeData->SetScreenPosition(pixel.x, context.getImageSize().y - pixel.y);
}

// Static, so that it works on a resolver without a mapper; the constructor uses it too. Without an
// instance the resolver stays unchanged.
void ShaderMapper::attachMapping(IShadeContext const& context, ObjectTexDataResolver& resolver,
                                 MaterialMappingToAttach const& mapping) {
  InstanceData const* const instance = InstanceData::get(context);
  if (!instance) return;
  resolver.setActiveMapping(vectorCast<::Vector>(context.getWorldPosition()), mapping.mappingId, instance,
                            instance->getTexture(mapping.textureIndex));
}

// Takes the resolver as const and builds no mapper, so findPlaceOnMesh can look at the texture
// before it decides whether a mapper is needed.
TexData* ShaderMapper::resolveTexData(MaterialPool const& pool, IShadeContext const& context,
                                      ObjectTexDataResolver const& resolver) {
  if (context.getHitType() == HitType::Environment) return getEnvironmentTexData(pool, context);
  InstanceData const* const instance = InstanceData::get(context);
  return instance ? instance->getTexData(context, resolver) : pool.getDefaultTexData(ForObjects).getTexData();
}

ChannelData& ShaderMapper::getChannelData() const { return mResolver->channelData; }
RayObject* ShaderMapper::getHitObject() const { return mRayObject ? mRayObject->getRayObject() : nullptr; }

// --- texture coordinates ---

Pos ShaderMapper::storeCoordinates(::Vector const& uvw) {
  getChannelData().position = uvw;
  // The flag offers the coordinates to mappers nested at this point, and its note in mSetFlags
  // makes the destructor withdraw it.
  mResolver->flags |= Flag::MappingResolved;
  mSetFlags |= Flag::MappingResolved;
  return Converter::toPos(uvw);
}

// From 0 to 1 over the texture's first tile.
Pos ShaderMapper::storeCoordinates(double u, double v) {
  // With an offset of 0.25 and a length of 0.5, u = 0.5 becomes 0.5 and u = 0.75 becomes 1. The
  // texture data must not be null.
  return storeCoordinates({divide(u - mTexData->ox, mTexData->lenx), divide(v - mTexData->oy, mTexData->leny), 0});
}

// Only ray objects that the plug-in built itself have one; the host projects for its own.
Matrix44 const* ShaderMapper::findCameraMapping() const {
  if (getProjection(*mTexData) != TextureProjection::CameraMapping || !mRayObject) return nullptr;
  Matrix44 const& matrix = mRayObject->getCameraMappingMatrix(mTexData);
  // The matrix handed out for null means that there is none, so the addresses are compared and not
  // the contents.
  return &matrix == &mRayObject->getCameraMappingMatrix(nullptr) ? nullptr : &matrix;
}

Pos ShaderMapper::resolveTextureMapping(IShadeContext const& context) {
  if (!mTexData) return Converter::toPos(mPosition);
  ChannelData& channel = getChannelData();
  if (mResolver->flags & Flag::MappingResolved) {
    // Coordinates from the core are read afresh for this context and replace the stored ones,
    // without the texture's offset and length.
    if (mResolver->flags & Flag::UvwFromCore)
      channel.position = vectorCast<::Vector>(context.getUvw(getUvwSet(*mTexData)));
    return Converter::toPos(channel.position);
  }

  channel.textureFlags = mTexData->flags;
  int const projection = getProjection(*mTexData);
  if (!mIsEnvironment && projection == TextureProjection::Uvw) {
    Pos const uvw = context.getUvw(getUvwSet(*mTexData));
    return storeCoordinates(uvw.x, uvw.y);
  }
  if (Matrix44 const* camera = mIsEnvironment ? nullptr : findCameraMapping()) {
    Matrix44 const& m = *camera;
    // Multiplies one row of the matrix with the point; row 3 yields the divisor of the
    // perspective. On the axis rows 0 and 1 give 0, and the added 0.5 puts the point in the
    // middle.
    auto project = [&](int row) {
      return m.m[row][0] * mPosition.x + m.m[row][1] * mPosition.y + m.m[row][2] * mPosition.z + m.m[row][3];
    };
    return storeCoordinates(divide(project(0), project(3)) + 0.5, divide(project(1), project(3)) + 0.5);
  }

  // Has to come first, as the next branch reads the pixel that this call stores.
  if (projection == TextureProjection::Frontal) locateOnScreen(context);
  if (mIsEnvironment && projection == TextureProjection::Frontal && mVolumeData) {
    // Pixel 480 of 1920 gives u = 0.25 before the texture's offset and length.
    Pixel const size = context.getImageSize();  // the core's image, which the screen position was taken in
    return storeCoordinates(divide(mVolumeData->pixelX, size.x), divide(mVolumeData->pixelY, size.y));
  }
  ::Vector uvw;
  bool const isRound = projection == TextureProjection::Spherical || projection == TextureProjection::Cylindrical ||
                       projection == TextureProjection::ShrinkWrap || projection == TextureProjection::Uvw;
  if (mIsEnvironment && isRound) {
    // Works on a copy, because the mirroring below must not reach the texture data that other
    // evaluations use.
    TexData around = *mTexData;
    if (projection == TextureProjection::Uvw)
      around.projection = TextureProjection::Spherical;  // a sky has no coordinates of its own
    // The host lays pictures on balls, to be read from outside. Who stands in this one has to see them the other way
    // round.
    Matrix& toTexture = around.inverse;
    // Changing the sign of x in the offset and all axes turns each transformed point (x, y, z)
    // into (-x, y, z).
    for (::Vector* part : {&toTexture.offset, &toTexture.xAxis, &toTexture.yAxis, &toTexture.zAxis}) part->x = -part->x;
    if (mVolumeData) mVolumeData->ProjectPoint(&around, mHitId, mPosition, channel.normal, uvw);
    return storeCoordinates(uvw);
  }
  ::Vector point = mPosition;
  // In a texture space of its own the point goes to object space and shrinks: 100 units become 1.
  // Frontal is left out because it depends on the place in the picture.
  if (!mIsEnvironment && mHasVirtualTexData && projection != TextureProjection::Frontal) {
    constexpr double PROJECTOR_SCALE = 0.01;
    Pos const local = context.getWorldToObjectTm().transformPoint(Converter::toPos(mPosition));
    point = vectorCast<::Vector>(local) * PROJECTOR_SCALE;
  }
  if (mVolumeData) mVolumeData->ProjectPoint(mTexData, mHitId, point, channel.normal, uvw);
  return storeCoordinates(uvw);
}

// --- other spaces ---

static constexpr float CELLS_ACROSS = 10, CELLS_PER_UNIT = 0.1f;  // of a texture or picture; of the scene

// A point at 0.5 in the texture's space lies at 5 cells; without texture data the world position
// is used unscaled.
Pos ShaderMapper::resolveTextureSpaceMapping() const {
  return Converter::toPos(mTexData ? mTexData->inverse * mPosition * CELLS_ACROSS : mPosition);
}
// 50 units of the object's space make 5 cells.
Pos ShaderMapper::resolveObjectSpaceMapping(IShadeContext const& context) const {
  return context.getWorldToObjectTm().transformPoint(Converter::toPos(mPosition)) * CELLS_PER_UNIT;
}
Pos ShaderMapper::resolveWorldSpaceMapping() const { return Converter::toPos(mPosition * CELLS_PER_UNIT); }
Pos ShaderMapper::resolveCameraSpaceMapping(IShadeContext const& context) const {
  return context.getWorldToCameraTm().transformPoint(Converter::toPos(mPosition)) * CELLS_ACROSS;
}
Pos ShaderMapper::resolveScreenSpaceMapping(IShadeContext const& context) const {
  if (!mVolumeData) return {};
  // Must run before the pixel is read, which could otherwise belong to another point. The middle
  // of the picture comes out at 5 cells, whatever its resolution.
  locateOnScreen(context);
  Pixel const size = context.getImageSize();
  return Pos(float(mVolumeData->pixelX / size.x), float(mVolumeData->pixelY / size.y), 0) * CELLS_ACROSS;
}

}
