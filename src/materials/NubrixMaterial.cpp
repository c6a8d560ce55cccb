/*
 * Sets up the general material, brings older files up to date, shapes its panel and gives the
 * viewport its color and alpha. Init() and Read() work on the stored parameters: the first fills
 * in defaults, the second lets the base load and then upgrades what was saved below DISK_LEVEL.
 * GetDDescription() picks the groups to show, while isEnabled() decides which parameters can be
 * edited, and both depend on whether the volume is in subsurface mode.
 */
#include "materials/NubrixMaterial.h"

#include "cinema/Description.h"
#include "cinema/NodeMessages.h"
#include "dataobjects/MaterialHandles.h"
#include "legacy/Legacy.h"
#include "materials/NubrixMaterialParameters.h"
#include "materials/utils/ChannelBaker.h"
#include "plugin/PluginRegister.h"
#include "utils/Defaults.h"
#include "utils/PanelEntries.h"

namespace Kestal::Nubrix {

using namespace GeneralMaterial;

namespace {

// Read() upgrades files saved below this level: one of level 10 passes through upgrade(), one of
// level 11 does not. A new upgrade step needs a higher number here, or files of the present level
// will not reach it.
constexpr Int32 DISK_LEVEL = 11;

constexpr ::Vector WHITE{1, 1, 1}, GREY{0.7, 0.7, 0.7}, SKIN{1, 0.35, 0.2};
// DiffuseOn is the one channel switch set here. Channels such as refraction and opacity get usable
// values but no switch, so they are ready once turned on.
constexpr Default DEFAULTS[] = {
    {DiffuseOn, true},           {Diffuse.color, GREY},
    {Diffuse.level, 1.0},        {Diffuse.amount, 1.0},
    {Translucency.color, GREY},  {Translucency.level, 1.0},
    {Translucency.amount, 1.0},  {TranslucencyFraction.value, 0.5},
    {Reflection.color, WHITE},   {Reflection.level, 1.0},
    {Reflection.amount, 1.0},    {ReflectionGlossiness.value, 1.0},
    {Anisotropy.value, 0.5},     {FresnelIor.value, 1.52},
    {Refraction.color, WHITE},   {Refraction.level, 1.0},
    {Refraction.amount, 1.0},    {RefractionGlossiness.value, 1.0},
    {RefractionIor.value, 1.52}, {AbbeNumber, 40.0},
    {Absorption.level, 1.0},     {Absorption.amount, 1.0},
    {Scattering.level, 1.0},     {Scattering.amount, 1.0},
    {Subsurface.color, SKIN},    {Subsurface.mode, 1},
    {Emission.color, WHITE},     {Emission.level, 1.0},
    {Emission.amount, 1.0},      {EmissionDirectionality, 0.0},
    {Opacity.color, WHITE},      {Opacity.level, 1.0},
    {Opacity.amount, 1.0},       {DisplacementMaximum, 10.0},
    {WaterLevel, 5.0},           {BumpStrength, 0.1},
    {ConserveEnergy, true},
};

}

Bool NubrixMaterial::registerPlugin() {
  constexpr Int32 INFO = 0x31;
  return registerMaterial("mnubrixmaterial", DISK_LEVEL, INFO);
}

Bool NubrixMaterial::Init(GeListNode* node) {
  BaseContainer* const c = getParameters(node);
  if (!c) return false;
  setDefaults(*c, DEFAULTS);
  return BaseNubrixMaterial::Init(node);
}

Bool NubrixMaterial::Read(GeListNode* node, HyperFile* file, Int32 level) {
  Bool const read = BaseNubrixMaterial::Read(node, file, level);
  if (level >= DISK_LEVEL) return read;
  if (!getParameters(node)) return false;
  upgrade(*static_cast<BaseMaterial*>(node), level);
  return read;
}

Bool NubrixMaterial::Message(GeListNode* node, Int32 type, void* data) {
  // The type is tested first, because data points to a DocumentInfoData only with this message.
  if (type == NodeMessage::DocumentInfo && data && static_cast<DocumentInfoData*>(data)->type == DocumentEvent::Loaded)
    Legacy::showMaterialEmissionNotification();
  return BaseNubrixMaterial::Message(node, type, data);
}

void NubrixMaterial::upgradeInDocument(BaseMaterial& material, Int32 storedLevel) {
  // storedLevel is the level the file was saved at, so files of levels 9 and 10 pass unchanged.
  if (storedLevel <= 8) Legacy::disableEnvironmentBlackEmission(material);
}

Bool NubrixMaterial::GetDDescription(GeListNode* node, Description* description, DESCFLAGS_DESC& flags) {
  if (!BaseNubrixMaterial::GetDDescription(node, description, flags)) return false;
  BaseContainer const* const c = getParameters(node);
  bool const subsurface = c && c->GetInt32(VolumeMode) == VolumeIsSubsurface;
  PanelEntries const entries(*description);
  // Both calls get the same flag, so the two groups take turns: one is shown when the other is
  // hidden. A missing container counts as not subsurface.
  entries.hide(MediumGroup, subsurface);
  entries.show(SubsurfaceGroup, subsurface);
  return true;
}

bool NubrixMaterial::isEnabled(Int32 id, BaseContainer const& c) const {
  switch (id) {
    case TranslucencyOn:
    case RefractionOn:
      // Subsurface mode locks both switches only while the volume is on; with VolumeOn off, the
      // mode left in the parameters has no effect here.
      return !(c.GetBool(VolumeOn) && c.GetInt32(VolumeMode) == VolumeIsSubsurface);
    case AnisotropyUvwSet:
      return c.GetInt32(AnisotropyDirection) == 1;
    case GlassTraced:
      // Traced and thin glass exclude each other. If both are set, traced stays editable so that
      // it can be turned off, and thin is locked until then.
      return c.GetBool(GlassTraced) || !c.GetBool(GlassThin);
    case GlassThin:
      return !c.GetBool(GlassTraced);
    case AbbeNumber:
      return c.GetBool(DispersionOn);
    case OpacityClip:
      return c.GetLink(Opacity.texture, GetNode()->GetDocument()) != nullptr;
    case WaterLevel:
      return c.GetBool(WaterLevelOn);
    default:
      return BaseNubrixMaterial::isEnabled(id, c);
  }
}

// --- In the host's viewport

bool NubrixMaterial::getGlPreviewColorAndAlpha(BaseMaterial* material, BaseDocument* document,
                                               NubrixChannelProperties& color, NubrixChannelProperties& alpha) const {
  BaseContainer const* const c = getParameters(material);
  if (!c) return false;
  // A channel that is off is not loaded, so color or alpha keeps what the caller put in.
  if (c->GetBool(DiffuseOn)) color.Load(Diffuse.color, c, document);
  if (c->GetBool(OpacityOn)) alpha.Load(Opacity.color, c, document);
  if (isGlassMaterial()) alpha.MakeGlass();
  return true;
}

int NubrixMaterial::getGlPreviewSize(BaseMaterial* material, int maxSize, int depth) const {
  return getTexturedPreviewSize(material, {Diffuse.texture, Opacity.texture}, maxSize, depth);
}

template<> void registerNode<MaterialType::General>() { getPluginRegister().registerNubrixPlugin<NubrixMaterial>(); }

}
