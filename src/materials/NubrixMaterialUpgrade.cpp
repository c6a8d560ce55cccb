// General materials from older files.
#include <algorithm>

#include "cinema/BaseShader.h"
#include "cinema/NodeTypes.h"
#include "legacy/Legacy.h"
#include "materials/NubrixMaterial.h"
#include "materials/NubrixMaterialParameters.h"
#include "materials/shaders/RoundEdgesParameters.h"
#include "plugin/PluginIds.h"

namespace Kestal::Nubrix {

using namespace GeneralMaterial;

namespace {

constexpr double SMALLEST = 2.220446049250313e-16;

// Round edges were parameters of the material; now they are a shader in its bump slot, around the one that was there.
void moveRoundEdges(BaseMaterial& material) {
  BaseContainer& c = *material.GetDataInstance();
  double const radius = c.GetFloat(RoundEdges);
  if (radius <= SMALLEST) return;
  // If this fails the material is still untouched, as nothing has been written to it yet.
  BaseShader* const edges = BaseShader::Alloc(ShaderType::RoundEdges);
  if (!edges) return;
  edges->SetParameter(RoundEdgesParameter::Radius.color, radius);
  edges->SetParameter(RoundEdgesParameter::Samples, c.GetInt32(RoundEdgesSamples, 10));
  // The old strength moves into the shader, and the slot's own is set to 1 below. A strength of
  // 0.3 is thus applied once, not squared to 0.09.
  edges->SetParameter(RoundEdgesParameter::BumpStrength, c.GetFloat(BumpStrength, 0.1));
  edges->SetParameter(RoundEdgesParameter::Objects, RoundEdgesParameter::OwnObject);

  // A bump that was switched off is not carried over: the link is replaced below, and turning
  // BumpOn on must not bring the old shader back to life.
  auto* const bump =
      c.GetBool(BumpOn) ? static_cast<BaseShader*>(c.GetLink(BumpShader, nullptr, NodeType::Shader)) : nullptr;
  if (bump) {
    // A shader can sit in one list at a time, so it leaves the material's before it goes under the
    // new one.
    bump->Remove();
    edges->InsertShader(bump);
    edges->SetParameter(RoundEdgesParameter::Bump, bump);
  }
  // Inserting makes the material the owner; the link set next merely refers to the shader.
  material.InsertShader(edges);
  c.SetLink(BumpShader, edges);
  c.SetFloat(BumpStrength, 1);
  c.SetBool(BumpOn, true);
}

// Absorption and scattering belonged to refraction.
bool hasVolume(BaseContainer const& c) {
  constexpr float SMALLEST_COLOR = 1.1920929e-7f;
  ::Vector const scattering = c.GetVector(Scattering.color);
  // One sign is enough: an absorption distance, a scattering colour that is not black, or a
  // scattering texture.
  return c.GetFloat(AbsorptionDistance) > SMALLEST ||
         std::max({scattering.x, scattering.y, scattering.z}) > SMALLEST_COLOR ||
         c.GetLink(Scattering.texture, nullptr);
}

}

// Applies the steps from oldest to newest. Each test covers its level and those below, so a level
// 3 file skips the first three steps and gets the rest. Later steps rely on the layout the earlier
// ones leave, so new ones belong at the end.
void NubrixMaterial::upgrade(BaseMaterial& material, Int32 level) {
  BaseContainer& c = *material.GetDataInstance();
  // Level 0 files kept the absorption distance under the id that now holds a texture link. The
  // type test tells the two apart, and the old value is removed so that it is not taken for a
  // texture.
  if (level <= 0 && c.GetType(Absorption.texture) == DataType::Real) {
    double const distance = c.GetFloat(Absorption.texture);
    c.SetFloat(AbsorptionDistance, distance);
    c.Remove(Absorption.texture);
    if (distance > SMALLEST) c.SetBool(VolumeOn, true);
  }
  // A stored 0.05 becomes 0.5. This has to come before moveRoundEdges, which copies the strength
  // into its shader.
  if (level <= 1 && c.GetType(BumpStrength) == DataType::Real) c.SetFloat(BumpStrength, c.GetFloat(BumpStrength) * 10);
  if (level <= 2) moveRoundEdges(material);
  if (level <= 3) c.SetBool(ConserveEnergy, false);
  if (level <= 4) {
    // Without refraction the volume goes off, except at level 0, where the first step may have
    // just turned it on.
    if (c.GetBool(RefractionOn))
      c.SetBool(VolumeOn, hasVolume(c));
    else if (level > 0)
      c.SetBool(VolumeOn, false);
    if (c.GetBool(EmissionOn)) Legacy::materialEmissionNotification(material);
  }
  if (level <= 5) Legacy::convertMaterialPreviewOverride(material);
  if (level <= 6) {
    BaseList2D const* const bump = c.GetLink(BumpShader, nullptr);
    // The strength of a normal shader is reset to 1, whatever was stored.
    if (bump && bump->GetType() == ShaderType::Normal) c.SetFloat(BumpStrength, 1);
  }
  if (level <= 7) {
    // Emission alone is not multiplyOnly, and opacity alone is not colour managed.
    struct {
      ColorChannel ids;
      bool colorManaged = true, multiplyOnly = true;
    } const CHANNELS[] = {{Diffuse},    {Translucency},          {Reflection},
                          {Refraction}, {Emission, true, false}, {Opacity, false, true}};
    for (auto const& [ids, colorManaged, multiplyOnly] : CHANNELS)
      Legacy::convertLegacyBrightnessToLevel(material, ids, colorManaged, multiplyOnly);
  }
  if (level <= 9) Legacy::maskPropagationUpgrade(material);
  Legacy::keepSubsurfaceColor(material);
}

}
