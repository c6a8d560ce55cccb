// Edits of the rendered document, between two renders of an interactive session.
#include "cinema/NodeTypes.h"
#include "plugin/MaterialPlugin.h"
#include "renderer/MaterialPool.h"

namespace Kestal::Nubrix {

void MaterialPool::markMaterialDirty(BaseMaterial& material) {
  if (MaterialSlot* const slot = mSlots.getMaterialSlot(&material)) slot->dirty = true;
}

void MaterialPool::markShaderDirty(BaseShader& shader) { mShaders.removeShader(&shader); }

void MaterialPool::markDependenciesDirty(BaseList2D& node) {
  auto const dependants = mDependencies.take(node);
  for (BaseMaterial* material : dependants.materials) markMaterialDirty(*material);
  for (BaseShader* shader : dependants.shaders) markShaderDirty(*shader);
}

// Not built yet: the material stays until the render ends.
bool MaterialPool::removeMaterial(BaseMaterial&) { return false; }

bool MaterialPool::supportsSeparatedShadersManipulation(BaseMaterial& material) {
  return BaseNubrixMaterial::nubrixMaterialCast(&material) || material.IsInstanceOf(NodeType::StandardMaterial);
}

}
