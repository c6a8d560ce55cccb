// What a volume's settings mean to the render core.
#include <algorithm>
#include <cmath>

#include "cinema/BaseDocument.h"
#include "cinema/BaseShader.h"
#include "cinema/C4DThread.h"
#include "cinema/Colour.h"
#include "cinema/NodeTypes.h"
#include "cinema/Render.h"
#include "conversion/SplineConverter.h"
#include "dataobjects/MaterialHandles.h"
#include "exchange/volumegrid/VolumeGridObject.h"
#include "exchange/volumegrid/VolumeGridParameters.h"
#include "gui/HsvGradientGui.h"
#include "materials/utils/RawMaterialData.h"
#include "renderer/MaterialPool.h"
#include "utils/ColorSpace.h"
#include "utils/Converter.h"
#include "utils/Logging.h"
#include "utils/NodeUtils.h"

namespace Kestal::Nubrix {

using namespace VolumeGridParameter;

namespace {

// Stands in for a tint that is switched off or not stored: white leaves the other values as they
// are.
constexpr ::Vector WHITE{1, 1, 1};

// The parameters of a role that says how dense, white or bright a place is.
struct RoleParameters {
  // These are ids of entries in the object's container, not the values themselves. getMapping and
  // getMediumParams look the values up.
  Int32 isOn, usesTint, tint, texture, multiplier, curve, gradient, scale;
};
// Rows are picked with int(role), so they have to keep the order of GridRole: scattering,
// absorption, emission. Velocity has no row, so it must not be passed to getMapping.
constexpr RoleParameters ROLES[] = {{Scattering, UseScatteringTint, ScatteringTint, ScatteringTexture,
                                     ScatteringMultiplier, ScatteringCurve, ScatteringGradient, ScatteringScale},
                                    {Absorption, UseAbsorptionTint, AbsorptionTint, AbsorptionTexture,
                                     AbsorptionMultiplier, AbsorptionCurve, AbsorptionGradient, AbsorptionScale},
                                    {Emission, UseEmissionTint, EmissionTint, EmissionTexture, EmissionMultiplier,
                                     EmissionCurve, EmissionGradient, EmissionScale}};

// How the core maps values.
int getMode(VolumeGridObject::GridRole role, BaseContainer const& parameters) {
  // For scattering and absorption the switch itself is the number: off gives 0 (direct), on gives
  // 1 (curve and gradient).
  enum { DIRECT = 0, CURVE_AND_GRADIENT = 1, HEAT = 2 };
  switch (role) {
    case VolumeGridObject::GridRole::Scattering:
      return parameters.GetBool(UseScatteringCurve);
    case VolumeGridObject::GridRole::Absorption:
      return parameters.GetBool(UseAbsorptionCurve);
    default:
      // The panel counts its choices in another order than the core: 0 becomes 2 (heat), 1 becomes
      // 0 (direct), 2 becomes 1 (curve and gradient). A stored number outside the table falls back
      // to direct.
      constexpr int MODES[] = {HEAT, DIRECT, CURVE_AND_GRADIENT};
      Int32 const mapping = parameters.GetInt32(EmissionMapping);
      return mapping >= 0 && mapping < Int32(std::size(MODES)) ? MODES[mapping] : DIRECT;
  }
}

// Smoke shows the colour that it lets through.
::Vector getComplementaryHue(::Vector const& color) {
  ::Vector hsv = RgbToHsv(color);
  // Half a turn of the colour wheel: hue 0.75 becomes 1.25 and wraps to 0.25. White and greys have
  // no saturation, so the turn does not change them.
  hsv.x = std::fmod(hsv.x + 0.5, 1.0);
  return HsvToRgb(hsv);
}
// The points hold HSV, so the inversion goes by way of RGB: a channel of 0.25 becomes 0.75. One
// brighter than 1 would turn negative and is held at 0.
void complement(ColorGradient& gradient) {
  for (ColorGradient::ControlPoint& point : gradient.points) {
    Rgb const color = toRgb(point.color);
    point.color = toHsv(Rgb(std::max(0.f, 1 - color.r), std::max(0.f, 1 - color.g), std::max(0.f, 1 - color.b)));
  }
}

// The object itself, or whose cube it is; null: neither.
BaseObject const* findVolume(BaseObject const* object) {
  // The cube is a polygon object in the volume's cache, hence the step up to its owner. Other
  // polygon objects take the step too and then fail the type test, or have no owner and end as
  // null.
  if (object && object->GetType() == Opolygon) object = object->GetCacheParent();
  return object && object->IsInstanceOf(ObjectType::VolumeGrid) ? object : nullptr;
}

}

bool VolumeGridObject::isVolumeGrid(BaseObject const* object) { return findVolume(object); }

EntityHolder<IMaterialHandle> VolumeGridObject::createMaterial(MaterialPool& pool, BaseDocument* document,
                                                               BaseThread* thread, BaseObject* object) {
  NativeMtlData data;
  data.common.edit()->opacity = MaterialMapSlot(Rgb());
  data.common.edit()->name = "VolumeGridMedium";
  // For an object that is neither a volume nor its cube the medium stays unset, and the material
  // is made all the same.
  if (BaseObject const* const volume = findVolume(object))
    data.medium =
        EntityHolder<IMediumParams>(volume->GetNodeData<VolumeGridObject>()->getMediumParams(pool, document, thread));
  return RawMaterialData::createMaterial<NativeMtlHandle>(data);
}

// The core only hears of files that are there.
void VolumeGridExchange::renderingStart(VideoPostStruct& call) const {
  for (Detail::C4DNodeIterator<BaseObject> object(call.document->GetFirstObject()); object; ++object)
    if ((*object)->GetType() == ObjectType::VolumeGrid && (*object)->GetDeformMode())
      (*object)->GetNodeData<VolumeGridObject>()->reportMissingFiles();
}

void VolumeGridObject::reportMissingFiles() {
  FileSequence const& files = mSequence.getFiles().getSequence();
  // Only other threads wait for the files, as waiting would freeze the interface. On the main
  // thread the grids may still be unknown, and then no warning is given.
  OpenVdbGridSet const* const grids = getLoadedGridsAndUpdate(!GeIsMainThread());
  if (files.empty() || !grids || grids->wasRead()) return;
  // The loader's own message goes first. The fallback may name files[0], because an empty sequence
  // has already returned above.
  String reason = mSequence.getErrorMessage();
  if (reason.empty()) reason = L"Missing file: " + files[0].path.nativeStr();
  reportWarning(L"\"" + Converter::convertString(getObject()->GetName()) + L"\" is left out of the picture. " + reason);
}

VolumeGridObject::DataMapping VolumeGridObject::getMapping(GridRole role, bool hasDisplayColors) const {
  constexpr float LEAST_SCALE = 1e-6f;
  BaseContainer const& parameters = *getObject()->GetDataInstance();
  RoleParameters const& ids = ROLES[int(role)];
  DataMapping mapping;
  mapping.enabled = parameters.GetBool(ids.isOn);
  mapping.grid = getCurrentGrid(role);
  mapping.mode = getMode(role, parameters);
  mapping.gradient = HsvGradientGui::loadColorGradient(parameters.GetData(ids.gradient));
  // A spline that cannot be converted leaves the curve that a fresh DataMapping has.
  if (Expected<Curve> const curve = splineToCurve(parameters.GetData(ids.curve))) mapping.curve = *curve;
  // A scale of 0 or below is raised to 0.000001, so that the core gets a positive one.
  mapping.scale = std::max(float(parameters.GetFloat(ids.scale, 1)), LEAST_SCALE);
  mapping.multiplier = float(parameters.GetFloat(ids.multiplier, 1));
  ::Vector tint = WHITE;
  if (parameters.GetBool(ids.usesTint))
    tint = changeColorSpace(parameters.GetVector(ids.tint, WHITE), hasDisplayColors, false);
  // Absorption removes light, so the colour wanted in the picture has to be turned into the one
  // taken away: a red tint becomes cyan. White stays white, but the gradient is inverted channel
  // by channel, so white points there become black.
  if (role == GridRole::Absorption) {
    tint = getComplementaryHue(tint);
    complement(mapping.gradient);
  }
  mapping.tint = Converter::toRgb(tint);
  mapping.flag = true;
  return mapping;
}

// Leaves out textures and motion, which getMediumParams adds on top. Without files the medium
// comes back with its initial values.
EntityHolder<VolumeGridMediumParams> VolumeGridObject::getMediumParamsForPreview(BaseDocument* document) const {
  constexpr float LEAST_SPEED = 1e-6f;
  auto const medium = makeEntity<VolumeGridMediumParams>();
  if (!getObject() || mSequence.getFiles().getSequence().empty()) return medium;
  BaseContainer const& parameters = *getObject()->GetDataInstance();
  bool const isDisplay = document && hasDisplayColors(InitRenderStruct(document));
  auto const getNumber = [&](Int32 id) { return float(parameters.GetFloat(id)); };

  auto& data = medium->data;
  data.sampleInterpolation = getSampleInterpolationWithPaths(document);
  data.emission = getMapping(GridRole::Emission, isDisplay);
  data.emissionTemperature = float(parameters.GetFloat(EmissionTemperature, 1));
  data.scattering = getMapping(GridRole::Scattering, isDisplay);
  data.meanCosine = getNumber(MeanCosine);
  data.multipleScattering = parameters.GetBool(MultipleScattering);
  data.absorption = getMapping(GridRole::Absorption, isDisplay);
  Int32 const interpolation = parameters.GetInt32(Interpolation), blur = parameters.GetInt32(MotionBlur);
  // Known numbers alone reach the enum: a stray 7 in a scene counts as 0. The blur mode below is
  // treated alike.
  data.interpolation = OpenVdbFile::InterpolationType(interpolation == 1 || interpolation == 2 ? interpolation : 0);
  data.flipYz = parameters.GetBool(FlipYz);
  data.stepScale = getNumber(StepScale);
  data.motionBlurMode = VolumeGridMediumParams::MotionBlurMode(blur == 1 || blur == 2 ? blur : 0);
  SelectedGrid const velocity = getCurrentGrid(GridRole::Velocity);
  // Kind 1 is a grid with a name from the files. Without this test the fallback's name "constant"
  // would pass for a grid; getReach takes an empty name to mean that nothing is moved by
  // velocities.
  data.velocityGrid = velocity.kind == 1 ? velocity.name : String();
  data.velocityScale = getNumber(VelocityScale);
  // Speed 2 gives 0.5, and speed 0 gives a million instead of a division by zero. getReach divides
  // by this value to get the speed back.
  data.inverseSpeed = 1 / std::max(getNumber(AnimationSpeed), LEAST_SPEED);
  return medium;
}

EntityHolder<VolumeGridMediumParams> VolumeGridObject::getMediumParams(MaterialPool& pool, BaseDocument* document,
                                                                       BaseThread* thread) const {
  auto const medium = getMediumParamsForPreview(document);
  if (!getObject() || mSequence.getFiles().getSequence().empty()) return medium;
  BaseContainer const& parameters = *getObject()->GetDataInstance();
  // Works on a copy of the mapping and assigns it back as a whole; without that last step the
  // texture would be lost.
  auto const addTexture = [&](auto& property, GridRole role) {
    RoleParameters const& ids = ROLES[int(role)];
    DataMapping mapping = property.get();
    mapping.mapColor = Rgb(1, 1, 1, 1);
    BaseList2D* const shader = parameters.GetLink(ids.texture, document, NodeType::Shader);
    // The texture counts as part of the tint, so switching the tint off drops it too, and mapColor
    // stays at ones.
    if (shader && parameters.GetBool(ids.usesTint)) {
      mapping.map = pool.getShader(static_cast<BaseShader*>(shader), thread,
                                   Flags(ShaderFlag::NoColorConversion) | ShaderFlag::InitializeShader, {});
      mapping.mapColor = Rgb();
    }
    property = mapping;
  };
  addTexture(medium->data.emission, GridRole::Emission);
  addTexture(medium->data.scattering, GridRole::Scattering);
  addTexture(medium->data.absorption, GridRole::Absorption);
  Shutter const shutter = getShutter(document);
  // An interactive render gets motion if the renderer's setting asks for it. Other renders get it
  // in any case; with a closed shutter findPassingFiles then returns nothing.
  if (shutter.isForInteractive || !pool.getFlags().has(MaterialPool::Flag::Interactive))
    addMotion(*medium, document, shutter);
  return medium;
}

}
