// Edits of the rendered document, between two renders of an interactive session.
#include "cinema/NodeTypes.h"
#include "materials/utils/ShaderTree.h"
#include "plugin/MaterialPlugin.h"
#include "renderer/materials/MaterialPoolParts.h"

namespace Kestal::Nubrix {

void MaterialPool::markDependenciesDirty(BaseList2D& node) {
  // A shader is part of what it lies in, and a generator may be made of what lies below it.
  for (BaseList2D* part = &node; part; part = getOwner(*part)) {
    MaterialDependencies::Users users = mParts->dependencies.take(*part);
    if (part->IsInstanceOf(NodeType::Shader)) users.shaders.insert(static_cast<BaseShader*>(part));
    if (part->IsInstanceOf(NodeType::Material)) users.materials.insert(static_cast<BaseMaterial*>(part));
    for (BaseShader* shader : users.shaders) mParts->shaders.removeShader(shader);
    for (BaseMaterial* material : users.materials) {
      mParts->slots.markDirty(material);
      mParts->shaders.freeManualShaders(material);
    }
  }
}

void MaterialPool::removeShaders(BaseList2D& owner) {
  for (BaseShader* first = owner.GetFirstShader(); first; first = first->GetNext())
    visitShaders(*first, [this](BaseShader& shader) {
      markDependenciesDirty(shader);
      return true;
    });
}

bool MaterialPool::removeMaterial(BaseMaterial& material) {
  removeShaders(material);
  markDependenciesDirty(material);
  mParts->slots.remove(&material);
  return !mParts->usedMaterials.contains(&material);
}

// The host prepares the shaders of what its scene shows, and knows them by address. Materials of other plug-ins may do
// so, too.
bool MaterialPool::canEditMaterial(BaseMaterial& material) const {
  if (BaseNubrixMaterial::isNubrixMaterial(&material)) return true;
  return material.IsInstanceOf(NodeType::StandardMaterial) && !mParts->usedMaterials.contains(&material);
}

}
