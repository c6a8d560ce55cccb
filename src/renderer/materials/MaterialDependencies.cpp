#include "renderer/materials/MaterialDependencies.h"

#include "cinema/BaseObject.h"
#include "cinema/BaseTag.h"
#include "cinema/CustomData.h"
#include "cinema/NodeTypes.h"
#include "materials/utils/ShaderTree.h"
#include "plugin/ShaderPlugin.h"

namespace Kestal::Nubrix {

namespace {

// Of a tag the object that it is on: edits of the one are edits of the other.
template<class Visit> void visitLinkedNodes(BaseList2D& node, Visit const& visit) {
  auto const visitTarget = [&](BaseList2D* target) {
    if (target && target->IsInstanceOf(NodeType::Tag)) target = static_cast<BaseTag*>(target)->GetObject();
    if (target) visit(*target);
  };
  BrowseContainer entries(node.GetDataInstance());
  Int32 id = 0;
  GeData* value = nullptr;
  while (entries.GetNext(&id, &value)) {
    if (BaseLink const* const link = value->GetBaseLink())
      visitTarget(link->ForceGetLink());
    else if (auto const* list = static_cast<InExcludeData*>(value->GetCustomData(InExcludeData::ID)))
      for (Int32 i = 0; i < list->GetCount(); ++i) visitTarget(list->ObjectFromIndex(nullptr, i));
  }
}

}

void MaterialDependencies::recordLinks(BaseMaterial& material) {
  auto const users = mUsers.access();
  visitLinkedNodes(material, [&](BaseList2D& used) { (*users)[&used].materials.insert(&material); });
}

void MaterialDependencies::recordLinks(BaseShader& shader) {
  auto const users = mUsers.access();
  visitShaders(shader, [&](BaseShader& inner) {
    visitLinkedNodes(inner, [&](BaseList2D& used) { (*users)[&used].shaders.insert(&shader); });
    return !BaseNubrixShader::isNubrixShader(&inner);
  });
}

void MaterialDependencies::recordUse(BaseList2D const& used, BaseMaterial& material) {
  auto const users = mUsers.access();
  (*users)[&used].materials.insert(&material);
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
