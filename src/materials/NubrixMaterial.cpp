#include "materials/NubrixMaterial.h"

#include "cinema/Description.h"
#include "cinema/NodeMessages.h"
#include "dataobjects/MaterialHandles.h"
#include "legacy/Legacy.h"
#include "materials/NubrixMaterialParameters.h"
#include "materials/utils/MaterialImporter.h"

namespace Kestal::Nubrix {

using namespace GeneralMaterial;

namespace {

constexpr Int32 DISK_LEVEL = 10;

struct ColorDefault {
  Int32 id;
  double r, g, b;
};
constexpr ColorDefault COLORS[] = {{Diffuse.color, 0.7, 0.7, 0.7},  {Translucency.color, 0.7, 0.7, 0.7},
                                   {Reflection.color, 1, 1, 1},     {Refraction.color, 1, 1, 1},
                                   {Emission.color, 1, 1, 1},       {Opacity.color, 1, 1, 1},
                                   {Subsurface.color, 1, 0.35, 0.2}};
struct NumberDefault {
  Int32 id;
  double value;
};
constexpr NumberDefault NUMBERS[] = {{Diffuse.level, 1},
                                     {Translucency.level, 1},
                                     {Reflection.level, 1},
                                     {Refraction.level, 1},
                                     {Emission.level, 1},
                                     {Opacity.level, 1},
                                     {Absorption.level, 1},
                                     {Scattering.level, 1},
                                     {Diffuse.amount, 1},
                                     {Translucency.amount, 1},
                                     {Reflection.amount, 1},
                                     {Refraction.amount, 1},
                                     {Emission.amount, 1},
                                     {Opacity.amount, 1},
                                     {Absorption.amount, 1},
                                     {Scattering.amount, 1},
                                     {Subsurface.mode, 1},
                                     {TranslucencyFraction.value, 0.5},
                                     {RefractionGlossiness.value, 1},
                                     {RefractionIor.value, 1.52},
                                     {ReflectionGlossiness.value, 1},
                                     {Anisotropy.value, 0.5},
                                     {FresnelIor.value, 1.52},
                                     {EmissionDirectionality, 0},
                                     {AbbeNumber, 40},
                                     {BumpStrength, 0.1},
                                     {DisplacementMaximum, 10},
                                     {WaterLevel, 5}};

}

Bool NubrixMaterial::registerPlugin() {
  constexpr Int32 INFO = 0x31;
  MaterialImporter::registerImporter<NativeMtlHandle>(&importMaterial);
  return registerMaterial("mnubrixmaterial", DISK_LEVEL, INFO);
}

Bool NubrixMaterial::Init(GeListNode* node) {
  BaseContainer* const c = getParameters(node);
  if (!c) return false;
  c->SetBool(DiffuseOn, true);
  for (ColorDefault const& entry : COLORS) c->SetVector(entry.id, ::Vector(entry.r, entry.g, entry.b));
  for (NumberDefault const& entry : NUMBERS) c->SetFloat(entry.id, entry.value);
  c->SetBool(EnergyConserving, true);
  return BaseNubrixMaterial::Init(node);
}

Bool NubrixMaterial::Read(GeListNode* node, HyperFile* file, Int32 level) {
  Bool const read = BaseNubrixMaterial::Read(node, file, level);
  mReadLevel = level;
  if (level >= DISK_LEVEL) return read;
  if (!getParameters(node)) return false;
  upgrade(*static_cast<BaseMaterial*>(node), level);
  return read;
}

Bool NubrixMaterial::Message(GeListNode* node, Int32 type, void* data) {
  if (type == NodeMessage::DocumentInfo && data) {
    Int32 const event = static_cast<DocumentInfoData*>(data)->type;
    if (event == DocumentEvent::Loaded) Legacy::showMaterialEmissionNotification();
    if (event == DocumentEvent::Loaded || event == DocumentEvent::Merged) {
      if (mReadLevel && *mReadLevel <= 8) Legacy::disableEnvironmentBlackEmission(node);
      mReadLevel.reset();
    }
  }
  return BaseNubrixMaterial::Message(node, type, data);
}

Bool NubrixMaterial::GetDDescription(GeListNode* node, Description* description, DESCFLAGS_DESC& flags) {
  if (!BaseNubrixMaterial::GetDDescription(node, description, flags)) return false;
  BaseContainer const* const c = getParameters(node);
  bool const subsurface = c && c->GetInt32(VolumeMode) == VolumeIsSubsurface;
  if (BaseContainer* group = description->GetParameterI(DescID(MediumGroup))) group->SetBool(DESC_HIDE, subsurface);
  if (BaseContainer* group = description->GetParameterI(DescID(SubsurfaceGroup)))
    group->SetBool(DESC_HIDE, !subsurface);
  return true;
}

Bool NubrixMaterial::GetDEnabling(GeListNode* node, DescID const& id, GeData const& value, DESCFLAGS_ENABLE flags,
                                  BaseContainer const* entry) {
  BaseContainer const* const c = getParameters(node);
  if (!c) return true;
  switch (id[0].id) {
    case TranslucencyOn:
    case RefractionOn:
      return !(c->GetBool(VolumeOn) && c->GetInt32(VolumeMode) == VolumeIsSubsurface);
    case AnisotropyIndex:
      return c->GetInt32(AnisotropyMode) == 1;
    case GlassTraced:
      return c->GetBool(GlassTraced) || !c->GetBool(GlassThin);
    case GlassThin:
      return !c->GetBool(GlassTraced);
    case AbbeNumber:
      return c->GetBool(DispersionOn);
    case OpacityClip:
      return c->GetLink(Opacity.texture, node->GetDocument()) != nullptr;
    case WaterLevel:
      return c->GetBool(WaterLevelOn);
    default:
      return BaseNubrixMaterial::GetDEnabling(node, id, value, flags, entry);
  }
}

// Importing is not built yet: core materials do not become general ones.
BaseMaterial* NubrixMaterial::importMaterial(EntityHolder<IMaterialHandle> const&, BaseDocument*,
                                             ImportSettings const&) {
  return nullptr;
}

// Viewport textures are not built yet: the host shows the material without one.
int NubrixMaterial::renderGlPreviewImage(BaseMaterial*, BaseDocument*, BaseThread*, BaseBitmap*, int, bool) {
  constexpr int REFUSED = 1;
  return REFUSED;
}

}
