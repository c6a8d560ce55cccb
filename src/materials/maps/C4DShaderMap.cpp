/*
 * Evaluates a host shader at a shade point of the core. An evaluation resolves the texture mapping
 * into channel data, fills volume data if the shader needs it, samples, and puts the outer volume
 * data and context back so that evaluations can nest. Images on a mesh take a shorter way that
 * needs only a place on the texture. Bump comes from the host for noise and from differences of
 * brightness for other shaders. Once the shader is gone, fixed values are returned before the pool
 * is touched.
 */
#include "materials/maps/C4DShaderMap.h"

#include <algorithm>
#include <cmath>

#include "cinema/BaseShader.h"
#include "cinema/NodeTypes.h"
#include "materials/maps/TextureSteps.h"
#include "materials/shaders/BitmapParameters.h"
#include "renderer/MaterialPool.h"
#include "renderer/utils/VolumeDataInterfaceHook.h"
#include "utils/Converter.h"

namespace Kestal::Nubrix {

namespace {

using Flag = ObjectTexDataResolver::Flag;

// A number may be finite for the host and too large for the core.
Rgb toFinite(::Vector const& color) {
  // Tested after the conversion, since that is where a large number can become infinite. One such
  // component, or one that is not a number, replaces the whole colour, so that it cannot spread
  // through later sums.
  Rgb const result = Converter::toRgb(color);
  return std::isfinite(result.r) && std::isfinite(result.g) && std::isfinite(result.b) ? result : Rgb();
}

// Makes the shade point known to renderer shaders inside the host shader that is sampled meanwhile.
class ContextScope : public Noncopyable {
 public:
  // The copy for the destructor is taken before the record is overwritten. Scopes must therefore
  // end in reverse order, which holds as long as they are local variables.
  ContextScope(VolumeDataContext& record, IShadeContext const& context, MapCache* cache)
      : mRecord(record), mOuter(record) {
    record.shadeContext = &context;
    record.mapCache = cache;
  }
  ~ContextScope() { mRecord = mOuter; }

 private:
  VolumeDataContext& mRecord;
  VolumeDataContext const mOuter;
};

// The surface's refraction index. Maps that are evaluated for the answer neither ask again nor leave their hit behind.
double askRefractionIor(IShadeContext const& context, ShaderMapper const& mapper) {
  ObjectTexDataResolver& resolver = mapper.getResolver();
  // A question raised while the first is still being answered gets 1, the value that
  // fillVolumeData starts from, and this ends the recursion.
  if (resolver.flags & Flag::IorQuery) return 1;
  resolver.flags |= Flag::IorQuery;
  double const index = context.getRefractionIor();
  resolver.flags &= ~Flag::IorQuery;
  return index;
}

// The three sample rays equal the main ray, so they tell the shader nothing about the width of a
// pixel.
void fillRay(Ray& ray, ::Vector const& origin, ::Vector const& direction, double refractionIndex) {
  ray.origin = origin;
  ray.direction = direction;
  ray.refractionIndex = refractionIndex;
  ray.transport = {1, 1, 1};
  std::fill_n(ray.sampleOrigin, 3, origin);
  std::fill_n(ray.sampleDirection, 3, direction);
}

// The host measures them only on objects of its own list.
void fillDerivatives(VolumeData& vd) {
  // Zero first, so that the early return leaves no values of another point.
  vd.dpdu = vd.dpdv = {};
  if (!vd.texData || vd.hit.GetObjectNumber() >= VolumeDataInterfaceHook::getHostObjectCount(&vd)) return;
  vd.GetDerivatives(vd.texData, vd.position, vd.normal, vd.baseNormal, vd.hit, true, vd.dpdu, vd.dpdv, true);
}

// What the host's own renderer would have told the shader about the point.
void fillVolumeData(VolumeData& vd, IShadeContext const& context, ShaderMapper const& mapper, bool asksIor,
                    int renderInfo) {
  ChannelData const& channel = mapper.getChannelData();
  mapper.locateOnScreen(context);
  vd.hitObject = mapper.getHitObject();
  vd.hit = mapper.getHitId();
  vd.texData = mapper.getTexData();

  // No shading happens here, so its results start at zero.
  vd.ambient = vd.colour = vd.transparency = vd.reflection = vd.alpha = {};
  vd.position = mapper.getPosition();
  // The channel's normal serves for all of them at first; on a surface the core's shading normal
  // then replaces the bump normal.
  vd.bumpNormal = vd.baseNormal = vd.normal = vd.displacementNormal = channel.normal;
  std::fill_n(vd.samplePosition, 3, vd.position);
  std::fill_n(vd.sampleNormal, 3, channel.normal);
  vd.rayDepth = context.getRayDepth();
  // The ray type is the index, so the table needs an entry for each type that the core can report.
  vd.rayBits = Converter::RaybitMap[int(context.getRayType())];

  double refractionIndex = 1;
  // Off a surface the refraction index stays 1 and the core is not asked for it.
  if (context.getHitType() == HitType::Surface) {
    vd.bumpNormal = vectorCast<::Vector>(context.getNormal(NormalType::Shading));
    if (asksIor) refractionIndex = askRefractionIor(context, mapper);
  }
  WorldRay const ray = context.getRay();
  ::Vector const direction = vectorCast<::Vector>(ray.direction);
  // The ray has to be filled before the distance, which is measured from its origin.
  fillRay(*vd.ray, vectorCast<::Vector>(ray.origin), direction, refractionIndex);
  vd.distance = (vd.position - vd.ray->origin).GetLength();
  // Negative where the ray meets the side that the normal points to: direction (0, 0, 1) and
  // normal (0, 0, -1) give -1.
  vd.cosine = Dot(vd.normal, direction);
  vd.position2 = vd.position;
  vd.next = {};
  vd.word1 = vd.word2 = 0;
  // Mirrors the direction at the normal. With the cosine of -1 from above, (0, 0, 1) minus (0, 0,
  // 2) gives (0, 0, -1), straight back.
  if (renderInfo & ShaderInfo::ReflectionRay)
    fillRay(*vd.reflectionRay, vd.position, direction - vd.normal * (2 * vd.cosine), 1);
  if (renderInfo & ShaderInfo::Derivatives) fillDerivatives(vd);

  // The same coordinates as in the channel; whoever moves one later has to move the other, as
  // measureSlope does.
  vd.uvw = channel.position;
  vd.delta = channel.delta;
}

// The slope of the shader's brightness along the surface, from samples a pixel apart.
::Vector measureSlope(BaseShader& shader, IShadeContext const& context, ShaderMapper const& mapper) {
  VolumeData& vd = *mapper.getVolumeData();
  // Without texture data there are no steps to take, and the surface stays flat.
  if (!vd.texData) return {};
  Matrix33 const base = context.getBumpBase(getUvwSet(*vd.texData));
  ::Vector const tangentU = vectorCast<::Vector>(base.getColumn(0)).GetNormalized(),
                 tangentV = vectorCast<::Vector>(base.getColumn(1)).GetNormalized();
  // The size of a pixel in the world makes each tangent a step on the surface, which TextureSteps
  // turns into a step on the texture.
  double const pixel = context.getPixelToWorldRatio({}, 1);
  TextureSteps const steps(context, mapper);
  ::Vector stepU = steps.get(tangentU * pixel), stepV = steps.get(tangentV * pixel);
  // A hair lies at one place of the texture, whose slope there turns it.
  if (stepU == ::Vector() && stepV == ::Vector() && !context.getTriangleVertices()) {
    // One step along each texture axis, so that both slopes can be measured.
    constexpr double TEXEL = 1 / 256.0;
    stepU.x = stepV.y = TEXEL;
  }

  ChannelData& channel = mapper.getChannelData();
  // The shorter step sets the filter width: with steps of 0.004 and 0.001 it is 0.001, so the
  // finer direction is not blurred away.
  double const width = std::min(stepU.GetLength(), stepV.GetLength());
  channel.delta = {width, width, width};
  auto sample = [&](::Vector const& uvw) {
    // Channel and volume data move together, as a shader may read its coordinates from either.
    channel.position = vd.uvw = uvw;
    ContextScope const scope(*mapper.getThreadData().context, context, nullptr);
    return double(toFinite(shader.Sample(&channel)).getMean());
  };
  ::Vector const uvw = channel.position;
  // Shared by both directions, so a slope takes three samples at most.
  double const here = sample(uvw);
  auto getSlope = [&](::Vector const& step) {
    constexpr double SHORTEST = 1e-5;
    double const length = step.GetLength();
    // Falling brightness counts as positive: 0.6 here and 0.5 at a distance of 0.01 give 10. A
    // step below the limit gives 0, as dividing by almost nothing would blow up tiny differences.
    return length >= SHORTEST ? (here - sample(uvw + step)) / length : 0;
  };
  ::Vector const slope = tangentU * getSlope(stepU) + tangentV * getSlope(stepV);
  // The caller's coordinates return to both places.
  channel.position = vd.uvw = uvw;
  return slope;
}

}

// What kind of shader it is gets settled once, so evaluations need not ask again. The holder must
// not be null, but it may have no shader; then the map counts as neither noise nor image.
C4DShaderMap::C4DShaderMap(MaterialPool& pool, SharedPtr<C4DShaderHolder> const& holder, MapProperties properties)
    : mHolder(holder), mRenderContext(RenderContext{&pool, properties}) {
  Int32 const type = holder->getShader() ? holder->getShader()->GetType() : 0;
  mIsNoiseShader = type == NodeType::NoiseShader;
  mIsImage = type == NodeType::BitmapShader;
  if (!mIsImage) return;
  BaseContainer const& image = *holder->getShader()->GetDataInstance();
  mIsBlurred = image.GetFloat(BitmapParameter::Blur) != 0 || image.GetFloat(BitmapParameter::BlurByHeight) != 0;
}

// Null for a map made by the default constructor, for a detached one and for an emptied holder.
// The holder is set together with the render context, so whoever gets a shader here may use that
// context.
BaseShader* C4DShaderMap::getShader() const { return mHolder && !mDetached ? mHolder->getShader() : nullptr; }

// An image needs no more than a place on it. Empty: the texture does not follow the coordinates of the mesh.
Optional<Rgb> C4DShaderMap::sampleImageOnMesh(BaseShader& shader, IShadeContext const& context,
                                              float detailWidth) const {
  MaterialPool const& pool = *mRenderContext->pool;
  // The width is only looked for if it will be used; for every detail it would be multiplied by
  // zero.
  PlaceDetail const detail = detailWidth == EVERY_DETAIL ? PlaceDetail::Coordinates : PlaceDetail::Width;
  TexturePlace place;
  if (!findPlaceOnMesh(pool, context, detail, place)) return {};
  // A copy, so nothing has to be put back after sampling.
  ChannelData channel = pool.getSharedTls().getCurrentThreadData()->resolver->channelData;
  channel.position = vectorCast<::Vector>(place.uvw);
  channel.delta = vectorCast<::Vector>(place.width * detailWidth);
  return toFinite(shader.Sample(&channel));
}

RgbAlpha C4DShaderMap::sample(IShadeContext const& context, MapCache* cache, float detailWidth) const {
  BaseShader* const shader = getShader();
  // Yellow stands for a shader that is gone; evalMonoImpl makes two thirds of it.
  if (!shader) return {Rgb(1, 1, 0), 1};
  if (mIsBlurred) detailWidth = 1;  // the host widens it
  if (mIsImage && !mVirtualTexData)
    if (Optional<Rgb> const color = sampleImageOnMesh(*shader, context, detailWidth)) return {*color, 1};
  // The general way, for other shaders, for variations and for images whose place was not found
  // above.
  ShaderMapper mapper(*mRenderContext->pool, context, mVirtualTexData.get());
  mapper.resolveTextureMapping(context);

  ChannelData& channel = mapper.getChannelData();
  // Images alone get a width scaled by the detail asked for; other shaders keep the delta that the
  // mapping has given them.
  if (mIsImage && detailWidth != EVERY_DETAIL)
    channel.delta = vectorCast<::Vector>(findTexturePlace(context, mapper, false).width * detailWidth);
  // Null spares the work of filling volume data for shaders that do without it. The old pointer is
  // kept because this evaluation may run inside another one on the same channel.
  VolumeData* const outer = std::exchange(channel.vd, mHolder->requiresVolumeData() ? mapper.getVolumeData() : nullptr);
  if (channel.vd)
    fillVolumeData(*channel.vd, context, mapper, !mRenderContext->properties.keepsFromAskingIor(),
                   mHolder->getRenderInfo());
  ContextScope const scope(*mapper.getThreadData().context, context, cache);
  Rgb const color = toFinite(shader->Sample(&channel));
  channel.vd = outer;
  return {color, 1};
}

RgbAlpha C4DShaderMap::evalColorImpl(IShadeContext const& context, MapCache* cache) const {
  // What is far smaller than a pixel would only be noise. Mirrors and lenses may enlarge what they show, and light that
  // matt surfaces have spread brings no details of images.
  constexpr float SHARP = 0.5f, SPREAD = 1;
  // For a texture width of 0.004, a ray of depth 0 samples an image over 0.002, a deeper one of
  // type normal over 0.004 and any other over zero.
  if (context.getRayDepth() == 0) return sample(context, cache, SHARP);
  return sample(context, cache, context.getRayType() == RayType::normal ? SPREAD : EVERY_DETAIL);
}

// The edges of leaves stay as sharp as they are.
MonoAlpha C4DShaderMap::evalMonoImpl(IShadeContext const& context, MapCache* cache) const {
  // The mean of the three components: (0.2, 0.4, 0.9) becomes 0.5.
  return {sample(context, cache, EVERY_DETAIL).getRgb().getMean(), 1};
}

Dir C4DShaderMap::evalBumpImpl(IShadeContext const& context, MapCache*) const {
  constexpr double NOISE_SCALE = 4, SLOPE_SCALE = 0.01;
  constexpr Int32 BUMP_FLAGS = 1;
  BaseShader* const shader = getShader();
  if (!shader) return {1, 1, 0};
  ShaderMapper mapper(*mRenderContext->pool, context, mVirtualTexData.get());
  mapper.resolveTextureMapping(context);
  // Both ways below read volume data, so without it there is no bump.
  if (!mapper.getVolumeData()) return {};

  ChannelData& channel = mapper.getChannelData();
  // Set even if the shader does not require volume data for its colour.
  VolumeData* const outer = std::exchange(channel.vd, mapper.getVolumeData());
  fillVolumeData(*channel.vd, context, mapper, !mRenderContext->properties.keepsFromAskingIor(),
                 mHolder->getRenderInfo());
  ::Vector bump;
  if (mIsNoiseShader) {
    ContextScope const scope(*mapper.getThreadData().context, context, nullptr);
    bump = shader->SampleBump(&channel, BUMP_FLAGS) * NOISE_SCALE;
  } else {
    // Opens a context scope of its own for each sample, so none is needed here. The slope of 10
    // from the example above becomes 0.1.
    bump = measureSlope(*shader, context, mapper) * SLOPE_SCALE;
  }
  channel.vd = outer;
  return vectorCast<Dir>(bump);
}

EntityHolder<IMap> C4DShaderMap::getMapVariation(MapVariation variation, SharedPtr<VirtualTexData> texData) const {
  // A variation is not varied again, and without texture data or a render context there is nothing
  // to build one from; the base class answers then.
  if (mVirtualTexData || !texData || !mRenderContext) return AbstractCinemaMap::getMapVariation(variation, texData);
  // Shares the holder, so the host shader is not prepared a second time.
  EntityHolder<C4DShaderMap> map = makeEntity<C4DShaderMap>(*mRenderContext->pool, mHolder, mRenderContext->properties);
  map->mVirtualTexData = texData;
  return map;
}

void C4DShaderMap::detachFromRenderContext(MaterialPool* pool) {
  AbstractCinemaMap::detachFromRenderContext(pool);
  bool const isVariation = bool(mVirtualTexData);  // others may go on with the shader
  // Empties the shared holder, so the variations find no shader from then on either.
  if (mHolder && !isVariation) mHolder->removeShaderReference();
}

}
