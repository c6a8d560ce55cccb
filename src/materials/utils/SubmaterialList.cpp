#include "materials/utils/SubmaterialList.h"

#include <unordered_set>

#include "cinema/NodeTypes.h"
#include "plugin/MaterialPlugin.h"
#include "plugin/PluginIds.h"
#include "renderer/MaterialPool.h"
#include "utils/DocumentUtils.h"

namespace Kestal::Nubrix {

bool canBeSubmaterial(BaseList2D const& candidate) {
  return candidate.IsInstanceOf(NodeType::Material) && candidate.GetType() != MaterialType::Portal;
}

BaseMaterial* getSubmaterial(BaseContainer const& parameters, int parameterId, BaseDocument* document) {
  return static_cast<BaseMaterial*>(parameters.GetLink(parameterId, document, NodeType::Material));
}

DisplacementMaterialData getSubmaterialDisplacement(BaseMaterial* material, MaterialPool& pool, BaseThread* thread) {
  if (!material) return {};
  pool.getOrCreateMaterialSlot(material, thread);
  return pool.getDisplacement(material, thread);
}

SubmaterialList::ParentLinks& SubmaterialList::getParents(BaseMaterial& material) {
  auto const [index, isNew] = mIndices.try_emplace(&material, mEntries.size());
  if (isNew) mEntries.push_back({&material, {}});
  return mEntries[index->second].parents;
}

void SubmaterialList::addLink(BaseMaterial* parent, BaseMaterial* child, int parameterId) {
  if (child) getParents(*child).push_back({parent, parameterId});
}
void SubmaterialList::addLink(BaseMaterial* parent, int parameterId) {
  BaseContainer const* const container = parent ? parent->GetDataInstance() : nullptr;
  if (container) addLink(parent, getSubmaterial(*container, parameterId, parent->GetDocument()), parameterId);
}

Optional<SubmaterialList::ParentLinks> SubmaterialList::operator[](BaseMaterial* material) const {
  auto const index = mIndices.find(material);
  return index != mIndices.end() ? Optional(mEntries[index->second].parents) : std::nullopt;
}

void SubmaterialList::restoreLinksOnMappedMaterials(std::unordered_map<BaseMaterial*, BaseMaterial*> const& copies,
                                                    UndoHandle* undo) const {
  auto const findCopy = [&](BaseMaterial* source) {
    auto const copy = copies.find(source);
    return copy != copies.end() ? copy->second : nullptr;
  };
  std::unordered_set<BaseMaterial*> recorded;
  for (auto const& [material, parents] : mEntries) {
    BaseMaterial* const copy = findCopy(material);
    if (!copy) continue;
    for (ParentLink const& link : parents) {
      BaseMaterial* const parent = findCopy(link.parent);
      if (!parent) continue;
      if (undo && recorded.insert(parent).second) undo->addUndo(UNDOTYPE::CHANGE_SMALL, parent);
      parent->GetDataInstance()->SetLink(link.parameterId, copy);
    }
  }
}

// Each material is asked once: what it adds to the list is asked in its turn.
void SubmaterialClosure::addClosure(BaseMaterial* material) {
  if (!material || mLinks[material]) return;
  int next = mLinks.materials().size();
  for (mLinks.add(*material); next < mLinks.materials().size(); ++next)
    if (auto const* const node = BaseNubrixMaterial::nubrixMaterialCast(mLinks.materials()[next].material))
      node->getSubmaterials(mLinks, mEnabledOnly);
}

}
