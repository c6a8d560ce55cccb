/*
 * Turns the stored parameters of each kind of pass into the element that the renderer core takes.
 * A new pass gets its values from loadDefaults; buildPass later starts from buildShared and fills
 * in the one part of the element that belongs to its kind. Parameters may be missing, and then
 * that part keeps what the element or its own structure starts with. Depth and texture passes also
 * need the document, to measure distances or to find the linked shader, and the latter gets its
 * map from the material pool.
 */
#include "gui/multipass/passes/PassFamilies.h"

#include "cinema/BaseShader.h"
#include "cinema/C4DThread.h"
#include "cinema/NodeTypes.h"
#include "gui/DistanceDataType.h"
#include "gui/multipass/passes/MaskTexMap.h"
#include "renderer/MaterialPool.h"

namespace Kestal::Nubrix::Multipass {

namespace {

constexpr Int32 DirectDiffuse = 10511, DirectReflection = 10512, DirectRefraction = 10513, DirectTranslucency = 10514,
                VolumeDirect = 10515;
constexpr Int32 IndirectDiffuse = 10521, IndirectReflection = 10522, IndirectRefraction = 10523,
                IndirectTranslucency = 10524, VolumeIndirect = 10525;
constexpr Int32 Emission = 10531;

constexpr Int32 UvwChannel = 10301;
constexpr Int32 VelocityMode = 10930, VelocityMultiplier = 10931, VelocityOffset = 10932;
constexpr Int32 MinimumDepth = 10401, MaximumDepth = 10402, ClampDepth = 10403;
constexpr Int32 FocusMultiplier = 69600, FocusRelative = 69601;
constexpr Int32 IdKind = 10701;
constexpr Int32 BeautyDenoising = 10920, BeautyToneMapping = 10921, BeautyPostEffects = 10922;
// Raw components and source colour both store their choice under this ID, but read it as different
// enums, so a number means something else in each.
constexpr Int32 Component = 10601;
constexpr Int32 CausticsToneMapping = 10951, CausticsPostEffects = 10952;
constexpr Int32 TexmapShader = 10901, TexmapOverBackground = 10902;

// A choice from a menu; a number that it does not have counts as its first entry.
template<class E> E getChoice(BaseContainer const& c, Int32 id, E preset = E()) {
  // The preset stands in only when nothing is stored. A stored number out of range gives E()
  // instead, which need not be the preset: a velocity mode of -1 becomes the entry with value 0,
  // not Camera.
  Int32 const value = c.GetInt32(id, Int32(preset));
  // The range check needs the enum's values to run from 0 without gaps.
  return value >= 0 && value < Int32(enumItems<E>().size()) ? E(value) : E();
}

// The enum's value is the index into the selector, so the order of BsdfComp decides which switch
// is set.
BsdfCompSelector select(BsdfComp component) {
  BsdfCompSelector selector;
  selector.on[int(component)] = true;
  return selector;
}

// Measured from the camera that renders, or a plain number. Returns what the core takes when the pass has neither.
float getDepth(BaseContainer const& c, Int32 id, BaseDocument const* document, DistanceDataType::MinMaxMode mode,
               float preset) {
  // The container may hold a distance object or just a float under the same ID; the type of the
  // custom data tells which.
  auto const* const distance = static_cast<DistanceDataType*>(c.FindCustomData(id, DistanceDataType::ID));
  return distance ? float(distance->EvaluateActiveCameraDistance(document, mode)) : float(c.GetFloat(id, preset));
}

// Wraps a fixed distance in the custom data type that getDepth looks for first.
GeData makeDistance(float value) {
  DistanceDataType distance;
  distance.SetValueDistance(value);
  return GeData(DistanceDataType::ID, distance);
}

}

// --- parts of the light ---

BasePassInterface::DescriptionResource ComponentsPassInterface::getDescription() const {
  // Only the pass with free choice has a panel of its own; the kinds with a fixed part of the
  // light use the common one.
  if (getType() == RenderPassType::Components) return {1033789, "multipass_components"};
  return BasePassInterface::getDescription();
}

void ComponentsPassInterface::loadDefaults(ContainerWrapper c) const {
  BasePassInterface::loadDefaults(c);
  if (getType() != RenderPassType::Components) return;  // the others leave no choice
  for (Int32 const id :
       {DirectDiffuse, DirectReflection, DirectRefraction, DirectTranslucency, VolumeDirect, IndirectDiffuse,
        IndirectReflection, IndirectRefraction, IndirectTranslucency, VolumeIndirect, Emission})
    c->SetBool(id, true);
}

Optional<RenderElementData> ComponentsPassInterface::buildPass(GeListNode const* node,
                                                               PassInitializationData const&) const {
  RenderElementData element = buildShared(node);
  RenderElementParams::Components parts;
  // The type of the pass fixes which parts are included, and only the default branch looks at the
  // parameters.
  switch (getType()) {
    case RenderPassType::Direct:
      parts.directIncluded = select(BsdfComp::diffuse);
      break;
    case RenderPassType::Emission:
      parts.emissionIncluded = true;
      break;
    case RenderPassType::Indirect:
      parts.indirectIncluded = select(BsdfComp::diffuse);
      break;
    case RenderPassType::Reflect:
      // The same selector goes to both, so this pass holds reflections of direct and of indirect
      // light together, while Direct and Indirect above take only the diffuse part of one.
      parts.directIncluded = parts.indirectIncluded = select(BsdfComp::reflect);
      break;
    case RenderPassType::Refract:
      parts.directIncluded = parts.indirectIncluded = select(BsdfComp::refract);
      break;
    case RenderPassType::Translucency:
      parts.directIncluded = parts.indirectIncluded = select(BsdfComp::translucency);
      break;
    case RenderPassType::Volumetrics:
      parts.volumetricDirectIncluded = parts.volumetricIndirectIncluded = true;
      break;
    default:
      // If there are no parameters, the parts stay as the structure sets them up.
      if (ConstContainerWrapper const c = getParameters(node)) {
        // A switch that is not stored counts as on, in line with loadDefaults.
        auto isOn = [&](Int32 id) { return bool(c->GetBool(id, true)); };
        // in the order of BsdfComp
        parts.directIncluded = BsdfCompSelector{
            {isOn(DirectDiffuse), isOn(DirectTranslucency), isOn(DirectReflection), isOn(DirectRefraction)}};
        // Translucency stands second here although its ID comes last of the four surface parts. A
        // change in the order of BsdfComp must be followed in both lists, or the switches act on
        // the wrong parts.
        parts.indirectIncluded = BsdfCompSelector{
            {isOn(IndirectDiffuse), isOn(IndirectTranslucency), isOn(IndirectReflection), isOn(IndirectRefraction)}};
        parts.emissionIncluded = isOn(Emission);
        parts.volumetricDirectIncluded = isOn(VolumeDirect);
        parts.volumetricIndirectIncluded = isOn(VolumeIndirect);
      }
  }
  element.components = parts;
  return element;
}

Optional<RenderElementData> RawComponentsPassInterface::buildPass(GeListNode const* node,
                                                                  PassInitializationData const&) const {
  RenderElementData element = buildShared(node);
  // The choice has no default of its own; with nothing stored it is the enum's first entry.
  if (ConstContainerWrapper const c = getParameters(node))
    element.rawComponent.edit()->type = getChoice<BsdfComp>(*c, Component);
  return element;
}

Optional<RenderElementData> SourceColorPassInterface::buildPass(GeListNode const* node,
                                                                PassInitializationData const&) const {
  RenderElementData element = buildShared(node);
  if (ConstContainerWrapper const c = getParameters(node))
    element.sourceColor.edit()->type = getChoice<RenderElementParams::SourceColorType>(*c, Component);
  return element;
}

void CausticsPassInterface::loadDefaults(ContainerWrapper c) const {
  BasePassInterface::loadDefaults(c);
  // Both switches must be written here, because buildPass reads them without a preset and would
  // take a missing one as off.
  c->SetBool(CausticsToneMapping, true);
  c->SetBool(CausticsPostEffects, true);
}

Optional<RenderElementData> CausticsPassInterface::buildPass(GeListNode const* node,
                                                             PassInitializationData const&) const {
  RenderElementData element = buildShared(node);
  if (ConstContainerWrapper const c = getParameters(node)) {
    // The element has general switches for this: B carries tone mapping and C post effects, just
    // as for the virtual beauty.
    element.switchB = bool(c->GetBool(CausticsToneMapping));
    element.switchC = bool(c->GetBool(CausticsPostEffects));
  }
  return element;
}

// --- geometry ---

Optional<RenderElementData> NormalPassInterface::buildPass(GeListNode const* node,
                                                           PassInitializationData const&) const {
  RenderElementData element = buildShared(node);
  // One class serves several types of normal pass; the type alone decides, and no parameters are
  // read.
  element.normals.edit()->shading = getType() == RenderPassType::NormalsShading;
  return element;
}

Optional<RenderElementData> UvwPassInterface::buildPass(GeListNode const* node, PassInitializationData const&) const {
  RenderElementData element = buildShared(node);
  // A negative channel is raised to 0, so -2 reads the same channel as 0.
  if (ConstContainerWrapper const c = getParameters(node))
    element.uvws.edit()->channel = std::max(0, c->GetInt32(UvwChannel));
  return element;
}

void VelocityPassInterface::loadDefaults(ContainerWrapper c) const {
  BasePassInterface::loadDefaults(c);
  // The same mode is the preset in buildPass, so a pass without a stored mode behaves like a new
  // one.
  c->SetInt32(VelocityMode, Int32(RenderElementParams::VelocityMode::Camera));
  c->SetFloat(VelocityMultiplier, 1);
}

Optional<RenderElementData> VelocityPassInterface::buildPass(GeListNode const* node,
                                                             PassInitializationData const&) const {
  RenderElementData element = buildShared(node);
  if (ConstContainerWrapper const c = getParameters(node)) {
    using Mode = RenderElementParams::VelocityMode;
    // Mode and multiplier fall back to Camera and 1, the offset to 0.
    element.velocity.edit()->mode = getChoice(*c, VelocityMode, Mode::Camera);
    element.velocity.edit()->multiplier = float(c->GetFloat(VelocityMultiplier, 1));
    element.velocity.edit()->offset = float(c->GetFloat(VelocityOffset));
  }
  return element;
}

void DepthPassInterface::loadDefaults(ContainerWrapper c) const {
  BasePassInterface::loadDefaults(c);
  // The limits come from a fresh structure of the core, so that the panel starts with the core's
  // own values instead of a copy that could drift from them.
  RenderElementParams::ZDepth const ofCore;
  c->SetData(MinimumDepth, makeDistance(ofCore.minDepth.get()));
  c->SetData(MaximumDepth, makeDistance(ofCore.maxDepth.get()));
}

Optional<RenderElementData> DepthPassInterface::buildPass(GeListNode const* node,
                                                          PassInitializationData const& data) const {
  RenderElementData element = buildShared(node);
  if (ConstContainerWrapper const c = getParameters(node)) {
    using Mode = DistanceDataType::MinMaxMode;
    // Starts with the core's limits, which serve as presets for the two calls below; each is read
    // before it is overwritten.
    RenderElementParams::ZDepth depth;
    depth.clamp = bool(c->GetBool(ClampDepth));
    // Min and Max tell the distance data which end of the range it measures, as a limit that
    // follows the scene gives a different distance for each.
    depth.minDepth = getDepth(*c, MinimumDepth, data.document, Mode::Min, depth.minDepth.get());
    depth.maxDepth = getDepth(*c, MaximumDepth, data.document, Mode::Max, depth.maxDepth.get());
    element.zDepth = depth;
  }
  return element;
}

// --- the render itself ---

void SamplingFocusInterface::loadDefaults(ContainerWrapper c) const {
  BasePassInterface::loadDefaults(c);
  // The multiplier must be stored as 1, since buildPass would read a missing one as 0.
  c->SetBool(FocusRelative, true);
  c->SetFloat(FocusMultiplier, 1);
}

Optional<RenderElementData> SamplingFocusInterface::buildPass(GeListNode const* node,
                                                              PassInitializationData const&) const {
  RenderElementData element = buildShared(node);
  if (ConstContainerWrapper const c = getParameters(node)) {
    element.samplingFocus.edit()->relativeOutput = bool(c->GetBool(FocusRelative));
    element.samplingFocus.edit()->multiplier = float(c->GetFloat(FocusMultiplier));
  }
  return element;
}

void VirtualBeautyPassInterface::loadDefaults(ContainerWrapper c) const {
  BasePassInterface::loadDefaults(c);
  // A new pass has both switches on. The denoising amount is not set and so reads as 0.
  c->SetBool(BeautyToneMapping, true);
  c->SetBool(BeautyPostEffects, true);
}

// One switch used to stand for both.
void VirtualBeautyPassInterface::migrate(ContainerWrapper c, int storedLevel) const {
  // Only passes stored before level 1 are touched, so a later choice of the user is kept. If such
  // a pass had tone mapping off, its post effects go off as well; if the old switch is not stored,
  // they go on.
  if (storedLevel < 1) c->SetBool(BeautyPostEffects, c->GetBool(BeautyToneMapping, true));
}

Optional<RenderElementData> VirtualBeautyPassInterface::buildPass(GeListNode const* node,
                                                                  PassInitializationData const&) const {
  RenderElementData element = buildShared(node);
  if (ConstContainerWrapper const c = getParameters(node)) {
    // The amount goes to the core as it is stored, with no limit applied here.
    element.virtualBeauty.edit()->denoiseAmount = float(c->GetFloat(BeautyDenoising));
    element.switchB = bool(c->GetBool(BeautyToneMapping));
    element.switchC = bool(c->GetBool(BeautyPostEffects));
  }
  return element;
}

// --- masks and maps ---

void IdPassInterface::loadDefaults(ContainerWrapper c) const {
  BasePassInterface::loadDefaults(c);
  // Instance is stored explicitly, because a missing kind would be read as the enum's first entry.
  c->SetInt32(IdKind, Int32(RenderElementParams::IdType::Instance));
  c->SetBool(PassParameter::MainValue, true);
}

Optional<RenderElementData> IdPassInterface::buildPass(GeListNode const* node, PassInitializationData const&) const {
  RenderElementData element = buildShared(node);
  // A kind that the enum does not have falls back to its first entry, not to the Instance of
  // loadDefaults.
  if (ConstContainerWrapper const c = getParameters(node))
    element.idInfo.edit()->type = getChoice<RenderElementParams::IdType>(*c, IdKind);
  return element;
}

void WireColorPassInterface::loadDefaults(ContainerWrapper c) const { c->SetBool(PassParameter::MainValue, true); }

Optional<RenderElementData> WireColorPassInterface::buildPass(GeListNode const* node,
                                                              PassInitializationData const&) const {
  RenderElementData element = buildShared(node);
  // The map has no settings, as it reads the colour from each instance while it shades; so no
  // parameters are needed here.
  element.map.edit()->map = ColorOrMap(makeEntity<WireColorMap>());
  element.map.edit()->overrideBackground = true;
  return element;
}

Optional<RenderElementData> TexmapPassInterface::buildPass(GeListNode const* node,
                                                           PassInitializationData const& data) const {
  RenderElementData element = buildShared(node);
  RenderElementParams::Map map;
  // Black is set first, so the element has a valid map also when the link is empty or there is no
  // pool.
  map.map = ColorOrMap(Rgb());
  if (ConstContainerWrapper const c = getParameters(node)) {
    map.overrideBackground = bool(c->GetBool(TexmapOverBackground));
    // The link is resolved in the document that is rendered and only accepts shaders, which is
    // what makes the cast right.
    auto* const shader = static_cast<BaseShader*>(c->GetLink(TexmapShader, data.document, NodeType::Shader));
    if (shader && data.materialPool)
      map.map = ColorOrMap(data.materialPool->getShader(shader, GetCurrentThread(), ShaderFlag::InitializeShader, {}));
  }
  element.map = map;
  return element;
}

}
