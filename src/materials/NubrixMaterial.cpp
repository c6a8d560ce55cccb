#include "materials/NubrixMaterial.h"

#include <algorithm>

#include "cinema/Description.h"
#include "cinema/NodeMessages.h"
#include "materials/NubrixMaterialParameters.h"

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

BaseContainer* getParameters(GeListNode* node) {
  return node ? static_cast<BaseList2D*>(node)->GetDataInstance() : nullptr;
}

// Old levels of the volume and bump parameters; what belongs to other nodes comes with the upgrades of documents.
void upgrade(BaseContainer& c, Int32 level) {
  constexpr double SMALLEST = 2.220446049250313e-16;
  constexpr float SMALLEST_COLOR = 1.1920929e-7f;
  if (level <= 0 && c.GetType(Absorption.texture) == DataType::Real) {
    double const distance = c.GetFloat(Absorption.texture);
    c.SetFloat(AbsorptionDistance, distance);
    c.Remove(Absorption.texture);
    if (distance > SMALLEST) c.SetBool(VolumeOn, true);
  }
  if (level <= 1 && c.GetType(BumpStrength) == DataType::Real) c.SetFloat(BumpStrength, c.GetFloat(BumpStrength) * 10);
  if (level <= 3) c.SetBool(EnergyConserving, false);
  if (level <= 4) {
    ::Vector const scattering = c.GetVector(Scattering.color);
    if (c.GetBool(RefractionOn))
      c.SetBool(VolumeOn, c.GetFloat(AbsorptionDistance) > SMALLEST ||
                              std::max({scattering.x, scattering.y, scattering.z}) > SMALLEST_COLOR ||
                              c.GetLink(Scattering.texture, nullptr));
    else if (level > 0)
      c.SetBool(VolumeOn, false);
  }
  constexpr Int32 NORMAL_SHADER = 1035405;
  if (level <= 6)
    if (BaseList2D* bump = c.GetLink(BumpShader, nullptr); bump && bump->GetType() == NORMAL_SHADER)
      c.SetFloat(BumpStrength, 1);
}

}

Bool NubrixMaterial::registerPlugin() {
  constexpr Int32 INFO = 0x31;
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
  BaseContainer* const c = getParameters(node);
  if (!c) return false;
  upgrade(*c, level);
  return read;
}

Bool NubrixMaterial::Message(GeListNode* node, Int32 type, void* data) {
  if (type == NodeMessage::DocumentInfo && data) {
    Int32 const kind = static_cast<DocumentInfoData*>(data)->type;
    if (kind == DocumentEvent::Loaded || kind == DocumentEvent::Merged) mReadLevel.reset();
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

// Viewport textures are not built yet: the host shows the material without one.
int NubrixMaterial::renderGlPreviewImage(BaseMaterial*, BaseDocument*, BaseThread*, BaseBitmap*, int, bool) {
  constexpr int REFUSED = 1;
  return REFUSED;
}

}
