/*
 * Edits the host document for conversions: puts nodes in, takes them out, replaces them and moves
 * links to the replacements, with undo steps where undo is recorded. Ownership goes from wrapper
 * to document in beginInsertion() and back in take(). Materials keep numeric ids across
 * replacement. New nodes and jobs go through the guarded mShared; the other members have no lock.
 * The users of nodes are gathered once, at the first edit that asks for them.
 */
#include "conversion/scene/definitions/Document.h"

#include "cinema/BaseDocument.h"
#include "cinema/Layer.h"
#include "cinema/NodeTypes.h"
#include "conversion/scene/definitions/lights/CinemaSky.h"
#include "renderer/utils/ObjectVisibility.h"
#include "utils/Converter.h"
#include "utils/DocumentUtils.h"
#include "utils/Logging.h"

namespace Conversion {

using Kestal::Nubrix::UndoHandle;

// The shown sky is found here, before insertSky() changes which skies there are.
Document::Document(BaseDocument& host, bool hasUndo)
    : mHost(host), mHasUndo(hasUndo), mShownSky(Environment::findShownSky(host)) {}

void Document::addUndo(Int32 type, BaseList2D& node) {
  if (mHasUndo) mHost.AddUndo(type, &node);
}

// --- materials by id ---

int Document::registerMaterial(BaseMaterial& material) {
  // Ids are positions plus one, so 0 can mean none: the first material is at index 0 and has id 1.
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
  // Taken out in one step, so the guard is not held while the jobs run. What a job adds is not
  // part of this run.
  Kestal::Stack<Kestal::Function<void()>> const jobs = std::move(mShared.access()->jobs);
  for (Kestal::Function<void()> const& job : jobs) job();
}

// --- edits ---

// False: there is no node. From here on it belongs to the document.
template<class Node> bool Document::beginInsertion(Base<Node> const& wrapper) {
  // getNode() still returns the node after this, which the insertions rely on.
  BaseList2D* const node = wrapper.releaseNode();
  if (!node) return false;
  addUndo(UNDOTYPE::NEWOBJ, *node);
  return true;
}

template<class Node> void Document::take(Base<Node> const& wrapper) {
  if (!wrapper.getNode()) return;
  // The undo step has to come while the node is still in its place.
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
    // With the same local matrix the children stay where they are when replace() moves them over.
    stay.getNode()->SetMl(node->GetMl());
    replace(object, stay);
  } else {
    take(object);
  }
}
void Document::removeUnused(BaseObject& aim) {
  // The temporary wrapper owns the node after take() and frees it at the end of the statement, so
  // aim is gone then.
  if (!aim.GetDown() && !getUsers().isLinked(aim)) take(Object(aim));
}
void Document::remove(Tag const& tag) { take(tag); }
void Document::remove(Material const& material) {
  // The slot is emptied, not erased, or later ids would shift: without material 2, id 3 must still
  // mean index 2.
  if (int const id = getMaterialId(material.getNode())) mMaterials[id - 1] = nullptr;
  mIds.erase(material.getNode());
  take(material);
}

// --- lights ---

void Document::insertFor(Object const& light, Object const& replacement) {
  BaseObject *const from = light.getNode(), *const to = replacement.getNode();
  if (!to) return;
  to->SetRenderMode(from->GetRenderMode());
  to->SetEditorMode(from->GetEditorMode());
  to->SetLayer(GetLayer(*from, &mHost));
  insert(replacement, light);
  moveLinks(light, replacement);
}

void Document::insertSky(Object const& light, Object const& sky) {
  BaseObject *const from = light.getNode(), *const to = sky.getNode();
  if (!to) return;
  // It no longer lies below what hides the light, and its own switch says nothing to renders.
  namespace ObjectVisibility = Kestal::Nubrix::ObjectVisibility;
  bool const isHidden = ObjectVisibility::resolveRenderMode(*from) || !from->GetDeformMode();
  // One on a hidden layer shines as soon as that is shown.
  bool const isShown = from == mShownSky.light,
             shinesThrough = !isShown && !mShownSky.isWhole && ObjectVisibility::isVisible(*from, nullptr);
  if (isHidden || shinesThrough) Lights::Cinema::Sky::hide(to);
  if (shinesThrough)
    Kestal::Nubrix::reportWarning("Renders have not shown the sky of " + Converter::convertString(from->GetLabel()) +
                                  ", so it is off");
  to->SetLayer(GetLayer(*from, &mHost));

  // For B, the shown sky A, then C: B goes to the top, A goes above it while mLastSky stays B, and
  // C follows B. The order is A, B, C.
  if (mLastSky && !isShown)
    insert(sky, Object(*mLastSky));
  else
    insert(sky);
  if (!mLastSky || !isShown) mLastSky = to;
}

void Document::moveLinks(Object const& light, Object const& replacement) {
  if (replacement.getNode()) moveLinks(*light.getNode(), *replacement.getNode());
}

void Document::addToLists(Object const& light, Object const& part) {
  UndoHandle undo = getUndo();
  if (part.getNode()) getUsers().addToLists(undo, *light.getNode(), *part.getNode());
}

void Document::replace(Object const& light, Object const& replacement) {
  BaseObject* const to = replacement.getNode();
  if (!to) return;
  insertFor(light, replacement);
  // The children move before the light is taken out, or they would go with it. First child to last
  // place keeps their order.
  while (BaseObject* const child = light.getNode()->GetDown()) {
    addUndo(UNDOTYPE::HIERARCHY_PSR, *child);
    child->InsertAsLastChild(to);
  }
  take(light);
}

// --- materials ---

void Document::replace(Material const& old, Material const& replacement) {
  BaseMaterial* const node = replacement.getNode();
  if (!node) return;
  insert(replacement, old);
  moveLinks(*old.getNode(), *node);
  // Read before remove(), which forgets the id and empties the slot; both are then filled again
  // with the replacement.
  int const id = getMaterialId(old.getNode());
  remove(old);
  if (!id) return;
  mMaterials[id - 1] = node;
  mIds[node] = id;
}

// --- links ---

NodeUsers& Document::getUsers() {
  // Gathered once: nodes registered later are not in it, so the runs have to be over before the
  // first edit that needs the users.
  if (mUsers) return *mUsers;
  mUsers = NodeUsers();
  mUsers->add(mHost);
  auto const shared = mShared.access();
  for (BaseLink const& link : shared->newNodes)
    if (BaseList2D* const node = link.ForceGetLink()) mUsers->add(*node);
  return *mUsers;
}

UndoHandle Document::getUndo() {
  using Initialization = UndoHandle::Initialization;
  if (mHasUndo) return UndoHandle(mHost, UndoHandle::Mode::CallerGroup);
  return UndoHandle(Initialization::NoDocument, UndoHandle::Mode::CallerGroup);
}

void Document::moveLinks(BaseList2D& old, BaseList2D& replacement) {
  // Without undo the host moves the links by itself; with it the list of users does so and gets
  // the undo handle.
  if (!mHasUndo) return old.TransferGoals(&replacement);
  UndoHandle undo = getUndo();
  getUsers().moveLinks(undo, old, replacement);
}

}
