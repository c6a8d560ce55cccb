/*
 * Finds or makes the share that belongs to an id and a document, and keeps the list of its
 * instances. The table holds shares weakly, so a share ends with its last holder and its entry is
 * swept out later. One lock guards the table, another in each share guards its instances; no
 * function here takes both.
 */
#include "materials/nodesystem/SharedShaderControlBlock.h"

#include <algorithm>
#include <mutex>

#include "plugin/PluginIds.h"

namespace Kestal::Nubrix {

namespace {

// Shares by the ids that lead to them. A share that had to take another id stands here under both.
using Shares = std::unordered_multimap<C4DUniqueID, WeakPtr<SharedShaderControlBlock>, C4DUniqueID::Hasher>;

SimpleLock gLock;
Shares gShares;
size_t gNextCleaning = 64;

void forgetEnded() {
  // Sweeps only after the table has grown: with 100 entries left, the next sweep comes at 264.
  if (gShares.size() < gNextCleaning) return;
  std::erase_if(gShares, [](auto const& entry) { return !entry.second.lock(); });
  gNextCleaning = 64 + 2 * gShares.size();
}

}

SharedPtr<SharedShaderControlBlock> SharedShaderControlBlock::get(C4DUniqueID const& id, BaseDocument& document) {
  std::lock_guard lock(gLock);
  bool isTaken = false;
  auto const [first, last] = gShares.equal_range(id);
  for (auto entry = first; entry != last; ++entry) {
    auto const share = entry->second.lock();
    BaseDocument const* const owner = share ? share->getDocument() : nullptr;
    if (owner == &document) return share;
    // Only a living share of a document that is still open keeps the id from being used again.
    isTaken |= owner != nullptr;
  }

  forgetEnded();
  auto const share = makeSharedPtr<SharedShaderControlBlock>(isTaken ? C4DUniqueID() : id, document);
  // Say a copied document asks for X, which the original holds: its share gets a new id Y and is
  // entered under X and Y. The next instance in the copy that asks for X finds it by its document.
  gShares.emplace(id, share);
  if (isTaken) gShares.emplace(share->getId(), share);
  return share;
}

SharedPtr<SharedShaderControlBlock> SharedShaderControlBlock::find(C4DUniqueID const& id, BaseDocument& document) {
  std::lock_guard lock(gLock);
  auto const [first, last] = gShares.equal_range(id);
  for (auto entry = first; entry != last; ++entry)
    if (auto const share = entry->second.lock(); share && share->getDocument() == &document) return share;
  return {};
}

void SharedShaderControlBlock::link(BaseShader& instance) {
  std::lock_guard lock(mLock);
  auto const [entry, isNew] = mInstances.try_emplace(&instance);
  // Linking again keeps the place in the order. Entries go by address, so an instance has to be
  // unlinked before it is freed.
  if (!isNew) return;
  entry->second.node.SetLink(&instance);
  entry->second.order = mNextOrder++;
}

void SharedShaderControlBlock::unlink(BaseShader& instance) {
  std::lock_guard lock(mLock);
  mInstances.erase(&instance);
}

bool SharedShaderControlBlock::isLinked(BaseShader const* instance) const {
  std::lock_guard lock(mLock);
  return mInstances.contains(instance);
}

Stack<BaseShader*> SharedShaderControlBlock::getInstances() const {
  std::lock_guard lock(mLock);
  Stack<std::pair<uint64_t, BaseShader*>> found;
  for (auto const& [address, instance] : mInstances)
    if (BaseList2D* const node = instance.node.GetLink(getDocument(), ShaderType::Shared))
      found.push_back({instance.order, static_cast<BaseShader*>(node)});
  // The map has no order of its own. Numbers are unique, so the addresses are never compared.
  std::ranges::sort(found);
  Stack<BaseShader*> instances;
  for (auto const& [order, node] : found) instances.push_back(node);
  return instances;
}

}
