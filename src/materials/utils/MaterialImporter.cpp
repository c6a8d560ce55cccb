#include "materials/utils/MaterialImporter.h"

#include <algorithm>
#include <cmath>

#include "cinema/Colour.h"
#include "cinema/NodeTypes.h"
#include "conversion/Converter.h"
#include "foundation/UniqueNameGenerator.h"
#include "materials/shaders/ImportedShader.h"
#include "materials/utils/ChannelBaker.h"
#include "plugin/MaterialPlugin.h"
#include "plugin/Plugin.h"
#include "utils/ColorSpace.h"

namespace Kestal::Nubrix {

Stack<MaterialImporter::MaterialFunction> MaterialImporter::sMaterialImporters;
Stack<MaterialImporter::MapFunction> MaterialImporter::sMapImporters;

namespace {

// Unpolarised reflectance, averaged over four angles.
float getMeanReflectance(float ior) {
  float sum = 0;
  constexpr float COSINES[] = {1, 0.923f, 0.7f, 0.382f};
  for (float const cosine : COSINES) {
    float const refractedSquared = 1 - (1 - cosine * cosine) / (ior * ior);
    if (refractedSquared < 0) {
      sum += 1;
      continue;
    }
    float const refracted = std::sqrt(refractedSquared);
    float const s = (cosine - ior * refracted) / (cosine + ior * refracted);
    float const p = (refracted - ior * cosine) / (refracted + ior * cosine);
    sum += 0.5f * (s * s + p * p);
  }
  return sum / std::size(COSINES);
}

BaseContainer const* getStandardMaterial(BaseMaterial* material) {
  return material && material->GetType() == NodeType::StandardMaterial ? material->GetDataInstance() : nullptr;
}

}

void MaterialImporter::addImporter(MaterialFunction importer) {
  dropAtTheEnd();
  sMaterialImporters.push_back(std::move(importer));
}
void MaterialImporter::addImporter(MapFunction importer) {
  dropAtTheEnd();
  sMapImporters.push_back(std::move(importer));
}
void MaterialImporter::dropAtTheEnd() {
  if (!sMaterialImporters.empty() || !sMapImporters.empty()) return;
  auto const drop = [] {
    sMaterialImporters = {};
    sMapImporters = {};
  };
  getNubrixPlugin()->registerFinalizer(drop, PluginFinalizerPhase::ActivityEnd);
}

BaseMaterial* MaterialImporter::importMaterial(EntityHolder<IMaterialHandle> const& handle, BaseDocument* document,
                                               ImportSettings const& settings) {
  for (auto const& importer : sMaterialImporters)
    if (BaseMaterial* const material = importer(handle, document, settings)) return material;
  return nullptr;
}

BaseShader* MaterialImporter::importMap(EntityHolder<IMap> const& map, BaseDocument* document,
                                        ImportSettings const& settings) {
  if (!map) return nullptr;
  EntityHolder<IMap> simplest = map;
  if (settings.flags & ImportSettings::OptimizeMaps)
    if (Optional<OptimizedMap> const optimized = map->tryToOptimize()) {
      auto const isNear = [](float a, float b) { return std::abs(a - b) <= 1e-4f; };
      RgbAlpha const& c = optimized->color;
      if (optimized->map)
        simplest = optimized->map;
      else if (isNear(c.a, 1) && isNear(optimized->mono.alpha, 1) &&
               isNear(optimized->mono.value, (c.r + c.g + c.b) / 3))
        return createCinemaColorShader({c.r, c.g, c.b}, document, settings);
    }
  for (auto const& importer : sMapImporters)
    if (BaseShader* const shader = importer(simplest, document, settings)) return shader;

  // The map survives in a shader that only keeps it.
  BaseShader* const keeper = BaseShader::Alloc(ImportedShader::PLUGIN_ID);
  if (keeper) keeper->GetNodeData<ImportedShader>()->setMap(simplest);
  return keeper;
}
BaseShader* MaterialImporter::importMap(ColorOrMap const& value, BaseDocument* document,
                                        ImportSettings const& settings) {
  return value.map ? importMap(value.map, document, settings)
                   : createCinemaColorShader(value.color, document, settings);
}
BaseShader* MaterialImporter::importLinearMap(EntityHolder<IMap> const& map, BaseDocument* document,
                                              ImportSettings const& settings) {
  return importMap(map, document, {settings.scale, settings.flags | ImportSettings::Linear});
}
BaseShader* MaterialImporter::importLinearMap(ColorOrMap const& value, BaseDocument* document,
                                              ImportSettings const& settings) {
  return importMap(value, document, {settings.scale, settings.flags | ImportSettings::Linear});
}

BaseShader* createCinemaColorShader(Rgb const& color, BaseDocument* document, ImportSettings const& settings) {
  BaseShader* const shader = BaseShader::Alloc(NodeType::ColourShader);
  if (!shader) return nullptr;
  ::Vector value = Converter::toVector(color);
  if (!(settings.flags & ImportSettings::Linear) && hasDisplayColors(InitRenderStruct(document)))
    value = TransformColor(value, LinearToSrgb);
  constexpr Int32 COLOUR = 1000;
  shader->GetDataInstance()->SetVector(COLOUR, value);
  return shader;
}

bool isGlass(double ior, ::Vector const& reflection, ::Vector const& refraction) {
  constexpr float VISIBLE = 0.05f;
  float const reflected = float(std::max({reflection.x, reflection.y, reflection.z}));
  float const refracted = float(std::max({refraction.x, refraction.y, refraction.z}));
  return (1 - reflected * getMeanReflectance(std::max(float(ior), 1.f))) * refracted > VISIBLE;
}

bool isCinemaGlassMaterial(BaseMaterial* material) {
  constexpr Int32 TRANSPARENCY = 2, IOR = 1005;
  BaseContainer const* const container = getStandardMaterial(material);
  if (!container || !material->GetChannelState(TRANSPARENCY)) return false;
  bool const isDisplay = hasDisplayColors(InitRenderStruct(material->GetDocument()));
  auto const getColour = [&](Int32 colour, Int32 brightness) {
    ::Vector const value = container->GetVector(colour);
    return (isDisplay ? TransformColor(value, SrgbToLinear) : value) * container->GetFloat(brightness);
  };
  return isGlass(container->GetFloat(IOR), getColour(2500, 2501), getColour(2400, 2401));
}

bool isCinemaLightEmitingMaterial(BaseMaterial* material) {
  constexpr Int32 LUMINANCE = 1;
  return getStandardMaterial(material) && material->GetChannelState(LUMINANCE);
}

Int32 addDiffuseChannelToBaker(BaseDocument* document, ChannelBaker& baker, BaseMaterial* material, bool withAlpha,
                               double weight) {
  NubrixChannelProperties color, alpha, opaque;
  alpha.color = opaque.color = {1, 1, 1};
  if (getStandardMaterial(material)) color.color = {1, 1, 1};
  if (BaseNubrixMaterial const* own = BaseNubrixMaterial::nubrixMaterialCast(material))
    own->getGlPreviewColorAndAlpha(material, document, color, alpha);
  return baker.AddShader(color, withAlpha ? alpha : opaque, weight);
}

// The first free one of "Mat", "Mat.1", "Mat.2" …
bool ensureUniqueMaterialName(BaseMaterial& material, BaseDocument* document) {
  if (!document) document = material.GetDocument();
  if (!document) return false;
  UniqueNameGenerator<false> names(L"@.#", 1);
  for (BaseMaterial* other = document->GetFirstMaterial(); other; other = other->GetNext())
    if (other != &material) names.insert(Converter::convertString(other->GetName()));
  String const present = Converter::convertString(material.GetName()), unique = names.previewNextUnique(present);
  if (unique == present) return false;
  ::String name;
  Converter::ConvertString(unique, name);
  material.SetName(name);
  return true;
}

}
