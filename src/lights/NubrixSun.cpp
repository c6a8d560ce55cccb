/*
 * Keeps the sun object consistent, shows it through a host light and translates it for the core.
 * Edits of the angles, the direction or the rotation arrive in Message(), which derives the others
 * from the one that was set. Where the host's sun tag turns the object, AddToExecution() schedules
 * runs after the tag, and Execute() sends the message that reads the rotation back. The core gets
 * its data from the container alone, never from the rotation, so the two must be in step before a
 * sun is read.
 */
#include "lights/NubrixSun.h"

#include <algorithm>
#include <numbers>

#include "cinema/BaseDocument.h"
#include "cinema/BaseTag.h"
#include "cinema/CustomData.h"
#include "cinema/NodeMessages.h"
#include "cinema/NodeTypes.h"
#include "conversion/ContainerConverter.h"
#include "gui/ExtendedDescription.h"
#include "kestal/MainThread.h"
#include "lights/HostLight.h"
#include "lights/LightParameters.h"
#include "lights/SunParameters.h"
#include "utils/ColorSpace.h"
#include "utils/Converter.h"
#include "utils/CustomTypes.h"
#include "utils/Defaults.h"
#include "utils/Logging.h"

namespace Kestal::Nubrix {

using namespace SunParameter;

namespace {

constexpr Int32 DISK_LEVEL = 2, GENERATOR_WITH_EXECUTION = 0x8004, LAST_PRIORITY = 0x7FFFFFFF;
constexpr double PI = std::numbers::pi;
// This is slightly more than PI. readRotation() adds it and Message() subtracts it, so both must
// use the same constant, or the azimuth would drift a little on each way there and back.
constexpr double HALF_TURN = std::numbers::pi_v<float>;  // between heading and azimuth, as documents store it
constexpr double BRIGHTNESS = 1950000;
constexpr ::Vector DEFAULT_COLOR(1, 0.949, 0.902), UP(0, 1, 0);

// Elevation and Direction are missing here because Init() sets the elevation as a parameter, and
// the direction follows from it.
constexpr Default DEFAULTS[] = {{Enabled, true},
                                {Size, 1.0},
                                {Intensity, 1.0},
                                {Color, ::Vector(1, 1, 1)},
                                {Realistic, true},
                                {Azimuth, 0.0},
                                {Distance, 100.0},
                                {VisibleDirectly, true},
                                {VisibleInReflections, true},
                                {VisibleThroughRefractions, true},
                                {Caustics, true},
                                {ShowInViewport, true},
                                {Temperature, 6500.0},
                                {ListMode, 1},
                                {ListWithChildren, true}};

namespace HostParameter {
constexpr Int32 Rotation = 904, Scale = 905, Enabled = 906, FrozenRotation = 918, FrozenScale = 919;
}

// --- Direction, angles and rotation say the same

struct Angles {
  double azimuth, elevation;
};

// What lies below the horizon counts as on it.
Angles getAngles(::Vector const& toSun) {
  ::Vector const d = toSun.GetNormalized();
  // The inner clamp catches a y that rounding has pushed just past 1, for which asin would give
  // NaN.
  double const elevation = std::max(std::asin(std::clamp(d.y, -1.0, 1.0)), 0.0);
  // Straight up, every azimuth would do, so 0 is taken. The result is wrapped into one turn: for
  // (1, 0, 0), atan2(-1, 0) gives -π/2, which becomes 3π/2, and getDirection() leads from there
  // back to (1, 0, 0).
  double const azimuth = elevation < PI / 2 ? std::atan2(-d.x, d.z) : 0;
  return {azimuth < 0 ? azimuth + 2 * PI : azimuth, elevation};
}

// The direction is always computed anew from the angles. One that was entered with another length
// or below the horizon is thereby replaced by the unit vector that fits the stored angles.
void storeAngles(BaseContainer& container, Angles const& angles) {
  container.SetFloat(Azimuth, angles.azimuth);
  container.SetFloat(Elevation, angles.elevation);
  container.SetVector(Direction, NubrixSun::getDirection(angles.azimuth, angles.elevation));
}

// The inverse of the rotation set in Message(). Heading 0 and pitch -π/4 give azimuth π and
// elevation π/4. Unlike getAngles(), it neither wraps the azimuth nor stops at the horizon.
void readRotation(BaseObject& sun) {
  ::Vector const rotation = sun.GetAbsRot();
  storeAngles(*sun.GetDataInstance(), {rotation.x + HALF_TURN, -rotation.y});
}

// Frozen and relative scale together make up the object's scale, so both have to go back to 1.
void resetScale(BaseObject& sun) {
  constexpr ::Vector NONE(1, 1, 1);
  sun.SetFrozenScale(NONE);
  sun.SetRelScale(NONE);
}

// --- Colour

// Of the modes other than the realistic one; linear.
::Vector getChosenColor(BaseContainer const& container, BaseDocument* document) {
  // The temperature goes before the colour. If neither UseTemperature nor UseRgb is set, the
  // stored colour is still returned; getSunColor() tests the flags before it calls.
  if (container.GetBool(UseTemperature))
    return Converter::toVector(getTemperatureColor(container.GetFloat(Temperature, 6500)));
  return changeColorSpace(container.GetVector(Color, {1, 1, 1}), hasDisplayColors(InitRenderStruct(document)), false);
}

}

::Vector NubrixSun::getDirection(double azimuth, double elevation) {
  return {-std::sin(azimuth) * std::cos(elevation), std::sin(elevation), std::cos(azimuth) * std::cos(elevation)};
}

::Vector NubrixSun::getSunColor(BaseObject* sun) {
  // Without a sun only the tint comes back, not multiplied by BRIGHTNESS.
  ConstContainerWrapper const container(sun ? sun->GetDataInstance() : nullptr);
  if (!container) return DEFAULT_COLOR;
  bool const isChosen =
      !container->GetBool(Realistic) && (container->GetBool(UseRgb) || container->GetBool(UseTemperature));
  ::Vector const color = isChosen ? getChosenColor(*container, sun->GetDocument()) : DEFAULT_COLOR;
  return color * (container->GetFloat(Intensity, 1) * BRIGHTNESS);
}

// --- Life in the document

Bool NubrixSun::registerPlugin() {
  return NubrixNodePlugin::registerPlugin("onubrixsun", DISK_LEVEL, GENERATOR_WITH_EXECUTION, "sun.png");
}

Bool NubrixSun::Init(GeListNode* node) {
  ContainerWrapper const container(static_cast<BaseList2D*>(node));
  if (!container) return false;
  setDefaults(*container, DEFAULTS);
  // This goes through SetParameter() and not the container, since the work is done by the PostSet
  // branch of Message().
  node->SetParameter(Elevation, PI / 4);  // direction and rotation follow
  return true;
}

Bool NubrixSun::Read(GeListNode* node, HyperFile* file, Int32 level) {
  Bool const wasRead = ObjectData::Read(node, file, level);
  ContainerWrapper const container(static_cast<BaseList2D*>(node));
  if (!container) return false;
  // fillSunParamsSharedWithSky() turns these two flags into legacyColor, so suns from documents of
  // this level are rendered with the former colour.
  if (level == 1) {
    container->SetBool(OffersFormerColor, true);
    container->SetBool(FormerColor, true);
  }
  if (level > 0) return wasRead;

  // A larger sun was a brighter one, and azimuth 0 was elsewhere.
  constexpr double RADIUS = 0.00445058942, SOLID_ANGLE = 9.90385674493055e-6;
  double const size = container->GetFloat(Size, 1);
  // The factor is the solid angle of the disk relative to that of size 1. Size 1 gives about 1 and
  // leaves the intensity alone, size 2 gives about 4.
  container->SetFloat(Intensity, (1 - std::cos(size * RADIUS)) / SOLID_ANGLE * container->GetFloat(Intensity, 1));
  double const azimuth = container->GetFloat(Azimuth) - PI / 2;
  // Turns the azimuth back by a quarter and wraps it: a stored 0 becomes 3π/2, a stored π becomes
  // π/2.
  container->SetFloat(Azimuth, azimuth < 0 ? azimuth + 2 * PI : azimuth);

  // Direction and rotation follow once the document is in place. Until then the sun may be gone.
  BaseLink sun;
  sun.SetLink(node);
  executeInMainThread([sun] {
    BaseList2D* const read = sun.ForceGetLink();
    // The elevation is set to the value it already has. What counts is the message this triggers,
    // in which direction and rotation are computed from the converted azimuth.
    if (read) read->SetParameter(Elevation, read->GetDataInstance()->GetFloat(Elevation), DESCFLAGS_SET::Force);
  });
  return wasRead;
}

Bool NubrixSun::Message(GeListNode* node, Int32 type, void* data) {
  auto* const sun = static_cast<BaseObject*>(node);
  ContainerWrapper const container(sun);
  switch (type) {
    case NodeMessage::PostSet: {
      auto const* const set = static_cast<DescriptionPostSet*>(data);
      if (!container || !set || !set->id) return false;
      switch (Int32 const id = (*set->id)[0].id) {
        case Azimuth:
        case Elevation:
        case Direction: {
          // After an edit of the direction the angles are taken from it. After an edit of an angle
          // the stored angles lead, and the old direction is overwritten.
          Angles const angles = id == Direction ? getAngles(container->GetVector(Direction))
                                                : Angles{container->GetFloat(Azimuth), container->GetFloat(Elevation)};
          storeAngles(*container, angles);
          // Azimuth π and elevation π/4 become heading 0 and pitch -π/4. The object's z axis thus
          // points away from the sun, the way its light travels, which GetVirtualObjects() relies
          // on when it places the host light.
          sun->SetAbsRot({angles.azimuth - HALF_TURN, -angles.elevation, 0});
          return true;
        }
        // At most one colour mode is on.
        case Realistic:
        case UseRgb:
        case UseTemperature:
          // The other two are cleared whether this mode was switched on or off, so all three can
          // be off.
          for (Int32 const mode : {Realistic, UseRgb, UseTemperature})
            if (mode != id) container->SetBool(mode, false);
          break;
        case HostParameter::Scale:
        case HostParameter::FrozenScale:
          resetScale(*sun);
          break;
        case HostParameter::Rotation:
        case HostParameter::FrozenRotation:
          readRotation(*sun);
          break;
      }
      break;
    }
    case NodeMessage::Created:
      if (sun) sun->SetParameter(Elevation, PI / 4, DESCFLAGS_SET::Force);
      break;
    case NodeMessage::Sun:
      // Sent by Execute(), for rotations that come from the host's evaluation and not from an edit
      // of a parameter.
      if (!container) break;
      resetScale(*sun);
      readRotation(*sun);
      break;
    case NodeMessage::EnabledEdited: {
      GeData enabled;
      if (!container || !sun->GetDocument() || !sun->GetParameter(HostParameter::Enabled, enabled)) break;
      // Writing only on a difference leaves the container untouched otherwise; GetVirtualObjects()
      // rebuilds the light when the data is dirty.
      if (container->GetBool(Enabled) != enabled.GetBool()) container->SetBool(Enabled, enabled.GetBool());
      break;
    }
  }
  return ObjectData::Message(node, type, data);
}

Bool NubrixSun::GetDDescription(GeListNode* node, Description* description, DESCFLAGS_DESC& flags) {
  if (!ObjectData::GetDDescription(node, description, flags)) return false;
  return handleExtendedDescription(description);
}

bool NubrixSun::isEnabled(Int32 id, BaseContainer const& c) const {
  if (id == Color) return c.GetBool(UseRgb);
  // Read() sets OffersFormerColor for documents of level 1. Elsewhere the choice stays disabled
  // unless that flag is set.
  if (id == FormerColor) return c.GetBool(OffersFormerColor);
  return true;
}

// --- The host's sun tag turns the object by place and time: the sun looks after it, and at the very end.

Bool NubrixSun::AddToExecution(BaseObject* sun, PriorityList* list) {
  constexpr Int32 TAG_ENABLED = 1000999, TAG_PRIORITY = 1000998;
  constexpr Int32 FIRST = 501, LAST = 5499, PER_GROUP = 1000;
  BaseTag* const tag = sun ? sun->GetTag(NodeType::SunTag) : nullptr;
  BaseContainer const* const settings = tag ? tag->GetDataInstance() : nullptr;
  // Without an active sun tag no run is scheduled, and the rotation is then followed through
  // Message() alone.
  if (!list || !settings || !settings->GetBool(TAG_ENABLED)) return true;
  auto const* const priority = static_cast<PriorityData*>(settings->FindCustomData(TAG_PRIORITY, CustomType::Priority));
  if (!priority) return true;
  // Group and position form one number: group 2, position 10 gives 2010, and the sun runs at 2011,
  // just after the tag. The clamp keeps the sun's own run between 502 and 5500.
  Int32 const tagRuns = priority->ValueAt(1).GetInt32() + PER_GROUP * priority->ValueAt(0).GetInt32();
  list->Add(sun, std::clamp(tagRuns, FIRST, LAST) + 1, {});
  list->Add(sun, LAST_PRIORITY, {});
  return true;
}

EXECUTIONRESULT NubrixSun::Execute(BaseObject* sun, BaseDocument*, BaseThread*, Int32 priority, EXECUTIONFLAGS) {
  // Both scheduled runs take over the rotation. Only the last one goes on to move the object to
  // the origin, after everything with a lower priority has run.
  sun->Message(NodeMessage::Sun);
  if (priority != LAST_PRIORITY) return EXECUTIONRESULT::Ok;

  sun->SetFrozenPos({});
  sun->SetRelPos({});
  return EXECUTIONRESULT::Ok;
}

BaseObject* NubrixSun::GetVirtualObjects(BaseObject* sun, HierarchyHelp* help) {
  if (!sun) return BaseObject::Alloc(Onull);
  // The former light is kept as long as the cache is valid and the data unchanged.
  if (!sun->NeedsNewCache(help) && !sun->IsDirty(Dirty::Data)) return sun->GetCache(help);
  ConstContainerWrapper const container(sun->GetDataInstance());
  // A disabled sun yields an empty null object, since a null pointer would tell the host that
  // memory ran out.
  if (!container || !container->GetBool(Enabled)) return BaseObject::Alloc(Onull);

  ::Vector const color = getSunColor(sun);
  // Scales the colour so that no component exceeds 1. At intensity 1 the default colour is
  // (1950000, 1850550, 1758900), and dividing by 1950000 leaves (1, 0.949, 0.902). A colour
  // already below 1 is divided by 1 and stays as dark as it is.
  BaseObject* const light = allocHostLight(*this, PLUGIN_ID, color / std::max({color.x, color.y, color.z, 1.0}),
                                           container->GetBool(ShowInViewport));
  if (!light) return nullptr;
  light->GetDataInstance()->SetInt32(HostLightParameter::Kind, HostLightParameter::Distant);
  // The position is relative to the sun object, whose z axis points away from the sun, so a
  // negative z puts the light on the sun's side.
  light->SetMl(MatrixMove({0, 0, -container->GetFloat(Distance)}));
  return light;
}

// --- The sun in the core

// All but its size, its visibility and what it lights.
static void fillSunParamsSharedWithSky(ConstContainerWrapper const& container, BaseDocument* document, Sun& sun) {
  // Without a container the sun stands straight up, and all other values keep the defaults of Sun.
  sun.dirToSun = sun.dirUp = Dir(0, 1, 0);
  if (!container) return;
  sun.dirToSun = getNormalized(vectorCast<Dir>(container->GetVector(Direction, UP)));

  float const intensity = float(container->GetFloat(Intensity, 1));
  sun.colorMultiplier = Rgb(1, 1, 1) * intensity;
  if (container->GetBool(Realistic)) {
    sun.colorMode = container->GetBool(Textured) ? Sun::ColorMode::realisticTextured : Sun::ColorMode::realistic;
  } else {
    // The core has no separate colour for this mode, so the chosen one travels in the multiplier:
    // (1, 0.5, 0.25) at intensity 2 gives (2, 1, 0.5).
    sun.colorMode = Sun::ColorMode::constantWhite;
    sun.colorMultiplier = Converter::toRgb(getChosenColor(*container, document)) * intensity;
  }

  sun.legacyColor = container->GetBool(OffersFormerColor) && container->GetBool(FormerColor);
  // Without the data of the improved sun the former colour is forced, whatever the flags say. The
  // warning appears once per program run, even if several threads get here together.
  if (sun.legacyColor.get() || SkyMap::isPrgSunAvailable()) return;
  sun.legacyColor = true;
  static std::atomic<bool> wasReported = false;
  if (!wasReported.exchange(true))
    reportWarning(
        "Realistic color was selected for the sun, but the required improved model sun data is missing - re-running "
        "Nubrix installer should fix this issue. Switching to legacy \"Hosek & Wilkie\" model for now.");
}

void NubrixSun::fillSunParams(BaseObject& sun, Sun& data) {
  ConstContainerWrapper const container(sun.GetDataInstance());
  BaseDocument* const document = sun.GetDocument();
  fillSunParamsSharedWithSky(container, document, data);
  if (!container) return;
  data.sizeMultiplier = float(container->GetFloat(Size, 1));
  data.visibleDirect = container->GetBool(VisibleDirectly, true);
  data.visibleReflect = container->GetBool(VisibleInReflections, true);
  data.visibleRefract = container->GetBool(VisibleThroughRefractions, true);
  data.generatesCaustics = container->GetBool(Caustics, true);
  ExcludedNodes excluded;
  ContainerConverter::toExcludedNodes(excluded, document, container, List, ListMode, ListWithChildren);
  data.excluded = excluded;
}

void NubrixSun::fillSunParamsForSky(Sun const& sun, SkyMap::SkyMapData& sky) {
  constexpr int SAMPLES = 1000;
  // Works on a copy, so that the caller's sun keeps its own air. The flux is measured through the
  // turbidity and altitude of this sky, which must therefore be filled in before.
  Sun throughThisAir = sun;
  throughThisAir.turbidity = sky.turbidity.get();
  throughThisAir.altitude = sky.prg.altitude.get();
  Rgb const flux = SkyMap::getTotalSunFlux(throughThisAir, SAMPLES);
  sky.sun.dirTo = sun.dirToSun.get();
  // Negative components are cut off: (0.8, 0.3, -0.01) becomes (0.8, 0.3, 0).
  sky.sun.totalFlux = Rgb(std::max(flux.r, 0.f), std::max(flux.g, 0.f), std::max(flux.b, 0.f));
}

void NubrixSun::fillSunParamsForSky(ConstContainerWrapper const& container, BaseDocument* document,
                                    SkyMap::SkyMapData& sky) {
  Sun sun;
  // A stored copy takes the same way as a live sun, so both give the same sky for the same
  // parameters.
  fillSunParamsSharedWithSky(container, document, sun);
  fillSunParamsForSky(sun, sky);
}

}
