#include "conversion/scene/definitions/Document.h"

#include "cinema/BaseDocument.h"
#include "cinema/NodeTypes.h"
#include "utils/DocumentUtils.h"

namespace Conversion {

using Kestal::Nubrix::UndoHandle;

void Document::addUndo(Int32 type, BaseList2D& node) {
  if (mHasUndo) mHost.AddUndo(type, &node);
}

// --- materials by id ---

int Document::registerMaterial(BaseMaterial& material) {
  mMaterials.push_back(&material);
  return mIds[&material] = mMaterials.size();
}

int Document::getMaterialId(BaseMaterial const* material) const {
  auto const found = mIds.find(material);
  return found == mIds.end() ? 0 : found->second;
}

BaseMaterial* Document::getMaterial(int id) const {
  return id > 0 && id <= mMaterials.size() ? mMaterials[id - 1] : nullptr;
}

// --- what runs may do on any thread ---

void Document::registerNew(BaseList2D* node) {
  if (node) mShared.access()->newNodes.emplace_back().SetLink(node);
}

void Document::addJob(Kestal::Function<void()> job) { mShared.access()->jobs.push_back(std::move(job)); }

void Document::runJobs() {
  Kestal::Stack<Kestal::Function<void()>> const jobs = std::move(mShared.access()->jobs);
  for (Kestal::Function<void()> const& job : jobs) job();
}

// --- edits ---

// False: there is no node. From here on it belongs to the document.
template<class Node> bool Document::beginInsertion(Base<Node> const& wrapper) {
  BaseList2D* const node = wrapper.releaseNode();
  if (!node) return false;
  addUndo(UNDOTYPE::NEWOBJ, *node);
  return true;
}

template<class Node> void Document::take(Base<Node> const& wrapper) {
  if (!wrapper.getNode()) return;
  addUndo(UNDOTYPE::DELETEOBJ, *wrapper.getNode());
  wrapper.getNode()->Remove();
  wrapper.ownNode();
}

void Document::insert(Object const& object) {
  if (beginInsertion(object)) mHost.InsertObject(object.getNode(), nullptr, nullptr);
}
void Document::insert(Object const& object, Object const& after) {
  if (beginInsertion(object)) object.getNode()->InsertAfter(after.getNode());
}
void Document::insertSky(Object const& sky) {
  if (!sky.getNode()) return;
  if (mLastSky)
    insert(sky, Object(*mLastSky));
  else
    insert(sky);
  mLastSky = sky.getNode();
}
void Document::insert(Material const& material) {
  if (beginInsertion(material)) mHost.InsertMaterial(material.getNode());
}
void Document::insert(Material const& material, Material const& after) {
  if (beginInsertion(material)) mHost.InsertMaterial(material.getNode(), after.getNode());
}
void Document::insert(Tag const& tag, Object const& owner) {
  if (beginInsertion(tag)) owner.getNode()->InsertTag(tag.getNode());
}
void Document::insert(Tag const& tag, Tag const& after) {
  if (beginInsertion(tag)) after.getNode()->GetObject()->InsertTag(tag.getNode(), after.getNode());
}

void Document::remove(Object const& object) {
  BaseObject* const node = object.getNode();
  if (node && node->GetDown()) {
    Object const stay(Onull);
    stay.getNode()->SetName(node->GetName());
    stay.getNode()->SetMl(node->GetMl());
    replace(object, stay);
  } else {
    take(object);
  }
}
void Document::remove(Tag const& tag) { take(tag); }
void Document::remove(Material const& material) {
  if (int const id = getMaterialId(material.getNode())) mMaterials[id - 1] = nullptr;
  mIds.erase(material.getNode());
  take(material);
}

void Document::replace(Object const& old, Object const& replacement) {
  BaseObject *const from = old.getNode(), *const to = replacement.getNode();
  if (!to) return;
  to->SetRenderMode(from->GetRenderMode());
  to->SetEditorMode(from->GetEditorMode());
  insert(replacement, old);
  while (BaseObject* const child = from->GetDown()) {
    addUndo(UNDOTYPE::HIERARCHY_PSR, *child);
    child->InsertAsLastChild(to);
  }
  remove(old);
}

void Document::replace(Material const& old, Material const& replacement) {
  BaseMaterial* const node = replacement.getNode();
  if (!node) return;
  insert(replacement, old);
  moveLinks(*old.getNode(), *node);
  int const id = getMaterialId(old.getNode());
  remove(old);
  if (!id) return;
  mMaterials[id - 1] = node;
  mIds[node] = id;
}

void Document::moveLinks(BaseMaterial& old, BaseMaterial& replacement) {
  if (!mHasUndo) return old.TransferGoals(&replacement);
  if (!mUsers) {
    mUsers = MaterialUsers();
    mUsers->add(mHost);
    auto const shared = mShared.access();
    for (BaseLink const& link : shared->newNodes)
      if (BaseList2D* const node = link.ForceGetLink()) mUsers->add(*node);
  }
  UndoHandle undo(mHost, UndoHandle::Mode::CallerGroup);
  mUsers->moveLinks(undo, old, replacement);
}

}
