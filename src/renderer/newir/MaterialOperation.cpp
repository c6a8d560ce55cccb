/*
 * Carries edits of the user's materials into the rendered copy in two halves. On the main thread
 * the create functions clone the material and compare its MaterialInfo with the former one to
 * learn which shaders stayed the same. On the render thread apply looks up the copy's material by
 * the user's address, then inserts, edits, exchanges or removes it. An operation can be applied
 * only once, as its cloned data is given away or taken apart.
 */
#include "renderer/newir/MaterialOperation.h"

#include <algorithm>

#include "cinema/BaseTag.h"
#include "cinema/NodeTypes.h"
#include "materials/utils/ShaderTree.h"
#include "renderer/MaterialPool.h"
#include "renderer/RenderFrameData.h"
#include "renderer/RenderSession.h"
#include "renderer/newir/NodeDirtyInfo.h"
#include "renderer/utils/C4DSky.h"
#include "utils/NodeUtils.h"

namespace Kestal::Nubrix {

using Branches = IrLinkTranslator::Branches;

// --- main thread ---

MaterialInfo::MaterialInfo(BaseMaterial& material) : dirty(material.GetDirty(Dirty::Data)) {
  link.SetLink(&material);
  for (BaseShader* shader = material.GetFirstShader(); shader; shader = shader->GetNext()) {
    // One entry for each shader that the material holds directly; changes in nested shaders count
    // towards the entry of the outer one.
    ShaderInfo& info = shaders[shader];
    info.link.SetLink(shader);
    visitShaders(*shader, [&](BaseShader const& part) {
      // The factor makes the order count: values 2 and 3 give 2 * 31 + 3 = 65, while 3 and 2 give
      // 95.
      info.dirty = info.dirty * 31 + getShaderDirty(part);
      // Built from addresses alone, over all shaders of the material, so a changed value inside a
      // shader does not show here.
      shaderTree = shaderTree * 31 + uint64_t(&part);
      return true;
    });
  }
}

void MaterialOperation::copyMaterial() {
  mNewData.reset(mUser->GetClone(COPYFLAGS::NoAnimation | COPYFLAGS::NoPreview));
  // When cloning fails, mNewData stays null and apply leaves the rendered copy as it is.
  if (mNewData) IrLinkTranslator::constructBranchesMap(mBranches, *mUser, *mNewData);
}

MaterialOperation MaterialOperation::createInsert(BaseMaterial& user, MaterialInfo& info) {
  info = MaterialInfo(user);
  MaterialOperation operation(Type::Insert, &user, info.link);
  operation.copyMaterial();
  operation.mHasOtherShaders = info.shaderTree;
  return operation;
}

MaterialOperation MaterialOperation::createChange(BaseMaterial& user, MaterialInfo& info) {
  // The former record is kept aside, because the comparison below needs both states.
  MaterialInfo const former = std::exchange(info, MaterialInfo(user));
  MaterialOperation operation(Type::Change, &user, info.link);
  operation.copyMaterial();
  // Shaders that are new or have changed enter neither list, so their copies come from the new
  // data.
  for (auto const& [shader, now] : info.shaders) {
    auto const known = former.shaders.find(shader);
    if (known == former.shaders.end()) continue;
    // The same address with another link target means that the former shader is gone and a
    // different one lies there.
    if (!known->second.link.SameTarget(now.link))
      operation.mOtherShaders.push_back(shader);
    else if (known->second.dirty == now.dirty)
      operation.mUnchangedShaders.push_back(shader);
  }
  // The tree number cannot tell a reused address from the former shader, hence the second
  // condition.
  operation.mHasOtherShaders = info.shaderTree != former.shaderTree || operation.mOtherShaders.size() > 0;
  return operation;
}

// `former` serves only as a key and is never dereferenced, so the material may already be freed.
MaterialOperation MaterialOperation::createRemoval(BaseMaterial* former, MaterialInfo const& info) {
  return {Type::Removal, former, info.link};
}

// --- render thread ---

void MaterialOperation::apply(RenderedCopy& copy, RenderSession& session) {
  IrLinkTranslator& links = copy.links;
  auto const known = links.records.forward.find(mUser);
  auto* const material = known == links.records.forward.end() ? nullptr : static_cast<BaseMaterial*>(known->second);
  switch (mType) {
    case Type::Insert:
    case Type::Change:
      if (!mNewData) return;
      // What the copy holds decides here, not the type: a change of a material it does not know
      // becomes an insertion.
      if (!material) return insert(copy, session.materialPool);
      if (material->GetType() == mNewData->GetType() && session.materialPool.canEditMaterial(*material))
        return edit(*material, links, session.materialPool);
      // Links and records move to the new material first, so that removing the old one below takes
      // none of them along.
      links.transferNode(*mNewData, *material, mBranches, true);
      copy.document->InsertMaterial(mNewData.release());
      return remove(*material, copy, session);
    case Type::Removal:
      if (!material) return;
      links.removeBranchesRecords(*material);
      links.removeRecordWithOriginal(mUser);
      material->TransferGoals(&links.getStandIn(mIdentity));
      return remove(*material, copy, session);
  }
}

void MaterialOperation::insert(RenderedCopy& copy, MaterialPool& pool) {
  BaseMaterial* const material = mNewData.release();
  copy.document->InsertMaterial(material);
  copy.links.updateTrackedRecords(*mUser, *material, mBranches);
  copy.links.appendNodeForTranslation(*material, mBranches);

  // Undo has brought it back: what showed it before shows it again.
  NodePtr<BaseList2D> const standIn = copy.links.takeStandIn(mIdentity);
  if (!standIn) return;
  pool.markDependenciesDirty(*standIn);
  standIn->TransferGoals(material);
  for (Detail::C4DNodeIterator<BaseObject> object(copy.document->GetFirstObject()); object; ++object)
    for (BaseTag* tag = (*object)->GetFirstTag(); tag; tag = tag->GetNext())
      if (tag->IsInstanceOf(NodeType::TextureTag) && static_cast<TextureTag*>(tag)->GetMaterial() == material)
        (*object)->SetDirty(Dirty::Data);
}

void MaterialOperation::edit(BaseMaterial& material, IrLinkTranslator& links, MaterialPool& pool) {
  // What links to a former shader must not link to the one that has got its address.
  for (BaseShader* user : mOtherShaders) {
    auto const former = links.records.forward.find(user);
    if (former == links.records.forward.end()) continue;
    // The members go first, since dropping the shader's own record invalidates `former`. Without
    // that record, transferNodeBranchesGoals no longer finds the old shader and passes none of its
    // links on.
    links.removeBranchesRecords(*former->second);
    links.removeRecordWithOriginal(user);
  }

  // Shaders of the new data take the place of those that have changed.
  Branches changed;
  // Takes the unchanged shaders out of the material. Only then may the rest be freed below, or the
  // kept ones would go with them.
  separateShaders(material, links, changed);
  links.transferNodeBranchesGoals(material, changed);
  pool.removeShaders(material);
  while (BaseShader* shader = material.GetFirstShader()) BaseList2D::Free(shader);

  // Copying would copy them again: they stand aside meanwhile.
  GeListHead shaders;
  while (BaseShader* const shader = mNewData->GetFirstShader()) shaders.InsertLast(shader);
  // mBranches now holds only pairs outside the shaders, so their records alone are renewed here.
  links.transferNode(*mNewData, material, mBranches, false);
  while (GeListNode* const last = shaders.GetLast()) material.InsertShader(static_cast<BaseShader*>(last));

  // Not earlier, because transferNodeBranchesGoals had to find the old shaders through the former
  // records.
  links.updateTrackedRecords(changed);
  links.appendNodeForTranslation(material, changed);
  pool.markDependenciesDirty(material);
}

// Brings the shaders of the material that have not changed over to the new data, in place of their copies there, and
// moves the pairs of all others to `changed`.
void MaterialOperation::separateShaders(BaseMaterial& material, IrLinkTranslator& links, Branches& changed) {
  std::unordered_map<BaseList2D*, BaseList2D*> kept;  // by their copies
  for (BaseShader* user : mUnchangedShaders) {
    auto const copied = mBranches.find(user);
    auto const known = links.records.forward.find(user);
    // A shader left out of `kept` here is simply treated as changed and taken from the new data.
    if (copied == mBranches.end() || known == links.records.forward.end()) continue;
    if (getOwner(*known->second) == &material) kept[copied->second] = known->second;
  }
  std::erase_if(mBranches, [&](auto const& pair) {
    auto const& [user, copied] = pair;
    // Climbs to the part that the new data holds directly, so a nested shader shares the fate of
    // the outermost one. This ends because each copied node lies below mNewData.
    BaseList2D* part = copied;
    while (getOwner(*part) != mNewData.get()) part = getOwner(*part);
    // Pairs of other parts stay in mBranches for transferNode.
    if (!part->IsInstanceOf(NodeType::Shader)) return false;
    if (!kept.contains(part))
      changed.insert(pair);
    else if (auto const known = links.records.forward.find(user); known != links.records.forward.end())
      copied->TransferGoals(known->second);
    return true;
  });
  // Runs after the pairs are sorted, since the climb above passes through these copies. Inserting
  // behind the copy before freeing it keeps the order of the shaders.
  for (auto [copied, shader] : kept) {
    shader->InsertAfter(copied);
    BaseList2D::FreeNode(copied);
  }
}

// Nothing links it any more. What the host's scene still uses stays until the render ends, but others no longer show
// its textures.
void MaterialOperation::remove(BaseMaterial& material, RenderedCopy& copy, RenderSession& session) {
  // Frame data and sky are told first, while the material is still in its place.
  session.frameData.materialDeleted(&material);
  session.sky.materialDeleted(material);
  if (session.materialPool.removeMaterial(material)) {
    material.Remove();
    copy.removed.emplace_back(&material);
    return;
  }
  // Lives only until the return, so links handed to it end up empty while the shaders stay in the
  // material.
  NodePtr<BaseList2D> const nobody(BaseList2D::Alloc(NodeType::Layer));
  for (BaseShader* first = material.GetFirstShader(); first; first = first->GetNext())
    visitShaders(*first, [&nobody](BaseShader& shader) {
      shader.TransferGoals(nobody.get());
      return true;
    });
}

}
