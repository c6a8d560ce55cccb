#include "renderer/newir/MaterialOperation.h"

#include "renderer/MaterialPool.h"

namespace Kestal::Nubrix {

// --- main thread ---

MaterialInfo::MaterialInfo(BaseMaterial& material)
    : dirty(material.GetDirty(Dirty::Data)),
      seen(true),
      separatedShaders(MaterialPool::supportsSeparatedShadersManipulation(material)) {
  link.SetLink(&material);
}

// Not built yet: edits of materials change nothing in the copy.
MaterialOperation MaterialOperation::createInsert(BaseMaterial& user, MaterialInfo&) { return {Type::Insert, &user}; }
MaterialOperation MaterialOperation::createChange(BaseMaterial& user, MaterialInfo&) { return {Type::Change, &user}; }
MaterialOperation MaterialOperation::createRemoval(BaseMaterial* former) { return {Type::Removal, former}; }

MaterialOperation MaterialOperation::createTranslation(BaseMaterial* former, BaseMaterial& user) {
  MaterialOperation operation(Type::Translation, former);
  operation.mTranslated = &user;
  return operation;
}

// --- render thread ---

bool MaterialOperation::affectsRender() const { return false; }
void MaterialOperation::apply(RenderedCopy&, RenderSession&) {}

}
