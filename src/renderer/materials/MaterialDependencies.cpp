/*
 * Keeps an index from used nodes to the materials and shaders that show them, and answers which of
 * these a change reaches. The recordLinks and recordUse overloads fill it; take removes what it
 * reads, so users must be recorded again when they are rebuilt. Each method holds the guard of the
 * one map for its whole run.
 */
#include "renderer/materials/MaterialDependencies.h"

#include "cinema/BaseObject.h"
#include "cinema/BaseTag.h"
#include "cinema/NodeTypes.h"
#include "materials/utils/ShaderTree.h"
#include "plugin/ShaderPlugin.h"
#include "utils/NodeLinks.h"

namespace Kestal::Nubrix {

namespace {

// Of a tag the object that it is on: edits of the one are edits of the other.
template<class Visit> void visitLinkedNodes(BaseList2D& node, Visit const& visit) {
  forEachLinkedNode(node, [&](BaseList2D& linked, bool) {
    BaseList2D* const used = linked.IsInstanceOf(NodeType::Tag) ? static_cast<BaseTag&>(linked).GetObject() : &linked;
    if (used) visit(*used);
  });
}

}

void MaterialDependencies::recordLinks(BaseMaterial& material) {
  auto const users = mUsers.access();
  visitLinkedNodes(material, [&](BaseList2D& used) { (*users)[&used].materials.insert(&material); });
}

void MaterialDependencies::recordLinks(BaseShader& shader) {
  auto const users = mUsers.access();
  visitShaders(shader, [&](BaseShader& inner) {
    // The outer shader is noted as the user, although the link belongs to one inside it.
    visitLinkedNodes(inner, [&](BaseList2D& used) { (*users)[&used].shaders.insert(&shader); });
    return !BaseNubrixShader::isNubrixShader(&inner);
  });
}

void MaterialDependencies::recordUse(BaseList2D const& used, BaseMaterial& material) {
  auto const users = mUsers.access();
  (*users)[&used].materials.insert(&material);
}

void MaterialDependencies::recordUse(BaseList2D const& used, BaseShader& shader) {
  auto const users = mUsers.access();
  (*users)[&used].shaders.insert(&shader);
}

MaterialDependencies::Users MaterialDependencies::take(BaseList2D const& node) {
  auto const users = mUsers.access();
  Users all;
  Stack<BaseList2D const*> changed{&node};
  auto const add = [&changed](auto const& found, auto& known) {
    for (auto* user : found)
      if (known.insert(user).second) changed.push_back(user);
  };
  while (!changed.empty()) {
    // Extracting removes the entry, and a user is pushed only when it is new to the result, so
    // nodes that use each other in a circle still come to an end. With a texture used by a shader
    // and that shader used by a material, asking for the texture yields both.
    auto const found = users->extract(changed.back());
    changed.pop_back();
    if (!found) continue;
    add(found.mapped().materials, all.materials);
    add(found.mapped().shaders, all.shaders);
  }
  return all;
}

void MaterialDependencies::clear() { mUsers.access()->clear(); }

}
