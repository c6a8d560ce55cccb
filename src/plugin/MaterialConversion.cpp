/*
 * Converts host materials by a detour through the core. remakeThroughCore translates the material,
 * lets a callback change the core version and imports the result as a new host material, which is
 * not yet in the document. convertMaterial runs the option chosen in the panel, gives the result
 * the old one's identity, inserts it and, on request, puts it in the old one's place with undo.
 */
#include "plugin/MaterialConversion.h"

#include "cinema/BaseDocument.h"
#include "kestal/Environment.h"
#include "materials/nodesystem/LinkReplacement.h"
#include "materials/utils/MaterialImporter.h"
#include "plugin/MaterialParameters.h"
#include "renderer/MaterialPool.h"
#include "renderer/materials/MaterialSlot.h"
#include "utils/Converter.h"
#include "utils/DocumentUtils.h"
#include "utils/Logging.h"

using namespace Kestal::Nubrix;

BaseMaterial* remakeThroughCore(BaseMaterial& material,
                                Kestal::Function<CoreMaterial(CoreMaterial const&)> const& change) {
  BaseDocument* const document = material.GetDocument();
  MaterialPool pool;
  pool.initialize(document, Kestal::Flags(MaterialPool::Flag::NoHostShading) | MaterialPool::Flag::ExternalShaders);
  // Which rays see it is a matter of the node, not of the look.
  MaterialSlot const& slot = pool.getOrCreateMaterialSlot(&material, nullptr);
  // A copy, so that clearing the visibility leaves the pool's slot as it is.
  RawMaterialData look = slot.data;
  look.visibility = {};
  CoreMaterial const core = change(look.isLink() ? slot.material : look.createMaterial());
  ImportSettings settings;
  settings.scale = float(getDocumentToMmUnitScale(document));
  BaseMaterial* const result = MaterialImporter::importMaterial(core, document, settings);
  // Comes last because slot refers into the pool and is still read for the change above.
  pool.finalize();
  return result;
}

BaseMaterial* remakeAsPhysicalMaterial(BaseMaterial& material, ConversionReport& report) {
  return remakeThroughCore(material, [&](CoreMaterial const& core) -> CoreMaterial {
    auto const native = dynamicPointerCast<NativeMtlHandle>(core);
    // Other core materials have no conversion here; the empty result goes on to the importer.
    if (!native) return {};
    return convertLegacyMaterialToPhysical(native, &report);
  });
}

Kestal::Stack<BaseNubrixMaterial::ConversionOption> BaseNubrixMaterial::getConversionOptions() {
  Kestal::Stack<ConversionOption> options;
  auto const makeRoundtrip = [](BaseNubrixMaterial& material) {  // to see what gets lost
    return remakeThroughCore(*material.getMaterial(), [](CoreMaterial const& core) { return core; });
  };
  if (Kestal::isDevelopmentEnviro()) options.push_back({"[devel] Roundtrip", makeRoundtrip});
  return options;
}

// Brings back the visibility settings that remakeThroughCore cleared, along with the name and
// material id.
void copyIdentity(BaseMaterial& from, BaseMaterial& to) {
  using namespace CommonMaterial;
  to.SetName(from.GetName());
  for (Int32 const id : {MaterialId, VisibleToCamera, VisibleInReflections, VisibleInRefractions, VisibleToOtherRays})
    to.GetDataInstance()->SetData(id, from.GetDataInstance()->GetData(id));
}

void convertMaterial(BaseNubrixMaterial& data, BaseMaterial& material, Int32 command) {
  bool const replaces = command == CommonMaterial::ConvertAndReplace;
  BaseDocument* const document = material.GetDocument();
  if (!document || (!replaces && command != CommonMaterial::Convert)) return;
  auto const options = data.getConversionOptions();
  int const choice = material.GetDataInstance()->GetInt32(CommonMaterial::ConversionChoice);
  // The stored number can lie outside the list: without the development option the base class
  // offers nothing, and even 0 is rejected.
  if (choice < 0 || choice >= options.size()) return;
  BaseMaterial* const converted = options[choice].convert(data);
  if (!converted)
    return reportWarning("The material \"" + Converter::convertString(material.GetName()) +
                         "\" cannot be converted: " + options[choice].name);

  copyIdentity(material, *converted);
  document->InsertMaterial(converted);
  if (!replaces) {
    // When both stay, "Glass" becomes "Converted Glass" and is then made unique; a replacement
    // keeps the plain name.
    converted->SetName(::String("Converted ") + converted->GetName());
    ensureUniqueMaterialName(*converted, document);
  }
  UndoHandle undo(*document, UndoHandle::Mode::OwnGroup);
  // Cinema 4D wants a new object recorded after its insertion, but a deletion recorded before the
  // removal. Links are moved while the old material still exists.
  undo.addUndo(UNDOTYPE::NEWOBJ, converted);
  if (replaces) {
    replaceDocumentLinksWithUndo(&undo, *document, material, *converted);
    undo.addUndo(UNDOTYPE::DELETEOBJ, &material);
    removeLater(material);
  }
  document->SetActiveMaterial(converted);
}
