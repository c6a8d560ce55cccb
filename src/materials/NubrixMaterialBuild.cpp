// The general material as core data.
#include <algorithm>
#include <cmath>

#include "cinema/BaseShader.h"
#include "cinema/Colour.h"
#include "cinema/NodeTypes.h"
#include "conversion/ContainerConverter.h"
#include "materials/NubrixMaterial.h"
#include "materials/NubrixMaterialParameters.h"
#include "materials/utils/ChannelReader.h"
#include "materials/utils/MaterialTraits.h"
#include "renderer/MaterialPool.h"
#include "utils/ColorSpace.h"

namespace Kestal::Nubrix {

using namespace GeneralMaterial;

namespace {

// VolumeMode can still hold the subsurface choice while the volume is off, so the switch is tested
// too. buildMaterial and isGlassMaterial both ask here, which keeps them agreed that subsurface
// takes the place of refraction.
bool isSubsurface(BaseContainer const& c) {
  return c.GetBool(VolumeOn) && c.GetInt32(VolumeMode) == VolumeIsSubsurface;
}

}

// Reads the layers that are switched on into one NativeMtlData, moved into the result at the end.
// A layer that is off keeps what NativeMtlData starts with, except diffuse. Without parameters an
// empty container is read, so the layers count as off.
RawMaterialData NubrixMaterial::buildMaterial(BaseMaterial* material, MaterialPool* pool, BaseThread* thread) const {
  static BaseContainer const EMPTY;
  RawMaterialData result;
  BaseContainer const* const parameters = getParameters(material);
  BaseContainer const& c = parameters ? *parameters : EMPTY;
  ChannelReader const channels(*pool, c, thread);
  NativeMtlData data;
  if (material) data.common = ContainerConverter::toMtlData(*material);
  result.setVisibilityFromContainer(c);
  bool const subsurface = isSubsurface(c);

  // Set before the switch is looked at, so that a material with diffuse off gets this colour and
  // not the default of NativeMtlData.
  data.diffuse = MaterialMapSlot(Rgb());
  // The stored choice lies 4 below the core's value: choice 0 becomes 4 and choice 2 becomes 6.
  data.alphaInteraction = AlphaInteraction(c.GetInt32(Alpha) + 4);
  constexpr uint8_t CONSERVING = 16, LEGACY = 10;
  // A missing value counts as conserving. Files up to level 3 get an explicit false from upgrade,
  // so they keep the legacy flags.
  data.bsdfFlags = Flags<BsdfFlag>(c.GetBool(ConserveEnergy, true) ? CONSERVING : LEGACY);
  if (c.GetBool(DiffuseOn)) data.diffuse = channels.readColor(Diffuse);
  if (c.GetBool(TranslucencyOn) && !subsurface) {
    data.translucency = channels.readColor(Translucency);
    data.translucencyFraction = channels.readNumber(TranslucencyFraction);
  }
  if (c.GetBool(ReflectionOn)) {
    data.reflect = channels.readColor(Reflection);
    data.reflectGlossiness = channels.readNumber(ReflectionGlossiness);
    data.anisotropy = channels.readNumber(Anisotropy);
    // Degrees become turns, so 90 is passed on as 0.25. importMaterial multiplies by 360 to undo
    // it.
    data.anisotropyRotation = channels.readNumber(AnisotropyRotation).scaleColor(1 / 360.f);
    data.fresnelIor = channels.readIor(FresnelIor);
    data.anisotropyIndex = c.GetInt32(AnisotropyUvwSet);
    data.anisotropyMode = BsdfAnisotropyMode(c.GetInt32(AnisotropyDirection));
  }
  if (c.GetBool(RefractionOn) && !subsurface) {
    data.refract = channels.readColor(Refraction);
    data.refractGlossiness = channels.readNumber(RefractionGlossiness);
    data.refractIor = channels.readIor(RefractionIor);
    // Traced wins when both switches are on; with neither, the glass is Straight.
    data.glassMode = c.GetBool(GlassTraced) ? GlassMode::Traced
                     : c.GetBool(GlassThin) ? GlassMode::ThinWalled
                                            : GlassMode::Straight;
    if (c.GetBool(DispersionOn))
      data.abbeNumber = Optional<float>(std::clamp(float(c.GetFloat(AbbeNumber)), 1.f, 100.f));
  }

  if (subsurface) {
    // Takes the diffuse slot filled above, so this has to stay after the diffuse step.
    data.sssDiffuse = data.diffuse.get();
    data.sssAmount = channels.readNumber(SubsurfaceFraction);
    auto const scattering = channels.readSubsurface(Subsurface, SubsurfaceRadius);
    data.sssScatterColor = scattering.color;
    data.sssRadius = scattering.radius;
  } else if (c.GetBool(VolumeOn)) {
    // The medium goes out twice, by value in the result and wrapped as an entity in the core data.
    // The wrapped type is the one importMaterial casts to when it reads a medium back.
    result.medium = channels.readMedium(Medium);
    auto medium = makeEntity<SimpleMediumParams>();
    medium->data = result.medium;
    data.medium = EntityHolder<IMediumParams>(medium);
  }
  if (c.GetBool(EmissionOn)) {
    // A local copy: the changes count only once it is assigned back below.
    EmissionData emission = data.emission.get();
    emission.color = channels.readColor(Emission);
    emission.directionality = float(c.GetFloat(EmissionDirectionality));
    emission.emissive = true;
    data.emission = emission;
    result.emits = true;
  }
  if (c.GetBool(BumpOn))
    data.bump = parseC4DBumpSlot(*pool, ContainerWrapper(material), BumpShader, BumpStrength, thread);
  if (c.GetBool(OpacityOn)) {
    MaterialMapSlot const opacity = channels.readOpacity(Opacity);
    // Starts from the common data taken from the material at the top, so that setting opacity does
    // not lose the rest.
    CommonMtlData common = data.common.get();
    common.opacity = opacity;
    // Clipping needs a map; an opacity without a texture is not clipped, whatever the switch says.
    common.opacityClip = opacity.map && c.GetBool(OpacityClip);
    data.common = common;
  }
  result.data = std::move(data);
  return result;
}

DisplacementMaterialData NubrixMaterial::buildDisplacement(BaseMaterial* material, MaterialPool* pool,
                                                           BaseThread* thread) const {
  BaseContainer const* const c = getParameters(material);
  if (!c || !c->GetBool(DisplacementOn)) return {};
  return ChannelReader(*pool, *c, thread).readDisplacement(Displacement);
}

// Judges by plain colours times their levels; textures are not looked at. Subsurface rules glass
// out, as buildMaterial then leaves refraction unread.
bool NubrixMaterial::isGlassMaterial() const {
  BaseContainer const* const c = getParameters(GetNode());
  if (!c || isSubsurface(*c) || !c->GetBool(RefractionOn)) return false;
  bool const isDisplay = hasDisplayColors(InitRenderStruct(GetNode()->GetDocument()));
  auto const read = [&](ColorChannel const& channel) {
    ::Vector const color = c->GetVector(channel.color);
    // The level is applied after the conversion to linear. A display white at level 0.5 stays 1
    // when converted and gives 0.5, whereas scaling first would convert 0.5 to a darker value.
    return (isDisplay ? TransformColor(color, SrgbToLinear) : color) * c->GetFloat(channel.level);
  };
  return isGlass(c->GetFloat(FresnelIor.value), read(Reflection), read(Refraction));
}

bool NubrixMaterial::emitsLight() const {
  BaseContainer const* const c = getParameters(GetNode());
  return c && c->GetBool(EmissionOn);
}

}
