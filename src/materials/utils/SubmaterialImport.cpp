#include "materials/utils/SubmaterialImport.h"

#include "utils/DocumentUtils.h"

namespace Kestal::Nubrix {

void SubmaterialImport::link(int parameterId, EntityHolder<IMaterialHandle> const& handle) {
  if (!handle) return;
  auto const [entry, isNew] = mImported.try_emplace(handle.get());
  BaseMaterial*& material = entry->second;
  if (isNew) material = MaterialImporter::importMaterial(handle, mDocument, mSettings);
  if (!material) return;

  // Links find only what lies in their document. An undo step that is open there takes it out again.
  if (isNew && mDocument) {
    mDocument->InsertMaterial(material);
    ensureUniqueMaterialName(*material, mDocument);
    mDocument->AddUndo(UNDOTYPE::NEWOBJ, material);
  }
  mParent.GetDataInstance()->SetLink(parameterId, material);
}

}
