/*
 * Asks the registered importers one after the other until one returns a node. A map can first be
 * replaced by a simpler one or by a plain colour; if no importer takes it, it goes into an
 * ImportedShader, whereas a material nobody takes gives null. Importers can call importMap() again
 * for their inputs with the same settings, so flags such as Linear reach nested maps.
 */
#include "materials/utils/MaterialImporter.h"

#include "cinema/NodeTypes.h"
#include "materials/shaders/ImportedShader.h"
#include "plugin/PluginRegister.h"
#include "utils/ColorSpace.h"
#include "utils/Converter.h"

namespace Kestal::Nubrix {

Stack<MaterialImporter::MaterialFunction> MaterialImporter::sMaterialImporters;
Stack<MaterialImporter::MapFunction> MaterialImporter::sMapImporters;

void MaterialImporter::addImporter(MaterialFunction importer) {
  dropAtTheEnd();
  sMaterialImporters.push_back(std::move(importer));
}
void MaterialImporter::addImporter(MapFunction importer) {
  dropAtTheEnd();
  sMapImporters.push_back(std::move(importer));
}
// Registers the finaliser once: empty lists mark the first registration, so both addImporter()
// overloads call this before they push.
void MaterialImporter::dropAtTheEnd() {
  if (!sMaterialImporters.empty() || !sMapImporters.empty()) return;
  auto const drop = [] {
    sMaterialImporters = {};
    sMapImporters = {};
  };
  getPluginRegister().registerFinalizer(drop, PluginFinalizerPhase::ActivityEnd);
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
      // A colour shader holds no alpha and no separate mono value, so the map is dropped only if
      // nothing is lost: colour (0.2, 0.4, 0.6) with both alphas 1 and mono 0.4 becomes a colour
      // shader, with mono 0.5 the map stays.
      if (optimized->map)
        simplest = optimized->map;
      else if (isNear(c.a, 1) && isNear(optimized->mono.alpha, 1) &&
               isNear(optimized->mono.value, (c.r + c.g + c.b) / 3))
        return createCinemaColorShader({c.r, c.g, c.b}, document, settings);
    }
  // Null from an importer means that it does not take the map, so the next one is asked; the first
  // result wins.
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

::Vector toDocumentColor(Rgb const& linear, BaseDocument* document, ImportSettings const& settings) {
  // Display colours need both: a caller that did not ask for linear values, and a document that
  // works with them.
  bool const isDisplay = !(settings.flags & ImportSettings::Linear) && hasDisplayColors(InitRenderStruct(document));
  return changeColorSpace(Converter::toVector(linear), false, isDisplay);
}

BaseShader* createCinemaColorShader(Rgb const& color, BaseDocument* document, ImportSettings const& settings) {
  BaseShader* const shader = BaseShader::Alloc(NodeType::ColourShader);
  if (!shader) return nullptr;
  constexpr Int32 COLOUR = 1000;
  shader->GetDataInstance()->SetVector(COLOUR, toDocumentColor(color, document, settings));
  return shader;
}

}
