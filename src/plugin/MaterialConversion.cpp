#include "plugin/MaterialConversion.h"

#include "cinema/BaseDocument.h"
#include "kestal/Environment.h"
#include "materials/utils/MaterialImporter.h"
#include "plugin/MaterialParameters.h"
#include "renderer/MaterialPool.h"
#include "utils/DocumentUtils.h"

using namespace Kestal::Nubrix;

BaseMaterial* remakeThroughCore(BaseMaterial& material,
                                Kestal::Function<CoreMaterial(CoreMaterial const&)> const& change) {
  BaseDocument* const document = material.GetDocument();
  MaterialPool pool;
  pool.initialize(document, Kestal::Flags(MaterialPool::Flag::NoHostShading) | MaterialPool::Flag::ExternalShaders);
  CoreMaterial const core = change(pool.getOrCreateMaterial(&material, nullptr, MaterialFlag::Default));
  ImportSettings settings;
  settings.scale = float(getDocumentToMmUnitScale(document));
  BaseMaterial* const result = MaterialImporter::importMaterial(core, document, settings);
  pool.finalize();
  return result;
}

Kestal::Stack<BaseNubrixMaterial::ConversionOption> BaseNubrixMaterial::getConversionOptions() {
  Kestal::Stack<ConversionOption> options;
  auto const makeRoundtrip = [](BaseNubrixMaterial& material) {  // to see what gets lost
    return remakeThroughCore(*material.getMaterial(), [](CoreMaterial const& core) { return core; });
  };
  if (Kestal::isDevelopmentEnviro()) options.push_back({"[devel] Roundtrip", makeRoundtrip});
  return options;
}

void convertMaterial(BaseNubrixMaterial& data, BaseMaterial& material, Int32 command) {
  bool const replaces = command == CommonMaterial::ConvertAndReplace;
  BaseDocument* const document = material.GetDocument();
  if (!document || (!replaces && command != CommonMaterial::Convert)) return;
  auto const options = data.getConversionOptions();
  int const choice = material.GetDataInstance()->GetInt32(CommonMaterial::ConversionChoice);
  if (choice < 0 || choice >= options.size()) return;
  BaseMaterial* const converted = options[choice].convert(data);
  if (!converted) return;

  document->InsertMaterial(converted);
  if (!replaces) {
    converted->SetName(::String("Converted ") + converted->GetName());
    ensureUniqueMaterialName(*converted, document);
  }
  UndoHandle undo(*document, UndoHandle::Mode::OwnGroup);
  undo.addUndo(UNDOTYPE::NEWOBJ, converted);
  if (replaces) {
    replaceDocumentLinksWithUndo(&undo, *document, material, *converted);
    undo.addUndo(UNDOTYPE::DELETEOBJ, &material);
    removeLater(material);
  }
  document->SetActiveMaterial(converted);
}
