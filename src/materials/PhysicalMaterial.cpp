/*
 * Keeps the physical material's parameters consistent and tells the host and the renderer about
 * them. Init fills in a substance and the defaults, Read brings older files to the present layout,
 * and SetDParameter applies presets and notices edits that make the material a custom one. The
 * panel code relabels and disables entries according to the modes stored in the same container.
 * The last part answers what others ask: whether it is glass or emits light, its displacement, its
 * conversions and its viewport look. isEnabled also serves the preview, which uses it to decide
 * whether the base colour counts.
 */
#include "materials/PhysicalMaterial.h"

#include <algorithm>

#include "cinema/BaseShader.h"
#include "cinema/Description.h"
#include "cinema/HostDialogs.h"
#include "cinema/NodeTypes.h"
#include "dataobjects/MaterialHandles.h"
#include "gui/ExtendedDescription.h"
#include "materials/LightConversion.h"
#include "materials/PhysicalMaterialParameters.h"
#include "materials/PhysicalPresets.h"
#include "materials/nodesystem/PortMessage.h"
#include "materials/utils/ChannelBaker.h"
#include "materials/utils/ChannelReader.h"
#include "materials/utils/MaterialTraits.h"
#include "plugin/PluginRegister.h"
#include "utils/ColorSpace.h"
#include "utils/Converter.h"
#include "utils/PanelEntries.h"

namespace Kestal::Nubrix {

using namespace PhysicalMaterialParameter;

namespace {

// Read treats files below this level as old, so raising it calls for an upgrade step for the files
// written until then.
constexpr Int32 DISK_LEVEL = 2;

// What a substance leaves alone.
constexpr ::Vector WHITE{1, 1, 1};
// Opacity, displacement, emission and the bump strengths are also what belongsToSubstance leaves
// out, so choosing a preset and editing these do not interfere. Keep the two in step.
constexpr Default DEFAULTS[] = {
    {BaseBumpStrength, 1.0}, {CoatingBumpStrength, 1.0},    {OpacityOn, false},
    {DisplacementOn, false}, {EmissionOn, false},           {Opacity.color, WHITE},
    {Opacity.level, 1.0},    {Opacity.amount, 1.0},         {DisplacementMaximum, 10.0},
    {WaterLevel, 5.0},       {Emission.color, WHITE},       {Emission.level, 1.0},
    {Emission.amount, 1.0},  {EmissionDirectionality, 0.0},
};

constexpr TexturedNumber TEXTURED_NUMBERS[] = {
    {BaseRoughness.texture},    {RefractionAmount.texture}, {CoatingAmount.texture},
    {CoatingRoughness.texture}, {SheenAmount.texture},      {SheenRoughness.texture},
    {SubsurfaceAmount.texture}, {SubsurfaceRadius.texture}, {TranslucencyFraction.texture},
};

// Whether an edit turns a preset into a custom material.
bool belongsToSubstance(Int32 id) {
  // The preset itself must be left out, or choosing one would at once mark it as custom.
  if (id < FirstSwitch || id >= End || id == Preset || id == BaseBumpStrength || id == CoatingBumpStrength)
    return false;
  // Other parameters are judged by the switch of the layer they belong to, so a new parameter in
  // the opacity, displacement or emission layer needs no entry here.
  Int32 const layer = getLayerSwitch(id);
  return layer != OpacityOn && layer != DisplacementOn && layer != EmissionOn;
}

}

Bool PhysicalMaterial::registerPlugin() {
  constexpr Int32 INFO = 0x21;
  getPluginRegister().registerDescription(1057273, "mnubrixphysicalmaterial_tooltips");
  return registerMaterial("mnubrixphysicalmaterial", DISK_LEVEL, INFO);
}

Bool PhysicalMaterial::Init(GeListNode* node) {
  if (BaseContainer* const c = getParameters(node)) {
    resetPhysicalSubstance(*static_cast<BaseMaterial*>(node));
    setDefaults(*c, DEFAULTS);
  }
  return BaseNubrixMaterial::Init(node);
}

// --- Old files

namespace {

constexpr double SMALLEST = 2.220446049250313e-16;

// Bumps had no switch, and refraction had a colour of its own.
void upgradeFirstFiles(BaseContainer& c) {
  // A strength other than 0 was what made a bump show, and a negative one counts too, hence the
  // absolute value.
  if (std::abs(c.GetFloat(BaseBumpStrength)) > SMALLEST) c.SetBool(BaseBumpOn, true);
  if (std::abs(c.GetFloat(CoatingBumpStrength)) > SMALLEST) c.SetBool(CoatingBumpOn, true);

  ::Vector const color = c.GetVector(OldRefractionColor);
  // The type is tested because the old id may hold nothing; data is copied only if there is a
  // link.
  bool const hasTexture = c.GetType(OldRefractionColorTexture) == DataType::Link;
  c.SetVector(RefractionColor.color, color);
  if (hasTexture) c.SetData(RefractionColor.texture, c.GetData(OldRefractionColorTexture));
  c.SetFloat(RefractionColor.amount, c.GetFloat(OldRefractionMixAmount));
  c.SetInt32(RefractionColor.mode, c.GetInt32(OldRefractionMixMode));
  constexpr float WHITE_ENOUGH = 0.999999f;
  // White without a texture would tint nothing, so the switch stays off. With (1, 1, 0.98) the
  // smallest component is 0.98, below the limit, and the colour is switched on.
  if (hasTexture || float(std::min({color.x, color.y, color.z})) < WHITE_ENOUGH) c.SetBool(RefractionColorOn, true);
}

}

// The base class reads the file first, since the upgrade works on the values it has put in the
// container. Level 0 files pass through both steps, level 1 files only through the second.
Bool PhysicalMaterial::Read(GeListNode* node, HyperFile* file, Int32 level) {
  Bool const read = BaseNubrixMaterial::Read(node, file, level);
  if (level >= DISK_LEVEL) return read;
  BaseContainer* const c = getParameters(node);
  if (!c) return false;
  if (level < 1) upgradeFirstFiles(*c);
  double const translucency = c->GetFloat(OldTranslucencyFraction);
  c->SetFloat(TranslucencyFraction.value, translucency);
  c->SetData(TranslucencyFraction.texture, c->GetData(OldTranslucencyTexture));
  // The layer had no switch of its own in these files; a fraction above 0 stands for it.
  if (translucency > 0) c->SetBool(TranslucencyOn, true);
  if (c->GetType(TranslucencyColor.color) == DataType::None)  // it had the base colour
    for (auto const id : COLOR_CHANNEL_IDS) c->SetData(TranslucencyColor.*id, c->GetData(BaseColor.*id));
  // Upgraded values need not match a preset, so none is claimed. It also makes a later choice of
  // preset ask before replacing them.
  c->SetInt32(Preset, CustomPreset);
  return read;
}

// --- Edits

Bool PhysicalMaterial::SetDParameter(GeListNode* node, DescID const& id, GeData const& value, DESCFLAGS_SET& flags) {
  BaseContainer* const c = getParameters(node);
  if (!c) return false;
  Int32 const parameter = id[0].id;

  if (parameter == Preset) {
    constexpr Int32 ASK_TO_REPLACE = 1579;
    // The question is asked only when a user acts and the material is custom. A preset that has
    // not been edited can be chosen again, so nothing is lost by replacing it, and scripts are not
    // stopped by a dialog.
    bool const losesEdits = c->GetInt32(Preset) == CustomPreset && Has(flags, DESCFLAGS_SET::UserInteraction);
    if (losesEdits && !QuestionDialog(ASK_TO_REPLACE)) {
      // Tells the host that the parameter has been dealt with.
      flags |= DESCFLAGS_SET::Set;
      node->SetDirty(Dirty::Description);  // the panel shows the old choice again
    } else {
      // The reset comes first, so that values of the former substance which the new preset does
      // not mention do not linger.
      resetPhysicalSubstance(*static_cast<BaseMaterial*>(node));
      applyPhysicalPreset(*static_cast<BaseMaterial*>(node), value.GetInt32());
    }
  }
  // Converts only when the mode goes to or from AsIor; setting the same mode again must not
  // convert the numbers twice.
  if (parameter == IorMode && (value.GetInt32() != AsIor) != (c->GetInt32(IorMode) != AsIor)) {
    auto const convert = value.GetInt32() == AsIor ? &toIor : &toSpecular;
    // Base and coating share one mode, so both are converted together. A missing value is taken as
    // 1.
    for (Int32 const ior : {BaseIor.value, CoatingIor.value}) c->SetFloat(ior, convert(float(c->GetFloat(ior, 1))));
  }
  // Changing IorMode can reach this as well: whether it makes the material custom depends on
  // belongsToSubstance, not on the conversion above.
  if (belongsToSubstance(parameter)) c->SetInt32(Preset, CustomPreset);
  return BaseNubrixMaterial::SetDParameter(node, id, value, flags);
}

std::span<TexturedNumber const> PhysicalMaterial::getTexturedNumbers() const { return TEXTURED_NUMBERS; }

Bool PhysicalMaterial::Message(GeListNode* node, Int32 type, void* data) {
  if (type == NodeSystem::PORTS_MESSAGE) NodeSystem::nameGroup(data, MetalnessGroup, MetalnessLabel);
  return BaseNubrixMaterial::Message(node, type, data);
}

// --- Panels

namespace {

// Names are written "in the first mode/in the second". The value and its texture follow the label.
void chooseNames(PanelEntries const& entries, Int32 label, bool isSecondMode) {
  // Relies on the label, the value and the texture having consecutive ids.
  for (Int32 const id : {label, label + 1, label + 2})
    for (Int32 const key : {DescKey::Name, DescKey::ShortName}) {
      BaseContainer const* const entry = entries.get(id);
      ::String const both = entry ? entry->GetString(key) : ::String();
      Int64 slash = 0;
      // A name without a slash suits both modes and is left as it is; so is an entry that the
      // description lacks.
      if (!both.Find("/", &slash)) continue;
      // With "A/B" the slash is at 1: the first mode gets SubStr(0, 1), "A", and the second
      // SubStr(2, 1), "B".
      entries.set(id, key, isSecondMode ? both.SubStr(slash + 1, both.GetLength() - slash - 1) : both.SubStr(0, slash));
    }
}

void showAsSpecular(PanelEntries const& entries, Int32 valueId) {
  BaseContainer* const entry = entries.get(valueId);
  if (!entry) return;
  // The limits are converted just as SetDParameter converts the values, so that both use one
  // scale. Limits of 0 or below, or not set, are kept.
  for (Int32 const limit : {DescKey::Minimum, DescKey::Maximum, DESC_MINSLIDER, DESC_MAXSLIDER})
    if (entry->GetFloat(limit) > 0) entry->SetFloat(limit, toSpecular(float(entry->GetFloat(limit))));
}

}

// The base class loads the description first, as the entries changed here must already exist.
// Without parameters the panel keeps its combined names.
Bool PhysicalMaterial::GetDDescription(GeListNode* node, Description* description, DESCFLAGS_DESC& flags) {
  if (!BaseNubrixMaterial::GetDDescription(node, description, flags)) return false;
  BaseContainer const* const c = getParameters(node);
  if (!c) return true;

  // Numbers are named as the material's modes read them.
  PanelEntries const entries(*description);
  for (Int32 const label : {BaseRoughnessLabel, CoatingRoughnessLabel, SheenRoughnessLabel})
    chooseNames(entries, label, c->GetInt32(RoughnessMode) != AsRoughness);
  bool const isSpecular = c->GetInt32(IorMode) == AsSpecular;
  for (Int32 const label : {BaseIorLabel, CoatingIorLabel}) chooseNames(entries, label, isSpecular);
  for (Int32 const ior : {BaseIor.value, CoatingIor.value})
    if (isSpecular) showAsSpecular(entries, ior);

  // The choices are filled in here, from the same preset list that SetDParameter applies from.
  if (BaseContainer* const choices = entries.getChoices(Preset)) listPhysicalPresets(*choices);
  handleExtendedDescription(description);
  return true;
}

// Works out a few facts about the material, then looks the id up in a table of ranges. Ids without
// a row are left to the base class.
bool PhysicalMaterial::isEnabled(Int32 id, BaseContainer const& c) const {
  auto const isOn = [&](Int32 parameter) { return bool(c.GetBool(parameter)); };
  auto const hasAny = [&](ValueChannel const& amount) { return c.GetFloat(amount.value) > 0; };
  auto const hasTexture = [&](Int32 parameter) {
    return c.GetLink(parameter, GetNode()->GetDocument(), NodeType::Shader) != nullptr;
  };
  // With a metalness texture, parts may be metal and others not, so the parameters of both kinds
  // stay available and the MetalMode choice is disabled.
  bool const isMixed = hasTexture(MetalnessTexture);
  bool const canBeMetal = isMixed || c.GetInt32(MetalMode) == IsMetal;
  bool const canBeOther = isMixed || c.GetInt32(MetalMode) == IsNonMetal;
  bool const hasComplexIor = isOn(ComplexIorOn);
  bool const isThin = canBeOther && isOn(ThinWalled);
  bool const refracts = isOn(RefractionOn) && hasAny(RefractionAmount);
  bool const isSolidGlass = canBeOther && !isThin && hasAny(RefractionAmount);
  // Subsurface scattering needs some share of light that is not refracted: an amount of 0.8 leaves
  // room for it, 1 does not, unless refraction is switched off.
  bool const isOpaqueInside = canBeOther && (!isOn(RefractionOn) || c.GetFloat(RefractionAmount.value) < 1);
  bool const hasCoating = hasAny(CoatingAmount);

  // Both ends of a row are included, and a row covers whatever ids lie between them. A parameter
  // added inside such a range takes on its condition, so check the rows when giving out new ids.
  // SubsurfaceAmount.value has a row apart from its texture and colour, because it must stay
  // editable at 0 or it could never be raised.
  struct {
    Int32 first, last;
    bool isEnabled;
  } const ROWS[] = {
      {AnisotropyUvwSet, AnisotropyUvwSet, c.GetInt32(AnisotropyDirection) == 1},
      {MetalMode, MetalMode, !isMixed},
      {BaseColor.color, BaseColor.mode, canBeOther || !hasComplexIor},
      {BaseIor.value, BaseIor.texture, canBeOther},
      {BaseBumpStrength, BaseBumpTexture, isOn(BaseBumpOn)},
      {EdgeColor.color, EdgeColor.mode, canBeMetal && !hasComplexIor},
      {ComplexIorOn, ComplexIorOn, canBeMetal},
      {ComplexIorN, ComplexIorK, canBeMetal && hasComplexIor},

      {RefractionOn, RefractionOn, canBeOther},
      {RefractionAmount.value, RefractionAmount.texture, canBeOther},
      {ThinWalled, ThinWalled, canBeOther},
      {GlassTraced, GlassTraced, isSolidGlass},
      {DispersionOn, DispersionOn, isSolidGlass},
      {AbbeNumber, AbbeNumber, isSolidGlass && isOn(DispersionOn)},
      {RefractionColorOn, RefractionColorOn, isThin && refracts},
      {RefractionColor.color, RefractionColor.mode, isThin && refracts},
      {TranslucencyOn, TranslucencyOn, isThin},
      {TranslucencyColor.color, TranslucencyFraction.texture, isThin},

      {CoatingRoughness.value, CoatingColor.mode, hasCoating},
      {CoatingBumpStrength, CoatingBumpTexture, hasCoating && isOn(CoatingBumpOn)},
      {CoatingBumpOn, CoatingBumpOn, hasCoating},
      {SheenRoughness.value, SheenColor.mode, hasAny(SheenAmount)},
      {VolumeOn, VolumeOn, refracts || isOn(OpacityOn)},
      {Absorption.color, SingleScattering, refracts || isOn(OpacityOn)},
      {SubsurfaceOn, SubsurfaceOn, isOpaqueInside},
      {SubsurfaceAmount.value, SubsurfaceAmount.value, isOpaqueInside},
      {SubsurfaceAmount.texture, SubsurfaceColor.mode, isOpaqueInside && hasAny(SubsurfaceAmount)},

      {OpacityClip, OpacityClip, hasTexture(Opacity.texture)},
      {WaterLevel, WaterLevel, isOn(WaterLevelOn)},
  };
  // The first matching row decides, so a special case has to stand before a wider range that
  // includes it.
  for (auto const& row : ROWS)
    if (id >= row.first && id <= row.last) return row.isEnabled;
  return BaseNubrixMaterial::isEnabled(id, c);
}

// --- What others ask

bool PhysicalMaterial::emitsLight() const {
  BaseContainer const* const c = getParameters(GetNode());
  return c && c->GetBool(EmissionOn);
}

// Only values are judged, not textures, apart from a metalness texture, which keeps a material in
// the running even in a metal mode.
bool PhysicalMaterial::isGlassMaterial() const {
  BaseContainer const* const c = getParameters(GetNode());
  if (!c || !c->GetBool(RefractionOn)) return false;
  BaseDocument* const document = GetNode()->GetDocument();
  if (c->GetInt32(MetalMode) != IsNonMetal && !c->GetLink(MetalnessTexture, document, NodeType::Shader)) return false;

  // Cloth on it hides what lies below.
  bool const isDisplay = hasDisplayColors(InitRenderStruct(document));
  // A sheen that is switched off counts as 0, whatever amount is stored.
  double const amount = c->GetBool(SheenOn) ? c->GetFloat(SheenAmount.value) : 0;
  ::Vector const sheen = changeColorSpace(c->GetVector(SheenColor.color), isDisplay, false) * amount;
  // A white sheen of amount 0.6 averages 0.6 and rules glass out. At 0.4 the test goes on, with 1
  // - 0.4 = 0.6 left for reflection and the refraction amount lowered by 0.4 as well.
  if ((sheen.x + sheen.y + sheen.z) / 3 > 0.5) return false;

  double const refraction = c->GetFloat(RefractionAmount.value), ior = c->GetFloat(BaseIor.value);
  // isGlass expects an index of refraction, so a value stored as specular is converted first.
  return isGlass(c->GetInt32(IorMode) == AsSpecular ? toIor(float(ior)) : ior, WHITE - sheen,
                 ::Vector(refraction, refraction, refraction) - sheen);
}

DisplacementMaterialData PhysicalMaterial::buildDisplacement(BaseMaterial* material, MaterialPool* pool,
                                                             BaseThread* thread) const {
  BaseContainer const* const c = getParameters(material);
  // An empty result stands for no displacement, so the shader is not read while the layer is off.
  if (!c || !c->GetBool(DisplacementOn)) return {};
  return ChannelReader(*pool, *c, thread).readDisplacement(Displacement);
}

Stack<BaseNubrixMaterial::ConversionOption> PhysicalMaterial::getConversionOptions() {
  auto options = BaseNubrixMaterial::getConversionOptions();
  offerLightMaterial(options, {Emission, Opacity, OpacityOn});
  return options;
}

// --- In the host's viewport

// A metal with a measured index has no base colour. What it reflects straight back:
static Rgb getMeasuredColor(BaseContainer const& c) {
  ::Vector const n = c.GetVector(ComplexIorN), k = c.GetVector(ComplexIorK);
  // Fresnel reflectance at normal incidence, worked out per colour component. For n = 1.5 and k =
  // 0 it is 0.25 / 6.25 = 0.04; a larger k brings it nearer to 1. The lower bound keeps the
  // divisor from being 0, which n = -1 with k = 0 would make it.
  auto const reflect = [](Float n, Float k) {
    return ((n - 1) * (n - 1) + k * k) / std::max((n + 1) * (n + 1) + k * k, 1e-6);
  };
  // The reflectance is linear, while the viewport colour is wanted for display.
  return Converter::toRgb(changeColorSpace({reflect(n.x, k.x), reflect(n.y, k.y), reflect(n.z, k.z)}, false, true));
}

bool PhysicalMaterial::getGlPreviewColorAndAlpha(BaseMaterial* material, BaseDocument* document,
                                                 NubrixChannelProperties& color, NubrixChannelProperties& alpha) const {
  BaseContainer const* const c = getParameters(material);
  if (!c) return false;
  // The base colour is disabled only for a pure metal with a complex index. With a metalness
  // texture it still applies to the other parts, so it is shown.
  if (isEnabled(BaseColor.color, *c))
    color.Load(BaseColor.color, c, document);
  else
    color.color = getMeasuredColor(*c);
  // With opacity off, alpha keeps what the caller passed in, unless the material is glass.
  if (c->GetBool(OpacityOn)) alpha.Load(Opacity.color, c, document);
  if (isGlassMaterial()) alpha.MakeGlass();
  return true;
}

int PhysicalMaterial::getGlPreviewSize(BaseMaterial* material, int maxSize, int depth) const {
  // Only the base colour's texture is named here, though the preview may load an opacity texture
  // too.
  return getTexturedPreviewSize(material, {BaseColor.texture}, maxSize, depth);
}

int PhysicalMaterial::getPorts(ContainerWrapper) const { return 0; }  // they depend on more than the type

template<> void registerNode<MaterialType::Physical>() { getPluginRegister().registerNubrixPlugin<PhysicalMaterial>(); }

}
