/*
 * Computes what a host light adds at a shaded point, and separately the share of it that shadows
 * let through. The factory chooses by the light's type: distant and parallel lights are worked out
 * here from the light's matrix, while the others ask the host's volume data of the current thread.
 * Both ways then run through the shared base: the surface's response to the direction, times the
 * light's colour, then the shadow between the point and a target position. What depends on the
 * light alone is prepared in the constructors, and shading changes no member.
 */
#include "lights/shaders/LightShaderFactory.h"

#include <numbers>

#include "renderer/MaterialPool.h"
#include "utils/Converter.h"

namespace Kestal::Nubrix {

namespace {

constexpr float PI = std::numbers::pi_v<float>;
enum HostLightType { Distant = 3, Parallel = 4 };
enum HostShadow { None = 0, Soft = 1, Area = 3 };
constexpr int SPECULAR = int(BsdfComp::reflect), DIFFUSE = int(BsdfComp::diffuse);

void multiply(BsdfComponents& components, WideRGB const& light) {
  for (WideRGB& component : components.component)
    for (int i = 0; i < 4; ++i) component.v[i] *= light.v[i] * PI;
}

}

C4DShaderBase::C4DShaderBase(RayLight const& light)
    : mLight(light), mColor(lightToWide(Converter::toRgb(light.colour))) {
  float const density = float(light.shadow.density);
  ::Vector const& colour = light.shadow.colour;
  // How much of a blocked channel the shadow takes away. At density 1 a black shadow gives 1
  // everywhere, while a red one, (1, 0, 0), gives (0, 1, 1) and lets red pass in full.
  mShadowFactor = {
      {density * (1 - float(colour.x)), density * (1 - float(colour.y)), density * (1 - float(colour.z)), density}};
}

void C4DShaderBase::calculateBsdf(IShadeContext const& context, Dir const& towardsLight,
                                  BsdfComponents& components) const {
  components = context.forwardBsdfCos(towardsLight);
  if (mLight.noDiffuse) components.component[DIFFUSE] = {};
  if (mLight.noSpecular) components.component[SPECULAR] = {};
}

void C4DShaderBase::calculateShadowTransport(IShadeContext const& context, ::Vector const& position,
                                             WideRGB& transport) const {
  transport = {{1, 1, 1, 1}};
  if (mLight.shadowType == None) return;
  constexpr int SHADOW_CASTERS = 1;
  Float4 const passed = context.shadowTransmission({position.x, position.y, position.z}, SHADOW_CASTERS);
  // Blends between no shadow and the core's result: 0.25 passed with a factor of 0.8 gives (0.25 -
  // 1) * 0.8 + 1 = 0.4. A density above 1 could lead below zero, which the maximum stops.
  for (int i = 0; i < 4; ++i) transport.v[i] = std::max((passed[i] - 1) * mShadowFactor.v[i] + 1, 0.f);
}

C4DLightShader::C4DLightShader(MaterialPool& pool, RayLight const& light)
    : C4DShaderBase(light), mHostData(pool.getSharedTls()) {}

// The host lights the point, the core casts the shadow.
BsdfComponents C4DLightShader::getIllumination(IShadeContext const& context, WideRGB& transport) const {
  // Cleared first, so that every early return reports neither light nor transmission.
  transport = {};
  SharedMaterialTLS::SharedData* const record = mHostData.getCurrentThreadData();
  if (!record || !record->volumeData || (mLight.noDiffuse && mLight.noSpecular)) return {};
  VolumeData& vd = *record->volumeData;

  ::Vector const position = vectorCast<::Vector>(context.getWorldPosition());
  Int32 const rayBits = Converter::RaybitMap[int(context.getRayType())];
  ::Vector colour, direction;
  bool isLit = false;
  if (context.getHitType() == HitType::Surface) {
    ::Vector const normal = vectorCast<::Vector>(context.getNormal(NormalType::Shading));
    constexpr Int32 WITHOUT_SHADOWS = 0;
    isLit = vd.IlluminateSurfacePoint(&mLight, colour, direction, position, normal, normal, normal,
                                      vectorCast<::Vector>(context.getRay().direction), WITHOUT_SHADOWS, {}, rayBits,
                                      true, nullptr);
  } else if (context.getHitType() == HitType::PointInVolume) {
    // A point in a volume has no surface normal to hand over. Hits of other types stay unlit.
    isLit = vd.IlluminateAnyPoint(&mLight, colour, direction, position, rayBits);
  }
  if (!isLit) return {};

  BsdfComponents components;
  calculateBsdf(context, vectorCast<Dir>(direction), components);
  multiply(components, lightToWide(Converter::toRgb(colour)));
  // The shadow is tested towards the light's origin alone, also for lights with an area shadow, so
  // its edge is hard here.
  calculateShadowTransport(context, mLight.transformation.offset, transport);
  return components;
}

C4DInfiniteLightShader::C4DInfiniteLightShader(MaterialPool& pool, RayLight const& light) : C4DShaderBase(light) {
  Matrix const& placement = light.transformation;
  mTowardsLight = vectorCast<Dir>(-placement.zAxis);
  mOffsetAxis1 = vectorCast<Dir>(placement.xAxis);
  mOffsetAxis2 = vectorCast<Dir>(placement.yAxis);
  // For a soft shadow the axes shrink from unit length to the width of the blur. A radius of 3 on
  // a map 1000 wide that covers 500 units gives 1.5, so points are later taken up to 0.75 to
  // either side. The other shadow types keep unit axes, which the cone below relies on.
  if (light.shadowType == Soft) {
    RayShadow const& shadow = light.shadow;
    float const spread = float(shadow.sampleradius * shadow.parallelwidth);
    mOffsetAxis1 = mOffsetAxis1 * (spread / std::max(shadow.mapsizex, 1));
    mOffsetAxis2 = mOffsetAxis2 * (spread / std::max(shadow.mapsizey, 1));
  }
  mAngularSine = std::sin(float(light.angle));
  mReference = Converter::toPos(placement.offset);
  if (light.type != Distant) return;

  // A distant light shines from beyond the whole scene: from the corner of its enlarged box nearest to the light.
  auto const& records = pool.getSharedTls().getEntries();
  ::Vector low, high;
  VolumeData::GetSceneBounds(records.size() ? records[0].volumeData : nullptr, low, high);
  auto const pickSide = [](double a, double b, float towardsLight) {
    double const centre = (a + b) / 2, reach = std::abs(b - a) + 1;
    // Goes a whole extent from the centre, twice as far as the box does, and 1 more so that a flat
    // box is left too. From -100 to 300 the centre is 100 and the reach 401, which gives -301 or
    // 501.
    return float(towardsLight < 0 ? centre - reach : centre + reach);
  };
  mReference = {pickSide(low.x, high.x, mTowardsLight.x), pickSide(low.y, high.y, mTowardsLight.y),
                pickSide(low.z, high.z, mTowardsLight.z)};
  mReach = float((high - low).GetLength()) / 2 + 1;
}

BsdfComponents C4DInfiniteLightShader::getIllumination(IShadeContext const& context, WideRGB& transport) const {
  transport = {};
  if (mLight.noDiffuse && mLight.noSpecular) return {};

  Dir direction = mTowardsLight, offset;
  if (mLight.shadowType == Area) {  // from anywhere in the light's cone
    float const angle = 2 * PI * context.generateRandom();
    float const sine = mAngularSine * context.generateRandom();
    // The two parts keep the direction at unit length: a sine of 0.6 leaves 0.8 along the light's
    // axis.
    direction = direction * std::sqrt(1 - sine * sine) + mOffsetAxis1 * (sine * std::cos(angle)) +
                mOffsetAxis2 * (sine * std::sin(angle));
  } else if (mLight.shadowType == Soft) {  // to anywhere on the shadow's blur
    float const u = context.generateRandom() - 0.5f, v = context.generateRandom() - 0.5f;
    offset = mOffsetAxis1 * u + mOffsetAxis2 * v;
  }

  Pos const position = vectorCast<Pos>(context.getWorldPosition());
  float distance = dot(vectorCast<Dir>(mReference - position), direction);
  if (mLight.type == Distant) {
    // Edits may have enlarged the scene: there is nothing behind the light, and nothing that it does not reach.
    constexpr float BEYOND_EVERYTHING = 1e7f;
    distance = std::max(distance, mReach);
    // Stretches the shadow ray to at least the constant's length. A distance of 500 is multiplied
    // by 20000, and the offset must grow with it to keep the ray's angle.
    float const further = std::max(BEYOND_EVERYTHING / distance, 1.f);
    distance *= further;
    offset = offset * further;  // the shadow's blur is as wide as before
  }
  // Written as a negation so that a NaN distance ends here too.
  if (!(distance >= std::numeric_limits<float>::epsilon())) return {};  // behind a parallel light

  BsdfComponents components;
  calculateBsdf(context, direction, components);
  multiply(components, mColor);
  calculateShadowTransport(context, vectorCast<::Vector>(position + vectorCast<Pos>(direction * distance + offset)),
                           transport);
  return components;
}

}

Kestal::AutoPtr<Kestal::Nubrix::ILightShader> LightShaderFactory::createC4DLightShader(
    Kestal::Nubrix::MaterialPool& pool, RayLight const& light) {
  using namespace Kestal::Nubrix;
  bool const isInfinite = light.type == Distant || light.type == Parallel;
  if (isInfinite) return Kestal::makeAutoPtr<C4DInfiniteLightShader>(pool, light);
  return Kestal::makeAutoPtr<C4DLightShader>(pool, light);
}
